/*
 * Exercises the snapshot builder as a whole: what it reports when sources are empty, foreign or
 * silent, how its digest is derived, and which incidents are found in a snapshot. A worker is
 * signed in and a fresh snapshot built before each test. The digest and incident tests start from
 * that snapshot, while the tests of the sources change a service or storage first and build again.
 * The services are shared between tests, so a changed session or dialog is put back.
 */
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { getScopedPontajStorageKey } from '@/services/attendanceMode/pontajModeService';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { diagnosticsIncidentStore } from '../incidents/store';
import { ask } from './ask';
import { captureIncidentsOf, findIncidents } from './incidentRules';
import { type QaTruthSnapshot, truthSnapshotBuilder } from './truthSnapshotBuilder';

let snapshot: QaTruthSnapshot;

// The store must be filled before the build, because the owner and the scoped storage keys come
// from whoever is signed in.
beforeEach(async () => {
  useAuthStore.setState({
    user: { id: 'ana', workerId: 'ana', companyId: 'firm' } as never,
    workerId: 'ana',
    sessionGeneration: 3,
  });
  snapshot = await truthSnapshotBuilder.build('run-1');
});

test('sources that this phone lacks leave their parts empty, and the rest is told', async () => {
  const visit = { workerId: 'ana', projectId: 'p', projectName: 'P', checkInTime: 5, date: '2026-06-10' };
  // A lifecycle kind of a boundary beside a blank candidate key is what makes boundaryContextLost
  // true below; the blank has to count as missing.
  timeTrackingService.activeSession = {
    ...visit,
    automationLifecycleKind: 'boundary_roundtrip',
    runtimeCandidateKey: ' ',
  };
  // The 7 is no alert and has to vanish from the result, while the broken config on the next line
  // has to come out as null without failing the build.
  await keyValue.setItem('@ssm_checkin_alerts_ana', '[{"type":"ssm_expired"},7]');
  await keyValue.setItem(getScopedPontajStorageKey('@pontaj_config', 'ana'), '{broken');
  routeVisibilityService.setDialog('session', 'session_expired');
  const built = await truthSnapshotBuilder.build('run-2');
  // Put back before the assertions, so that a failed expectation does not leave an open visit or a
  // dialog to the tests after it.
  timeTrackingService.activeSession = null;
  routeVisibilityService.setDialog('session', null);

  expect(built).toMatchObject({
    runId: 'run-2',
    localSession: visit,
    outboxSummary: { queueDepth: 0, pendingAttendanceOutboxDepth: 0 },
    complianceState: { lastComplianceAlerts: [{ type: 'ssm_expired' }], blockingReason: 'session_expired' },
    parity: {
      key: { companyId: 'firm', workerId: 'ana', sessionGeneration: 3, targetProjectId: 'p' },
      persistedPontajConfig: null,
      offlineV2: { boundaryContextLost: true },
    },
    traces: {
      offlineDrain: { blockerClass: 'none' },
      exitPipeline: { localHasActiveSession: true, fallbackChain: [] },
    },
  });
});

test('until the core has been set up for her, it tells nothing of where her colleague works', async () => {
  const sites = [{ siteId: 'p', siteName: 'Podul lui Bogdan' }];
  const exported = { configSnapshot: { workerId: 'bogdan' }, siteCount: 1, siteCache: sites, sites };
  // Answers one call only. The build before this test is already done, so that call is the one
  // made below.
  const asked = jest.spyOn(attendanceCoreModule, 'exportDiagnostics').mockResolvedValueOnce(exported as never);
  const { nativeRuntime } = (await truthSnapshotBuilder.build('run-3')).parity;
  // Without this check the nulls below would prove little, since a core that was not asked would
  // give them too.
  expect(asked).toHaveBeenCalled();
  // The sites themselves name no worker. They are withheld because the configSnapshot exported
  // with them names the colleague.
  expect(nativeRuntime).toMatchObject({ configSnapshot: null, siteCache: null, monitoredSites: null });
});

test('a core that has fallen silent, which is what a bundle has to tell, holds no bundle up', async () => {
  jest.useFakeTimers();
  // The promise does not settle by itself, so the answer can come only from the time limit in ask.
  // Fake time passes a full minute without the test waiting for it.
  const asked = ask(() => new Promise<string>(() => undefined), 'nothing');
  await jest.advanceTimersByTimeAsync(60_000);
  jest.useRealTimers();
  // If ask had not answered by now, the resolved promise would win the race, so the test fails
  // with 'still waiting' and does not hang.
  expect(await Promise.race([asked, Promise.resolve('still waiting')])).toBe('nothing');
});

test('the digest is the same whichever of the two snapshots it is read from', async () => {
  const general = truthSnapshotBuilder.toGeneralSnapshot(snapshot);
  expect(general).toMatchObject({ snapshotId: `snapshot_run-1_${snapshot.ts}`, sessionId: 'run-1' });
  const ofTruth = await truthSnapshotBuilder.buildSnapshotDigest('run-1', snapshot);
  // Both forms go through the same digest builder. The general one lacks the two fields that are
  // filled in below before comparing; every other field has to match.
  const ofGeneral = await truthSnapshotBuilder.buildSnapshotDigest('run-1', general);
  // Only the whole snapshot knows these two.
  expect({
    ...ofGeneral,
    supportSurfaceCode: ofTruth.supportSurfaceCode,
    lifecycleStage: ofTruth.lifecycleStage,
  }).toEqual(ofTruth);

  const queued = { queueDepth: 3, pendingAttendanceOutboxDepth: 2, pendingAttendanceOutbox: [] };
  // The depth adds both queues, 3 + 2 = 5, and goes by the depth fields, as the outbox list itself
  // is empty here.
  expect(truthSnapshotBuilder.toSnapshotDigest({ ...snapshot, outboxSummary: queued }).outboxDepth).toBe(5);
  // Parts of the wrong shape, a number and a list where objects are expected, read as unknown and
  // not as a depth of 0.
  expect(await truthSnapshotBuilder.buildSnapshotDigest('run-1', { sync: 7, authority: [] })).toMatchObject({
    outboxDepth: null,
    authoritySource: null,
  });
});

/**
 * Lets a case name just the fields it alters; the rest comes from the snapshot and the calm
 * defaults.
 */
type Change = { [Part in 'supportSurface' | 'visibleSurface']?: Partial<QaTruthSnapshot[Part]> } & {
  traces?: { [Trace in keyof QaTruthSnapshot['traces']]?: Partial<QaTruthSnapshot['traces'][Trace]> };
};

/** A phone on which nothing is wrong, but for the change. */
function phoneWith({ supportSurface, visibleSurface, traces = {} }: Change): QaTruthSnapshot {
  const calm = {
    nativeProjectionMode: 'native',
    nativeProjectionTrackingEnabled: true,
    trackingHealthEffectiveState: 'ready',
  };
  const known = {
    automationUiEffectiveState: 'ready',
    trackingHealthReasonCodes: [],
    nativeSiteCacheCount: 0,
    scopeTruth: null,
  };
  // The order of the spreads matters: the built snapshot first, then the calm values that cover
  // what this test phone lacks, then the change of the case, which has to win.
  return {
    ...snapshot,
    supportSurface: { ...snapshot.supportSurface, ...calm, ...known, ...supportSurface },
    visibleSurface: { ...snapshot.visibleSurface, ...visibleSurface },
    traces: {
      ...snapshot.traces,
      conflictResolution: { ...snapshot.traces.conflictResolution, ...traces.conflictResolution },
      offlineDrain: { ...snapshot.traces.offlineDrain, ...traces.offlineDrain },
      lifecycleRecovery: { ...snapshot.traces.lifecycleRecovery, ...traces.lifecycleRecovery },
      exitPipeline: { ...snapshot.traces.exitPipeline, nativeProjectionState: 'idle', ...traces.exitPipeline },
    },
  };
}

// Incidents are compared as a list, so their order is fixed as well as their number. The first row
// proves that the calm phone yields none, without which the other rows would not show that their
// change is the cause. In the last row both blocking codes are null, and the reason comes from the
// health reason codes.
test.each<[string, Change, string[]]>([
  ['nothing', {}, []],
  [
    'sites that only the core knows',
    { supportSurface: { scopeTruth: 'hydrated_ready', localGeofencedScopeCount: 0, nativeSiteCacheCount: 3 } },
    ['scope_truth_mismatch mismatch_native_vs_js'],
  ],
  [
    'two open visits',
    {
      traces: {
        conflictResolution: { conflictCodes: ['multiple_local_open_entries', 'blocked_recent_local_conflict'] },
      },
    },
    ['server_bootstrap_blocked blocked_recent_local_conflict', 'split_brain_authority multiple_local_open_entries'],
  ],
  [
    'an old backlog',
    { traces: { offlineDrain: { blockerClass: 'stale_backlog' } } },
    ['stale_backlog_contamination stale_backlog'],
  ],
  [
    'a start that stalled beside a stale projection',
    {
      traces: {
        lifecycleRecovery: { stallClass: 'checkout_outbox_missing' },
        exitPipeline: { nativeProjectionState: 'Stale' },
      },
    },
    ['lifecycle_recovery_failed checkout_outbox_missing', 'native_projection_stale Stale'],
  ],
  [
    'a blocked core behind a dialog',
    {
      supportSurface: {
        trackingHealthEffectiveState: 'blocked',
        trackingHealthReasonCodes: ['consent_missing'],
        automationUiBlockingReasonCode: null,
        nativeProjectionBlockingReasonCode: null,
      },
      visibleSurface: { topDialogId: 'session_expired' },
    },
    ['tracking_engine_blocked consent_missing', 'support_surface_blocking session_expired'],
  ],
])('%s is found', (_name, change, found) => {
  expect(findIncidents(phoneWith(change)).map((incident) => `${incident.class} ${incident.reasonCode}`)).toEqual(found);
});

// Two checks are needed: an empty answer for the signed-in worker would also fit an incident that
// was not recorded at all, so the stored queue is searched for it too.
test('what an export finds is kept without an owner, and so never sent', async () => {
  await captureIncidentsOf('run-1', phoneWith({ traces: { offlineDrain: { blockerClass: 'current_scenario' } } }));
  expect(diagnosticsIncidentStore.getUnsyncedIncidents(100, { companyId: 'firm', workerId: 'ana' })).toEqual([]);
  expect(await keyValue.getItem('@diagnostics_incident_queue_v1')).toContain('"offline_sync_stall"');
});
