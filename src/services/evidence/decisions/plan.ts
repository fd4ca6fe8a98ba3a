/*
 * Decides what is uploaded for one page of rows and which rows each upload stands for. Rows are
 * turned into items, classified and checked for permission; routine snapshots are then grouped by
 * site and time, and each group shrinks to a summary, with a few samples if the mode asks for
 * them. The items sit in a map keyed by evidence id, so replacing one keeps its place. Rows left
 * out entirely appear nowhere in the plan and so stay in the core.
 */
import { getAttendanceEvidenceUploadMode } from '@/config/featureFlags';
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import type { CompleteSession } from '@/store/signedIn';
import { groupBy } from '@/utils/groupBy';
import { classifyNativeDecisionEvidenceUpload } from './classify';
import { buildDecisionEvidenceUploadRow, type DecisionEvidenceItem } from './item';
import { maySendRow, momentOf, type NativeDecisionEvidenceRow, siteOf } from './row';
import { accuracyOf, buildDwellProofSummaryRow, type RoutineSnapshot } from './summary';

export interface DecisionEvidenceUploadPlan {
  /** In the order of the page. */
  evidence: DecisionEvidenceItem[];
  /** For each summary, the rows that are not sent because it stands for them. */
  coveredAckIdsByEvidenceId: Map<string, string[]>;
  /**
   * Holds covered rows as well, because each row is checked again before it is acknowledged.
   */
  sourceRowsByEvidenceId: Map<string, NativeDecisionEvidenceRow>;
}

const LONGEST_RUN_MS = 1_800_000;
/**
 * The order matters: the first of these that names a site decides the group, and the row's
 * selected site comes last.
 */
const ROUTINE_SITE_MEMBERS = ['publishedSelectedSiteResolved', 'selectedSiteResolved', 'activeSessionSiteId'];

export function buildDecisionEvidenceUploadPlan(
  rows: readonly NativeDecisionEvidenceRow[],
  timeEntryIds: ReadonlyMap<string, string>,
  owner: CompleteSession | null,
): DecisionEvidenceUploadPlan {
  const items = new Map<string, DecisionEvidenceItem>();
  const sourceRowsByEvidenceId = new Map<string, NativeDecisionEvidenceRow>();
  const routine: RoutineSnapshot[] = [];
  const seen = new Set<string>();
  for (const row of rows.filter(canUploadRawEvidence)) {
    const item = buildDecisionEvidenceUploadRow(row, timeEntryIds);
    if (!item || seen.has(item.evidenceId)) continue;
    // Noted before the row is classified, so a repeated id is ignored even if its first row is
    // then skipped.
    seen.add(item.evidenceId);
    const { priority } = classifyNativeDecisionEvidenceUpload(row);
    if (priority === 'localOnlySkip' || !maySendRow(row, owner)) continue;
    items.set(item.evidenceId, item);
    sourceRowsByEvidenceId.set(item.evidenceId, row);
    const siteId = siteOf(row, ROUTINE_SITE_MEMBERS);
    // A routine row without a site cannot join a group and goes as it is. The moment is set, since
    // maySendRow refuses rows without one.
    if (priority === 'routineHealthy' && siteId) routine.push({ row, item, siteId, moment: momentOf(row)! });
  }

  const coveredAckIdsByEvidenceId = new Map<string, string[]>();
  const mode = getAttendanceEvidenceUploadMode();
  if (mode !== 'forensic_raw') {
    for (const run of cutIntoRuns(routine)) {
      const roles = mode === 'qa_sampled' ? sampleRolesOf(run) : new Map<RoutineSnapshot, string>();
      const plain = run.filter((snapshot) => !roles.has(snapshot));
      // The latest snapshot without a sample role carries the summary. If all have roles, as in a
      // run of one, the last gives up its role.
      const representative = plain.pop() ?? run.at(-1)!;
      for (const [{ item }, sampleRole] of roles) {
        const sample = { eventType: 'PROVIDER_LOCATION_SAMPLE', evidenceKind: 'provider_location_sample', sampleRole };
        items.set(item.evidenceId, { ...item, ...sample });
      }
      const { evidenceId } = representative.item;
      // Comes after the samples are set, so that the summary replaces the sample under the same
      // id.
      items.set(evidenceId, buildDwellProofSummaryRow(run, representative, mode));
      const covered = plain.map(({ item }) => item.evidenceId);
      for (const id of covered) items.delete(id);
      if (covered.length > 0) coveredAckIdsByEvidenceId.set(evidenceId, covered);
    }
  }
  return { evidence: [...items.values()], coveredAckIdsByEvidenceId, sourceRowsByEvidenceId };
}

/** One site, and less than half an hour. */
function cutIntoRuns(snapshots: readonly RoutineSnapshot[]): RoutineSnapshot[][] {
  return [...groupBy(snapshots, ({ siteId }) => siteId).values()].flatMap((ofSite) => {
    const runs: RoutineSnapshot[][] = [];
    for (const snapshot of ofSite.sort((a, b) => a.moment - b.moment)) {
      const run = runs.at(-1);
      // Measured from the first snapshot of the run, not the previous one, so steady snapshots
      // cannot stretch it: minute 29 joins minute 0, minute 30 does not.
      if (run && snapshot.moment - run[0].moment < LONGEST_RUN_MS) run.push(snapshot);
      else runs.push([snapshot]);
    }
    return runs;
  });
}

function sampleRolesOf(run: readonly RoutineSnapshot[]): Map<RoutineSnapshot, string> {
  // With no accuracy known this is -Infinity, which no row matches, and the role stays unassigned.
  const worstAccuracy = Math.max(...run.flatMap(({ row }) => accuracyOf(row) ?? []));
  const worst = run.find(({ row }) => accuracyOf(row) === worstAccuracy);
  // A snapshot with several roles keeps the one set last.
  const roles = new Map<RoutineSnapshot, string>(worst ? [[worst, 'worst_accuracy']] : []);
  // A run of one therefore ends as first_fix. The run must not be empty.
  return roles.set(run.at(-1)!, 'last_fix').set(run[0], 'first_fix');
}
