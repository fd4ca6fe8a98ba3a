/*
 * Keeps claims in native_checkout_claims_v2 and decides who holds each one. Acquiring looks for an
 * existing claim under up to three ids, then creates, renews, hands over or refuses it within one
 * atomic transaction. Reports from the holder move updated_at forward, and a later acquisition
 * measures silence from that time. Both UPDATE statements skip finished states, so a claim that
 * has reached one is not reopened. Creation and takeover from another owner also go into the
 * operation journal, in the same transaction as the row.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { isWaitOver } from '@/utils/time';
import { runAtomicTransaction, runQueuedWrite } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { OperationJournalRepository } from '../journal';
import { CLAIM_STATES } from '../schema/states';
import type { NativeCheckoutClaimRow } from '../types';
import type { StoreContext } from './context';
import { insertRow, type StoredRow, toNativeCheckoutClaimRow } from './rows';
import { trimmedText, wholeWithin } from './values';

export interface NativeCheckoutClaimRequest {
  claimKey: string;
  nativeTransitionId?: string | null;
  nativeOutboxId?: string | null;
  companyId: string;
  workerId: string;
  projectId: string;
  claimOwner: string;
  /** Silence after which another owner may take the claim over; without it a claim is never given away. */
  staleAfterMs?: number;
  now?: number;
}

export interface NativeCheckoutClaimAcquisition {
  /** Later updates must name this claim's own key: it may be another one than was asked for. */
  claim: NativeCheckoutClaimRow;
  /**
   * The row as it stood before this call; null only when the claim was newly created.
   */
  previousClaim: NativeCheckoutClaimRow | null;
  /**
   * True for a new claim, for a renewal by the same owner and for a takeover; when false, claim
   * shows the row as it was found.
   */
  acquired: boolean;
  stolen: boolean;
  terminal: boolean;
}

/**
 * Blank or missing ids, state and resolution kind leave the stored values alone, but the two error
 * fields are overwritten on each update.
 */
export interface NativeCheckoutClaimUpdate {
  companyId: string;
  claimKey: string;
  claimState?: string | null;
  entryId?: string | null;
  sessionId?: string | null;
  nativeTransitionId?: string | null;
  nativeOutboxId?: string | null;
  lastErrorCode?: string | null;
  lastErrorMessage?: string | null;
  lastResolutionKind?: string | null;
  updatedAt?: number;
}

/**
 * Built from the same list that acquisition checks in memory, so SQL and code agree on which
 * states are final.
 */
const NOT_TERMINAL = `claim_state NOT IN (${sqlList(CLAIM_STATES.finished)})`;

export async function getNativeCheckoutClaim(
  context: StoreContext,
  companyId: string,
  claimKey: string,
): Promise<NativeCheckoutClaimRow | null> {
  const company = context.requireCompanyId(companyId, 'offline_v2_native_checkout_claim_read');
  const key = trimmedText(claimKey);
  // A blank key answers null without opening the database.
  return key ? findClaim(await context.getDb(), company, 'claim_key', key) : null;
}

/** Makes one owner at a time responsible for closing the visit that the native core checked out of. */
export async function acquireNativeCheckoutClaim(
  context: StoreContext,
  request: NativeCheckoutClaimRequest,
): Promise<NativeCheckoutClaimAcquisition> {
  // Blank native ids must become null, not stay empty strings: the ?? chain below would stop at an
  // empty string and never try the next id.
  const wanted = {
    claimKey: trimmedText(request.claimKey),
    nativeTransitionId: trimmedText(request.nativeTransitionId) || null,
    nativeOutboxId: trimmedText(request.nativeOutboxId) || null,
    companyId: context.requireCompanyId(request.companyId, 'offline_v2_native_checkout_claim'),
    workerId: trimmedText(request.workerId),
    projectId: trimmedText(request.projectId),
    claimOwner: trimmedText(request.claimOwner),
  };
  if (!wanted.claimKey || !wanted.workerId || !wanted.projectId || !wanted.claimOwner) {
    throw new Error('OfflineV2Store.acquireNativeCheckoutClaim invalid input');
  }
  const now = Number.isFinite(request.now) ? request.now! : context.now();
  // Zero switches takeover off, because isSilent requires a positive value.
  const staleAfterMs = wholeWithin(request.staleAfterMs, 0, Number.MAX_SAFE_INTEGER, 0);
  const database = await context.getDb();

  // Lookup, decision and write share one transaction; split apart, another owner could change the
  // claim between them.
  return runAtomicTransaction(database, 'offline_v2_acquire_native_checkout_claim', async () => {
    const { companyId, claimKey, nativeOutboxId, nativeTransitionId } = wanted;
    // The claim key wins over the outbox id, and that over the transition id. The row found may
    // therefore carry another key than the one requested.
    const found =
      (await findClaim(database, companyId, 'claim_key', claimKey)) ??
      (nativeOutboxId && (await findClaim(database, companyId, 'native_outbox_id', nativeOutboxId))) ??
      (nativeTransitionId && (await findClaim(database, companyId, 'native_transition_id', nativeTransitionId))) ??
      null;
    if (!found) return createClaim(database, wanted, now);

    const held = { claim: found, previousClaim: found, acquired: false, stolen: false, terminal: false };
    // Comes before the owner check, so even the former holder cannot take a finished claim again.
    if (CLAIM_STATES.finished.includes(found.claimState)) return { ...held, terminal: true };
    // Silence counts from the last update, not from claimedAt. With staleAfterMs 60000 and
    // updatedAt 1000000, the wait passed on is 60001 ms from 1000000.
    const isSilent = staleAfterMs > 0 && isWaitOver({ since: found.updatedAt, lengthMs: staleAfterMs + 1 }, now);
    const stolen = found.claimOwner !== wanted.claimOwner && isSilent;
    // The same owner goes on to renew however recent the last update is; another owner gets past
    // here only after the silence.
    if (found.claimOwner !== wanted.claimOwner && !stolen) return held;
    const claim = await takeOverClaim(database, found, wanted, now);
    if (!claim) return held;
    // A renewal by the same owner writes no journal entry. The previous owner is read from found,
    // since claim already names the new one.
    if (stolen) {
      await journalClaim(database, claim.claimKey, 'native_checkout_claim_stolen', {
        previousOwner: found.claimOwner,
        nextOwner: claim.claimOwner,
        previousUpdatedAt: found.updatedAt,
      });
    }
    return { claim, previousClaim: found, acquired: true, stolen, terminal: false };
  });
}

type WantedClaim = Pick<
  NativeCheckoutClaimRow,
  'claimKey' | 'nativeTransitionId' | 'nativeOutboxId' | 'companyId' | 'workerId' | 'projectId' | 'claimOwner'
>;

async function createClaim(
  database: SqliteConnection,
  wanted: WantedClaim,
  now: number,
): Promise<NativeCheckoutClaimAcquisition> {
  const { claimKey, claimOwner, nativeTransitionId, nativeOutboxId } = wanted;
  // The same object is inserted and turned into the answer, so no second read is needed.
  // updated_at starts at now, so silence counts from creation.
  const row = {
    claim_key: claimKey,
    native_transition_id: nativeTransitionId,
    native_outbox_id: nativeOutboxId,
    company_id: wanted.companyId,
    worker_id: wanted.workerId,
    project_id: wanted.projectId,
    entry_id: null,
    session_id: null,
    claim_owner: claimOwner,
    claim_state: 'claimed',
    claimed_at: now,
    updated_at: now,
    last_error_code: null,
    last_error_message: null,
    last_resolution_kind: null,
  };
  await insertRow(database, 'native_checkout_claims_v2', row);
  const metadata = { claimOwner, nativeTransitionId, nativeOutboxId };
  await journalClaim(database, claimKey, 'native_checkout_claim_acquired', metadata);
  return { claim: toNativeCheckoutClaimRow(row), previousClaim: null, acquired: true, stolen: false, terminal: false };
}

/** Null when the claim ended meanwhile. */
async function takeOverClaim(
  database: SqliteConnection,
  found: NativeCheckoutClaimRow,
  wanted: WantedClaim,
  now: number,
): Promise<NativeCheckoutClaimRow | null> {
  // Order matters: wanted overwrites found, and the lines after it restore the stored key and
  // native ids. If found has outbox id A and no transition id, and wanted brings B and T, the
  // claim keeps A and gains T. Entry, session and last resolution kind stay as found, and the
  // UPDATE leaves those columns alone.
  const claim: NativeCheckoutClaimRow = {
    ...found,
    ...wanted,
    // A claim first taken under the native outbox id may be asked for later by the transition id.
    claimKey: found.claimKey,
    nativeTransitionId: found.nativeTransitionId ?? wanted.nativeTransitionId,
    nativeOutboxId: found.nativeOutboxId ?? wanted.nativeOutboxId,
    claimState: 'claimed',
    claimedAt: found.claimedAt || now,
    updatedAt: now,
    lastErrorCode: null,
    lastErrorMessage: null,
  };
  const { changes } = await database.run(
    `UPDATE native_checkout_claims_v2 SET native_transition_id = ?, native_outbox_id = ?, company_id = ?, worker_id = ?,
        project_id = ?, claim_owner = ?, claim_state = ?, claimed_at = ?, updated_at = ?, last_error_code = NULL,
        last_error_message = NULL
      WHERE claim_key = ? AND company_id = ? AND ${NOT_TERMINAL}`,
    [
      claim.nativeTransitionId,
      claim.nativeOutboxId,
      claim.companyId,
      claim.workerId,
      claim.projectId,
      claim.claimOwner,
      claim.claimState,
      claim.claimedAt,
      now,
      found.claimKey,
      found.companyId,
    ],
  );
  // No changed row means the condition no longer matched, so the caller must not be told that it
  // holds the claim.
  return changes === 1 ? claim : null;
}

/** Reports how the holder fares. A failure never reaches the caller: the claim then simply goes stale. */
export async function updateNativeCheckoutClaim(
  context: StoreContext,
  update: NativeCheckoutClaimUpdate,
): Promise<void> {
  const companyId = context.requireCompanyId(update.companyId, 'offline_v2_native_checkout_claim_update');
  const claimKey = trimmedText(update.claimKey);
  // A blank key is silently ignored here, whereas acquisition throws on it.
  if (!claimKey) return;
  // This time also renews the claim, as staleness is measured from it.
  const updatedAt = Number.isFinite(update.updatedAt) ? update.updatedAt! : context.now();
  const database = await context.getDb();
  // The catch covers the queued write alone; the company check and opening the database come
  // before it.
  await runQueuedWrite(database, () =>
    updateNativeCheckoutClaimTx(database, { ...update, companyId, claimKey }, updatedAt),
  ).catch(() => undefined);
}

/** Runs inside a transaction that the caller opened. A claim that has ended stays as it is. */
export async function updateNativeCheckoutClaimTx(
  database: SqliteConnection,
  update: NativeCheckoutClaimUpdate,
  updatedAt: number,
): Promise<void> {
  // The COALESCE order differs on purpose: native ids are filled only while empty, whereas entry,
  // session, state and resolution kind take the new value when one is given. Errors have no
  // COALESCE, so a report without an error clears the earlier one. Once a report sets a finished
  // state, later ones match no row.
  await database.run(
    `UPDATE native_checkout_claims_v2 SET
        native_transition_id = COALESCE(native_transition_id, ?), native_outbox_id = COALESCE(native_outbox_id, ?),
        entry_id = COALESCE(?, entry_id), session_id = COALESCE(?, session_id),
        claim_state = COALESCE(?, claim_state), last_resolution_kind = COALESCE(?, last_resolution_kind),
        updated_at = ?, last_error_code = ?, last_error_message = ?
      WHERE company_id = ? AND claim_key = ? AND ${NOT_TERMINAL}`,
    [
      update.nativeTransitionId || null,
      update.nativeOutboxId || null,
      update.entryId || null,
      update.sessionId || null,
      update.claimState || null,
      update.lastResolutionKind || null,
      updatedAt,
      update.lastErrorCode || null,
      update.lastErrorMessage || null,
      update.companyId,
      update.claimKey,
    ],
  );
}

/** Null also when the read fails. */
async function findClaim(
  database: SqliteConnection,
  companyId: string,
  column: 'claim_key' | 'native_outbox_id' | 'native_transition_id',
  value: SqlValue,
): Promise<NativeCheckoutClaimRow | null> {
  // The column name goes into the SQL text, so it is limited to three literals; the values are
  // bound.
  const row = await database
    .first<StoredRow>(`SELECT * FROM native_checkout_claims_v2 WHERE company_id = ? AND ${column} = ?`, [
      companyId,
      value,
    ])
    .catch(() => null);
  return row && toNativeCheckoutClaimRow(row);
}

function journalClaim(
  database: SqliteConnection,
  claimKey: string,
  stage: string,
  metadata: Record<string, unknown>,
): Promise<void> {
  // The operation id derives from the claim key, so a claim's creation and later takeovers are
  // journalled under one id: key c1 gives native_checkout_claim_c1.
  return new OperationJournalRepository(database).append({
    operationId: `native_checkout_claim_${claimKey}`,
    aggregateType: 'outbox',
    aggregateId: claimKey,
    stage,
    outcome: 'info',
    metadata,
  });
}
