/*
 * Queues the office's commands for a worker's phone, cancels them, and answers a phone's pull with
 * a page in order of sequence. New commands and cancellations draw their numbers from the same
 * table, so a phone whose cursor has passed a command still meets its cancellation later. A
 * command drops out of the pull once a receipt reports its success or failure. The pull itself
 * writes nothing.
 */
import { refusal } from '../../define';
import type { Document, Reader, Writer } from '../../store';
import { changesAfter, cursorAfter, nextSequence } from './cursors';

export type ReceiptType = 'persisted' | 'succeeded' | 'failed' | 'deferred';

/** What the office can have a phone do. A `body` is what the worker reads in the notice. */
export type Command =
  | { commandType: 'refresh_context_v1'; payload: { sections?: string[]; reason?: string } }
  | { commandType: 'request_health_snapshot_v1'; payload: { fields?: string[] } }
  | { commandType: 'present_message_v1'; payload: Notice & { messageId: string; threadId: string } }
  | { commandType: 'present_task_v1'; payload: Notice & { taskId: string } }
  | { commandType: 'present_document_v1'; payload: Notice & { documentId: string; signIntentId: string } };

interface Notice {
  title?: string;
  body: string;
  senderLabel?: string;
}

export type NewCommand = Command & { notBefore?: number; expiresAt?: number };

declare module '../../schema' {
  interface Tables {
    agentCommands: OfWorker &
      NewCommand & {
        /** Its place among the changes that phones pull. A cancellation gives it a new one. */
        sequence: number;
        cancellation?: { cancelledAt: number; reasonCode: string; reason: string | null };
      };
    agentReceipts: OfWorker & {
      receiptId: string;
      commandId: string;
      type: ReceiptType;
      occurredAt: number;
      details: unknown;
    };
    agentManifests: OfWorker & { deviceId: string; supportedCommandTypes: string[]; published: unknown };
  }
}

type StoredCommand = Document<'agentCommands'>;

/** The worker's phone gets it with its next pull. */
export function sendCommand(db: Writer, workerId: string, command: NewCommand): StoredCommand {
  const worker = db.get('workers', workerId);
  if (!worker) throw refusal('worker_not_found', `There is no worker ${workerId}`);
  // The number is one above the highest among all workers' commands, so a single worker's numbers
  // can have gaps: after a 7 for somebody else, this command gets 8.
  const sequence = nextSequence(db.all('agentCommands'));
  return db.insert('agentCommands', { ...command, companyId: worker.companyId, workerId, sequence });
}

/** The first cancellation stands. */
export function cancelCommand(db: Writer, commandId: string, now: number, reason: string | null = null): void {
  const command = db.get('agentCommands', commandId);
  if (!command) throw refusal('command_not_found', `There is no command ${commandId}`);
  // Leaving here keeps the first time and reason, and also the sequence, so the phone is not told
  // a second time.
  if (command.cancellation) return;
  db.patch('agentCommands', commandId, {
    sequence: nextSequence(db.all('agentCommands')),
    cancellation: { cancelledAt: now, reasonCode: 'cancelled_by_office', reason },
  });
}

export const manifestOf = (db: Reader, workerId: string, deviceId: string) =>
  db.first('agentManifests', (one) => one.workerId === workerId && one.deviceId === deviceId);

function openCommandsOf(db: Reader, workerId: string): StoredCommand[] {
  // Only these two types finish a command. After "persisted" or "deferred" it stays among those
  // that a pull can return.
  const results = db.all('agentReceipts', (one) => one.workerId === workerId && /^(succeeded|failed)$/.test(one.type));
  const finished = new Set(results.map(({ commandId }) => commandId));
  // A finished command is left out even if it is cancelled afterwards, so no tombstone travels for
  // it.
  return db.all('agentCommands', (one) => one.workerId === workerId && !finished.has(one._id));
}

interface Pull {
  workerId: string;
  deviceId: string;
  supportedCommandTypes: string[];
  cursor?: string;
  limit: number;
  isEnabled: boolean;
}

/** Of a cancelled command only the tombstone travels: on a page of its own the command would run before it. */
export function pullCommands(db: Reader, { workerId, deviceId, cursor, limit, isEnabled, ...asked }: Pull) {
  const manifest = manifestOf(db, workerId, deviceId);
  // A type counts only if both this request and the stored manifest name it. Without a manifest
  // none does.
  const supported = asked.supportedCommandTypes.filter((type) => manifest?.supportedCommandTypes.includes(type));
  // Without a manifest, or while disabled, the page is empty and the cursor comes back as it was
  // sent.
  const { page: due } = changesAfter(manifest && isEnabled ? openCommandsOf(db, workerId) : [], cursor, limit);
  // A cancelled command never blocks, since its tombstone does not ask the phone to run that type.
  const blocked = due.find((one) => !one.cancellation && !supported.includes(one.commandType));
  // The page ends before the blocked command, so the cursor cannot pass it and later commands wait
  // behind it. Of 4, 5 and 6 with 5 unsupported, only 4 travels and the next cursor is "4".
  const page = blocked ? due.slice(0, due.indexOf(blocked)) : due;
  const statusWithManifest = blocked ? 'unsupported_command' : 'ready';
  return {
    commands: page
      .filter(({ cancellation }) => !cancellation)
      .map(({ _id, _creationTime, commandType, payload, notBefore = null, expiresAt = null }) => ({
        commandId: _id,
        commandType,
        payload,
        createdAt: _creationTime,
        notBefore,
        expiresAt,
      })),
    cancellations: page.flatMap(({ _id, cancellation }) =>
      cancellation ? [{ tombstoneId: `tombstone:${_id}`, commandId: _id, commandKey: _id, ...cancellation }] : [],
    ),
    negotiation: {
      status: manifest ? statusWithManifest : 'manifest_required',
      supportedCommandTypes: supported,
      blockedCommand: blocked
        ? {
            commandId: blocked._id,
            commandKey: blocked._id,
            commandType: blocked.commandType,
            reason: 'unsupported_command_type',
          }
        : null,
    },
    nextCursor: cursorAfter(page, cursor),
  };
}
