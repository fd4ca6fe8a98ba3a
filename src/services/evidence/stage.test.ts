import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { OfflineSyncService, type SyncResult } from '@/services/offlineSync/offlineSyncService';
import type { SidecarResult } from '@/services/offlineSync/sidecars';

const PASSES = [
  'materializeNativeLocationProofSamples',
  'syncLocationSamples',
  'syncLocationDecisionEvidence',
  'materializeNativeActivitySnapshots',
  'syncActivitySnapshots',
  'syncNativeActivityRecognitionSegments',
  'syncActivitySegments',
  'syncCalibrationSamples',
  'syncCriticalOperationTelemetry',
  'syncAttendanceDiagnostics',
  'syncRuntimeHealthSnapshot',
  'syncDiagnosticsIncidents',
];
const WITHOUT_ACTIVITY = [...PASSES.slice(0, 3), ...PASSES.slice(8)];

let ran: string[];
let result: SyncResult;

function engineWhosePasses(answer: (name: string) => Promise<SidecarResult>): OfflineSyncService {
  const pass = (name: string) => () => {
    ran.push(name);
    return answer(name);
  };
  return Object.assign(new OfflineSyncService(), Object.fromEntries(PASSES.map((name) => [name, pass(name)])));
}

beforeAll(sessionStoreStarted);
beforeEach(() => {
  signIn();
  ran = [];
  result = { success: true, pushed: 0, pulled: 0, activitySynced: 0, errors: [], nonFatalErrors: [] };
});
afterEach(() => jest.useRealTimers());

test.each([
  ['nothing holds it back', 0, [], PASSES, 10],
  ['attendance waits', 1, [], WITHOUT_ACTIVITY, 6],
  ['attendance failed', 0, ['refused'], WITHOUT_ACTIVITY, 6],
])('the passes run in their order, activity among them or not when %s', async (_, waiting, errors, passes, counted) => {
  const engine = engineWhosePasses(async () => ({ synced: 1 }));
  engine.status.retryableCriticalPendingCount = waiting;
  result.errors = errors;
  await engine.runEvidenceStage(result);
  expect([ran, result.activitySynced]).toEqual([passes, counted]);
});

test('a pass that fails is noted, and fails nothing else', async () => {
  const captureEvent = jest.spyOn(criticalOperationTelemetryService, 'captureEvent');
  const engine = engineWhosePasses(async (name) => {
    if (name === 'syncLocationSamples' || name === 'syncActivitySegments') throw new Error('broken');
    return { synced: 0 };
  });
  await engine.runEvidenceStage(result);
  expect(result).toMatchObject({ errors: [], nonFatalErrors: ['locationSamples: broken', 'activitySegments: broken'] });
  expect(captureEvent.mock.calls).toMatchObject([
    [{ stage: 'locationSamples_failed', errorCode: 'sidecar_proof_gap' }],
  ]);
});

test('passes that never answer keep the pull waiting for half a minute, and each still has its turn', async () => {
  jest.useFakeTimers();
  const stage = engineWhosePasses(() => new Promise(() => undefined)).runEvidenceStage(result);
  await jest.advanceTimersByTimeAsync(30_000);
  await stage;
  const reported = structuredClone(result);
  expect(reported).toMatchObject({ success: true, errors: [] });
  await jest.advanceTimersByTimeAsync(90_000);
  expect([ran, result]).toEqual([PASSES, reported]);
});
