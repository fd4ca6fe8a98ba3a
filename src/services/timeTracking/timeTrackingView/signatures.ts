import { RUNTIME_CONTEXT_FIELDS } from '@/services/attendanceCore/activeSessionPointer';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import type { ActiveSession, AuthoritySnapshot } from '../timeTrackingService/types';

const SHOWN_OF_SESSION = [
  'workerId',
  'projectId',
  'projectName',
  ...RUNTIME_CONTEXT_FIELDS,
  'checkInTime',
  'checkInLocation',
  'date',
  'sessionGeneration',
  'localEntryId',
  'offlineV2SessionId',
  'offlineV2EntryId',
  'declaredPlacement',
] as const satisfies readonly (keyof ActiveSession)[];

/** The same for two records of a session that look the same on every screen. */
export function sessionSignature(session: ActiveSession | null): string {
  if (!session) return 'null';
  return buildStableSnapshotSignature(SHOWN_OF_SESSION.map((field) => session[field] ?? null));
}

/** Changes with everything but the time at which the session was looked for. */
export function authoritySignature({ updatedAt: _, conflicts, ...snapshot }: AuthoritySnapshot): string {
  return buildStableSnapshotSignature({ ...snapshot, conflicts: [...(conflicts ?? [])].sort() });
}
