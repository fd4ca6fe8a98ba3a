/*
 * Lists the JSON files of the phone's backup folder with their sizes; a missing folder gives an
 * empty list.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

/** The encrypted backups among the application's documents, newest first. */
export function listBackupFiles(phoneFolder: string): { name: string; bytes: number }[] {
  const folder = join(phoneFolder, 'documents', 'offline-recovery-backups');
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith('.json')) : [];
  // The order is by name, backwards; a file that vanishes meanwhile counts 0 bytes.
  return names
    .sort()
    .reverse()
    .map((name) => ({ name, bytes: statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0 }));
}
