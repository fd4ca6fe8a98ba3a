/*
 * Lets another process work the phone's controls over a web socket. A message names a part and an
 * operation, and the answer goes back under the same `id`, with either a value or an error.
 * `RemoteControl` types the caller's side of it.
 */
import type { WebSocket } from 'ws';
import { type PlainError, toPlainError } from '@/platform/simulated/protocol';
import { decode, encode } from '@/platform/simulated/wire';
import type { Phone } from './index';

type Control = Phone['control'];

/** The phone's controls from another process: the same operations, each answering later. */
export type RemoteControl = {
  [Part in keyof Control]: {
    [Operation in keyof Control[Part]]: Control[Part][Operation] extends (...args: infer Args) => infer Answer
      ? (...args: Args) => Promise<Awaited<Answer>>
      : never;
  };
};

/** One operation, e.g. `{ id: 1, part: 'network', operation: 'disconnect', args: [] }`. */
export interface PanelRequest {
  id: number;
  part: string;
  operation: string;
  args: unknown[];
}

export interface PanelAnswer {
  id: number;
  value?: unknown;
  error?: PlainError;
}

export function servePanel(phone: Phone, socket: WebSocket): void {
  const control = phone.control as unknown as Record<string, Record<string, (...args: unknown[]) => unknown>>;
  const answer = async ({ id, part, operation, args }: PanelRequest): Promise<PanelAnswer> => {
    try {
      // Own properties only, so that inherited names such as `toString` are not taken for a part
      // or an operation.
      const exists = Object.hasOwn(control, part) && Object.hasOwn(control[part]!, operation);
      if (!exists) throw new Error(`The phone has no control ${part}.${operation}`);
      return { id, value: await control[part]![operation]!(...args) };
    } catch (error) {
      return { id, error: toPlainError(error) };
    }
  };
  // Requests are not queued. A quick operation may be answered before a slow one that came
  // earlier, so the caller has to match answers by `id`.
  socket.on('message', async (text) => socket.send(encode(await answer(decode<PanelRequest>(String(text))))));
}
