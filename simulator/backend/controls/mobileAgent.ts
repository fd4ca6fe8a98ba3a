/*
 * Sends commands and messages to a worker's phone, pauses its agent and reads back what passed
 * between it and the office. Changes run through `tell`, which ends the transaction first and then
 * pushes, unless `push` is false. The push says only that something waits; the content stays in
 * the store until the phone pulls it.
 */
import { isAgentEnabled } from '../rules/agent/access';
import { cancelCommand, type NewCommand, sendCommand } from '../rules/agent/commands';
import { type OfficeMessage, sendOfficeMessage, threadFor } from '../rules/agent/threads';
import type { Writer } from '../store';
import type { ControlParts } from './parts';
import { workerOf } from './workerOf';

interface ToWorker {
  workerId: string;
  /** Without a push the phone learns of it at its next wake. */
  push?: boolean;
}

/** Has the worker's phone pull what waits for it. */
export function wakePhoneOf({ store, deliverPush }: ControlParts, workerId: string): void {
  // A worker may have several tokens, and each gets the push; without a token nothing is sent.
  for (const { token } of store.read((db) => db.all('pushTokens', (one) => one.workerId === workerId)).value) {
    deliverPush({ token, data: { type: 'mobile_command_available' }, priority: 'high' });
  }
}

export function mobileAgentControls(parts: ControlParts) {
  const { store, now } = parts;
  // Wakes the phone unless told otherwise. An error in `change` leaves before the push.
  const tell = <T>({ workerId, push = true }: ToWorker, change: (db: Writer) => T): T => {
    const answer = store.transact(change);
    if (push) wakePhoneOf(parts, workerId);
    return answer;
  };

  return {
    /** Answers the command's id. */
    sendAgentCommand: ({ command, ...to }: ToWorker & { command: NewCommand }) =>
      tell(to, (db) => sendCommand(db, to.workerId, command)._id),
    /** Into the thread, or into the worker's conversation with the office. */
    sendAgentMessage: ({ workerId, push, threadId, ...message }: ToWorker & OfficeMessage & { threadId?: string }) =>
      tell({ workerId, push }, (db) => {
        // A given thread goes first; without one the office conversation is looked up. An unknown
        // worker fails in `workerOf` before that.
        const thread = threadFor(db, workerOf(db, workerId), threadId ? { threadId } : { destination: 'office' });
        return sendOfficeMessage(db, thread, message, now());
      }),
    cancelAgentCommand: ({ commandId, ...to }: ToWorker & { commandId: string }) =>
      tell(to, (db) => cancelCommand(db, commandId, now())),
    setAgentEnabled: ({ isEnabled, ...to }: ToWorker & { isEnabled: boolean }) =>
      tell(to, (db) => {
        // The row itself is the pause. It is stored under the worker's id, so enabling can remove
        // it without a search.
        if (isEnabled) db.remove('agentPauses', to.workerId);
        else db.insert('agentPauses', { workerId: to.workerId }, to.workerId);
      }),
    /** All that has travelled between the office and the worker, oldest first. */
    readAgent: ({ workerId }: { workerId: string }) =>
      store.read((db) => {
        // Picks the worker's rows in each table below but the receipts, which are matched to their
        // command.
        const isOwn = (row: { workerId: string }) => row.workerId === workerId;
        return {
          isEnabled: isAgentEnabled(db, workerId),
          hasManifest: db.first('agentManifests', isOwn) !== null,
          commands: db.all('agentCommands', isOwn).map((command) => ({
            ...command,
            receipts: db.all('agentReceipts', ({ commandId }) => commandId === command._id),
          })),
          events: db.all('agentEvents', isOwn),
          fieldActions: db.all('agentFieldActions', isOwn),
          messages: db.all('messages', isOwn),
        };
      }).value,
  };
}
