import { fromPlainError } from '@/platform/simulated/protocol';
import { decode, encode } from '@/platform/simulated/wire';
import type { Controls } from '../../backend';
import type { PanelAnswer, RemoteControl } from '../../phone/panelLink';
import type { Ledger } from '../ledger';

type RemoteBackend = {
  [Name in keyof Controls]: (...args: Parameters<Controls[Name]>) => Promise<ReturnType<Controls[Name]>>;
};

let connection: Promise<WebSocket> | null = null;
let lastId = 0;
const waiting = new Map<number, { done(value: unknown): void; fail(error: Error): void }>();

function connect(): Promise<WebSocket> {
  return new Promise((open, fail) => {
    const socket = new WebSocket(`ws://${location.host}/phone/panel`);
    socket.onopen = () => open(socket);
    socket.onmessage = ({ data }) => {
      const { id, value, error } = decode<PanelAnswer>(data);
      if (error) waiting.get(id)?.fail(fromPlainError(error));
      else waiting.get(id)?.done(value);
      waiting.delete(id);
    };
    socket.onclose = () => {
      connection = null;
      const gone = new Error('The simulator is not running');
      fail(gone);
      for (const { fail: failOne } of waiting.values()) failOne(gone);
      waiting.clear();
    };
  });
}

async function askPhone(part: string, operation: string, args: unknown[]): Promise<unknown> {
  connection ??= connect();
  const socket = await connection;
  return new Promise((done, fail) => {
    lastId += 1;
    waiting.set(lastId, { done, fail });
    socket.send(encode({ id: lastId, part, operation, args }));
  });
}

const membersBy = <Member>(member: (name: string) => Member) =>
  new Proxy({}, { get: (_, name) => member(String(name)) });

/** `phone.network.disconnect()`, as in the process that the phone runs in. */
export const phone = membersBy((part) =>
  membersBy(
    (operation) =>
      (...args: unknown[]) =>
        askPhone(part, operation, args),
  ),
) as RemoteControl;

export const backend = membersBy((name) => async (argument: unknown = {}) => {
  const response = await fetch(`/control/${name}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(argument),
  });
  const { value, error } = await response.json();
  if (error) throw new Error(error);
  return value;
}) as RemoteBackend;

export async function readLedger(): Promise<Ledger | { error: string }> {
  return (await fetch('/panel/ledger')).json();
}
