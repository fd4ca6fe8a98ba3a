/*
 * Follows a sign-out step by step and checks what becomes of the data on the phone. The decision
 * itself, decideLocalData, is tested as a table. The other tests sign a worker in at a simulated
 * backend and put recording partners in place of the services, so that the order of stopping,
 * counting and deleting can be compared. The later ones let partners hang, fail or call back into
 * the session, let a sign-in overlap the sign-out, or fill the disk.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { decideLocalData } from './auth/logout';
import type { CriticalUnsyncedSummary, PreservedWorkerBreakdown, SessionPartners } from './auth/partners';
import { ANDREI, type Application, COMPANY, ION, signIn, startApplication, withBackend } from './testing';

withBackend();

/**
 * Written when a sign-out leaves unsent work on the phone; a sign-out that could delete everything
 * removes it.
 */
const MARKER = '@logout_preserved_critical_sync_v1';
const OWNER = { companyId: COMPANY, workerId: ION };

/**
 * Starts from a complete count that found nothing. The fields are not derived from one another: a
 * test that wants unsent work has to set hasCritical itself, whatever totalCritical says.
 */
const summary = (changes: Partial<CriticalUnsyncedSummary> = {}): CriticalUnsyncedSummary => ({
  legacyCritical: 0,
  expiredCritical: 0,
  offlineV2Critical: 0,
  offlineV2DeadLetter: 0,
  offlineV2NeedsReview: 0,
  totalCritical: 0,
  hasCritical: false,
  complete: true,
  ...changes,
});

/**
 * Books the foreign rows under the sync queue and derives the total and the flag from the same
 * number: breakdown(2) gives a total of 2 and hasForeignWorkerRows true.
 */
const breakdown = (foreignWorkerPreservedRows = 0): PreservedWorkerBreakdown => ({
  currentWorkerId: ION,
  replayableLegacyRows: 0,
  replayableExpiredRows: 0,
  replayableOfflineV2Rows: 0,
  foreignWorkerSyncQueueRows: foreignWorkerPreservedRows,
  foreignWorkerExpiredQueueRows: 0,
  foreignWorkerOfflineV2OutboxRows: 0,
  foreignWorkerPreservedRows,
  hasForeignWorkerRows: foreignWorkerPreservedRows > 0,
});

// The summary speaks for the owner, the breakdown for everybody else. An incomplete count weighs
// as much as unsent work, and no count at all leaves the data untouched. Without an owner, only
// rows of others lead to a decision other than leave.
test.each([
  ['everything was sent', OWNER, { summary: summary(), breakdown: breakdown() }, 'clear'],
  ['something is unsent', OWNER, { summary: summary({ hasCritical: true }), breakdown: breakdown() }, 'preserve'],
  ['something was not counted', OWNER, { summary: summary({ complete: false }), breakdown: breakdown() }, 'preserve'],
  ['nobody could count', OWNER, null, 'leave'],
  ['others have unsent work', OWNER, { summary: summary(), breakdown: breakdown(1) }, 'purgeOwn'],
  ['nobody is signed in', null, { summary: summary(), breakdown: breakdown() }, 'leave'],
  [
    'nobody is signed in but others have unsent work',
    null,
    { summary: summary(), breakdown: breakdown(1) },
    'preserveForUnknownOwner',
  ],
] as const)('when %s', (_case, owner, unsent, decision) => {
  expect(decideLocalData(owner, unsent)).toBe(decision);
});

/** Every partner, each writing down what it was asked. */
function registerPartners(app: Application, counted = { summary: summary(), breakdown: breakdown() }) {
  const calls: string[] = [];
  // The name is written down when the partner is called, not when it is set up, so the order in
  // calls is the order of the sign-out's steps.
  const note =
    <Answer>(name: string, answer?: Answer) =>
    async () => {
      calls.push(name);
      return answer as Answer;
    };
  // True means that the store found nothing unsent and has cleared itself. A later test answers
  // false here.
  const store = (name: string) => ({
    clearAllDataWhenSent: note(`${name} clear`, true),
    purgeWorkers: note(`${name} purge`),
  });
  const partners = {
    attendanceRecoveryService: { clearForLogout: note('recovery') },
    notificationFeed: { clearAll: note('feed'), refresh: () => undefined },
    workerNotifications: {
      resetBadgeCount: () => undefined,
      scheduleTokenExpiryWarning: () => undefined,
    },
    masterTrackingService: { destroy: note('tracking') },
    activityCollectionService: { stopCollection: note('activity') },
    mobileConfigService: { clearCache: note('config') },
    pontajModeService: { destroy: note('mode') },
    offlineSyncService: {
      getExpiredTokenQueueCount: async () => 0,
      processExpiredTokenQueue: async () => 0,
      forceSync: async () => undefined,
      startAndForceSync: async () => undefined,
      getPreservedWorkerBreakdown: async () => counted.breakdown,
      async getCriticalUnsyncedSummary(workerId?: string) {
        // The company is read from the live session, the worker from the argument. Were the
        // session emptied before the count, the entry would name no company and the comparison
        // with STOPS would fail.
        calls.push(`count of ${app.session().user?.companyId} ${workerId}`);
        return counted.summary;
      },
      stopAutoSync: note('sync'),
      clearExpiredTokenQueue: note('expired queue clear'),
      clearExpiredTokenQueueForWorker: note('expired queue purge'),
    },
    offlineDb: store('legacy'),
    offlineV2Store: store('ledger'),
  } satisfies Partial<SessionPartners>;
  app.partners.replace(partners);
  // Tests replace single methods on these partners after registering them, and read calls while it
  // is still being filled.
  return { calls, partners };
}

async function withSession(counted?: { summary: CriticalUnsyncedSummary; breakdown: PreservedWorkerBreakdown }) {
  const app = await startApplication();
  // Signing in before the partners are registered keeps its own calls to them out of the record.
  await signIn(app, ION);
  return { app, ...registerPartners(app, counted) };
}

/**
 * What has to happen before anything may be deleted, in this order. The count comes before the
 * synchronisation and the collection of activity are stopped.
 */
const STOPS = ['tracking', 'recovery', 'feed', 'config', 'mode', `count of ${COMPANY} ${ION}`, 'sync', 'activity'];

beforeEach(() => {
  jest.spyOn(console, 'warn').mockImplementation();
  jest.spyOn(console, 'log').mockImplementation();
});

test('a double tap signs out once, and deletes only after everything was counted and stopped', async () => {
  const { app, calls } = await withSession();
  // Left over from an earlier sign-out; a clean one has to take it away.
  await keyValue.setItem(MARKER, '{}');
  // The second call starts before the first has finished. If it ran on its own, the names in STOPS
  // would appear twice.
  await Promise.all([app.session().logout(), app.session().logout()]);
  expect(calls).toEqual([...STOPS, 'legacy clear', 'ledger clear', 'expired queue clear']);
  expect(await keyValue.getItem(MARKER)).toBeNull();

  // Emptied in place, because the partners push to this same array. Nobody is signed in by now, so
  // the next sign-out has no owner whose data it could delete.
  calls.length = 0;
  await app.session().logout();
  expect(calls.filter((call) => /clear|purge/.test(call))).toEqual([]);
});

test('a worker who signs in again at once finds everything still on the phone', async () => {
  const { app, calls } = await withSession();
  await app.session().logout({ keepLocalData: true });
  // Everything is stopped and counted as usual, but neither cleared nor purged.
  expect(calls).toEqual(STOPS);

  await signIn(app, ION);
  calls.length = 0;
  // Keeping the data holds for that one sign-out: the next one without the option clears again.
  await app.session().logout();
  expect(calls).toContain('ledger clear');
});

// The second case has hasCritical false in its summary, yet the note is expected to say true: what
// could not be counted is recorded as unsent.
test.each([
  ['unsent work', { summary: summary({ hasCritical: true, totalCritical: 1 }), breakdown: breakdown() }],
  ['a database that cannot be read', { summary: summary({ complete: false }), breakdown: breakdown() }],
])('%s is kept, and noted for the next start', async (_case, counted) => {
  const { app, calls } = await withSession(counted);
  await app.session().logout();
  expect(calls).toEqual(STOPS);
  expect(JSON.parse((await keyValue.getItem(MARKER))!)).toMatchObject({
    ...OWNER,
    summary: { hasCritical: true },
    preservedWorkerBreakdown: { foreignWorkerPreservedRows: 0 },
  });

  // The store no longer names anybody, and knows less.
  await app.session().logout();
  // This second sign-out knows no owner and must not replace the note that names one.
  expect(JSON.parse((await keyValue.getItem(MARKER))!)).toMatchObject(OWNER);
});

test("another worker's unsent work stays, and what was sent of this one goes", async () => {
  const { app, calls } = await withSession({ summary: summary(), breakdown: breakdown(2) });
  await app.session().logout();
  // The two foreign rows turn clear into purge: each store removes by worker instead of emptying
  // itself.
  expect(calls).toEqual([...STOPS, 'legacy purge', 'ledger purge', 'expired queue purge']);
});

test('a store that finds unsent work at the last moment keeps everything', async () => {
  const { app, calls, partners } = await withSession();
  // The count said that everything was sent, and the store contradicts it. The replacement records
  // nothing, so calls ending with STOPS shows that neither the ledger nor the expired queue was
  // cleared after that answer.
  partners.offlineDb.clearAllDataWhenSent = async () => false;
  await app.session().logout();
  expect(calls).toEqual(STOPS);
  expect(await keyValue.getItem(MARKER)).not.toBeNull();
});

test("the next worker's sign-in waits until the last one has left", async () => {
  const { app, calls, partners } = await withSession();
  let nextSignIn: Promise<unknown> | undefined;
  // The sign-in starts in the middle of the sign-out, and the pause gives it time to overtake. Its
  // promise is only kept here: awaiting it inside the partner would make both wait for each other.
  partners.attendanceRecoveryService.clearForLogout = async () => {
    nextSignIn = signIn(app, ANDREI).then(() => calls.push('next worker'));
    await new Promise((resume) => setTimeout(resume, 100));
  };
  await app.session().logout();
  await nextSignIn;
  expect(calls.at(-1)).toBe('next worker');
  expect(calls).toContain('ledger clear');
  expect(app.session()).toMatchObject({ isAuthenticated: true, workerId: ANDREI, user: { id: ANDREI } });
});

test('a partner that asks after the session while it ends is told at once that it is over', async () => {
  const { app, partners } = await withSession();
  const answers: unknown[] = [];
  partners.pontajModeService.destroy = async () => {
    // The sign-out is waiting for this partner. If these calls waited for the sign-out in turn,
    // neither would finish, so they must answer while it is still running.
    answers.push(await app.session().refreshSession(), await app.session().markSessionInvalid());
  };
  await app.session().logout();
  expect(answers).toEqual([false, undefined]);
  // Reporting the session invalid during a sign-out must not turn it into a request for a new
  // sign-in.
  expect(app.session().needsReLogin).toBe(false);
});

test('a partner that never answers does not keep the worker signed in', async () => {
  const { app, partners } = await withSession();
  // One promise hangs among the steps that stop things, the other in the count, so both need a
  // time limit.
  partners.pontajModeService.destroy = () => new Promise(() => undefined);
  partners.offlineSyncService.getCriticalUnsyncedSummary = () => new Promise(() => undefined);
  // Switched on after the sign-in, which runs in real time. The simulated minute has to outlast
  // the limits of both silent partners together.
  jest.useFakeTimers();
  try {
    const left = app.session().logout();
    await jest.advanceTimersByTimeAsync(60_000);
    await left;
  } finally {
    jest.useRealTimers();
  }
  expect(app.session().isAuthenticated).toBe(false);
});

test('work that waited for this sign-in is sent, and never turns it into a failure', async () => {
  const app = await startApplication();
  // Registered before the sign-in here, because it is the sign-in that asks them.
  const { partners } = registerPartners(app);
  const replayed: string[] = [];
  Object.assign(partners.offlineSyncService, {
    getExpiredTokenQueueCount: async () => 2,
    async processExpiredTokenQueue() {
      // Names the worker in the session at that moment: the replay may start only once the new
      // session is in place.
      replayed.push(`queued for ${app.session().workerId}`);
      return 2;
    },
    async forceSync() {
      replayed.push('sync');
      throw new Error('offline');
    },
  });
  await signIn(app, ION);
  expect(replayed).toEqual([`queued for ${ION}`, 'sync']);
});

// Ending by the worker and ending by the server must hold equally well when the phone cannot
// write.
test.each<[string, (app: Application) => Promise<void>]>([
  ['who signs out', (app) => app.session().logout()],
  ['whose session the server ends', (app) => app.session().markSessionInvalid('revoked')],
])('a worker %s on a full disk stays signed out at the next start, once there was room', async (_, end) => {
  const app = await startApplication();
  await signIn(app, ION);
  // With both stores refusing writes, the end of the session cannot be put on record at once and
  // has to be tried again later.
  phone.storage.setFaults([
    { store: 'secureStore', operation: 'write', effect: 'full' },
    { store: 'keyValue', operation: 'write', effect: 'full' },
  ]);
  await end(app);
  await phone.time.advance(31_000);
  phone.storage.setFaults([]);
  // Without a network the server cannot correct a restored session, so the new start depends on
  // what the phone has stored.
  phone.network.disconnect();
  // Each round lets more time pass and starts the application anew, until the end of the session
  // has been written.
  await until(async () => {
    await phone.time.advance(31_000);
    expect((await startApplication()).session()).toMatchObject({ isAuthenticated: false, workerId: null });
  });
});
