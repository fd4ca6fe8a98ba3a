/*
 * Reshapes a truth snapshot into a general one grouped by theme, and condenses either form into
 * the same small digest. The truth snapshot is typed and can be read directly, whereas the general
 * one arrives as a plain record and is checked at each step down. Both digests add up the queues
 * through one shared helper, but they differ in their fallbacks and in what they answer when
 * nothing is known.
 */
import { finiteOrNull, isRecord, type PlainRecord, textOrNull } from '@/utils/plainData';
import {
  DIAGNOSTICS_SNAPSHOT_DIGEST_SCHEMA_VERSION,
  DIAGNOSTICS_SNAPSHOT_SCHEMA_VERSION,
  type DiagnosticsSnapshotDigest,
} from '../schemas';
import type { QaTruthSnapshot } from './truthSnapshotBuilder';

/**
 * Gives an empty record for anything else, so that calls can be nested, as in
 * record(record(snapshot.lifecycle).lifecycleRecovery), without a missing level throwing.
 */
const record = (value: unknown): PlainRecord => (isRecord(value) ? value : {});
/**
 * The order of the arguments is the order of preference. An empty text is passed over just like a
 * missing one.
 */
const firstText = (...values: unknown[]) => values.map(textOrNull).find(Boolean) ?? null;

/** What waits in both queues; null where neither says. */
function combinedOutboxDepth(outboxSummary: PlainRecord, offlineDrain: PlainRecord): number | null {
  // Two places for the same queue, so the second is asked only when the first has no number; they
  // are not added together. A depth of 0 is a number and is kept.
  const legacy = finiteOrNull(outboxSummary.queueDepth) ?? finiteOrNull(offlineDrain.queueDepth);
  const native = finiteOrNull(outboxSummary.pendingAttendanceOutboxDepth);
  // Depths of 3 and 2 give 5, and 3 beside an unknown gives 3. Only when both are unknown is the
  // answer null, so that an unread queue does not pass for an empty one.
  return legacy === null && native === null ? null : (legacy ?? 0) + (native ?? 0);
}

export type DiagnosticsSnapshot = ReturnType<typeof toGeneralSnapshot>;

/** The truth snapshot, by theme. */
export function toGeneralSnapshot(truth: QaTruthSnapshot) {
  const { runId, ts, visibleSurface, supportSurface, traces } = truth;
  const { routeId, screenId, topModalId, topDialogId, bannerId } = visibleSurface;
  const { scopeTruth, assignmentScopeStatus, confirmedEmptySource } = supportSurface;
  const { localGeofencedScopeCount, nativeSiteCacheCount } = supportSurface;
  // digestOfGeneralSnapshot finds its values by this layout, for example under sync.offlineDrain
  // and device.buildInfo. It reads them from a plain record, so a member renamed here alone would
  // turn into null in that digest without a type error. The snapshotId joins run and time: run
  // 'r1' at 5 gives 'snapshot_r1_5'.
  return {
    snapshotId: `snapshot_${runId}_${ts}`,
    sessionId: runId,
    runId,
    schemaVersion: DIAGNOSTICS_SNAPSHOT_SCHEMA_VERSION,
    capturedAt: ts,
    source: truth.source,
    appShell: { routeId, screenId, topModalId, topDialogId, bannerId },
    visibleSurface,
    localSession: truth.localSession,
    authority: truth.authoritySnapshot,
    scope: { scopeTruth, assignmentScopeStatus, confirmedEmptySource, localGeofencedScopeCount, nativeSiteCacheCount },
    sync: { outboxSummary: truth.outboxSummary, syncSummary: truth.syncSummary, offlineDrain: traces.offlineDrain },
    lifecycle: { recoveryState: truth.recoveryState, lifecycleRecovery: traces.lifecycleRecovery },
    nativeProjection: truth.nativeProjection,
    supportSurface,
    device: truth.deviceContext,
    traces,
  };
}

/**
 * Unlike the digest of a general snapshot, this one reports an unknown outbox depth as 0. It also
 * has more to fall back on: the last startup stage for the lifecycle stage, the app version for
 * the build, and the blocking reason codes of the native projection and the automation interface
 * when no dialog, modal or banner is named.
 */
export function digestOfTruthSnapshot(truth: QaTruthSnapshot): DiagnosticsSnapshotDigest {
  const { visibleSurface, supportSurface, traces, deviceContext } = truth;
  const { conflictResolution, offlineDrain, lifecycleRecovery, exitPipeline } = traces;
  const { routeId, screenId, topModalId, topDialogId, bannerId } = visibleSurface;
  const { buildInfo } = deviceContext;
  return {
    schemaVersion: DIAGNOSTICS_SNAPSHOT_DIGEST_SCHEMA_VERSION,
    routeId,
    screenId,
    topModalId,
    topDialogId,
    bannerId,
    authoritySource: textOrNull(conflictResolution.authoritySource),
    authorityConflictCode: conflictResolution.conflictCodes[0] ?? null,
    scopeTruth: supportSurface.scopeTruth,
    assignmentScopeStatus: supportSurface.assignmentScopeStatus,
    localScopeCount: supportSurface.localGeofencedScopeCount,
    nativeScopeCount: supportSurface.nativeSiteCacheCount,
    outboxDepth: combinedOutboxDepth(truth.outboxSummary, { ...offlineDrain }) ?? 0,
    syncBlockerClass: offlineDrain.blockerClass,
    lifecycleStage: textOrNull(lifecycleRecovery.convergenceStage) ?? textOrNull(lifecycleRecovery.startupLastStage),
    stallClass: lifecycleRecovery.stallClass,
    supportSurfaceCode: firstText(
      supportSurface.topDialogId,
      supportSurface.topModalId,
      supportSurface.bannerId,
      supportSurface.nativeProjectionBlockingReasonCode,
      supportSurface.automationUiBlockingReasonCode,
    ),
    nativeProjectionState: textOrNull(exitPipeline.nativeProjectionState),
    deviceBuild: textOrNull(buildInfo.nativeBuildVersion) ?? textOrNull(buildInfo.appVersion),
    capturedAt: truth.ts,
  };
}

/** Somebody else may have written it: any member can be missing or of any kind. */
export function digestOfGeneralSnapshot(snapshot: PlainRecord): DiagnosticsSnapshotDigest {
  const surface = record(snapshot.visibleSurface);
  const authority = record(snapshot.authority);
  const scope = record(snapshot.scope);
  const sync = record(snapshot.sync);
  const offlineDrain = record(sync.offlineDrain);
  const recovery = record(record(snapshot.lifecycle).lifecycleRecovery);
  const projection = record(snapshot.nativeProjection);
  // Without a list, or with an empty one, firstConflict is undefined and the conflict code becomes
  // null.
  const [firstConflict] = Array.isArray(authority.conflicts) ? authority.conflicts : [];
  // An unknown outbox depth stays null here, but a missing capture time becomes 0. A reader must
  // therefore not take a capturedAt of 0 for a real moment.
  return {
    schemaVersion: DIAGNOSTICS_SNAPSHOT_DIGEST_SCHEMA_VERSION,
    routeId: textOrNull(surface.routeId),
    screenId: textOrNull(surface.screenId),
    topModalId: textOrNull(surface.topModalId),
    topDialogId: textOrNull(surface.topDialogId),
    bannerId: textOrNull(surface.bannerId),
    authoritySource: textOrNull(authority.source),
    authorityConflictCode: textOrNull(firstConflict),
    scopeTruth: textOrNull(scope.scopeTruth),
    assignmentScopeStatus: textOrNull(scope.assignmentScopeStatus),
    localScopeCount: finiteOrNull(scope.localGeofencedScopeCount),
    nativeScopeCount: finiteOrNull(scope.nativeSiteCacheCount),
    outboxDepth: combinedOutboxDepth(record(sync.outboxSummary), offlineDrain),
    syncBlockerClass: textOrNull(offlineDrain.blockerClass),
    lifecycleStage: textOrNull(recovery.convergenceStage),
    stallClass: textOrNull(recovery.stallClass),
    supportSurfaceCode: firstText(surface.topDialogId, surface.topModalId, surface.bannerId),
    nativeProjectionState: textOrNull(projection.activeSessionState) ?? textOrNull(projection.mode),
    deviceBuild: textOrNull(record(record(snapshot.device).buildInfo).nativeBuildVersion),
    capturedAt: finiteOrNull(snapshot.capturedAt) ?? 0,
  };
}
