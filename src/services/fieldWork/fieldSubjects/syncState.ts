/*
 * Reads the result of a wake step by step, from the outer status to the pull inside its details,
 * and falls back to "unknown" wherever the shape is not as expected.
 */
import { isRecord } from '@/utils/plainData';

export type FieldSubjectSyncState = 'disabled' | 'error' | 'partial' | 'complete' | 'unknown';

/** How far a wake of the mobile agent got with the field subjects. */
export function fieldSubjectSyncState(wake: unknown): FieldSubjectSyncState {
  if (!isRecord(wake)) return 'unknown';
  if (wake.status === 'disabled') return 'disabled';
  const pull = wake.status === 'completed' && isRecord(wake.details) ? wake.details.pull : null;
  if (!isRecord(pull)) return 'unknown';
  if (pull.status === 'error') return 'error';
  if (pull.status !== 'ok') return 'unknown';
  if (pull.runtimeEnabled === false) return 'disabled';
  // Checked strictly, so a missing flag is never taken for a complete sync.
  if (pull.subjectSyncAvailable !== true || typeof pull.subjectHasMore !== 'boolean') return 'unknown';
  return pull.subjectHasMore ? 'partial' : 'complete';
}
