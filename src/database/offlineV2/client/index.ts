/*
 * Keeps one connection to the ledger and shares it, with two ways to work beside it: a read-only
 * connection and a checked write transaction. Callers of `getDb` wait on one opening sequence,
 * which tells the native side, opens the file and then stores connection and epoch. A revision
 * counter lets a sequence or an isolated transaction notice that the ledger changed hands. With a
 * native lifecycle, a `destroy` that fails keeps its connection aside, and opening is refused
 * until a later `destroy` has closed it.
 */
import { crypto } from '#platform/crypto';
import { device } from '#platform/device';
import { files } from '#platform/files';
import { secureStore } from '#platform/secureStore';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { getIOSLocalRecoveryLifecycle } from '@/services/attendanceCore/iosLocalRecovery/selection';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { attempt } from '@/utils/attempt';
import { runAtomicTransaction } from '../../atomicTransaction';
import type { EncryptedStorageDependencies } from '../../encryptedDatabaseOpener';
import { noteWorkOutOfTurn } from '../../transactionTurns';
import { invalidateNativeLocalRecoveryIfPresentTx } from '../controlRecords';
import { type LegacyTenantScopeDependencies, prepareLegacyTenantScope } from '../legacyOwner';
import { readQuarantineFence } from '../quarantine/fence';
import { OFFLINE_V2_DB_NAME, PRAGMA_STATEMENTS } from '../schema';
import { type AttendanceOpener, createAttendanceOpener } from './attendanceOpener';
import { isOfflineV2EncryptionMigrationEnabledForThisBinary } from './encryptionGate';
import { type IsolatedTransactionOptions, type LedgerHolding, runIsolatedTransaction } from './isolatedTransaction';
import { openLedger } from './openSequence';

export { type AttendanceOpener, OFFLINE_V2_ENCRYPTION_PROFILE } from './attendanceOpener';
export { isOfflineV2EncryptionMigrationEnabledForThisBinary } from './encryptionGate';
export type { IsolatedTransactionOptions } from './isolatedTransaction';

export interface NativeLocalRecoveryLifecycle {
  /** Latches the native side before the ledger changes hands; fails when it cannot. */
  willChange(reason: 'startup' | 'client_destroy'): Promise<unknown>;
}

export interface OfflineV2SqliteClientOptions {
  storage?: () => EncryptedStorageDependencies;
  opener?: AttendanceOpener;
  /** Encrypt a plaintext ledger; what the build decides when absent. */
  migratePlaintext?: boolean;
  /** Also gives the file its database epoch, which isolated transactions need. */
  requireExistingDatabaseForStoredKey?: boolean;
  nativeLocalRecoveryLifecycle?: NativeLocalRecoveryLifecycle;
  legacyTenantScopeDependencies?: LegacyTenantScopeDependencies;
  databaseEpochFactory?: () => string;
  report?(message: string, context: Record<string, unknown>): void;
}

/** Owns the one long-lived connection to the attendance ledger. The first caller opens it, the others share that. */
export class OfflineV2SqliteClient {
  private db: SqliteConnection | null = null;
  private epoch: string | null = null;
  /**
   * Goes up with each new opening and each `destroy`. An opening that started as 1 and was
   * overtaken by a `destroy` finds 2 at its end and gives up its ledger.
   */
  private lifecycleRevision = 0;
  private opening: Promise<void> | null = null;
  /** A sequence that a `destroy` overtook still works on the files: the next one waits for it. */
  private lastSequence: Promise<unknown> = Promise.resolve();
  /**
   * Taken out of use but not yet closed. It stays set when a step of `destroy` fails, so that the
   * next `destroy` finds the connection again.
   */
  private nativeRecoveryPendingClose: SqliteConnection | null = null;
  private readonly storage: () => EncryptedStorageDependencies;
  private readonly opener: AttendanceOpener;

  constructor(private readonly options: OfflineV2SqliteClientOptions = {}) {
    this.storage = options.storage ?? (() => ({ sqlite, fileSystem: files, secureStore, crypto }));
    this.opener = options.opener ?? createAttendanceOpener(this.storage);
  }

  async initialize(): Promise<void> {
    if (this.nativeRecoveryPendingClose) throw new Error('native_local_recovery_close_pending');
    if (this.db) return;
    if (!this.opening) {
      this.lifecycleRevision += 1;
      const sequence = this.lastSequence.then(this.openSequence(this.lifecycleRevision));
      // After a `destroy` a newer opening may fill the field; the comparison keeps the old one
      // from wiping it. A failed opening is cleared too, so the next call tries again.
      const opening = noteWorkOutOfTurn(sequence).finally(() => {
        if (this.opening === opening) this.opening = null;
      });
      this.opening = opening;
      // Only this copy swallows the error: callers of the failed opening still see it, while the
      // next sequence can start.
      this.lastSequence = opening.catch(() => undefined);
    }
    await this.opening;
  }

  async getDb(): Promise<SqliteConnection> {
    if (!this.db) await this.initialize();
    if (!this.db) throw new Error('OfflineV2SqliteClient not initialized');
    return this.db;
  }

  /** Shows the ledger as it stands at this moment. Whoever writes meanwhile need not wait for the reader. */
  readAside<T>(work: (connection: SqliteConnection) => Promise<T>): Promise<T> {
    return noteWorkOutOfTurn(this.readOnConnectionOfItsOwn(work));
  }

  private async readOnConnectionOfItsOwn<T>(work: (connection: SqliteConnection) => Promise<T>): Promise<T> {
    const ledger = await this.getDb();
    const key = await this.opener.keyForFile(ledger.databasePath);
    const connection = await this.storage().sqlite.open(OFFLINE_V2_DB_NAME, { existingOnly: true });
    try {
      // A file that was put in the ledger's place says nothing of it.
      await ledger.assertFileIdentity?.();
      // The key must be applied before the first statement that reads the file. Without a key the
      // file is read as it is.
      if (key) await connection.applyKey(key);
      // `query_only` makes SQLite refuse writes from `work`, and a plain `BEGIN` takes no write
      // lock. No `COMMIT` follows: closing ends a transaction that wrote nothing.
      for (const setting of [...PRAGMA_STATEMENTS, 'PRAGMA query_only = ON', 'BEGIN']) await connection.exec(setting);
      return await work(connection);
    } finally {
      await connection.close();
    }
  }

  /**
   * Does not open the ledger itself: it is refused unless a connection and an epoch are already
   * held.
   */
  withIsolatedExistingLedgerTransaction<T>(options: IsolatedTransactionOptions<T>): Promise<T> {
    return runIsolatedTransaction(
      {
        opener: this.opener,
        currentHolding: (): LedgerHolding => ({
          db: this.db,
          epoch: this.epoch,
          lifecycleRevision: this.lifecycleRevision,
        }),
        readFence: (databasePath) => readQuarantineFence(this.storage().fileSystem, databasePath),
      },
      options,
    );
  }

  /**
   * The fields are emptied before the first wait, so nobody gets a connection that is about to
   * close. With a native lifecycle, the native side is latched first, then the recovery record is
   * invalidated while the ledger is still open, and only then is it closed. If an earlier step
   * fails, the connection stays open and set aside for another `destroy`.
   */
  async destroy(): Promise<void> {
    const lifecycle = this.options.nativeLocalRecoveryLifecycle;
    this.lifecycleRevision += 1;
    const db = this.db ?? this.nativeRecoveryPendingClose;
    if (lifecycle) this.nativeRecoveryPendingClose = db;
    this.db = null;
    this.epoch = null;
    this.opening = null;
    if (lifecycle) {
      await lifecycle.willChange('client_destroy');
      if (db) {
        await runAtomicTransaction(db, 'native_local_recovery_destroy', () =>
          invalidateNativeLocalRecoveryIfPresentTx(db, 'client_destroy'),
        );
      }
    }
    await db?.close();
    if (this.nativeRecoveryPendingClose === db) this.nativeRecoveryPendingClose = null;
  }

  /**
   * The revision is fixed when the sequence is queued, so a `destroy` that comes while it still
   * waits its turn counts as well.
   */
  private openSequence(revision: number): () => Promise<void> {
    const { options } = this;
    return async () => {
      await options.nativeLocalRecoveryLifecycle?.willChange('startup');
      // An option set to `false` stands, since `??` passes over null and undefined only. `===`
      // binds tighter than `??`: without the option, the comparison with iOS decides.
      const ledger = await openLedger({
        opener: this.opener,
        files: this.storage().fileSystem,
        migratePlaintext: options.migratePlaintext ?? isOfflineV2EncryptionMigrationEnabledForThisBinary(),
        requireExistingDatabaseForStoredKey:
          options.requireExistingDatabaseForStoredKey ?? attempt(() => device.os().name) === 'ios',
        latchesNativeRecovery: options.nativeLocalRecoveryLifecycle !== undefined,
        createDatabaseEpoch: options.databaseEpochFactory ?? (() => crypto.randomUuid()),
        proveLegacyOwner: (db, version) => prepareLegacyTenantScope(db, version, options.legacyTenantScopeDependencies),
        report: options.report ?? reportWarning,
      });
      // The `destroy` that raised the counter found no connection in the fields, so this sequence
      // has to close its own.
      if (revision !== this.lifecycleRevision) {
        await ledger.db.close();
        throw new Error('OfflineV2SqliteClient not initialized');
      }
      this.db = ledger.db;
      this.epoch = ledger.epoch;
    };
  }
}

function reportWarning(message: string, context: Record<string, unknown>): void {
  attempt(() => errorReportingService.captureWarning(message, context));
}

export const offlineV2SqliteClient = new OfflineV2SqliteClient({
  nativeLocalRecoveryLifecycle: getIOSLocalRecoveryLifecycle(),
});
