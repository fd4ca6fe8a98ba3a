import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import { lastingSecret } from '@/utils/lastingSecret';
import { isWaitOver } from '@/utils/time';
import { demand } from '../formats';
import { listAutomaticBackupFiles, pruneAutomaticBackups, writeEncryptedBackupFile } from './backupFiles';
import { buildPayload } from './capture';
import { randomHex } from './cipher';

const LAST_RUN_KEY = '@offline_v2_auto_backup_last_run_v1';
const passphraseOfFiles = lastingSecret(secureStore, 'offline_v2_auto_backup_passphrase_v1');
const SHORTEST_PASSPHRASE = 32;

export interface AutomaticBackupOptions {
  force?: boolean;
  minIntervalMs?: number;
  keepLatest?: number;
}

export interface AutomaticBackupResult {
  created: boolean;
  filePath: string | null;
  createdAt: number | null;
  prunedFiles: string[];
}

const hasFiles = async () => (await listAutomaticBackupFiles()).length > 0;

/** The only key to the existing files. A store that cannot be read is a failure, never a reason for a new one. */
export async function getAutomaticBackupPassphrase({ refuseRotationIfExistingBackups = false } = {}): Promise<string> {
  const stored = (await passphraseOfFiles.read(hasFiles))?.trim() ?? '';
  if (stored.length >= SHORTEST_PASSPHRASE) return stored;
  demand(
    !refuseRotationIfExistingBackups || !(await hasFiles()),
    'Automatic backup passphrase missing from SecureStore; refusing to rotate key while restored automatic backups exist.',
  );
  const passphrase = randomHex(32);
  await passphraseOfFiles.write(passphrase);
  return passphrase;
}

export async function backUpIfDue(options: AutomaticBackupOptions): Promise<AutomaticBackupResult> {
  const { force = false, minIntervalMs = 86_400_000, keepLatest = 2 } = options;
  const lastRun = Number(await keyValue.getItem(LAST_RUN_KEY).catch(() => null));
  const isRecent = lastRun > 0 && !isWaitOver({ since: lastRun, lengthMs: minIntervalMs });
  if (isRecent && !force) return { created: false, filePath: null, createdAt: null, prunedFiles: [] };

  const payload = await buildPayload({ strictOfflineV2: true });
  const passphrase = await getAutomaticBackupPassphrase({ refuseRotationIfExistingBackups: true });
  const { filePath, createdAt } = await writeEncryptedBackupFile(payload, passphrase, 'auto_backup');
  await keyValue.setItem(LAST_RUN_KEY, String(createdAt));
  return { created: true, filePath, createdAt, prunedFiles: await pruneAutomaticBackups(Math.max(1, keepLatest)) };
}
