import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

let folder: string | null = null;

/** The phone's storage: one folder, named by ORVANTA_PHONE_DIR, else a new one that goes with the process. */
export function phoneFolder(): string {
  if (folder) return folder;
  const named = process.env.ORVANTA_PHONE_DIR;
  if (named) {
    folder = named;
  } else {
    const temporary = mkdtempSync(join(tmpdir(), 'orvanta-phone-'));
    process.once('exit', () => rmSync(temporary, { recursive: true, force: true }));
    folder = temporary;
  }
  for (const part of ['databases', 'documents', 'keyValue', 'secure']) {
    mkdirSync(join(folder, part), { recursive: true });
  }
  return folder;
}

export function phonePath(...parts: string[]): string {
  return join(phoneFolder(), ...parts);
}
