import '@simulator/testing/coreOnBoard';
import { type PhoneWithCore, SITE_A, WORKER, workingPhone } from '@simulator/testing/attendanceCore';
import { phone as device } from '@simulator/testing/phone';
import { afterItsTimeLimits } from '@simulator/testing/until';
import { offlineV2Store } from '@/database/offlineV2';
import { onBoard, sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { diagnosticsIncidentEngine } from '../incidents/engine';
import { diagnosticsIncidentStore } from '../incidents/store';
import { diagnosticsUploadService } from './diagnosticsUploadService';

/**
 * Differs from WORKER in the worker alone, so a result that is kept apart can't be explained by
 * the company.
 */
const COLLEAGUE = { ...WORKER, workerId: 'ion' };

let phone: PhoneWithCore;

const evaluate = () => diagnosticsIncidentEngine.evaluateFreshRuntime('session');
const envelopes = async (owner: object = WORKER) =>
  (await diagnosticsUploadService.getUnsyncedEnvelopes(100, owner)).envelopes;
/**
 * Reduces each incident to reason, status and occurrences, the three things that the life of an
 * incident changes or is recognized by here.
 */
const incidents = async () =>
  (await envelopes()).map(({ incident: { reasonCode, status, occurrences } }) => [reasonCode, status, occurrences]);
/**
 * Replaces the permissions object and keeps the other grants, so background access is the single
 * cause of what follows.
 */
const allow = (background: boolean) => {
  phone.permissions = { ...phone.permissions, background };
};

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  phone = await workingPhone();
  onBoard.phone = phone;
  onBoard.replaced = {};
  phone.place = SITE_A;
  phone.pass(60_000);
  signIn();
});
afterEach(signOut);

test('a fault that comes back is the same incident, open again, and is sent as nobody else’s', async () => {
  await evaluate();
  // A phone in order yields no incident, which makes the next one attributable to the permission.
  expect(await envelopes()).toEqual([]);
  allow(false);
  await evaluate();
  expect(await incidents()).toEqual([['permission_background_missing', 'open', 1]]);
  allow(true);
  await evaluate();
  // A resolved incident is still among the unsynced ones, so the office can learn of the recovery
  // as well.
  expect(await incidents()).toEqual([['permission_background_missing', 'resolved', 1]]);
  allow(false);
  await evaluate();
  // The list still has one entry: the return raises occurrences from 1 to 2 and doesn't add a
  // second incident.
  expect(await incidents()).toEqual([['permission_background_missing', 'open', 2]]);

  const [envelope] = await envelopes();
  expect(envelope).toMatchObject({ recentEvents: [], sanitizationLevel: 'incident_only' });
  expect(envelope!.snapshotDigest).toMatchObject({ authoritySource: 'fresh_owned_runtime', nativeScopeCount: 2 });
  // Neither a colleague nor an owner without any ids receives the envelope.
  expect([await envelopes(COLLEAGUE), await envelopes({})]).toEqual([[], []]);
});

test('an earlier look at the phone that takes longer does not contradict a later one', async () => {
  await evaluate();
  allow(false);
  // Recorded while background access is denied, to be handed out later as an outdated answer.
  const blocked = await phone.module.exportDiagnostics();
  onBoard.replaced.exportDiagnostics = async () => {
    // Applies to one call: the replacement removes itself first, so the next export comes from the
    // phone as it then is.
    onBoard.replaced = {};
    await new Promise((answer) => setTimeout(answer, 200));
    return blocked;
  };
  // Not awaited on purpose. The permission returns while this evaluation still waits for its 200
  // ms, so the second one finishes with newer facts before the first gets its old ones.
  const earlier = evaluate();
  allow(true);
  await Promise.all([earlier, evaluate()]);
  // Resolved incidents would be acceptable; what must not remain is one opened by the outdated
  // answer.
  expect((await incidents()).filter(([, status]) => status === 'open')).toEqual([]);
});

// The last column is the reason expected in the capture, with null for no capture. In the first
// row the code listed first is the one heard. In the second a blocked state without a telling code
// gets the general reason. The fourth has the code that opens an incident in the first test, but
// sensingPermitted false silences it.
test.each([
  ['a stale signal first', ['provider_signal_stale', 'permission_background_missing'], {}, 'provider_signal_stale'],
  ['a core that names no reason', ['no_worksites'], { effectiveState: 'blocked' }, 'native_runtime_blocked'],
  ['a worker who may have stopped the application', ['user_stopped_app_suspected'], {}, null],
  ['hours that are nobody’s business', ['permission_background_missing'], { sensingPermitted: false }, null],
])('the office hears of %s as far as it keeps the phone from recording', async (_, reasonCodes, health, heard) => {
  const capture = jest.spyOn(diagnosticsIncidentStore, 'captureIncident');
  // Spying on the resolving side too shows that silence isn't mistaken for recovery: no row may
  // close a tracking_engine_blocked incident.
  const resolve = jest.spyOn(diagnosticsIncidentStore, 'resolveMatchingIncidents');
  const exported = await phone.module.exportDiagnostics();
  // The extra health members are spread last so that a row can override effectiveState or
  // sensingPermitted of the real export.
  const changed = { ...exported, health: { ...exported.health, reasonCodes, ...health } };
  onBoard.replaced.exportDiagnostics = async () => changed;
  await evaluate();
  expect(capture.mock.calls.map(([{ reasonCode }]) => reasonCode)).toEqual(heard ? [heard] : []);
  expect(resolve.mock.calls.map(([{ className }]) => className)).not.toContain('tracking_engine_blocked');
  jest.restoreAllMocks();
});

test('a sync stays stalled when the phone has given up sending, until that is sent again', async () => {
  const { companyId, workerId } = WORKER;
  const operation = { companyId, workerId, projectId: SITE_A.id, operationId: 'came', idempotencyKey: 'came' };
  const visit = { projectName: SITE_A.name, checkInTs: phone.now, dateKey: '2026-06-15', payload: {} };
  const { outboxId, entryId } = await offlineV2Store.commitCheckIn({ ...operation, ...visit });
  const ids = { outboxId, entryId, operationId: 'came' };
  // Ten rounds bring the row to the threshold that the expected reason names.
  for (let tries = 0; tries < 10; tries += 1) {
    await offlineV2Store.markOutboxRetry({ ...ids, errorCode: 'mutation_timeout', errorMessage: '', nextRetryAt: 0 });
  }
  // The row leaves the outbox here. The incident must open all the same, since the check-in has
  // still not arrived.
  await offlineV2Store.moveOutboxToDeadLetter({ outboxId, reasonCode: 'max_retries_exceeded' });
  await evaluate();
  expect(await incidents()).toContainEqual(['retry_count_at_least_10', 'open', 1]);
  // Sending again is what ends the stall: the next evaluation resolves the incident and leaves its
  // occurrences at 1.
  expect(await offlineV2Store.requeueDeadLetterOutbox(outboxId, WORKER)).toEqual({ requeued: true });
  await evaluate();
  expect(await incidents()).toContainEqual(['retry_count_at_least_10', 'resolved', 1]);
});

test('the health names what is known of this worker’s phone, and nothing else', async () => {
  // 0.456 is chosen to show both the scaling and the rounding, to 46.
  device.battery.set({ level: 0.456 });
  const health = await diagnosticsUploadService.getRuntimeHealthSnapshot({ queueDepth: 2, syncTruthCode: 'online' });
  expect(health).toMatchObject({
    permissions: { backgroundGranted: true, trackingConsentAccepted: true },
    providerRuntime: { provider: 'native_core', isTracking: true },
    sync: { queueDepth: 2, nativeHealthSnapshotUnavailable: false, syncTruthCode: 'online' },
    scope: { worksitesLoaded: 2, nativeArmedGeofenceCount: 2 },
    integrity: { chainStatus: 'not_started', reliabilityEligible: false },
    nativeRuntimeCounterObservation: { observationScope: 'retained_local_runtime' },
    timeTrust: { status: 'trusted_server_anchor' },
    foregroundServiceStartFailed: false,
    effectiveState: 'ready',
    reasonCodes: [],
    batteryLevel: 46,
  });
  // The call gave no failedItems. The member has to be absent, because a 0 would claim that
  // nothing failed.
  expect(health.sync).not.toHaveProperty('failedItems');
  // The first four entries tie the summary to a format and an owner, so equal states of two
  // workers give different texts.
  expect(JSON.parse(health.summaryHash!).slice(0, 4)).toEqual([
    'owned_health_v1',
    WORKER.companyId,
    WORKER.workerId,
    WORKER.sessionGeneration,
  ]);

  // The core's report still belongs to the first worker, so for the colleague its owner can't be
  // confirmed and none of its figures may appear.
  signIn(COLLEAGUE);
  const unknown = await diagnosticsUploadService.getRuntimeHealthSnapshot();
  expect(unknown).toMatchObject({ effectiveState: 'unknown', reasonCodes: ['native_health_owner_unverified'] });
  for (const name of ['permissions', 'providerRuntime', 'scope', 'sloEligibility'])
    expect(unknown).not.toHaveProperty(name);
  // Just the two members about the missing report are left, since this call passes no sync figures
  // either.
  expect(unknown.sync).toEqual({
    nativeHealthSnapshotUnavailable: true,
    nativeHealthSnapshotErrorCode: 'native_health_owner_unverified',
  });
});

// Shows both sides of the limit: 900,000 ms is stale and 899,999 is not. An empty outbox isn't
// stale at any age, and an unknown age gives no verdict.
test.each([
  [3, 900_000, true],
  [3, 899_999, false],
  [0, 900_000, false],
  [3, null, undefined],
])('%i rows in the core, the oldest for %s ms: stale is %s', async (outboxDepth, oldestOutboxAgeMs, isStale) => {
  const exported = await phone.module.exportDiagnostics();
  // Thirty codes of 170 characters exceed both limits, so one reading shows the list cut to 24 and
  // the text to 160.
  const codes = Array.from({ length: 30 }, (_, at) => `code_${at}`.padEnd(170, 'x'));
  const changes = { outboxDepth, oldestOutboxAgeMs, reasonCodes: codes };
  onBoard.replaced.exportDiagnostics = async () => ({ ...exported, health: { ...exported.health, ...changes } });
  const health = await diagnosticsUploadService.getRuntimeHealthSnapshot();
  expect(health.sync?.nativeOutboxStale).toBe(isStale);
  expect([health.reasonCodes.length, health.reasonCodes[0]!.length]).toEqual([24, 160]);
  // The summary has the codes after the cut, the same that are reported, at its very end.
  expect(JSON.parse(health.summaryHash!).at(-1)).toEqual(health.reasonCodes);
});

test('of a core that never answers the office hears that nothing is known', async () => {
  // This promise doesn't settle, so the call can finish just through a time limit on the reading
  // side. The result must then be a report of the unknown, not a rejection.
  onBoard.replaced.exportDiagnostics = () => new Promise(() => undefined);
  const health = await afterItsTimeLimits(diagnosticsUploadService.getRuntimeHealthSnapshot());
  expect(health).toMatchObject({ effectiveState: 'unknown', sync: { nativeHealthSnapshotUnavailable: true } });
});

test('no health is told when the worker leaves while it is read, or without one', async () => {
  // Signs out in the middle of the native read, after the scope was captured, which is the gap
  // that the later check covers.
  onBoard.replaced.exportDiagnostics = async () => {
    signOut();
    return phone.module.exportDiagnostics();
  };
  await expect(diagnosticsUploadService.getRuntimeHealthSnapshot()).rejects.toThrow(
    'runtime_health_auth_scope_changed',
  );
  // By now nobody is signed in, so the default scope is null and the call fails before it asks the
  // core. The different message tells this case from the one above.
  await expect(diagnosticsUploadService.getRuntimeHealthSnapshot()).rejects.toThrow(
    'runtime_health_capture_scope_unavailable',
  );
  // The incident engine takes the lack of a worker quietly, whereas the health snapshot rejects.
  await expect(evaluate()).resolves.toBeUndefined();
});
