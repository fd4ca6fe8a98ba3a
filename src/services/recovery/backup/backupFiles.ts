import { files } from '#platform/files';
import { phoneTime } from '@/utils/time';
import { demand } from '../formats';
import { encryptPayload, randomHex } from './cipher';
import type { LocalBackupPayload } from './payload';

const AUTOMATIC_NAME = /^auto_backup_(\d+)_[0-9a-f]+\.json$/i;

export interface LocalBackupFileResult {
  backupId: string;
  filePath: string;
  createdAt: number;
  asyncKeys: number;
  containsOfflineV2: boolean;
}

async function ensureBackupDir(): Promise<string> {
  const documents = files.documentsDirectory();
  demand(documents, 'documentDirectory indisponibil pentru backup local.');
  const folder = `${documents}offline-recovery-backups/`;
  await files.makeDirectory(folder);
  return folder;
}

export async function writeEncryptedBackupFile(
  payload: LocalBackupPayload,
  passphrase: string,
  kind: 'auto_backup' | 'backup',
): Promise<LocalBackupFileResult> {
  const envelope = await encryptPayload(payload, passphrase);
  const { createdAt, asyncStorage, offlineV2 } = payload;
  const backupId = `${kind}_${createdAt}_${randomHex(4)}`;
  const filePath = `${await ensureBackupDir()}${backupId}.json`;
  await files.writeText(filePath, JSON.stringify(envelope));
  return {
    backupId,
    filePath,
    createdAt,
    asyncKeys: Object.keys(asyncStorage).length,
    containsOfflineV2: offlineV2 !== null,
  };
}

/**
 * Newest first; those that a clock dated ahead go last, or every later one would be pruned for them. A folder that cannot
 * be listed is a failure: it may well hold backups.
 */
export async function listAutomaticBackupFiles(): Promise<string[]> {
  const folder = await ensureBackupDir();
  const now = phoneTime.now();
  const isDatedAhead = (name: string) => Number(Number(AUTOMATIC_NAME.exec(name)?.[1]) > now);
  return (await files.list(folder))
    .filter((name) => AUTOMATIC_NAME.test(name))
    .sort((a, b) => isDatedAhead(a) - isDatedAhead(b) || (a.toLowerCase() < b.toLowerCase() ? 1 : -1))
    .map((name) => folder + name);
}

/** Answers what it deleted. A file that cannot be deleted is left for the next time. */
export async function pruneAutomaticBackups(keep: number): Promise<string[]> {
  const surplus = (await listAutomaticBackupFiles()).slice(Math.max(0, keep));
  const removals = await Promise.allSettled(surplus.map((path) => files.remove(path)));
  return surplus.filter((_, index) => removals[index]!.status === 'fulfilled');
}
