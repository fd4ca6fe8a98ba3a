/*
 * Joins the parts of one conversation's screen into a single object: the loaded view, the kept
 * draft, sending and retrying text, photos, voice notes and the media viewer. Text goes from the
 * draft's editor into the phone's queue, the view is read again to show it, and a wake then runs
 * in the background before one more read. Photos and voice notes share one `capture` value, which
 * is null while none may begin. The flags under `can` come from the same state, so the buttons
 * follow the rules that the actions check.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { useFollowedEnd } from '@/hooks/conversations/useFollowedEnd';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useReadOnSight } from '@/hooks/useReadOnSight';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { alertService } from '@/services/feedback/alertService';
import {
  createWorkerReplyClientMessageId,
  handleMobileAgentRelease1Wake,
  recordMobileAgentRelease1NotificationOpened,
} from '@/services/mobileAgent/bridge';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';
import { queueConversationText, requeueConversationText } from '@/services/mobileAgent/conversations/sending';
import { isCompleteOwner } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { type Capture, sendLeftPhoto, takeConversationPhoto } from './capture';
import {
  asksForProof,
  type ConversationAddress,
  conversationKeyOf,
  isWritable,
  mediaDestinationOf,
  subjectOfText,
} from './conversationRules';
import { MediaViewer } from './mediaViewer';
import { type ScreenLink, useHeldView } from './useHeldView';
import { useGuardedBackKey, useKeptDraft } from './useKeptDraft';
import { useVoiceNote } from './useVoiceNote';

/**
 * The order of the buttons matters: leave() goes on only for index 1, the second one.
 */
const GIVES_UP_NOTE = {
  title: 'Renunți la nota vocală?',
  message: 'Ce ai înregistrat nu se trimite și se pierde.',
  buttons: ['Continuă înregistrarea', 'Da, renunț'],
  destructive: true,
};

export type Conversation = ReturnType<typeof useConversation>;

/** Belongs to one worker and one address: the screen starts afresh for the next. */
export function useConversation(opened: ConversationAddress) {
  // Keeps the address of the first render; a different `opened` in a later render is ignored.
  const [address] = useState(opened);
  const { session: worker, isCurrent } = useWorkerSession();
  const [error, showError] = useState<string | null>(null);
  // One object for the screen's whole life. The loads in useHeldView are memoized on it and the
  // viewer holds on to it, so a new object at each render would rebuild those loads and start a
  // refresh each time.
  const [screen] = useState<ScreenLink>({ isCurrent, showError });
  const end = useFollowedEnd();
  const held = useHeldView(address, end, screen);
  const { view, refresh } = held;
  const conversationKey = conversationKeyOf(address, view);
  const draft = useKeptDraft(address, conversationKey, isCurrent);

  const { messageId } = address.request;
  const threadId = view?.threadId;
  useEffect(() => {
    if (messageId && threadId) recordMobileAgentRelease1NotificationOpened({ messageId, threadId }).catch(() => null);
  }, [messageId, threadId]);

  const messages = view?.messages;
  // Memoized on the messages, so that a render which changes only the draft or an error does not
  // hand over a new list.
  useReadOnSight(useMemo(() => messages?.map((one) => one.messageId) ?? [], [messages]));

  // The first refresh shows what the phone has just queued. The wake is not awaited, so sending is
  // not held up by it, and the second refresh follows whether the wake succeeded or failed.
  const showAndDeliver = useCallback(async () => {
    await refresh();
    void handleMobileAgentRelease1Wake()
      .catch(() => null)
      .then(() => (isCurrent() ? refresh() : undefined));
  }, [refresh, isCurrent]);

  const { isBusy: isSending, run } = useOneAtATime();
  async function send(): Promise<void> {
    const { editor } = draft;
    const { value } = editor;
    if (!value?.text.trim() || !isWritable(view) || !isCurrent()) return;
    if (!threadId || !isCompleteOwner(worker)) return;
    showError(null);
    // Tells the catch below which step failed: before the queue took the text nothing was saved,
    // afterwards only the draft is left to clear.
    let isQueued = false;
    try {
      // What gets queued is the text and submission that the editor hands back, not the value read
      // above. The revision it returns is also the one that is cleared afterwards.
      const { revision, text, submission } = await editor.prepareSubmission(value.revision, {
        clientMessageId: createWorkerReplyClientMessageId(),
        occurredAt: officeTime.now(),
        threadId,
        replyToMessageId: view.replyToMessageId,
        subject: subjectOfText(address, draft),
      });
      // Closing the screen stops the sending only up to here. Once the text is queued the draft is
      // cleared even if the screen has gone, and just the refresh is skipped.
      if (!isCurrent()) return;
      await queueConversationText(worker, text, submission);
      isQueued = true;
      await editor.clearAfterQueue(revision);
      if (isCurrent()) await showAndDeliver();
    } catch {
      showError(
        isQueued
          ? 'Mesajul este salvat pe telefon. Ciorna nu a putut fi curățată; reîncercarea păstrează aceeași trimitere.'
          : 'Mesajul nu a putut fi salvat. Verifică sesiunea și încearcă din nou.',
      );
    }
  }

  const retry = useCallback(
    ({ clientMessageId, retryKind }: ConversationMessage) => {
      showError(null);
      // A message without a retryKind takes its kind from the address: 'field' when that has a
      // subject, otherwise 'reply'.
      requeueConversationText(clientMessageId!, retryKind ?? (address.subject ? 'field' : 'reply')).then(
        showAndDeliver,
        () => showError('Mesajul nu a putut fi repus în coadă.'),
      );
    },
    [address, showAndDeliver],
  );

  const { isBusy: isTakingPhoto, run: runPhoto } = useOneAtATime();
  const isDraftReady = draft.value !== null && draft.status === 'saved';
  const isFree = isWritable(view) && !isSending && !isTakingPhoto;
  const destination = mediaDestinationOf(address, view, draft.value?.context);
  // The refresh here is silent once the screen has closed, because storing a photo or a note may
  // outlast it.
  const link = { ...screen, worker, refresh: async () => (isCurrent() ? refresh() : undefined) };
  // Waits for a saved draft whose link is settled, because the destination is worked out from the
  // draft's context. While a text is being sent or a photo taken this is null, and so neither a
  // photo nor a new note can begin.
  const capture: Capture | null =
    isFree && isDraftReady && draft.isLinked && view && destination
      ? { ...link, destination, replyToMessageId: view.replyToMessageId, isProof: asksForProof(view) }
      : null;
  // A boolean instead of the view itself, so that the effect below does not run again with every
  // refresh that replaces the view.
  const isLoaded = view !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was left behind is taken up once, and shown then
  useEffect(() => {
    if (isLoaded) void sendLeftPhoto(link);
  }, [isLoaded]);
  const voice = useVoiceNote(capture);
  const isCapturing = voice.isRecording || voice.isSaving || isTakingPhoto;

  const [viewer] = useState(() => new MediaViewer(screen));
  useEffect(() => () => viewer.close(), [viewer]);
  const { openingId, photoUri } = useStore(viewer.store);
  // Stands back while a photo is open or a note is being recorded; during a recording the back key
  // goes to leave() below, which asks first.
  useGuardedBackKey(draft, !photoUri && !voice.isRecording);

  async function leave(): Promise<void> {
    // Nothing is stopped here: once the screen is left, the cleanup in useVoiceNote abandons the
    // recording.
    if (voice.isRecording && (await alertService.show(GIVES_UP_NOTE)) !== 1) return;
    await draft.leave();
  }
  useBackKeyWhile(voice.isRecording, leave);

  return {
    ...held,
    isOffice: address.isOffice,
    end,
    error,
    draft,
    hasDraft: conversationKey !== null,
    isSending,
    send: () => run(send),
    retry,
    leave,
    voice,
    isTakingPhoto,
    takePhoto(): void {
      if (capture) void runPhoto(() => takeConversationPhoto(capture));
    },
    viewer,
    openingId,
    photoUri,
    hasMediaDestination: destination !== null,
    can: {
      type: draft.value !== null && isWritable(view) && !voice.isRecording,
      sendOnceSaved: !!draft.value?.text.trim() && isFree && !voice.isRecording && draft.status !== 'error',
      link: !draft.value?.submission && !isSending && !isCapturing,
      unlink: !isCapturing,
      // A recording can always be ended.
      record: voice.isRecording || (capture !== null && !voice.isSaving),
      takePhoto: capture !== null && !isCapturing,
    },
  };
}
