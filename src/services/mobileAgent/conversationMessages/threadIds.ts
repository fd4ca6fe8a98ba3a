import type { FieldSubject } from '@/database/mobileAgentV1';

/** The phone's name for the worker's office thread, whose id at the backend it may not know yet. */
export const OFFICE_THREAD_ID = 'office:primary';

/** A conversation about a subject that exists only on the phone so far. */
export function localThreadId({ subjectType, subjectId }: FieldSubject): string {
  return `local:${subjectType}:${subjectId}`;
}

export function isLocalThread(threadId: string): boolean {
  return threadId.startsWith('local:');
}

export function isTeamThread(threadId: string): boolean {
  return threadId.startsWith('team:');
}

export function isSameSubject(one: FieldSubject | null | undefined, other: FieldSubject): boolean {
  return one?.subjectType === other.subjectType && one.subjectId === other.subjectId;
}
