/*
 * Reads the marker that a sign-out stored and tells the signed-in worker how many preserved rows
 * are somebody else's. A marker that is absent, unreadable or of another shape counts as none, as
 * does having nobody signed in.
 */
import { keyValue } from '#platform/keyValue';
import { finiteOrNull, isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

const PRESERVED_KEY = '@logout_preserved_critical_sync_v1';

export interface ForeignPreservedRows {
  count: number;
  preservedWorkerId: string | null;
  breakdown: PlainRecord | null;
}

const NONE: ForeignPreservedRows = { count: 0, preservedWorkerId: null, breakdown: null };

/** What a sign-out left on this phone for somebody else to send. */
export async function readForeignPreservedRows(signedInWorkerId: string | null): Promise<ForeignPreservedRows> {
  if (!signedInWorkerId) return NONE;
  try {
    const marker: unknown = JSON.parse((await keyValue.getItem(PRESERVED_KEY)) ?? 'null');
    return isRecord(marker) ? countForeignRows(marker, signedInWorkerId) : NONE;
  } catch {
    return NONE;
  }
}

function countForeignRows(marker: PlainRecord, signedInWorkerId: string): ForeignPreservedRows {
  const { preservedWorkerBreakdown: breakdown, summary } = marker;
  const preservedWorkerId = trimmedOrNull(marker.workerId);
  const counted = isRecord(breakdown) ? (finiteOrNull(breakdown.foreignWorkerPreservedRows) ?? 0) : 0;
  // A positive count in the breakdown is enough by itself; the marker's worker is compared only
  // when this count is missing or zero.
  if (isRecord(breakdown) && counted > 0) return { count: counted, preservedWorkerId, breakdown };

  const totalCritical = isRecord(summary) ? (finiteOrNull(summary.totalCritical) ?? 0) : 0;
  const hasCritical = totalCritical > 0 || (isRecord(summary) && summary.hasCritical === true);
  const isForeign = preservedWorkerId !== null && preservedWorkerId !== signedInWorkerId;
  if (!hasCritical || !isForeign) return NONE;
  // The count can be 0 although something was found: a summary with only hasCritical set, left by
  // another worker, gives 0 and that worker's id.
  return { count: Math.max(0, totalCritical), preservedWorkerId, breakdown: null };
}
