/*
 * Checks a truth snapshot against a fixed list of rules and records an incident for each rule that
 * finds something. A rule is a pure function that answers one finding or null, and it knows
 * nothing of the other rules. The recording step then adds what the findings have in common: the
 * session, a digest of the snapshot, the event and the open status.
 */
import type { IncidentCapture } from '../incidents/incident';
import { diagnosticsIncidentStore } from '../incidents/store';
import { digestOfTruthSnapshot } from './digest';
import type { QaTruthSnapshot } from './truthSnapshotBuilder';

/**
 * The part of an incident that a rule decides; captureIncidentsOf fills in the rest.
 */
type Finding = Pick<IncidentCapture, 'class' | 'severity' | 'entityType' | 'entityId' | 'reasonCode'>;
type Rule = (snapshot: QaTruthSnapshot) => Finding | null;

/**
 * The element type admits null so that states which may be unknown can be looked up as they are.
 * Null is not in the list, so an unknown state never counts as stopped.
 */
const STOPPED_STATES: readonly (string | null)[] = ['blocked', 'manual_only'];

const finding = (
  className: string,
  severity: Finding['severity'],
  [entityType, entityId]: [string, string],
  reasonCode: string,
): Finding => ({ class: className, severity, entityType, entityId, reasonCode });

/**
 * One snapshot can match several rules, and the findings come out in this order. The two rules on
 * offlineDrain exclude each other, since blockerClass has a single value.
 */
const RULES: readonly Rule[] = [
  ({ supportSurface: { scopeTruth, localGeofencedScopeCount, nativeSiteCacheCount } }) =>
    scopeTruth && scopeTruth !== 'empty' && localGeofencedScopeCount === 0 && nativeSiteCacheCount > 0
      ? finding('scope_truth_mismatch', 'medium', ['authority_scope', 'scope_truth'], 'mismatch_native_vs_js')
      : null,
  ({ traces }) => {
    // Serves both as the conflict code to look for and as the reason of the finding.
    const reason = 'blocked_recent_local_conflict';
    return traces.conflictResolution.conflictCodes.includes(reason)
      ? finding('server_bootstrap_blocked', 'medium', ['authority_scope', 'server_bootstrap'], reason)
      : null;
  },
  ({ traces: { offlineDrain } }) =>
    offlineDrain.blockerClass === 'stale_backlog'
      ? finding('stale_backlog_contamination', 'medium', ['sync_operation', 'offline_drain'], 'stale_backlog')
      : null,
  ({ traces: { offlineDrain } }) =>
    offlineDrain.blockerClass === 'current_scenario'
      ? finding('offline_sync_stall', 'medium', ['sync_operation', 'offline_drain'], 'current_scenario')
      : null,
  ({ traces: { lifecycleRecovery } }) => {
    const { stallClass, startupRunId } = lifecycleRecovery;
    // Without a run id the finding still needs an entity, so it gets a fixed one.
    const run = startupRunId ?? 'startup_recovery';
    return stallClass ? finding('lifecycle_recovery_failed', 'high', ['startup_run', run], stallClass) : null;
  },
  ({ traces, localSession }) => {
    const { conflictCodes } = traces.conflictResolution;
    // Either code is enough. A match also proves that conflictCodes is not empty, which is what
    // the assertion on its first entry below relies on.
    const isSplit = ['stale_native_projection', 'multiple_local_open_entries'].some((code) =>
      conflictCodes.includes(code),
    );
    const session = localSession?.localEntryId ?? 'authority_session';
    return isSplit
      ? finding('split_brain_authority', 'high', ['attendance_session', session], conflictCodes[0]!)
      : null;
  },
  ({ traces }) => {
    const state = traces.exitPipeline.nativeProjectionState;
    // The word may stand anywhere in the state and in either case. The finding carries the state
    // as it was written, not in lower case.
    return state?.toLowerCase().includes('stale')
      ? finding('native_projection_stale', 'medium', ['projection_scope', 'native_projection'], state)
      : null;
  },
  ({ supportSurface: surface }) => {
    const states = [
      surface.nativeProjectionMode,
      surface.automationUiEffectiveState,
      surface.trackingHealthEffectiveState,
    ];
    // Tracking must be expressly false: null means that it is not known, and does not stop
    // anything by itself.
    const isStopped =
      surface.nativeProjectionTrackingEnabled === false || states.some((state) => STOPPED_STATES.includes(state));
    // The reasons run from the native core's own to the general health state. If the projection
    // names none and the automation interface says 'no_permission', that becomes the reason,
    // whatever the health codes hold.
    const reason =
      surface.nativeProjectionBlockingReasonCode ??
      surface.automationUiBlockingReasonCode ??
      surface.trackingHealthReasonCodes[0] ??
      surface.trackingHealthEffectiveState ??
      'tracking_engine_blocked';
    return isStopped ? finding('tracking_engine_blocked', 'high', ['surface', 'tracking_engine'], reason) : null;
  },
  ({ visibleSurface: { topDialogId, topModalId, bannerId }, supportSurface: { trackingHealthReasonCodes } }) => {
    // The dialog goes before the modal and the modal before the banner. With only the banner 'b1'
    // on screen, 'b1' becomes both the entity and the reason. With nothing on screen, the consent
    // code alone can raise the finding, which then names 'support_surface' and the first health
    // code.
    const shown = topDialogId ?? topModalId ?? bannerId;
    const isBlocking = shown !== null || trackingHealthReasonCodes.includes('tracking_consent_still_present');
    const reason = shown ?? trackingHealthReasonCodes[0] ?? 'support_surface_blocking';
    return isBlocking
      ? finding('support_surface_blocking', 'medium', ['surface', shown ?? 'support_surface'], reason)
      : null;
  },
];

export function findIncidents(snapshot: QaTruthSnapshot): Finding[] {
  // flatMap drops the empty list that stands in for null and keeps a finding as a single entry.
  return RULES.flatMap((rule) => rule(snapshot) ?? []);
}

/**
 * Notes what a snapshot shows to be wrong. These incidents have no owner, because the snapshot was made for an export:
 * they stay on the phone, and nothing resolves them.
 */
export async function captureIncidentsOf(sessionId: string, snapshot: QaTruthSnapshot): Promise<void> {
  // Made once, so that all incidents of this snapshot carry the same digest.
  const snapshotDigest = digestOfTruthSnapshot(snapshot);
  for (const found of findIncidents(snapshot)) {
    // Awaited one by one, so incidents are captured in the order of the rules. A capture that
    // rejects ends the loop and reaches the caller.
    await diagnosticsIncidentStore.captureIncident({
      ...found,
      sessionId,
      snapshotDigest,
      event: 'evaluate_snapshot',
      status: 'open',
    });
  }
}
