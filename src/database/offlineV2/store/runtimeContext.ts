/*
 * Reads a small set of work-site texts from loosely shaped records and stores them on a session.
 * Normalising accepts several spellings of each field and yields one object with text or null.
 * That object is then mapped to column names, from which the backfill builds its UPDATE.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isRecord } from '@/utils/plainData';
import type { AttendanceRuntimeContext } from '../types';
import { trimmedText } from './values';

/**
 * The order within each list is the order of precedence. The satisfies clause makes the compiler
 * demand a list for each field of the context type.
 */
const KEYS = {
  runtimeCandidateKey: ['runtimeCandidateKey', 'runtime_candidate_key'],
  runtimeSiteName: ['runtimeSiteName', 'runtime_site_name', 'siteName', 'site_name'],
  candidateId: ['candidateId', 'candidate_id'],
  candidateRole: ['candidateRole', 'candidate_role'],
  automationLifecycleKind: ['automationLifecycleKind', 'automation_lifecycle_kind'],
  boundaryPhase: ['boundaryPhase', 'boundary_phase'],
} satisfies Record<keyof AttendanceRuntimeContext, string[]>;

/** The work-site context of a payload or a stored row: for each field its first key that holds a text. */
export function normalizeAttendanceRuntimeContext(record: unknown): AttendanceRuntimeContext {
  // Anything that is not a record gives a context in which all fields are null, not an error.
  const source = isRecord(record) ? record : {};
  // A key without text is passed over in favour of the next. With runtime_site_name 'B' and
  // siteName 'A', the result is 'B', because the runtime spellings come first.
  const read = (keys: string[]) => keys.map((key) => trimmedText(source[key])).find(Boolean) ?? null;
  return {
    runtimeCandidateKey: read(KEYS.runtimeCandidateKey),
    runtimeSiteName: read(KEYS.runtimeSiteName),
    candidateId: read(KEYS.candidateId),
    candidateRole: read(KEYS.candidateRole),
    automationLifecycleKind: read(KEYS.automationLifecycleKind),
    boundaryPhase: read(KEYS.boundaryPhase),
  };
}

function hasRuntimeContext(context: AttendanceRuntimeContext | null | undefined): boolean {
  return !!context && Object.values(context).some(Boolean);
}

/** The session columns that hold the context. */
export function runtimeContextColumns(context: AttendanceRuntimeContext) {
  return {
    runtime_candidate_key: context.runtimeCandidateKey,
    runtime_site_name: context.runtimeSiteName,
    candidate_id: context.candidateId,
    candidate_role: context.candidateRole,
    automation_lifecycle_kind: context.automationLifecycleKind,
    boundary_phase: context.boundaryPhase,
  };
}

/** Fills what a session does not know yet; a stored value is never replaced. */
export async function backfillSessionRuntimeContext(
  database: SqliteConnection,
  sessionId: string,
  context: AttendanceRuntimeContext,
  now: number,
): Promise<void> {
  // With nothing to fill in, the statement would still move the session's updated_at, so it is
  // skipped.
  if (!sessionId || !hasRuntimeContext(context)) return;
  const columns = runtimeContextColumns(context);
  // The fragments and the bound values come from the same object, which keeps them in step. A
  // stored 'x' stays 'x' when 'y' is offered; only NULL is filled, and an empty string counts as
  // stored.
  const fills = Object.keys(columns).map((column) => `${column} = COALESCE(${column}, ?)`);
  await database.run(`UPDATE sessions SET ${fills.join(', ')}, updated_at = ? WHERE session_id = ?`, [
    ...Object.values(columns),
    now,
    sessionId,
  ]);
}
