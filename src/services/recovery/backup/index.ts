import { createChain } from '@/utils/async';
import {
  type AutomaticBackupOptions,
  type AutomaticBackupResult,
  backUpIfDue,
  getAutomaticBackupPassphrase,
} from './automatic';
import { type LocalBackupFileResult, listAutomaticBackupFiles, writeEncryptedBackupFile } from './backupFiles';
import { buildPayload } from './capture';
import { importEncryptedBackup } from './import';

/** Encrypted copies of the ledger on the phone itself, against damage to its database. */
export class LocalRecoveryBackupService {
  /** The passphrase is made once, each run sees when the one before it ran, and two would write into one file. */
  private readonly inTurn = createChain();

  readonly getAutomaticBackupPassphrase = getAutomaticBackupPassphrase;
  readonly listAutomaticBackupFiles = listAutomaticBackupFiles;
  readonly importEncryptedBackup = importEncryptedBackup;

  /** At most one a day; the newest two remain. */
  createAutomaticBackupIfDue(options: AutomaticBackupOptions = {}): Promise<AutomaticBackupResult> {
    return this.inTurn(() => backUpIfDue(options));
  }

  exportEncryptedBackup(passphrase: string): Promise<LocalBackupFileResult> {
    return this.inTurn(async () =>
      writeEncryptedBackupFile(await buildPayload({ strictOfflineV2: true }), passphrase, 'backup'),
    );
  }
}

export const localRecoveryBackupService = new LocalRecoveryBackupService();
