/*
 * Decides how much of a native attendance decision is worth uploading, and why.
 * `classifyNativeDecisionEvidenceUpload` walks an ordered rule list and takes the first rule that
 * holds; the helpers read values that a row may carry in several places. Order is part of the
 * logic: past the `non_committed_local_only` rule the remaining ones see only provider snapshots,
 * so moving a rule can change the result of others.
 */
import { asNumber, asRecord, asText, cleanText } from '../values';
import {
  fallbackChainOf,
  firstOf,
  geometryOf,
  isMocked,
  membersOf,
  type NativeDecisionEvidenceRow,
  siteOf,
  textOf,
} from './row';

type Row = NativeDecisionEvidenceRow;

export interface DecisionEvidenceClass {
  priority: 'full' | 'routineHealthy' | 'localOnlySkip';
  reason: string;
}

const STRONG_FIX = 'strong_fresh';
const FAILED_STATES = ['rejected', 'blocked', 'failed_terminal'];
const ROUTINE_TRIGGERS = ['active_session_monitor', 'activity_transition'];

/**
 * A missing or malformed list counts as empty, so the callers can use its length.
 */
export function matchesOf(row: Row, list: string): unknown[] {
  const matches = geometryOf(row)[list];
  return Array.isArray(matches) ? matches : [];
}

/**
 * The comparison ignores case; a row without an event type is not a snapshot.
 */
const isSnapshot = (row: Row) => textOf(row, 'event_type')?.toUpperCase() === 'PROVIDER_LOCATION_SNAPSHOT';
const hasFallback = (row: Row) => fallbackChainOf(row).length > 0;

/**
 * The state is trimmed and lowercased first, so ' Blocked ' counts. A non-blank rejection reason
 * is enough on its own.
 */
function isForensic(row: Row): boolean {
  const read = (name: string) => firstOf(membersOf(row, name), asText)?.trim() ?? '';
  return FAILED_STATES.includes(read('decision_state').toLowerCase()) || read('rejection_reason') !== '';
}

function confidenceOf(row: Row): string | undefined {
  // The geometry's class is the last resort, after the row's own members.
  const ofGeometry = asRecord(geometryOf(row).fixConfidence)?.class;
  return firstOf([...membersOf(row, 'confidence_class'), row.fixConfidenceClass, ofGeometry], cleanText);
}

function isCandidateElsewhere(row: Row): boolean {
  const { candidateOnlySiteId, publishedSelectedSiteResolved } = geometryOf(row);
  const candidate = cleanText(candidateOnlySiteId);
  // Without a candidate there is no mismatch, but a candidate with no published site is one.
  return candidate !== undefined && candidate !== cleanText(publishedSelectedSiteResolved);
}

/** The worker is where his open visit says he is, by a good fix. */
function isRoutine(row: Row): boolean {
  // Without a trigger the last fallback step other than the snapshot itself is used: a chain of
  // activity_transition, provider_location_snapshot gives activity_transition.
  const trigger =
    cleanText(row.triggerReason ?? row.trigger_reason) ??
    fallbackChainOf(row)
      .filter((step) => step !== 'provider_location_snapshot')
      .at(-1);
  const activeSite = cleanText(geometryOf(row).activeSessionSiteId);
  const site =
    siteOf(row, ['publishedSelectedSiteResolved', 'selectedSiteResolved', 'rawSelectedSiteId']) ??
    cleanText(asRecord(matchesOf(row, 'finalMatches')[0])?.siteId);
  // The undefined check keeps two unknown sites from counting as the same place.
  const isAtActiveSite = activeSite !== undefined && site === activeSite;
  // A missing confidence class fails here, although the `non_strong_fix_confidence` rule lets it
  // pass as strong.
  return ROUTINE_TRIGGERS.includes(trigger ?? '') && isAtActiveSite && confidenceOf(row) === STRONG_FIX;
}

/** The first that holds decides: whatever is in doubt goes in full before anything counts as routine. */
const RULES: readonly [DecisionEvidenceClass['priority'], reason: string, holds: (row: Row) => boolean][] = [
  ['full', 'committed_decision', (row) => firstOf(membersOf(row, 'committed_at'), asNumber) !== undefined],
  ['full', 'mocked_fix', isMocked],
  ['full', 'forensic_decision', isForensic],
  ['full', 'non_snapshot_fallback', (row) => !isSnapshot(row) && hasFallback(row)],
  ['localOnlySkip', 'non_committed_local_only', (row) => !isSnapshot(row)],
  ['full', 'non_strong_fix_confidence', (row) => (confidenceOf(row) ?? STRONG_FIX) !== STRONG_FIX],
  ['full', 'candidate_only_site_mismatch', isCandidateElsewhere],
  ['full', 'accuracy_uncertain_matches', (row) => matchesOf(row, 'accuracyUncertainMatches').length > 0],
  ['full', 'multi_site_final_overlap', (row) => matchesOf(row, 'finalMatches').length > 1],
  ['routineHealthy', 'stable_active_session_snapshot', isRoutine],
  ['full', 'non_routine_snapshot_fallback', hasFallback],
  ['localOnlySkip', 'local_snapshot_without_server_value', () => true],
];

export function classifyNativeDecisionEvidenceUpload(row: Row): DecisionEvidenceClass {
  // The last rule holds for any row, so `find` cannot come back empty as long as that rule stays
  // at the end. A snapshot with no confidence class that passes the earlier rules is not routine:
  // with a fallback chain it goes in full, without one it stays local.
  const [priority, reason] = RULES.find(([, , holds]) => holds(row))!;
  return { priority, reason };
}
