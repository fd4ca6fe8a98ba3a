/*
 * Lets the office read a worker's threads, answer in them, mark them as seen and close them. The
 * thread on display is derived on each render from the user's choice and the threads just read, so
 * a choice that no longer exists falls back by itself. Messages, buttons and the answer form all
 * depend on that one thread.
 */
import { useState } from 'react';
import type { OfficeAnswerKind } from '../../../backend/controls/conversations';
import { dayOf, timeOf } from '../format';
import { backend } from '../links';
import { Card, Lines, Select, TextEntry } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

const KINDS = { text: 'A text', voice: 'A voice note', photo: 'A photo', proof_request: 'A request for a proof photo' };
/**
 * An option value that is no thread's id. Looking it up finds no thread, so the answer is sent
 * with an undefined `threadId`.
 */
const NEW_THREAD = 'new';

/**
 * Anything that is not a photo is rendered as audio, so a further media kind with a url needs its
 * own branch here.
 */
function Attachment({ url, mediaKind }: { url: string; mediaKind: string }) {
  if (mediaKind === 'photo') return <img src={url} alt="Attached to the message" width={200} />;
  // biome-ignore lint/a11y/useMediaCaption: nobody has written a voice note down
  return <audio src={url} controls preload="metadata" aria-label="The voice note" />;
}

export function ConversationsCard({ workerId, act }: CardProps) {
  const [chosenId, choose] = useState<string | null>(null);
  const [kind, setKind] = useState<OfficeAnswerKind>('text');
  const { value: threads } = useReading(() => backend.listThreads({ workerId }));
  if (!threads) return null;

  // An office thread is one without a `subjectType`. While one is active, no new conversation is
  // offered; closing it brings the option back.
  const hasOfficeThread = threads.some(({ subjectType, state }) => !subjectType && state === 'active');
  const options: Record<string, string> = Object.fromEntries([
    ...threads.map(({ _id, title, state }) => [_id, state === 'closed' ? `${title} (closed)` : title]),
    ...(hasOfficeThread ? [] : [[NEW_THREAD, 'A new conversation']]),
  ]);
  // The options are never empty, which is what the `!` relies on: with no threads there is no
  // office thread either, so the new conversation is listed. If 'new' was chosen and an active
  // office thread has since appeared, 'new' is gone from the options and the first entry is shown.
  const shownId = chosenId && chosenId in options ? chosenId : Object.keys(options)[0]!;
  const thread = threads.find(({ _id }) => _id === shownId);

  // `toReversed` returns a copy, so the array held by the reading keeps its order. A message
  // counts as good in any status but 'queued' and 'failed'.
  const lines = (thread?.messages ?? []).toReversed().map((message) => ({
    key: message._id,
    title: message.body,
    detail: `${message.direction === 'inbound' ? 'The worker' : 'The office'}, ${dayOf(message.createdAt)} ${timeOf(message.createdAt)}`,
    state: message.status,
    isGood: message.status !== 'queued' && message.status !== 'failed',
    buttons: message.url && <Attachment url={message.url} mediaKind={message.mediaKind} />,
  }));

  // A new conversation has no thread, hence no state: the seen and close buttons, which need an
  // id, stay hidden, while the answer form appears because undefined is not 'closed'.
  return (
    <Card title="Conversations">
      <Select<string> label="Thread" value={shownId} options={options} onChoose={choose} />
      {thread?.state === 'active' && (
        <div className="buttons">
          <button type="button" onClick={() => act(() => backend.markThreadSeen({ threadId: thread._id }))}>
            Mark as seen
          </button>
          <button type="button" onClick={() => act(() => backend.closeThread({ threadId: thread._id }))}>
            Close the thread
          </button>
        </div>
      )}
      {thread?.state !== 'closed' && (
        <>
          <Select<OfficeAnswerKind> label="Answer with" value={kind} options={KINDS} onChoose={setKind} />
          <TextEntry
            label="Answer"
            initial="Am primit, mulțumim."
            onSend={(body) => act(() => backend.answerWorker({ workerId, threadId: thread?._id, kind, body }))}
          />
        </>
      )}
      <Lines title="Messages" lines={lines} none="Nobody has written yet." />
    </Card>
  );
}
