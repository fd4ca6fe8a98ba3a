/*
 * Receives the texts and files that the application shares and keeps their content in memory for
 * inspection. Both kinds pass through `open`, which can be told to fail and gives each share a
 * number; the controls list the shares and fetch content by that number.
 */
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { PhoneServices } from '@/platform/simulated/protocol';

const KEPT_SHARES = 20;
/** What Android carries from one application to another; it counts two bytes a letter. */
const LARGEST_PARCEL_BYTES = 1024 * 1024;

interface Shared {
  title: string;
  /** Null for a text. */
  fileName: string | null;
  mimeType: string;
}

/** What the application handed to other applications. */
export function createShareSheet() {
  let shares: (Shared & { number: number; content: Buffer })[] = [];
  let isFailing = false;

  const open = (shared: Shared, content: Buffer) => {
    if (isFailing) throw new Error('Failed to open share dialog');
    // Numbers go on from the newest share and aren't reused. After 21 shares, 21 down to 2 remain,
    // and asking for number 1 throws.
    shares = [{ ...shared, number: (shares[0]?.number ?? 0) + 1, content }, ...shares].slice(0, KEPT_SHARES);
  };
  const contentOf = (number: number) => {
    const found = shares.find((one) => one.number === number);
    if (!found) throw new Error(`Nothing shared has the number ${number}`);
    return found.content;
  };
  const service: PhoneServices['share'] = {
    async shareText({ title, message }) {
      // `length` counts UTF-16 units: 524,288 of them make exactly 1,048,576 bytes and are
      // refused, while 524,287 pass.
      if (2 * message.length >= LARGEST_PARCEL_BYTES) throw new Error('Failed to open share dialog');
      open({ title, fileName: null, mimeType: 'text/plain' }, Buffer.from(message));
    },
    async shareFile({ title, uri, mimeType }) {
      const path = fileURLToPath(uri);
      // The file is read whole at this moment, so changing or deleting it later doesn't touch the
      // share. A file that can't be read fails here, before `open` runs.
      open({ title, fileName: basename(path), mimeType }, await readFile(path));
    },
  };
  return {
    service,
    control: {
      /** Newest first. */
      shared: () => shares.map(({ content, ...shared }) => ({ ...shared, byteLength: content.length })),
      bytesOf: (number: number) => new Uint8Array(contentOf(number)),
      textOf: (number: number) => contentOf(number).toString('utf8'),
      isFailing: () => isFailing,
      setFailing(next: boolean) {
        isFailing = next;
      },
    },
  };
}
