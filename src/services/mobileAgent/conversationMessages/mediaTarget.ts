/*
 * Works out where a medium of a thread goes: to a subject, to the office or to a thread by its id.
 * A local thread needs a subject that yields exactly its id, and any other thread must come
 * without one. Whatever does not fit ends in the one error at the bottom.
 */
import { FIELD_SUBJECT_TYPES, type FieldSubjectType, isOneOf } from '@/database/mobileAgentV1';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { isLocalThread, isTeamThread, localThreadId, OFFICE_THREAD_ID } from './threadIds';
import type { ConversationMediaSubject } from './types';

const MAX_SUBJECT_ID_CHARS = 180;
const MAX_TITLE_CHARS = 200;

export type ConversationMediaTarget =
  { subjectType: FieldSubjectType; subjectId: string } | { destination: 'office' } | { threadId: string };

/** A padded id is refused, not trimmed: it is part of a thread's name. */
export function readConversationMediaSubject(value: unknown): ConversationMediaSubject | null {
  if (!isRecord(value)) return null;
  const { subjectType, projectId, title } = value;
  const subjectId = trimmedOrNull(value.subjectId);
  if (!isOneOf(FIELD_SUBJECT_TYPES, subjectType)) return null;
  // An id of 181 characters is refused where a title of 300 is cut to 200, since a shortened id
  // would name a different subject.
  if (subjectId === null || subjectId !== value.subjectId || subjectId.length > MAX_SUBJECT_ID_CHARS) return null;
  return {
    subjectType,
    subjectId,
    ...(typeof projectId === 'string' && { projectId }),
    ...(typeof title === 'string' && { title: title.slice(0, MAX_TITLE_CHARS) }),
  };
}

/** Where a voice note or photo of this thread is uploaded to. */
export function conversationMediaTarget(threadId: string, subject?: unknown): ConversationMediaTarget {
  if (isLocalThread(threadId)) {
    const about = readConversationMediaSubject(subject);
    // 'local:task:roof' together with the subject 'wall' fails this comparison and falls through
    // to the error.
    if (about && localThreadId(about) === threadId)
      return { subjectType: about.subjectType, subjectId: about.subjectId };
  } else if ((subject ?? null) === null && threadId.trim() !== '' && !isTeamThread(threadId)) {
    return threadId === OFFICE_THREAD_ID ? { destination: 'office' } : { threadId };
  }
  throw new Error('conversation_media_destination_invalid');
}
