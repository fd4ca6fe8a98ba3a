/*
 * Makes one automatic backup in a phone process of its own, which can be killed while writing, and
 * reports what the folder then holds.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { localRecoveryBackupService } from '.';

interface Run {
  minIntervalMs?: number;
  /** By Android, while the file is being written. */
  isKilled?: boolean;
}

export async function backUp({ minIntervalMs, isKilled }: Run) {
  const death = { store: 'files', operation: 'write', matching: 'unfinished', after: 2, effect: 'die' } as const;
  if (isKilled) phone.storage.setFaults([death]);
  const { created } = await localRecoveryBackupService.createAutomaticBackupIfDue({ minIntervalMs });
  const names = await files.list(`${files.documentsDirectory()}offline-recovery-backups/`);
  // The greedy pattern cuts from the first digit to the last dot: `auto_backup_17.json` becomes
  // `auto_backup_.json`.
  return { created, names: names.map((name) => name.replace(/\d.*\./, '.')) };
}
