/*
 * Shows what the phone's outboxes hold for one worker. The counts come from the panel's server for
 * all workers and are filtered and grouped here.
 */
import type { OutboxCount } from '../../agentOutboxes';
import { Card, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

async function readOutboxes(): Promise<OutboxCount[]> {
  const answer = await (await fetch('/panel/outboxes')).json();
  // A list of rows has no `error` and passes; an answer that has one is thrown.
  if (answer.error) throw new Error(answer.error);
  return answer;
}

export function AgentOutboxesCard({ workerId }: CardProps) {
  const { value, error } = useReading(readOutboxes);
  const own = value?.filter((row) => row.workerId === workerId) ?? [];
  // One line for each outbox, in the order of first appearance. Counts of 3 done and 1 pending
  // read "3 done, 1 pending" and make it "not all sent".
  const lines = [...new Set(own.map(({ outbox }) => outbox))].map((title) => {
    const counts = own.filter(({ outbox }) => outbox === title);
    const isGood = counts.every(({ state }) => state === 'done');
    const detail = counts.map(({ count, state }) => `${count} ${state.replace('_', ' ')}`).join(', ');
    return { key: title, title, detail, state: isGood ? 'sent' : 'not all sent', isGood };
  });
  return (
    <Card title="The phone’s outboxes" aside={error}>
      <Lines title="For the office" lines={lines} none="The phone holds nothing of this worker." />
    </Card>
  );
}
