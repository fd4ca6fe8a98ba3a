import { WORKER } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { useAuthStore } from '@/store/authStore';
import { getNotifications } from '@/utils/notifications';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import * as nativeRows from './nativeRoad';
import { OfflineSyncService } from './offlineSyncService';
import { replaceOfflineSyncPartners } from './partners';

const MINUTE = 60_000;
const SENT = { pushed: 1, errors: [] as string[] };
const NATIVE = { ...SENT, deferred: false, deferredReason: null, rowResults: [] };
/**
 * Spreads the normal native answer and changes only what a deferral changes: nothing pushed, one
 * error, and the flag.
 */
const DEFERRED = { ...NATIVE, pushed: 0, errors: ['deferred_to_startup_recovery'], deferred: true };

let engine: OfflineSyncService;
let steps: string[];
const exportCriticalDataBackup = jest.fn(async () => undefined);
const createAutomaticBackupIfDue = jest.fn(async () => undefined);
const kick = jest.fn();

/**
 * The name is noted when the step is called, not when it ends, so the list shows the order of
 * starting.
 */
function step<Answer>(name: string, answer?: Answer) {
  return jest.fn(async () => {
    steps.push(name);
    return answer as Answer;
  });
}

beforeAll(sessionStoreStarted);
beforeEach(() => {
  // Months count from zero here, so 5 is June.
  jest.useFakeTimers({ now: Date.UTC(2026, 5, 15) });
  for (const method of ['error', 'warn', 'log'] as const) jest.spyOn(console, method).mockImplementation();
  signIn();
  useAuthStore.setState({ upgradeRequired: false, needsReLogin: false, sessionExpiresAt: null });
  jest.spyOn(serverTimeOffsetService, 'refreshFromServerDateHeader').mockResolvedValue(true);
  // One mock stands for start, stop and kick, so a count of one call also rules out a start or a
  // stop beside the kick.
  replaceOfflineSyncPartners({
    offlineDb: { exportCriticalDataBackup } as never,
    localRecoveryBackupService: { createAutomaticBackupIfDue },
    attendanceRecoveryService: { start: kick, stop: kick, kick },
  });
  kick.mockClear();
  steps = [];
  // Own properties hide the class's methods, while sync and the handling of its lock stay real.
  engine = Object.assign(new OfflineSyncService(), {
    sendSessionHeartbeat: step('heartbeat'),
    compactSyncQueue: step('compact'),
    recoverStuckProcessingItems: step('recover'),
    replayInterruptedOfflineV2Operations: step('replay'),
    pushAttendanceCoreOutbox: step('native', NATIVE),
    pushOfflineV2Outbox: step('ledger', { ...SENT, checkoutObserved: false }),
    pushChanges: step('legacy', SENT),
    routeFailedSyncItemsToDeadLetter: step('dead letters'),
    runEvidenceStage: step('evidence'),
    pullData: step('pull', { pulled: 5, errors: [] as string[] }),
    updatePendingCounts: jest.fn(async () => {
      steps.push('count');
      // A count that ends leaves shown equal to started. The case where nothing can be counted
      // replaces this function, so the two are not brought level, and the phone is then not taken
      // to be up to date.
      engine.recounts.started += 1;
      engine.recounts.shown = engine.recounts.started;
    }),
  });
  engine.status.isOnline = true;
});
afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

/** Runs a pass to its end, however long it waits. */
async function syncWithin(ms: number, options?: Parameters<OfflineSyncService['sync']>[0]) {
  // Awaiting the pass before moving the clock would hang on any timer inside it. Zero milliseconds
  // are enough for a pass whose steps all answer at once.
  const pass = engine.sync(options);
  await jest.advanceTimersByTimeAsync(ms);
  return await pass;
}

// The boolean is the expected answer after a good pass and the event that follows it; the text
// before it completes the test's name.
test.each<[string, boolean, () => unknown]>([
  ['right after it', true, () => undefined],
  ['two minutes later', false, () => jest.setSystemTime(clock.now() + 2 * MINUTE)],
  ['after a change on the phone', false, () => Object.assign(engine.status, { pendingCount: 1 })],
  [
    'when it cannot be counted what waits',
    false,
    () => Object.assign(engine, { updatePendingCounts: async () => undefined }),
  ],
  ['for whoever signs in after him', false, () => signIn({ ...WORKER, workerId: 'maria' })],
  [
    'after one that failed',
    false,
    async () => {
      // The good pass has already run, so this shows that a later failure takes its effect away
      // again.
      Object.assign(engine, { pushChanges: step('legacy', { pushed: 0, errors: ['refused'] }) });
      await syncWithin(0);
    },
  ],
])('a pass leaves the phone up to date: %s that is %p', async (_, expected, happen) => {
  expect(await engine.isUpToDate()).toBe(false);
  await syncWithin(0);
  await happen();
  expect(await engine.isUpToDate()).toBe(expected);
});

test('attendance goes first, in the order in which it was recorded, and the server’s view comes last', async () => {
  const result = await syncWithin(0, { forceReplay: true });
  // Native, ledger and legacy each push 1, which makes 3; the 5 come from the pull step alone.
  expect(result).toEqual({ success: true, pushed: 3, pulled: 5, activitySynced: 0, errors: [], nonFatalErrors: [] });
  expect(steps).toEqual([
    'heartbeat',
    'compact',
    'recover',
    'replay',
    'native',
    'ledger',
    'legacy',
    'dead letters',
    'evidence',
    'pull',
    'count',
  ]);
  // The stored time is text and has to match the status, which holds a number.
  expect(await keyValue.getItem('@sync_last_timestamp')).toBe(String(engine.status.lastSyncAt));
  expect([engine.status.lastSyncAt, engine.status.isSyncing]).toEqual([clock.now(), false]);
  expect(kick).toHaveBeenCalledTimes(1);
});

test.each([
  ['needs a newer version', () => useAuthStore.setState({ upgradeRequired: true, upgradeMessage: 'Nou' }), 'Nou'],
  ['already runs', () => undefined, 'Sync already in progress'],
  [
    'has no network',
    () => Object.assign(engine.status, { isSyncing: false, isOnline: false }),
    'No internet connection',
  ],
])('a pass that %s takes no step', async (_, prepare, error) => {
  // The lock is held in every case. The version case still answers its own message, so that
  // question comes before the lock; the network case clears isSyncing by hand to get past it.
  engine.takeSyncLock();
  prepare();
  const isSyncing = engine.status.isSyncing;
  expect(await engine.sync()).toEqual({ success: false, pushed: 0, pulled: 0, activitySynced: 0, errors: [error] });
  // A refused pass must leave the lock as it found it, since it may belong to a pass that is still
  // running.
  expect([steps, engine.status.isSyncing]).toEqual([[], isSyncing]);
});

test('a pass that hangs gives its place to the next after two minutes, and then takes nothing from it', async () => {
  const answers: ((answer: typeof SENT) => void)[] = [];
  // Each call keeps its own resolver: index 0 belongs to the hanging pass and index 1 to its
  // successor. The refused pass between them never gets this far.
  engine = Object.assign(engine, { pushChanges: () => new Promise((answer) => answers.push(answer)) });
  const hanging = engine.sync();
  await jest.advanceTimersByTimeAsync(2 * MINUTE);
  expect((await engine.sync()).errors).toEqual(['Sync already in progress']);
  // At exactly 120,000 ms the lock still holds; one millisecond more makes it stale.
  await jest.advanceTimersByTimeAsync(1);
  const next = engine.sync();
  await jest.advanceTimersByTimeAsync(0);

  answers[0]!(SENT);
  await hanging;
  // The old pass ends while the new one holds the lock, and must not release what is no longer its
  // own.
  expect(engine.status.isSyncing).toBe(true);
  answers[1]!(SENT);
  await next;
  expect(engine.status.isSyncing).toBe(false);
});

test('a pass that hangs holds its place no longer because the clock was set back', async () => {
  engine = Object.assign(engine, { pushChanges: () => new Promise(() => undefined) });
  void engine.sync();
  const now = Date.now();
  jest.setSystemTime(now - 24 * 60 * MINUTE);
  // The lock now seems to have been taken a day in the future. Judged by age alone it would hold
  // for that day and two minutes more.
  expect(engine.isSyncLockStale()).toBe(true);
  jest.setSystemTime(now);
});

test('attendance that is recorded while the evidence is awaited goes at once, and its check-out closes the archive', async () => {
  let endEvidence = () => {};
  const runEvidenceStage = jest.fn<Promise<void>, [unknown, string?]>(async () => undefined);
  // Only the first evidence stage hangs until endEvidence is called; later ones end at once.
  runEvidenceStage.mockImplementationOnce(() => new Promise((end) => (endEvidence = end)));
  Object.assign(engine, { runEvidenceStage });
  const pass = engine.sync();
  await jest.advanceTimersByTimeAsync(0);
  steps = [];
  // This single answer takes the place of the noting step, which is why 'ledger' is missing from
  // the list below although the ledger was asked.
  jest.mocked(engine.pushOfflineV2Outbox).mockResolvedValueOnce({ ...SENT, checkoutObserved: true } as never);
  await Promise.all([engine.sync(), jest.advanceTimersByTimeAsync(0)]);
  expect(steps).toEqual(['native', 'legacy']);

  endEvidence();
  // The first round pushed 3 and the round during the evidence another 3, all counted in the
  // result of the pass that was waiting.
  expect(await pass).toMatchObject({ success: true, pushed: 6 });
  await syncWithin(0);
  await syncWithin(0);
  // The check-out seen during the first stage forces the next one, and is used up by it: the third
  // runs unforced.
  expect(runEvidenceStage.mock.calls.map(([, force]) => force)).toEqual([undefined, 'checkout', undefined]);
});

test('what the core records while the evidence is awaited goes although nobody asks, and is tried once', async () => {
  const pending = jest.spyOn(nativeRows, 'getNativeAttendanceOutboxRows').mockResolvedValue([]);
  // The evidence takes 30 seconds, so everything up to the seventh second happens while it is
  // awaited.
  Object.assign(engine, { runEvidenceStage: () => new Promise((end) => clock.setTimeout(() => end(null), 30_000)) });
  const pass = engine.sync();
  await jest.advanceTimersByTimeAsync(5000);
  steps = [];
  pending.mockResolvedValue([{ outboxId: 'departure' } as never]);
  await jest.advanceTimersByTimeAsync(2000);
  expect(steps).toEqual(['native', 'ledger', 'legacy']);
  await jest.advanceTimersByTimeAsync(MINUTE);
  await pass;
  // The mock goes on reporting the row as pending, yet no second round follows: a row that stays
  // put must not be sent again and again.
  expect(steps.slice(3)).toEqual(['pull', 'count']);
});

test('neither a silent native core nor silent housekeeping keeps the ledger’s attendance back', async () => {
  const silent = () => new Promise<never>(() => undefined);
  Object.assign(engine, { sendSessionHeartbeat: silent, compactSyncQueue: silent, pushAttendanceCoreOutbox: silent });
  // The ledger and the legacy queue push 1 each. Of the three silent steps only the native one
  // becomes an error, as the other two carry no attendance.
  const { success, pushed, errors } = await syncWithin(MINUTE);
  expect([success, pushed, errors]).toEqual([false, 2, ['native_attendance_materialization_timeout']]);
  expect(steps).toContain('pull');
});

test('while the start recovers native attendance, only the background task goes on without it', async () => {
  Object.assign(engine, { pushAttendanceCoreOutbox: step('native', DEFERRED) });
  expect(await syncWithin(0)).toMatchObject({ success: false, errors: DEFERRED.errors, nonFatalErrors: [] });
  // Without the option the pass stops before the ledger but still recounts, and it sets no time of
  // a last sync.
  expect([steps.at(-1), steps.includes('ledger'), engine.status.lastSyncAt]).toEqual(['count', false, null]);
  // With the option the deferral moves to the non-fatal errors, and the ledger and legacy queue
  // push their 2.
  expect(await syncWithin(0, { continueOnNativeMaterializationDeferred: true })).toMatchObject({
    success: true,
    pushed: 2,
    nonFatalErrors: ['nativeAttendanceMaterialization: deferred_to_startup_recovery'],
  });
});

// The last value tells whether the pull still runs: an error in the answer lets the pass go on, a
// thrown one cuts it short. The thrown text also shows that a token is blanked out before the
// message is kept.
test.each([
  ['says so', async () => ({ pushed: 0, errors: ['OfflineV2 list error'] }), 'OfflineV2 list error', true],
  ['throws', () => Promise.reject(new Error('disk, token=abc123')), 'disk, token=[REDACTED]', false],
])('a step that fails and %s makes the pass a failure, and frees its place', async (_, push, error, goesOn) => {
  Object.assign(engine, { pushOfflineV2Outbox: push });
  expect(await syncWithin(0)).toMatchObject({ success: false, errors: [error] });
  expect([engine.status.lastError, engine.status.isSyncing, steps.includes('pull')]).toEqual([error, false, goesOn]);
  expect(kick).toHaveBeenCalledTimes(1);
});

test('what is wrong is looked for after a failed pass, and once more when something has gone', async () => {
  const evaluateFreshRuntime = jest.fn(async () => undefined);
  replaceOfflineSyncPartners({ diagnosticsIncidentEngine: { evaluateFreshRuntime } });
  const nothing = { pushed: 0, errors: [] as string[] };
  Object.assign(engine, { pushAttendanceCoreOutbox: step('native', { ...NATIVE, ...nothing }) });
  const looks: number[] = [];
  // Native and legacy push nothing, so the ledger alone decides. The failure brings the first
  // look, the idle pass after it none, the push the second, and the last idle pass none again.
  for (const ledger of [nothing, { pushed: 0, errors: ['the server is ill'] }, nothing, SENT, nothing]) {
    Object.assign(engine, { pushOfflineV2Outbox: step('ledger', ledger), pushChanges: step('legacy', nothing) });
    await syncWithin(0);
    looks.push(evaluateFreshRuntime.mock.calls.length);
  }
  expect(looks).toEqual([0, 1, 1, 2, 2]);
});

test('every tenth pass that ran through copies what is unsent, also when it failed', async () => {
  Object.assign(engine, { pushChanges: step('legacy', { pushed: 0, errors: ['refused'] }) });
  for (let pass = 1; pass < 10; pass += 1) await syncWithin(0);
  // This would be the tenth call, but a pass without a network is not counted, so the copy waits
  // for the next one.
  engine.status.isOnline = false;
  await syncWithin(0);
  expect(exportCriticalDataBackup).not.toHaveBeenCalled();
  engine.status.isOnline = true;
  await syncWithin(0);
  expect(exportCriticalDataBackup).toHaveBeenCalledTimes(1);
  expect(createAutomaticBackupIfDue).toHaveBeenCalledTimes(1);
});

test('a pass takes the office’s notice of its silence out of the tray, whatever still waits', async () => {
  phone.permissions.set('notifications', 'granted');
  // The notice is posted in the background with permission granted, and is first seen in the tray,
  // so that its absence afterwards is the work of the pass.
  phone.application.setState('background');
  const content = { title: '', body: '', data: { type: 'sync_failure' } };
  await getNotifications()!.post({ content, trigger: { type: 'now' } });
  expect(phone.notifications.state().shown).toHaveLength(1);
  Object.assign(engine, { pushChanges: step('legacy', { pushed: 0, errors: ['refused'] }) });
  await syncWithin(0);
  expect(phone.notifications.state().shown).toEqual([]);
});

test('the native core learns the server’s time', async () => {
  // Two different numbers, so that arguments passed in the wrong order would be noticed.
  const anchor = { serverWallMs: 5, elapsedRealtimeMs: 2 };
  jest.spyOn(serverTimeOffsetService, 'getAnchorForNativePush').mockReturnValue(anchor);
  const tell = jest.spyOn(attendanceCoreModule, 'setServerTimeAnchor').mockImplementation();
  await syncWithin(0);
  expect(tell).toHaveBeenCalledWith(5, 2);
});
