/*
 * Checks for both kinds of photo upload that a lost answer to the attaching call does not make the
 * file travel twice. The backend mutations and the storage request are mocked, and one file is
 * uploaded twice.
 */
import { files } from '#platform/files';
import { type HttpResponse, http } from '#platform/http';
import { networkLoss } from '@/services/foundation/callFailure';
import { singleCalls } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { uploadProblemPhoto } from '../issues/problemPhoto';
import { uploadLucrarePhoto } from './lucrarePhoto';

const session = { token: () => 'token' } as CapturedSession;

test.each([
  ['a task', (fileUri: string) => uploadLucrarePhoto({ session, taskId: 'zid', fileUri })],
  ['a problem', (fileUri: string) => uploadProblemPhoto({ session, issueId: 'balustrada', fileUri })],
])('a photo of %s that was attached without an answer is attached again, not sent a second time', async (_, upload) => {
  const fileUri = `${files.cacheDirectory()}1.jpg`;
  await files.writeText(fileUri, 'photo');
  const store = jest.spyOn(http, 'request').mockResolvedValue({ ok: true, text: '{"storageId":"1"}' } as HttpResponse);
  // Spying again on a method can return the same mock, with the calls of the previous row still
  // counted.
  store.mockClear();
  const attached: unknown[] = [];
  jest.spyOn(singleCalls, 'mutation').mockImplementation(async (name, args) => {
    if (!name.includes(':attach'))
      return { evidenceId: 'e', uploadIntentId: 'e', uploadUrl: 'https://storage' } as never;
    // push answers the new length, so only the first attempt throws, after its arguments were
    // noted.
    if (attached.push(args) === 1) throw networkLoss('silent', 'ETIMEDOUT');
    return { evidenceId: 'e' } as never;
  });
  await expect(upload(fileUri)).rejects.toThrow('silent');
  await upload(fileUri);
  expect([store.mock.calls.length, attached[1]]).toEqual([1, attached[0]]);
});
