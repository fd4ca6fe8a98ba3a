/*
 * Runs passes of `sendLeftProblemPhotos` against a simulated backend, to see which photos of saved
 * drafts are sent, when and how often. Each test starts with a signed-in worker and a fresh issue,
 * leaves photos in a draft and runs one or more passes. The outcome is mostly read from the
 * backend: the photos on the issue, and the uploads begun according to its journal. To make
 * something happen in the middle of a pass, a test hooks into the first answered `begin` or
 * `attach` call.
 */
import '@/services/offlineSync/testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend';
import { reportIssue } from '@simulator/backend/rules/issues';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { files } from '#platform/files';
import { http } from '#platform/http';
import { uploadProblemPhoto } from '@/services/fieldWork/issues/problemPhoto';
import { decideOnce } from '@/services/fieldWork/onlineCall';
import { sendPhoto } from '@/services/fieldWork/photoSending';
import type { LucrarePhoto } from '@/services/fieldWork/tasks/lucrarePhoto';
import { singleCalls } from '@/services/foundation/callNow';
import { CAPTURES } from '@/services/foundation/captures';
import { convex } from '@/services/foundation/convex';
import { EnteredDraft, enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import {
  ensureMobileAgentRelease1Configured,
  getMobileAgentRelease1FieldSubject,
  handleMobileAgentRelease1Wake,
} from '@/services/mobileAgent/bridge';
import { signInAs } from '@/services/notifications/testing';
import { HOUR, recordVisit, withSyncEngine } from '@/services/offlineSync/testing';
import { readWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import { connectServices } from '@/startup/connectServices';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { sendLeftProblemPhotos } from '.';

const { company: companyId, workers, sites } = DEMONSTRATION;
const { ion: workerId, mihai } = workers;
const { backend } = withSyncEngine();
/**
 * Storage and the live draft are both addressed by this scope, so what is saved under a subject is
 * what a page or a pass opens for it.
 */
const scopeOf = (subject: string) => ({ companyId, workerId, form: 'photos', subject });
const draftOf = (subject: string) => EnteredDraft.of<LucrarePhoto[]>(scopeOf(subject));
/**
 * Counts beginnings, not successes: an upload that fails later still adds one. Tests compare with
 * a count taken before, so that earlier journal entries do not matter.
 */
const begun = () =>
  backend()
    .controls.readJournal()
    .filter(({ name }) => /^(issues:begin|tasks:generate)/.test(name)).length;
const atOffice = (issueId: string) =>
  backend()
    .controls.listIssues()
    .find(({ _id }) => _id === issueId)!;

let issueId: string;
connectServices();

/** As his page leaves them where the network has carried nothing, and from the second on as a kill does. */
async function leaveUnsent(subject: string, count = 1): Promise<string[]> {
  const folder = files.documentsDirectory() + CAPTURES;
  await files.makeDirectory(folder);
  const uris = Array.from({ length: count }, (_, number) => `${folder}${subject}-${number}.jpg`);
  // Each file holds its own path as text, so there is something to read and no two photos have the
  // same content.
  for (const uri of uris) await files.writeText(uri, uri);
  // Index 0 is falsy and gives 'failed'; with a count of 3 the states are 'failed', 'uploading',
  // 'uploading'.
  await enteredDrafts.save(scopeOf(subject), {
    value: uris.map((uri, number) => ({ uri, evidenceId: null, state: number ? 'uploading' : 'failed' })),
  });
  return uris;
}

/** While the photo is on its way. Answers its end. */
function afterFirst(step: 'begin' | 'attach', happens: () => unknown): () => void {
  // Taken before the spy replaces it, since a call through `singleCalls` inside the spy would call
  // the spy again.
  const { mutation } = singleCalls;
  let isOver = false;
  const call = jest.spyOn(singleCalls, 'mutation').mockImplementation(async (name, ...args) => {
    const answer = await mutation(name, ...args);
    if (!isOver && name.includes(`:${step}`)) {
      // Set before `happens` runs, so that a call which it makes itself to the same step cannot
      // set it off a second time. Its result is not awaited: whatever it starts runs alongside the
      // pass.
      isOver = true;
      happens();
    }
    return answer as never;
  });
  return () => call.mockRestore();
}

const tokenOnPhone = async () =>
  (await getMobileAgentRelease1FieldSubject('issue', issueId))?.payload.mutationToken as string;

/** As "Am rezolvat" does. */
async function resolve(): Promise<void> {
  const resolution = { issueId, resolutionNotes: 'Am montat-o', expectedIssueMutationToken: await tokenOnPhone() };
  await decideOnce(captureSession(), 'issues:resolveIssueForSession', 'issue_resolve', resolution);
}

// The wake comes last because the issue has to exist at the office before the phone can learn of
// it.
beforeEach(async () => {
  await useAuthStore.getState().loginWithToken(backend().controls.createSignInLink({ workerId }));
  await ensureMobileAgentRelease1Configured().publishCapabilities();
  const problem = { title: 'Gol', description: 'Fără plasă', category: 'safety', severity: 'high' };
  const where = { companyId, workerId, projectId: sites.aviatiei, ownerId: workerId };
  issueId = backend().change((db) => reportIssue({ db, now: clock.now() }, { ...problem, ...where } as never))._id;
  await handleMobileAgentRelease1Wake();
});

test('photos that he has left unsent reach their problem, which he can resolve then; those of a task wait for its report', async () => {
  const taskId = backend().controls.createTask({ workerId, projectId: sites.aviatiei, title: 'Zid' });
  const before = begun();
  await leaveUnsent(taskId);
  await leaveUnsent(issueId, 2);
  await sendLeftProblemPhotos();
  // Two photos and two beginnings: had the task's photo been tried as well, the second number
  // would be 3.
  expect([atOffice(issueId).photoUrls.length, begun() - before]).toEqual([2, 2]);

  // Attaching photos changes the issue's revision, and `resolve` sends the token that the phone
  // holds, so the phone must first have caught up with the office.
  await until(async () => expect(await tokenOnPhone()).toBe(`${issueId}:${atOffice(issueId).revision}`));
  await resolve();
  expect(atOffice(issueId).status).toBe('resolved');
});

test('it is sent once where a pass meets another, and the page that he opens just then', async () => {
  const [uri] = await leaveUnsent(issueId);
  const before = begun();
  const sendFromPage = () => {
    const upload = async () =>
      (await uploadProblemPhoto({ session: captureSession(), issueId, fileUri: uri! })).evidenceId;
    return sendPhoto({ draft: draftOf(issueId), uri: uri!, upload });
  };
  const onPage: Promise<void>[] = [];
  // The page starts its own send of the same photo once the pass has begun the upload but has not
  // yet gone on with it.
  const forget = afterFirst('begin', () => onPage.push(sendFromPage()));
  await Promise.all([sendLeftProblemPhotos(), sendLeftProblemPhotos()]);
  await Promise.all(onPage);
  forget();
  // The first number proves that the page did try; the other two, that three senders together made
  // one upload and one photo.
  expect([onPage.length, atOffice(issueId).photoUrls.length, begun() - before]).toEqual([1, 1, 1]);
});

test('on a page that is open it waits for his tap, and goes once he has left that', async () => {
  await leaveUnsent(issueId);
  // Holding the draft in use is what an open page does; the function it answers lets go of it
  // again.
  const leave = draftOf(issueId).use();
  await sendLeftProblemPhotos();
  expect(atOffice(issueId).photoUrls).toEqual([]);
  leave();
  await sendLeftProblemPhotos();
  expect(atOffice(issueId).photoUrls).toHaveLength(1);
});

test('one that was still on its way when he left goes with the first pass after it has failed', async () => {
  const [uri] = await leaveUnsent(issueId);
  const draft = draftOf(issueId);
  const leave = draft.use();
  await draft.load();
  let fail = (_: Error) => {};
  // The upload stays open until the test calls `fail`, which is the promise's own `reject` from
  // here on.
  const upload = () => new Promise<string>((_, reject) => (fail = reject));
  const onPage = sendPhoto({ draft, uri: uri!, upload, isOnline: async () => true });
  leave();
  const pass = sendLeftProblemPhotos();
  // The failure is held back until the draft is shared, so that the pass meets the photo while the
  // page's upload is still running.
  await until(() => expect(draft.isShared).toBe(true));
  fail(new Error('problem_photo_timeout'));
  await Promise.all([onPage, pass]);
  // The page's upload is a stub that never reaches the backend, so the one photo there was brought
  // by the pass.
  expect(atOffice(issueId).photoUrls).toHaveLength(1);
});

test('on a slow network it ends with the first photo that takes too long, and tries none of a problem that is closed', async () => {
  await leaveUnsent(issueId, 3);
  const { request } = http;
  // Only requests that carry bytes time out. The others go through, so the upload is still begun
  // and counted before it fails.
  const upload = jest.spyOn(http, 'request').mockImplementation(async (asked) => {
    if (asked.body instanceof Uint8Array) throw new Error('Request timeout');
    return request(asked);
  });
  const before = begun();
  await sendLeftProblemPhotos();
  // Three photos waited and one was begun: the timeout ended the pass before the second.
  expect(begun() - before).toBe(1);
  // The network works again before the issue is closed, so that a slow upload cannot be the reason
  // why the count stays at 1.
  upload.mockRestore();
  backend().controls.closeIssue({ issueId });
  await handleMobileAgentRelease1Wake();
  await sendLeftProblemPhotos();
  expect(begun() - before).toBe(1);
});

test('attendance goes first', async () => {
  await leaveUnsent(issueId);
  await recordVisit({ checkIn: clock.now() - 2 * HOUR, checkOut: clock.now() - HOUR });
  const waiting: unknown[] = [];
  // Reads what attendance still waits at the very moment the first photo has begun; by then the
  // visit must already have gone.
  const forget = afterFirst('begin', () => waiting.push(readWaitingAttendance({ companyId, workerId })));
  await sendLeftProblemPhotos();
  forget();
  expect(await Promise.all(waiting)).toEqual([{ visit: null, isUnsent: false }]);
});

test('whoever opens its page meanwhile, and sees the photo sent, can resolve the problem at once', async () => {
  await leaveUnsent(issueId);
  let leave = () => {};
  const resolved: Promise<void>[] = [];
  const forget = afterFirst('begin', () => {
    const page = draftOf(issueId);
    leave = page.use();
    // Resolves as soon as the page is told 'ready', without waiting for the token as the first
    // test does: the phone must hold the new one before the photo is shown as sent.
    page.store.subscribe(({ value }) => value?.[0]?.state === 'ready' && resolved.push(resolve()));
  });
  await sendLeftProblemPhotos();
  await Promise.all(resolved);
  forget();
  leave();
  expect(atOffice(issueId).status).toBe('resolved');
});

test('whoever closes the application before the problem’s new state has come sends the photo no second time', async () => {
  await leaveUnsent(issueId);
  const { query } = convex;
  const stored: ReturnType<typeof enteredDrafts.load>[] = [];
  const forget = afterFirst('attach', () => {
    // Put in place only after the photo is attached, so the first pull seen here is the one that
    // follows it. The draft is read from storage at that point, as a phone switched off just then
    // would keep it.
    jest.spyOn(convex, 'query').mockImplementation((name, ...args) => {
      if (name.endsWith(':pullForSession')) stored.push(enteredDrafts.load(scopeOf(issueId)));
      return query(name, ...args) as never;
    });
  });
  await sendLeftProblemPhotos();
  forget();
  // Puts the draft back as it was at that pull; the next pass then starts from what a restart
  // would find, and must see the photo as sent.
  await enteredDrafts.save(scopeOf(issueId), await stored[0]!);
  await sendLeftProblemPhotos();
  expect(atOffice(issueId).photoUrls).toHaveLength(1);
  expect((await enteredDrafts.load(scopeOf(issueId))).value).toMatchObject([{ state: 'ready' }]);
});

test('a colleague who gets the phone between two photos sends neither the second nor any other', async () => {
  await leaveUnsent(issueId, 2);
  const before = begun();
  // The worker changes after the first photo is attached, so the rest of this pass and the whole
  // next one run under the colleague's session.
  const forget = afterFirst('attach', () => signInAs({ companyId, workerId: mihai }));
  await sendLeftProblemPhotos();
  await sendLeftProblemPhotos();
  forget();
  expect([atOffice(issueId).photoUrls.length, begun() - before]).toEqual([1, 1]);
});
