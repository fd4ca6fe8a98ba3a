/*
 * Builds the upload item of a decision from a row of the core and later gives it the form the
 * backend takes. The row's members are read in both spellings, and the match lists of its geometry
 * are cut down on the way. Between the two steps the plan may replace an item by a summary or a
 * sample, so the members that only these have are moved into the geometry last, just before
 * sending.
 */
import { groupBy } from '@/utils/groupBy';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { asNumber, asRecord, cleanText, finite, unlessEmpty } from '../values';
import {
  fallbackChainOf,
  firstOf,
  isMocked,
  memberOf,
  membersOf,
  type NativeDecisionEvidenceRow,
  siteOf,
  textOf,
} from './row';

/** A decision, a summary of routine snapshots, or a sample of them, as it is uploaded. */
export interface DecisionEvidenceItem extends PlainRecord {
  /**
   * Links the item to its source row and to the ids the backend accepts, so it must stay the same
   * through every step.
   */
  evidenceId: string;
  operationId?: string;
  /**
   * The backend's own id, known only when the ledger has an entry for the operation. The phone's
   * id travels apart as localTimeEntryId.
   */
  timeEntryId?: string;
  selectedSiteId?: string;
  geometryResult?: PlainRecord;
}

const MOST_MATCHES = 5;
const MATCH_LISTS = ['finalMatches', 'nearMatches', 'accuracyUncertainMatches'];
/**
 * Only membership counts: a site named by the last of these is preferred as much as one named by
 * the first.
 */
const SITE_MEMBERS = [
  'selectedSiteResolved',
  'rawSelectedSiteId',
  'publishedSelectedSiteResolved',
  'candidateOnlySiteId',
  'activeSessionSiteId',
  'competingSiteId',
];

/**
 * Sorts by preference, then priority, then distance, and keeps the best match of each site. Among
 * sites that are not preferred, priority 1 at 80 metres comes before priority 2 at 10 metres.
 */
function trimMatches(matches: readonly unknown[], preferredSites: readonly unknown[]): unknown[] {
  const siteOfMatch = (match: unknown) => cleanText(asRecord(match)?.siteId);
  // A missing or unusable number ranks last. When both sides lack it the difference is 0, and the
  // next criterion decides.
  const rank = (match: unknown, member: string) => finite(asRecord(match)?.[member]) ?? Number.MAX_SAFE_INTEGER;
  const isPreferred = (match: unknown) => Number(preferredSites.includes(siteOfMatch(match)));
  const sorted = [...matches].sort(
    (a, b) =>
      isPreferred(b) - isPreferred(a) ||
      rank(a, 'assignedPriority') - rank(b, 'assignedPriority') ||
      rank(a, 'distanceMeters') - rank(b, 'distanceMeters'),
  );
  // A match without a site is grouped by its JSON text, so only identical ones merge.
  const bySite = groupBy(sorted, (match) => siteOfMatch(match) ?? JSON.stringify(match));
  return [...bySite.values()].slice(0, MOST_MATCHES).map(([best]) => best);
}

/** Keeps a few matches of each list, those of the sites that the decision was about first. */
export function trimDecisionGeometryResult(geometry: unknown): PlainRecord | undefined {
  if (!isRecord(geometry)) return undefined;
  const preferredSites = SITE_MEMBERS.map((member) => cleanText(geometry[member])).filter(Boolean);
  // A shallow copy, so the row keeps its full lists, which the summary still counts from.
  const trimmed = { ...geometry };
  const omitted: Record<string, number> = {};
  for (const list of MATCH_LISTS) {
    const matches = geometry[list];
    if (!Array.isArray(matches)) continue;
    const kept = trimMatches(matches, preferredSites);
    trimmed[list] = kept;
    // Merged duplicates count as omitted too: eight matches cut to five give 3.
    if (kept.length < matches.length) omitted[list] = matches.length - kept.length;
  }
  if (!unlessEmpty(omitted)) return trimmed;
  // Counts the geometry already had survive for other lists, while a list cut here replaces its
  // former count.
  const omittedMatchCounts = { ...asRecord(geometry.omittedMatchCounts), ...omitted };
  return { ...trimmed, omittedMatchCounts, matchArraysTruncated: true };
}

export function buildDecisionEvidenceUploadRow(
  row: NativeDecisionEvidenceRow,
  timeEntryIds: ReadonlyMap<string, string>,
): DecisionEvidenceItem | null {
  const evidenceId = cleanText(row.evidenceId);
  // A row without a usable id could not be matched with the backend's answer, so it yields no
  // item.
  if (!evidenceId) return null;
  const operationId = textOf(row, 'operation_id');
  const localTimeEntryId = cleanText(row.localTimeEntryId ?? row.local_time_entry_id);
  const fallbackChain = fallbackChainOf(row);
  // Takes the snake case member if it reads as a number, else the camel case one.
  const time = (name: string) => firstOf(membersOf(row, name), asNumber);
  return {
    evidenceId,
    operationId,
    eventType: textOf(row, 'event_type'),
    selectedSiteId: siteOf(row, ['rawSelectedSiteId', 'selectedSiteResolved', 'candidateOnlySiteId']),
    candidateList: memberOf(row, 'candidate_list'),
    geometryResult: trimDecisionGeometryResult(memberOf(row, 'geometry_result')),
    accuracy: asNumber(row.accuracy),
    provider: cleanText(row.provider),
    motionState: textOf(row, 'motion_state'),
    fallbackChain: fallbackChain.length > 0 ? fallbackChain : undefined,
    buildFingerprint: textOf(row, 'build_fingerprint'),
    isMocked: isMocked(row) || undefined,
    startedAt: time('started_at'),
    decidedAt: time('decided_at'),
    committedAt: time('committed_at'),
    decisionState: textOf(row, 'decision_state'),
    rejectionReason: textOf(row, 'rejection_reason'),
    timeEntryId: operationId && timeEntryIds.get(operationId),
    localTimeEntryId,
    mobileSessionId: cleanText(row.mobileSessionId ?? row.mobile_session_id),
    mobileSegmentId: cleanText(row.mobileSegmentId ?? row.mobile_segment_id) ?? localTimeEntryId,
    healthDigest: firstOf(membersOf(row, 'health_digest'), asRecord),
  };
}

/** The backend knows no members for summaries and samples: they travel inside the geometry. */
export function sanitizeDecisionEvidenceForServer(item: DecisionEvidenceItem): DecisionEvidenceItem {
  const { evidenceKind, sampleRole, proofSummary, ...wire } = item;
  // The id is not among the members moved, so the answer can still be matched with the item.
  const mobileUploadSummary = unlessEmpty({ evidenceKind, sampleRole, proofSummary });
  if (mobileUploadSummary) wire.geometryResult = { ...item.geometryResult, mobileUploadSummary };
  // The round trip through JSON drops members that are undefined and detaches the result from the
  // row.
  return JSON.parse(JSON.stringify(wire));
}
