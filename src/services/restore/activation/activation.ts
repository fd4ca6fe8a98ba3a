/*
 * Copies a sealed candidate from the staging database into the phone's ledger in one transaction
 * and stores a receipt beside the rows. `activateRestoreCandidate` first checks the target, the
 * seal and the hold, then has the authority confirm the transfer, and only then opens the
 * transaction. The inner `activate` looks for a receipt and checks for emptiness again, because
 * the ledger may have changed during that wait. A failed `demand` ends the attempt, and `current`
 * is called again after waits.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import {
  openRestoreCaptureForActivationTx,
  type RestoreHoldScope,
  requireRestoreCaptureHold,
} from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { RECOVERY_EXPORT_SOURCES } from '@/database/offlineV2/schema/recoveryExport';
import { readSchemaMeta, SCHEMA_META_KEYS } from '@/database/offlineV2/schemaMeta';
import { findRow, insertRow } from '@/database/sql';
import {
  demand,
  importInteger,
  importScopeJson,
  type RestoreScope,
  type RestoreTransfer,
  restoreTransferBoundaryJson,
} from '@/services/recovery/formats';
import type { ActivationServices, CandidateRowCounts, RestoreActivationReceipt } from '../types';
import { type ActivationBinding, readActivationReceipt, restoreActivationKey } from './activationRecord';
import { countActiveVisits, interruptActiveVisits } from './historicalVisits';
import { createLedgerCopy } from './ledgerCopy';

const TARGET = 'recovery_restore_target_invalid';
const CHANGED = 'recovery_restore_candidate_changed';

/**
 * Makes the sealed candidate the ledger of this phone, whole or not at all. A repeat after the commit answers the first
 * receipt and writes nothing.
 */
export async function activateRestoreCandidate(
  staging: SqliteConnection,
  target: SqliteConnection,
  scope: RestoreScope,
  transfer: RestoreTransfer,
  services: ActivationServices,
): Promise<RestoreActivationReceipt> {
  const { current, digest } = services;
  // Stored with the receipt and used to look it up again, so an earlier receipt is tied to this
  // scope and this transfer.
  const binding: ActivationBinding = {
    identity: importScopeJson(scope),
    boundary: restoreTransferBoundaryJson(scope.revision, transfer),
  };
  // Two connection objects can lead to the same file, so the paths are compared as well.
  const isApart = staging !== target && staging.databasePath !== target.databasePath;
  demand(binding.boundary && isApart, TARGET);
  const { companyId, workerId, installKeyId, restoreId } = scope;
  const hold: RestoreHoldScope = {
    ...{ companyId, workerId, installKeyId, restoreId },
    candidateHash: transfer.candidateHash,
  };

  async function findReceipt(): Promise<RestoreActivationReceipt | null> {
    current();
    await requireLedger(target);
    current();
    return readActivationReceipt(target, binding, scope, transfer);
  }

  async function activate(): Promise<RestoreActivationReceipt> {
    // Another run may have committed while the authority was being asked. Its receipt is answered
    // here, before the emptiness check would fail on its rows.
    const earlier = await findReceipt();
    if (earlier) return earlier;
    await requireEmpty(target);
    const { counts, openVisits, cut } = await services.readSeal();
    const activatedAt = services.now();
    // The same instant as the transfer is allowed, an earlier one is not.
    const isAfterTransfer = importInteger(activatedAt) && activatedAt >= transfer.transferredAt;
    demand(isAfterTransfer, 'recovery_restore_activation_clock');

    // Opens the held ledger for the copy. `closeCapture` must run before the commit, so that the
    // ledger is held again afterwards.
    const closeCapture = await openRestoreCaptureForActivationTx(target, hold);
    const copy = await createLedgerCopy(staging, target, scope, services);
    await copy.requireRoom();
    await copy.copyAll(counts);
    // Visits still open in the candidate are copied first and interrupted in the target. Their
    // number must equal the one in the seal, and no active visit may remain.
    const historicalInterruptions = await interruptActiveVisits(
      { staging, target, scope, transfer, binding, digest, activatedAt },
      copy.requireRoom,
    );
    demand(historicalInterruptions === openVisits, CHANGED);
    demand((await countActiveVisits(target)) === 0, 'recovery_restore_historical_visit_active');
    const [sessions, entries, outboxes, claims] = counts;
    // Each interruption adds an operation to those copied: 5 from the outbox and 1 interruption
    // make 6, which is the count expected of the third table.
    const operations = outboxes + historicalInterruptions;
    await requireCounts(target, [sessions, entries, operations, claims]);
    // The seal is read a second time after the copy. A different `cut` means the staging database
    // changed meanwhile, and the attempt fails.
    demand((await services.readSeal()).cut === cut, CHANGED);

    const receipt: RestoreActivationReceipt = {
      status: 'activated',
      restoreId,
      authorityGeneration: transfer.generation,
      ...{ activatedAt, entries, operations, historicalInterruptions },
    };
    await copy.requireRoom();
    const value = JSON.stringify({ version: 1, ...binding, receipt });
    // Written in the same transaction as the rows, so the receipt is there exactly when they are.
    await insertRow(target, 'schema_meta', { key: restoreActivationKey(scope), value, updated_at: activatedAt });
    await closeCapture();
    current();
    return receipt;
  }

  // After an earlier activation the ledger is full, so these checks apply only without a receipt.
  // The authority is asked in both cases.
  if (!(await findReceipt())) {
    await requireEmpty(target);
    await services.readSeal();
    await requireRestoreCaptureHold(target, hold);
  }
  // Not inside the transaction: a slow network would hold up every local database.
  const confirmed = await services.confirmAuthority();
  current();
  const isSame = restoreTransferBoundaryJson(scope.revision, confirmed) === binding.boundary;
  demand(isSame, 'recovery_restore_authority_changed');
  return runAtomicTransaction(target, 'restore_candidate_activation', activate);
}

/**
 * Accepts only the current schema version. A database with the table `restore_jobs_v1` is a
 * staging database and is turned away as a target.
 */
async function requireLedger(target: SqliteConnection): Promise<void> {
  const version = await readSchemaMeta(target, SCHEMA_META_KEYS.schemaVersion);
  const staging = await findRow(target, 'sqlite_master', { type: 'table', name: 'restore_jobs_v1' });
  demand(version === String(OFFLINE_V2_SCHEMA_VERSION) && !staging, TARGET);
}

/**
 * Includes the operation journal, which `requireCounts` does not count.
 */
async function requireEmpty(target: SqliteConnection): Promise<void> {
  for (const table of [...RECOVERY_EXPORT_SOURCES.map((source) => source.table), 'operation_journal_v2']) {
    const row = await target.first(`SELECT 1 FROM ${table} LIMIT 1`);
    demand(!row, 'recovery_restore_target_not_empty');
  }
}

/**
 * `counts` must follow the order of `RECOVERY_EXPORT_SOURCES`, since tables and numbers are
 * matched by position.
 */
async function requireCounts(target: SqliteConnection, counts: CandidateRowCounts): Promise<void> {
  for (const [index, { table }] of RECOVERY_EXPORT_SOURCES.entries()) {
    const rows = await target.first<{ found: number }>(`SELECT count(*) AS found FROM ${table}`);
    demand(rows?.found === counts[index], 'recovery_restore_activation_incomplete');
  }
}
