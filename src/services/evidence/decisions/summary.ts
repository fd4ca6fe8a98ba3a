/*
 * Condenses a run of routine snapshots at one site into a single item with counts, times and
 * accuracies. The plan builds the snapshots, sorts them and picks the one whose id the summary
 * takes; the figures here cover the whole run, including snapshots that are also sent as samples.
 * Matches are read from the core's rows, because those in the items have been trimmed.
 */
import { asRecord, cleanText, finite } from '../values';
import { matchesOf } from './classify';
import type { DecisionEvidenceItem } from './item';
import { geometryOf, isMocked, type NativeDecisionEvidenceRow } from './row';

type Row = NativeDecisionEvidenceRow;

export interface RoutineSnapshot {
  row: Row;
  item: DecisionEvidenceItem;
  siteId: string;
  /**
   * Milliseconds, by which runs are sorted and cut.
   */
  moment: number;
}

export type SummaryMode = 'production_summary' | 'qa_sampled';

const locationOf = (row: Row) => asRecord(geometryOf(row).location) ?? {};

/**
 * The row's own accuracy goes first, and 0 counts as a value.
 */
export const accuracyOf = (row: Row) => finite(row.accuracy) ?? finite(locationOf(row).accuracy);

/**
 * Uncertain wins over inside, so a snapshot has exactly one position and the three counts add up
 * to fixCount.
 */
function positionOf({ row, siteId }: RoutineSnapshot): 'inside' | 'outside' | 'uncertain' {
  if (matchesOf(row, 'accuracyUncertainMatches').length > 0) return 'uncertain';
  const isInside = matchesOf(row, 'finalMatches').some((match) => cleanText(asRecord(match)?.siteId) === siteId);
  return isInside ? 'inside' : 'outside';
}

/**
 * Expects ascending numbers. For 4, 6, 8, 20 the middle is 1.5, so the result is (6 + 8) / 2 = 7;
 * with an odd count both indexes meet on the same element.
 */
function medianOf(sorted: readonly number[]): number | undefined {
  const middle = (sorted.length - 1) / 2;
  return sorted.length > 0 ? (sorted[Math.floor(middle)] + sorted[Math.ceil(middle)]) / 2 : undefined;
}

/** One item for a run of routine snapshots, under the id of the one that stands for them. */
export function buildDwellProofSummaryRow(
  run: readonly RoutineSnapshot[],
  { item, siteId }: RoutineSnapshot,
  mode: SummaryMode,
): DecisionEvidenceItem {
  const rows = run.map(({ row }) => row);
  // Relies on a run that is not empty and is sorted by moment. A run of one lasts 0 ms.
  const [startedAt, endedAt] = [run[0].moment, run.at(-1)!.moment];
  // Rows without an accuracy are left out, so the median may rest on fewer values than fixCount.
  const accuracies = rows.flatMap((row) => accuracyOf(row) ?? []).sort((a, b) => a - b);
  // One provider for each row, without repeats and in order of first appearance; the first also
  // becomes the item's provider.
  const providers = [
    ...new Set(rows.flatMap((row) => cleanText(row.provider) ?? cleanText(locationOf(row).provider) ?? [])),
  ];
  const count = (position: string) => run.filter((snapshot) => positionOf(snapshot) === position).length;
  const hasMockLocation = (row: Row) =>
    [isMocked(row), locationOf(row).isMock, locationOf(row).isMocked].includes(true);
  // Carries no geometry. The proof is moved into one when the item is prepared for the backend.
  return {
    evidenceId: item.evidenceId,
    operationId: item.operationId,
    evidenceKind: 'dwell_proof_summary',
    eventType: 'DWELL_PROOF_SUMMARY',
    selectedSiteId: siteId,
    provider: providers.at(0),
    buildFingerprint: item.buildFingerprint,
    startedAt,
    decidedAt: endedAt,
    mobileSessionId: item.mobileSessionId,
    mobileSegmentId: item.mobileSegmentId,
    proofSummary: {
      mode,
      siteId,
      startedAt,
      endedAt,
      durationMs: endedAt - startedAt,
      fixCount: run.length,
      coalescedRawEvidenceCount: run.length,
      insideCount: count('inside'),
      outsideCount: count('outside'),
      uncertainCount: count('uncertain'),
      mockedCount: rows.filter(hasMockLocation).length,
      accuracyMedianM: medianOf(accuracies),
      accuracyWorstM: accuracies.at(-1),
      providers,
    },
  };
}
