/*
 * Holds the decisions of the conversation screen as plain functions without state of their own.
 * Route parameters become an address; address and loaded view together then decide under which key
 * the draft is kept, where media goes and whether writing is possible. The remaining functions
 * turn the view, the read state or a message into the words and actions on the screen. In these
 * the order of the checks is the rule, since the first match wins.
 */
import { WAITING_LABELS } from '@/components/conversations/wording';
import type { FieldSubject, FieldSubjectType } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';
import { isRead, type ReadState } from '@/services/foundation/readState';
import type { ConversationRequest, ConversationThreadView as View } from '@/services/mobileAgent/bridge';
import {
  type ConversationMediaSubject,
  type ConversationMessage,
  isLocalThread,
  localThreadId,
  OFFICE_THREAD_ID,
} from '@/services/mobileAgent/conversationMessages';
import type { ConversationDraftState } from '@/services/mobileAgent/conversations/draftEditor';
import {
  type ConversationDraftContext,
  MAX_CONTEXT_TITLE_CHARS,
  subjectConversationKey,
  threadConversationKey,
} from '@/services/mobileAgent/conversations/draftStore';
import { conversationHistoryRequest } from '@/services/mobileAgent/conversations/history';
import { isReadRefused } from '@/services/mobileAgent/conversations/officeConversation';
import { isSameMessageDay } from '@/utils/messageTime';
import { dropUndefined } from '@/utils/plainData';
import { oneParam, subjectTypeParam } from '../routeParams';

/** Which conversation the screen was opened for. */
export interface ConversationAddress {
  /**
   * What is asked of the conversation service; its JSON text is also the key under which the route
   * mounts the screen.
   */
  request: ConversationRequest;
  isOffice: boolean;
  /** In the office's view, what the draft is to be linked to; elsewhere, what the conversation is about. */
  subject: ConversationDraftContext | null;
}

export interface MediaDestination {
  threadId: string;
  subject?: ConversationMediaSubject;
}

/**
 * Typed as a full record, so a new subject type does not compile until it has a word here.
 */
const SUBJECT_WORDS: Record<FieldSubjectType, string> = {
  task: 'Lucrare',
  issue: 'Problemă',
  material_request: 'Cerere de materiale',
  equipment: 'Echipament',
  document: 'Document',
  site: 'Loc de muncă',
};

export function readAddress(params: Record<string, unknown>): ConversationAddress {
  const isOffice = oneParam(params.view) === 'office';
  const subjectType = subjectTypeParam(params.subjectType);
  const [subjectId, projectId] = [oneParam(params.subjectId), oneParam(params.projectId)];
  // Cut to the limit that the draft store sets for titles, since this text comes from the route
  // and may have any length.
  const title = oneParam(params.contextTitle)?.slice(0, MAX_CONTEXT_TITLE_CHARS);
  const request = dropUndefined<ConversationRequest>({
    view: isOffice ? 'office' : undefined,
    threadId: oneParam(params.threadId),
    messageId: oneParam(params.messageId),
    subjectType,
    subjectId,
    projectId,
  });
  // A subject needs both its type and its id; with one of them missing, the thread has to tell the
  // conversations apart.
  const subject = subjectType && subjectId ? dropUndefined({ subjectType, subjectId, projectId, title }) : null;
  return { request, isOffice, subject };
}

/**
 * The office has one draft key whatever the draft is linked to. A subject gives its key without
 * the view, so its draft can be found before the conversation has loaded; a conversation known by
 * its thread alone has null until then.
 */
export function conversationKeyOf({ isOffice, subject }: ConversationAddress, view: View | null): string | null {
  if (isOffice) return threadConversationKey(OFFICE_THREAD_ID);
  if (subject) return subjectConversationKey(subject);
  return view?.threadId ? threadConversationKey(view.threadId) : null;
}

export function subjectOfText(address: ConversationAddress, { value }: ConversationDraftState): FieldSubject | null {
  // In the office the link is part of the saved draft and can change with it, so the subject from
  // the route is not used there.
  const subject = address.isOffice ? value?.context : address.subject;
  if (!subject) return null;
  return { subjectType: subject.subjectType, subjectId: subject.subjectId, projectId: subject.projectId ?? null };
}

/**
 * A null projectId becomes undefined here, whereas subjectOfText turns undefined into null: the
 * two results have different types for a missing project.
 */
const aboutSubject = (threadId: string, subject?: ConversationDraftContext | null): MediaDestination =>
  subject ? { threadId, subject: { ...subject, projectId: subject.projectId ?? undefined } } : { threadId };

export function mediaDestinationOf(
  { isOffice, subject }: ConversationAddress,
  view: View | null,
  context: ConversationDraftContext | null | undefined,
): MediaDestination | null {
  // The link has to be tested before the plain office case, or a photo for a linked task would go
  // to the general thread. Task 'a' gives 'local:task:a'.
  if (isOffice && context) return aboutSubject(localThreadId(context), context);
  if (isOffice) return { threadId: view?.composeThreadId ?? OFFICE_THREAD_ID };
  if (!view?.threadId) return null;
  // A local thread takes its subject along, from the address or else from the view. Any other
  // thread is named by its id alone: 't' gives { threadId: 't' } even when the screen was opened
  // for a task.
  return aboutSubject(view.threadId, isLocalThread(view.threadId) ? (subject ?? view.subject) : null);
}

/**
 * A view that says nothing of being enabled counts as enabled; a missing view or thread does not
 * allow writing.
 */
export const isWritable = (view: View | null) => !!view?.threadId && view.enabled !== false && !isReadRefused(view);

export const asksForProof = (view: View | null) => view?.replyToIntent === 'proof_request';

/**
 * An empty title falls back to the word for the type, just as a missing one does.
 */
export const subjectTitle = ({ subjectType }: FieldSubject, title?: string | null) =>
  title || copy(SUBJECT_WORDS[subjectType]);

export function titleOf(isOffice: boolean, view: View | null): string {
  if (isOffice) return copy('Birou');
  if (view?.incidentId) return copy('Incident SSM');
  // The subject is named by its type alone, so a task reads 'Lucrare' here even if its own title
  // is known.
  return view?.subject ? subjectTitle(view.subject) : view?.title || copy('Conversație');
}

export function connectionLine(view: View | null, state: ReadState): string {
  // A stopped service and a refused read come before the read state, because a finished or running
  // load would hide the reason why the worker cannot go on.
  if (view?.enabled === false) return copy('Temporar oprită');
  if (view?.readStatus === 'session_required') return copy('Autentificare necesară');
  if (view?.readStatus === 'forbidden') return copy('Acces indisponibil');
  if (state === 'loading') return copy('Verificăm…');
  return copy(isRead(state) ? 'Conversație actualizată' : 'Conversație neactualizată');
}

/**
 * A refusal outranks being offline, as a returning connection would not lift it. States other than
 * offline and error give null, so no notice stands there during loading.
 */
export function readNoticeOf(view: View | null, state: ReadState): string | null {
  const status = view?.readStatus;
  if (status === 'session_required') return copy('Intră din nou în cont pentru a continua conversația.');
  if (status === 'forbidden') return copy('Accesul la conversație nu este disponibil. Discută cu responsabilul.');
  if (state === 'offline') return copy('Fără internet. Mesajele salvate rămân pe telefon.');
  if (state !== 'error') return null;
  return copy('Nu putem actualiza conversația acum. Mesajele salvate rămân pe telefon.');
}

export function emptyListWords(view: View | null, state: ReadState): { title: string; line?: string } {
  if (!isRead(state)) return { title: copy('Mesajele nu sunt disponibile acum') };
  // The loaded part can be empty although older messages exist. The advice to press the button is
  // given under the same history request that OlderMessages checks before it draws one.
  if (view?.hasMore) {
    const line = conversationHistoryRequest(view) ? copy('Apasă „Mesaje mai vechi” pentru a continua.') : undefined;
    return { title: copy('Istoricul continuă'), line };
  }
  return {
    title: copy('Niciun mesaj în acest fir'),
    line: view?.subject
      ? copy('Scrie primul mesaj. Discuția rămâne legată de acest subiect.')
      : copy('Trimite un mesaj, o fotografie sau o înregistrare vocală.'),
  };
}

export function syncLabel(message: ConversationMessage): string | null {
  const { direction, syncState, failureDisposition, officeSeenAt } = message;
  // Incoming messages have no sending to report, so their bubble shows the time alone.
  if (direction !== 'from_worker') return null;
  const waiting = WAITING_LABELS[syncState];
  if (waiting) return copy(waiting);
  if (syncState === 'unconfirmed') return copy('Trimitere neconfirmată');
  if (syncState === 'done') return copy(officeSeenAt ? 'Citit de birou' : 'Trimis');
  // Reached by whatever no earlier branch has named, so a new sync state reads as a failure until
  // it gets its own branch. Exhausted attempts read 'Nu s-a trimis', the wording that goes with a
  // retry; other failures read 'Nu se poate trimite'.
  return copy(failureDisposition === 'transient_exhausted' ? 'Nu s-a trimis' : 'Nu se poate trimite');
}

/**
 * A message still waiting is resent without him, and one refused for another reason would not fare
 * better. The client id is required as well, so a message without one offers no retry.
 */
export const canBeRetried = ({ syncState, failureDisposition, clientMessageId }: ConversationMessage) =>
  syncState === 'dead_letter' && failureDisposition === 'transient_exhausted' && !!clientMessageId;

/** What is still queued on the phone has no id by which it could be opened. */
export function openableMediaOf({ messageId, mediaKind, syncState }: ConversationMessage) {
  // Either state will do: 'done' for what the worker has sent, 'received' for what came to him.
  const hasArrived = syncState === 'done' || syncState === 'received';
  return messageId && hasArrived && (mediaKind === 'voice' || mediaKind === 'photo') ? { messageId, mediaKind } : null;
}

/**
 * The first message has no predecessor and therefore gets a heading too. When older messages are
 * put before it, the heading moves up to the earliest one of that day.
 */
export const beginsDay = (message: ConversationMessage, previous: ConversationMessage | undefined) =>
  !previous || !isSameMessageDay(previous.createdAt, message.createdAt);
