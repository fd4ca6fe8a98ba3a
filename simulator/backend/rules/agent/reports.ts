/*
 * Takes in batches of command receipts and phone events, one item at a time. `ingestEach` gives
 * the taker a context whose writer can be undone, so a refused item leaves the others standing.
 * Both takers look for the item's id among the worker's rows before they write, so an item sent
 * again is counted as deduplicated and has no second effect.
 */
import { type Infer, v } from 'convex/values';
import { refusal } from '../../define';
import type { FieldContext } from '../../fieldWork/feature';
import * as features from '../../fieldWork/features';
import { ownerOf } from './access';
import { alone } from './alone';
import { noteMessageReached } from './threads';

export const sentReceipt = v.object({
  receiptId: v.string(),
  commandId: v.string(),
  type: v.union(v.literal('persisted'), v.literal('succeeded'), v.literal('failed'), v.literal('deferred')),
  occurredAt: v.number(),
  details: v.any(),
});

export const sentEvent = v.object({
  eventId: v.string(),
  type: v.union(v.literal('task_worker_event'), v.literal('notification_opened')),
  occurredAt: v.number(),
  details: v.record(v.string(), v.any()),
});

declare module '../../schema' {
  interface Tables {
    agentEvents: OfWorker & Infer<typeof sentEvent>;
  }
}

type Taken = 'accepted' | 'deduplicated';

/** Accounts for every item of a batch: taken, known already, or refused with a reason. */
export function ingestEach<Id extends string, Item extends Record<Id, string>>(
  context: FieldContext,
  items: readonly Item[],
  id: Id,
  take: (context: FieldContext, item: Item) => Taken,
) {
  // A batch with one new item, one known and one refused gives 1, 1 and a single entry with the
  // refused item's id and reason.
  const answer = { accepted: 0, deduplicated: 0, rejected: [] as Record<string, string>[] };
  for (const item of items) {
    const outcome = alone(context.db, (db) => take({ ...context, db }, item));
    if ('refused' in outcome) answer.rejected.push({ [id]: item[id], reason: outcome.refused });
    else answer[outcome.value] += 1;
  }
  return answer;
}

export function takeReceipt({ db, worker }: FieldContext, receipt: Infer<typeof sentReceipt>): Taken {
  const command = db.get('agentCommands', receipt.commandId);
  // An unknown command gives undefined here, which is not the worker's id either, so it is refused
  // just like another worker's command.
  if (command?.workerId !== worker._id) throw refusal('command_not_found', 'The worker has no such command');
  if (db.first('agentReceipts', (one) => one.workerId === worker._id && one.receiptId === receipt.receiptId)) {
    return 'deduplicated';
  }
  db.insert('agentReceipts', { ...ownerOf(worker), ...receipt });
  if (receipt.type === 'succeeded' && command.commandType === 'present_message_v1') {
    noteMessageReached(db, worker._id, command.payload.messageId, 'delivered');
  }
  return 'accepted';
}

export function takeEvent(context: FieldContext, event: Infer<typeof sentEvent>): Taken {
  const { db, worker } = context;
  const { eventId, occurredAt, details } = event;
  if (db.first('agentEvents', (one) => one.workerId === worker._id && one.eventId === eventId)) return 'deduplicated';
  const required = (name: string): string => {
    if (typeof details[name] !== 'string' || !details[name]) throw refusal('event_invalid', `The event has no ${name}`);
    return details[name];
  };
  if (event.type === 'notification_opened') {
    noteMessageReached(db, worker._id, required('messageId'), 'seen');
  } else {
    // Both names are read before a feature runs, so an incomplete event reaches none of them.
    const taskEvent = { eventId, taskId: required('taskId'), eventType: required('eventType'), occurredAt, details };
    for (const feature of Object.values(features)) feature.onTaskEvent?.(context, taskEvent);
  }
  // A feature that refuses ends the method before this line, so the event is not remembered and
  // the phone can send the same id again.
  db.insert('agentEvents', { ...ownerOf(worker), ...event });
  return 'accepted';
}
