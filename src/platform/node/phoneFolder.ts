import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const TEMPORARY = /^orvanta-phone-(\d+)-/;

let folder: string | null = null;

function isRunning(process_: number): boolean {
  try {
    process.kill(process_, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** A killed process cannot clear its folder away, so the next one does. */
export function newTemporaryPhoneFolder(disk = tmpdir()): string {
  for (const name of readdirSync(disk)) {
    const owner = TEMPORARY.exec(name)?.[1];
    if (owner && !isRunning(Number(owner))) rmSync(join(disk, name), { recursive: true, force: true });
  }
  return mkdtempSync(join(disk, `orvanta-phone-${process.pid}-`));
}

/** The phone's storage: one folder, named by ORVANTA_PHONE_DIR, else a new one that goes with the process. */
export function phoneFolder(): string {
  if (folder) return folder;
  // Named for modules that are loaded anew in this process, as tests do.
  process.env.ORVANTA_PHONE_DIR ||= newTemporaryPhoneFolder();
  const named = process.env.ORVANTA_PHONE_DIR;
  for (const part of ['cache', 'databases', 'documents', 'keyValue', 'secure']) {
    mkdirSync(join(named, part), { recursive: true });
  }
  folder = named;
  return named;
}

export function phonePath(...parts: string[]): string {
  return join(phoneFolder(), ...parts);
}
