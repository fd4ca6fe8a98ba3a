/*
 * Starts the effect that tidies the captures folder on real files, one of them named by a stored
 * row and one by none. The row has to be written before the start, since the tidying asks the rows
 * which files are in use.
 */
import { until } from '@simulator/testing/until';
import { files } from '#platform/files';
import { mobileAgentV1Store } from '@/database/mobileAgentV1';
import { CAPTURES } from '@/services/foundation/captures';
import { noteCaptureBegun } from '@/services/mobileAgent/media/begunCaptures';
import { SESSION } from '@/services/mobileAgent/testing';
import { useAuthStore } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { sealPhotosLeft } from './photoEffects';
import type { ShellView } from './runner';

test('a recording that had no room when the application ended is still there after the next start', async () => {
  const folder = files.documentsDirectory() + CAPTURES;
  await files.makeDirectory(folder);
  for (const name of ['note.m4a', 'stray.jpeg']) await files.writeText(folder + name, name);
  const item = { threadId: 't', mediaKind: 'voice', mimeType: 'audio/mp4', metadata: {} } as const;
  const request = {
    ...item,
    scope: SESSION,
    mediaId: 'm',
    occurredAt: officeTime.now(),
    sourceUri: `${folder}note.m4a`,
  };
  await noteCaptureBegun(mobileAgentV1Store, request);

  // For a signed-in worker the effect tidies but does not go on to seal the folder, so the files
  // are judged by the tidying alone.
  const session = { ...useAuthStore.getState(), isLoading: false, isAuthenticated: true };
  const stop = sealPhotosLeft.start({ session } as ShellView);
  // The start does not wait for the tidying. Once the stray has gone, the list can show whether
  // the recording was spared.
  await until(async () => expect(await files.list(folder)).not.toContain('stray.jpeg'));
  expect(await files.list(folder)).toEqual(['note.m4a']);
  stop?.();
});
