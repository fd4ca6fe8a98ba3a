import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { files } from '#platform/files';
import { phoneTime } from '@/utils/time';
import { demand } from '../formats';
import type { CapturedPayload } from './capture';
import { encryptPayload, randomHex, type SealedPayload } from './cipher';

/** Always the same, so that one that was cut off can be found. */
const UNFINISHED_NAME = 'unfinished.part';
const PIECE_BYTES = 262_144;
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

/** To be called only while none is being written. */
export const removeUnfinishedBackup = async () => files.remove((await ensureBackupDir()) + UNFINISHED_NAME);

export async function writeEncryptedBackupFile(
  payload: CapturedPayload,
  passphrase: string,
  kind: 'auto_backup' | 'backup',
): Promise<LocalBackupFileResult> {
  const sealed = await encryptPayload(payload, passphrase);
  const { createdAt, asyncKeys, containsOfflineV2 } = payload;
  const backupId = `${kind}_${createdAt}_${randomHex(4)}`;
  const folder = await ensureBackupDir();
  const filePath = `${folder}${backupId}.json`;
  const unfinished = folder + UNFINISHED_NAME;
  try {
    await writeInPieces(unfinished, sealed);
    await files.move(unfinished, filePath);
  } catch (error) {
    // On a full phone it would keep the room that attendance needs.
    await files.remove(unfinished).catch(() => undefined);
    throw error;
  }
  return { backupId, filePath, createdAt, asyncKeys, containsOfflineV2 };
}

/** The file is twice as long as what it holds, and the phone's native half would take all of it once more. */
async function writeInPieces(path: string, { envelope, sealed }: SealedPayload): Promise<void> {
  await files.remove(path);
  await files.appendBytes(path, utf8ToBytes(`${JSON.stringify(envelope).slice(0, -1)},"cipherHex":"`));
  for (let start = 0; start < sealed.length; start += PIECE_BYTES) {
    await files.appendBytes(path, utf8ToBytes(bytesToHex(sealed.subarray(start, start + PIECE_BYTES))));
  }
  await files.appendBytes(path, utf8ToBytes('"}'));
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
