import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import { lastingSecret } from '@/utils/lastingSecret';
import { isWaitOver, phoneTime } from '@/utils/time';
import { demand } from '../formats';
import {
  listAutomaticBackupFiles,
  pruneAutomaticBackups,
  removeUnfinishedBackup,
  writeEncryptedBackupFile,
} from './backupFiles';
import { buildPayload } from './capture';
import { randomHex } from './cipher';

const LAST_RUN_KEY = '@offline_v2_auto_backup_last_run_v1';
/** Of a run that has not ended, or whose process died in it. */
const LAST_TRY_KEY = '@offline_v2_auto_backup_last_try_v1';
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
  const isRecent = async (key: string) => {
    const last = Number(await keyValue.getItem(key).catch(() => null));
    return last > 0 && !isWaitOver({ since: last, lengthMs: minIntervalMs });
  };
  // A phone that is too small for it would be killed again with each of its passes, and needs its room for attendance.
  const wasKilled = await isRecent(LAST_TRY_KEY);
  if (wasKilled) await removeUnfinishedBackup();
  if (!force && (wasKilled || (await isRecent(LAST_RUN_KEY)))) {
    return { created: false, filePath: null, createdAt: null, prunedFiles: [] };
  }

  await keyValue.setItem(LAST_TRY_KEY, String(phoneTime.now()));
  const { filePath, createdAt } = await writeBackup().finally(() => keyValue.removeItem(LAST_TRY_KEY));
  await keyValue.setItem(LAST_RUN_KEY, String(createdAt));
  return { created: true, filePath, createdAt, prunedFiles: await pruneAutomaticBackups(Math.max(1, keepLatest)) };
}

async function writeBackup() {
  const payload = await buildPayload({ strictOfflineV2: true });
  const passphrase = await getAutomaticBackupPassphrase({ refuseRotationIfExistingBackups: true });
  return writeEncryptedBackupFile(payload, passphrase, 'auto_backup');
}
