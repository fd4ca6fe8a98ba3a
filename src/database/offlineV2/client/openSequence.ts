/*
 * Runs one start of the ledger as a fixed sequence: settle an interrupted quarantine, open the
 * file, test it for damage, upgrade the schema, salvage what a quarantined file still holds, and
 * only then confirm the opening. The open handle travels in `prepared`, which is replaced when the
 * first file proves damaged, while `fence` carries what is known of a file that was moved away.
 * Later steps read tables and meta rows that earlier ones bring about, so the order is part of the
 * contract. An error after the first open closes the handle and goes on to the caller.
 */
import type { FileStore } from '#platform/files';
import type { SqliteConnection } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import { runAtomicTransaction } from '../../atomicTransaction';
import type { PreparedEncryptedDatabase } from '../../encryptedDatabaseOpener';
import { closeQuietly } from '../../encryptedDatabaseOpener/connections';
import {
  getOrCreateOfflineV2DatabaseEpoch,
  installRestoreCaptureGuards,
  invalidateNativeLocalRecoveryIfPresentTx,
} from '../controlRecords';
import type { LegacyTenantScopeBinding } from '../legacyOwner';
import { assertMigrationChainIsContinuous } from '../migrations';
import {
  finishInterruptedQuarantine,
  moveToQuarantine,
  readQuarantineFence,
  writeQuarantineFence,
} from '../quarantine/fence';
import { readIntegrityCheckResult, reportsDamage } from '../quarantine/integrity';
import { salvageQuarantinedPunchesIfRequired } from '../quarantine/salvage';
import { OFFLINE_V2_SCHEMA_VERSION, PRAGMA_STATEMENTS } from '../schema';
import { readSchemaMeta, SCHEMA_META_KEYS, writeSchemaMeta } from '../schemaMeta';
import type { AttendanceOpener } from './attendanceOpener';
import { readSchemaVersion, upgradeSchema } from './schemaUpgrade';
import { removeFinishedSyntheticRows } from './syntheticWorker';

export interface OpenSequenceSupport {
  opener: AttendanceOpener;
  files: FileStore;
  migratePlaintext: boolean;
  /**
   * Also decides whether the ledger gets an epoch: without it `openLedger` returns `epoch: null`.
   */
  requireExistingDatabaseForStoredKey: boolean;
  latchesNativeRecovery: boolean;
  createDatabaseEpoch(): string;
  /**
   * Asked only when the upgrade passes through the company scope step; `version` is the one found
   * before any step ran.
   */
  proveLegacyOwner(db: SqliteConnection, version: number): Promise<LegacyTenantScopeBinding | null>;
  report(message: string, context: Record<string, unknown>): void;
}

export interface OpenedLedger {
  db: SqliteConnection;
  epoch: string | null;
}

/** Brings the ledger from whatever an earlier process left on the disk to a sound file at the current schema. */
export async function openLedger(support: OpenSequenceSupport): Promise<OpenedLedger> {
  const { opener, files } = support;
  // Stands before any access to the disk, so an error here leaves the files as they were.
  assertMigrationChainIsContinuous();

  await finishInterruptedQuarantine(files, opener.databasePath);
  let fence = await readQuarantineFence(files, opener.databasePath);
  // The first open hands damage back as a value, so that it can be answered below with a
  // quarantine instead of an error.
  let prepared = await openFile(support, { replacesQuarantined: fence?.status === 'relocated', answerDamaged: true });
  try {
    const damage = await findDamage(prepared);
    if (damage !== null) {
      const databasePath = opener.databasePath ?? prepared.db.databasePath;
      support.report('offline_v2_integrity_issue', {
        databasePath,
        integrityResult: damage,
        quarantinedAt: phoneTime.now(),
      });
      // The handle goes before its file is moved; the second open then works on an empty place and
      // no longer hands damage back.
      await closeQuietly(prepared.db);
      fence = await moveToQuarantine(files, databasePath, phoneTime.now());
      prepared = await openFile(support, { replacesQuarantined: true, answerDamaged: false });
      // `findDamage` does not run on the replacement, so the settings it would have applied are
      // applied here.
      await applySettings(prepared.db);
    }
    const { db } = prepared;
    const quarantinePath = fence?.status === 'relocated' ? fence.quarantinePath : null;

    if (support.latchesNativeRecovery) {
      await runAtomicTransaction(db, 'native_local_recovery_startup', async () =>
        invalidateNativeLocalRecoveryIfPresentTx(db, 'startup'),
      );
    }

    const version = await readSchemaVersion(db);
    // A ledger from a newer app is refused before any migration or salvage writes to it.
    if (version > OFFLINE_V2_SCHEMA_VERSION) {
      throw new Error(
        `OfflineV2 schema version ${version} is newer than app-supported ${OFFLINE_V2_SCHEMA_VERSION}. OTA downgrade blocked.`,
      );
    }
    if (version < OFFLINE_V2_SCHEMA_VERSION) {
      await upgradeSchema(db, version, () => support.proveLegacyOwner(db, version));
    }

    // Noted before the salvage starts, so a process that dies in the middle leaves the debt
    // recorded in the new ledger itself.
    if (quarantinePath) await noteDebt(db, quarantinePath);
    if ((await readSchemaMeta(db, SCHEMA_META_KEYS.restoreCaptureHold)) !== null) {
      await installRestoreCaptureGuards(db);
    }
    const salvageSupport = { keyForFile: (path: string) => opener.keyForFile(path), report: support.report };
    const isSalvaged = await salvageQuarantinedPunchesIfRequired(db, quarantinePath, salvageSupport);
    // The file moved away may have had a debt of its own, from an earlier quarantine.
    if (quarantinePath && isSalvaged) await salvageQuarantinedPunchesIfRequired(db, null, salvageSupport);
    await removeFinishedSyntheticRows(db);

    const epoch = support.requireExistingDatabaseForStoredKey
      ? await getOrCreateOfflineV2DatabaseEpoch(db, { randomId: support.createDatabaseEpoch })
      : null;
    // Comes after schema, salvage and epoch: if one of them throws, the opening stays unconfirmed.
    // Files that could not be deleted are reported and do not fail the start.
    const undeletable = await prepared.confirmSuccessfulInitialization();
    if (undeletable.length > 0) support.report('offline_v2_migration_leftovers', { undeletable });
    // Without a finished salvage the fence stays 'relocated', and the next start takes up the same
    // `quarantinePath` again.
    if (fence?.status === 'relocated' && isSalvaged) {
      await writeQuarantineFence(files, { ...fence, status: 'recovered' });
    }
    return { db, epoch };
  } catch (error) {
    // If the second open was what failed, `prepared` still holds the first handle, which is then
    // closed a second time.
    await closeQuietly(prepared.db);
    throw error;
  }
}

/** Once: a debt may stand for good, and a full disk would then shut the ledger at every start. */
async function noteDebt(db: SqliteConnection, path: string): Promise<void> {
  const { quarantineRecoveryRequired, quarantinePath } = SCHEMA_META_KEYS;
  const isOwed = (await readSchemaMeta(db, quarantineRecoveryRequired)) === '1';
  if (isOwed && (await readSchemaMeta(db, quarantinePath)) === path) return;
  // Flag first, path second: after a stop in between, the stored path does not match at the next
  // start and both are written again.
  await writeSchemaMeta(db, quarantineRecoveryRequired, '1');
  await writeSchemaMeta(db, quarantinePath, path);
}

function openFile(
  support: OpenSequenceSupport,
  { replacesQuarantined, answerDamaged }: { replacesQuarantined: boolean; answerDamaged: boolean },
): Promise<PreparedEncryptedDatabase> {
  return support.opener.open({
    migratePlaintext: support.migratePlaintext,
    // A ledger that a quarantine moved away is missing for a reason: its key must not forbid the new file.
    requireExistingDatabaseForStoredKey: support.requireExistingDatabaseForStoredKey && !replacesQuarantined,
    answerDamaged,
  });
}

async function applySettings(db: SqliteConnection): Promise<void> {
  for (const statement of PRAGMA_STATEMENTS) await db.exec(statement);
}

/**
 * Damage found by the opener is returned without querying the handle. Otherwise the settings are
 * applied before the check, so a ledger that passes leaves here ready for use.
 */
async function findDamage(prepared: PreparedEncryptedDatabase): Promise<string | null> {
  if (prepared.damage !== null) return prepared.damage;
  await applySettings(prepared.db);
  const result = await readIntegrityCheckResult(prepared.db);
  return reportsDamage(result) ? result : null;
}
