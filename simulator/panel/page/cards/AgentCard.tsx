/*
 * Sends messages and commands to a worker's phone and shows what became of them, next to what has
 * arrived from the phone. The form's kind, text and push choice stay in the card's state until
 * `send` turns them into one call to the backend. The reading of the agent is reshaped into two
 * lists of lines, one for each direction. The push choice also goes along when a command is
 * cancelled or the agent is switched on or off.
 */
import { useState } from 'react';
import type { Command } from '../../../backend/rules/agent/commands';
import { dayOf, timeOf } from '../format';
import { backend } from '../links';
import { Card, Lines, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

const KINDS = {
  present_message_v1: 'A message',
  present_task_v1: 'Notice of a task',
  present_document_v1: 'Notice of a document',
  refresh_context_v1: 'Refresh the phone’s data',
  request_health_snapshot_v1: 'Ask for the phone’s health',
} as const;

type Kind = keyof typeof KINDS;

/**
 * A message is ruled out by the type, because it has a call of its own. Refreshing and asking for
 * health carry no payload, so the text is ignored for them.
 */
function commandOf(commandType: Exclude<Kind, 'present_message_v1'>, body: string): Command {
  // The time in base 36 gives each command a new id: 36 ms would be "panel_10". Within one
  // millisecond it would repeat.
  const id = `panel_${Date.now().toString(36)}`;
  if (commandType === 'present_task_v1') return { commandType, payload: { taskId: id, title: body, body } };
  if (commandType === 'present_document_v1')
    return { commandType, payload: { documentId: id, signIntentId: id, body } };
  return { commandType, payload: {} };
}

const when = (instant: number) => `${dayOf(instant)} ${timeOf(instant)}`;

export function AgentCard({ workerId, act }: CardProps) {
  const [kind, setKind] = useState<Kind>('present_message_v1');
  const [body, setBody] = useState('Mâine începem la ora 7.');
  const [push, setPush] = useState(true);
  const { value: agent } = useReading(() => backend.readAgent({ workerId }));
  // Has to come after all the hooks above, which React expects on each render.
  if (!agent) return null;

  // The comparison also narrows the type, so that commandOf can take the kind.
  const send = () =>
    kind === 'present_message_v1'
      ? backend.sendAgentMessage({ workerId, push, body })
      : backend.sendAgentCommand({ workerId, push, command: commandOf(kind, body) });

  // Makes a reversed copy. reverse() would turn the reading itself round, and again on the next
  // render.
  const commands = agent.commands
    .toReversed()
    .map(({ _id, _creationTime, commandType, payload, receipts, cancellation }) => {
      const types = receipts.map(({ type }) => type);
      // Any other receipt leaves the command open, so it can still be cancelled.
      const isOpen = !cancellation && !types.includes('succeeded') && !types.includes('failed');
      // The state lists a cancellation first and then the receipts, as in "cancelled, succeeded".
      // With neither, it reads "not pulled yet". A command without a text takes the name of its
      // kind as title.
      return {
        key: _id,
        title: 'body' in payload ? payload.body : KINDS[commandType],
        detail: `${KINDS[commandType]}, ${when(_creationTime)}`,
        state: [...(cancellation ? ['cancelled'] : []), ...types].join(', ') || 'not pulled yet',
        isGood: types.includes('succeeded'),
        buttons: isOpen && (
          <button
            type="button"
            onClick={() => act(() => backend.cancelAgentCommand({ workerId, push, commandId: _id }))}
          >
            Cancel
          </button>
        ),
      };
    });

  // Three kinds of records are brought into one shape and sorted by time, newest first. `at`
  // serves the sorting and then becomes the detail. The pattern must match the whole state, so
  // "accepted" is good, but "accepted: " with a reason after it is not.
  const arrivals = [
    ...agent.events.map(({ _id, type, occurredAt, details }) => ({
      key: _id,
      at: occurredAt,
      title: type === 'notification_opened' ? 'Opened a notice' : `Task: ${details.eventType}`,
      state: 'accepted',
    })),
    ...agent.fieldActions.map(({ _id, action, status, reasonCode }) => ({
      key: _id,
      at: action.occurredAt,
      title: action.actionType,
      state: reasonCode ? `${status}: ${reasonCode}` : status,
    })),
    ...agent.messages
      .filter(({ direction }) => direction === 'inbound')
      .map(({ _id, createdAt, body: title, status }) => ({ key: _id, at: createdAt, title, state: status })),
  ]
    .sort((one, other) => other.at - one.at)
    .map(({ at, ...line }) => ({ ...line, detail: when(at), isGood: /^(accepted|delivered|seen)$/.test(line.state) }));

  // The text field is there only for the kinds that begin with "present_", the ones that use it,
  // and being required it holds back an empty text.
  return (
    <Card title="Commands to the phone" aside={!agent.hasManifest && 'no phone has reported yet'}>
      <Switch
        label="Commands and messages are on"
        isOn={agent.isEnabled}
        onChange={(isEnabled) => act(() => backend.setAgentEnabled({ workerId, push, isEnabled }))}
      />
      <Switch label="Wake the phone by a push" isOn={push} onChange={setPush} />
      <Select<Kind> label="Command" value={kind} options={KINDS} onChoose={setKind} />
      <form
        className="entry"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          act(send);
        }}
      >
        {kind.startsWith('present_') && (
          <input aria-label="Text" required value={body} onChange={({ target }) => setBody(target.value)} />
        )}
        <button type="submit">Send</button>
      </form>
      <Lines title="Sent" lines={commands} none="Nothing was sent." />
      <Lines title="Arrived" lines={arrivals} none="Nothing has arrived." />
    </Card>
  );
}
