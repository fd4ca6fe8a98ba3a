/*
 * Carries one request over `fetch` and reads the body in the kind asked for.
 */
import type { Bodies, Transport } from './client';

export const fetchTransport: Transport = async ({ method, url, headers, body, signal }, kind, onHead) => {
  const response = await fetch(url, { method, headers, body: body as BodyInit | undefined, signal });
  const received: Record<string, string> = {};
  response.headers.forEach((value, name) => {
    received[name.toLowerCase()] = value;
  });
  const head = { status: response.status, ok: response.ok, url: response.url || url, headers: received };
  // Told before the body is read: when `client.ts` finds a wrong length here, its abort still
  // stops the download.
  onHead(head);
  const content = kind === 'text' ? await response.text() : new Uint8Array(await response.arrayBuffer());
  return { head, body: content as Bodies[typeof kind] };
};
