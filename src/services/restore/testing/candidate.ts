/*
 * Takes a restore through its real stages for tests, as far as a materialized candidate ledger,
 * and offers the two steps after it separately: confirming the operations with the server, then
 * sealing. All of it works on one staging file, which carries the state from stage to stage. A
 * test can also copy that file to try something on the copy.
 */
import { copyFileSync } from 'node:fs';
import { clock } from '#platform/clock';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import type { RestoreReceipt, RestoreScope, RestoreTransfer } from '@/services/recovery/formats';
import { attendanceRestoreService } from '../client';
import type { RestoreImport } from '../importing/importContext';
import { downloadCopy, finish, openFreshStaging, STAGING_KEY, type withRestores } from '.';

const WITH_HINTS = { includeMaterializationHints: true, includeNativeCheckInContextHints: true } as const;
const now = () => clock.now();

/**
 * The transfer is declared anew because an import may lack one, while a candidate built here
 * always has it.
 */
export interface RestoredCandidate extends Omit<RestoreImport, 'transfer'> {
  staging: RestoreImport['staging'];
  scope: RestoreScope;
  transfer: RestoreTransfer;
  database: SqliteConnection;
}

/** A candidate ledger under the transfer, with all that the old phone knew. The server was not asked about it yet. */
export async function buildCandidate(
  world: ReturnType<typeof withRestores>,
  receipt: RestoreReceipt,
): Promise<RestoredCandidate> {
  const database = await openFreshStaging();
  // Opened twice over the same database: first with the receipt as given, then with the one read
  // back after the transfer, which brings the transfer that materializing needs. The hash must be
  // prepared in between, since the transfer request carries it.
  const before = await world.openRestore(database, receipt);
  const { staging, scope, lookup } = before;
  await downloadCopy(before);
  await finish(() => staging.indexNext(scope));
  await finish(() => staging.reconcileNext(scope, (operations) => lookup({ operations }), now));
  await finish(() => staging.validateNext(scope));
  await finish(() => staging.importLedgerNext(scope, now));
  await finish(() => staging.identifyNativeNext(scope, (identityRequests) => lookup({ identityRequests }), now));
  const { candidateHash } = await staging.prepareTransfer(scope);
  await attendanceRestoreService.transfer(receipt, candidateHash);

  const { receipt: transferred } = await attendanceRestoreService.read();
  const restore = await world.openRestore(database, transferred!);
  const transfer = restore.transfer!;
  const askWithHints = (identityRequests: never[]) => restore.lookup({ identityRequests, ...WITH_HINTS });
  await finish(() => restore.staging.materializeNativeNext(scope, askWithHints as never, now, transfer));
  return { ...restore, transfer, database };
}

/** Asks the server about every operation. */
export function confirmCandidate({ staging, scope, lookup, transfer }: RestoredCandidate) {
  const ask = (operations: unknown[]) => lookup({ operations });
  return finish(() => staging.reconcileCandidateNext(scope, ask, now, transfer));
}

/** Walks every row, and answers what the seal says of them. */
export function sealCandidate({ staging, scope, transfer }: Pick<RestoredCandidate, 'staging' | 'scope' | 'transfer'>) {
  // Takes no lookup, so a test can seal a candidate whether or not it was confirmed before.
  return finish(() => staging.validateCandidateNext(scope, transfer, now));
}

let copies = 0;

/** The staging file as it stands, in a file of its own. */
export async function copyOfStaging({ databasePath }: SqliteConnection): Promise<SqliteConnection> {
  copies += 1;
  const name = `restore_staging_copy_${copies}.db`;
  // Only the last part of the path changes, so the copy lies beside the original, where opening by
  // bare name looks for it. Its bytes are still encrypted, hence the same key.
  copyFileSync(databasePath, databasePath.replace(/[^/]+$/, name));
  const copy = await sqlite.open(name);
  await copy.applyKey(STAGING_KEY);
  return copy;
}
