/*
 * Takes one outbox row from the claim through the commit to its settlement. `materializeRow`
 * leaves foreign rows alone, claims the others and lets the engine commit them. A commit that
 * throws and one that returns without `pushed` take separate ways to a disposition, then meet in
 * `giveRowBack`, which acknowledges the failure to the core. The functions hand back no outcome:
 * they write it into the `result` of the shared `Pass`, so one failed commit does not end the pass
 * for the rows after it.
 */
import type { NativeAttendanceOutboxRow, NativeOutboxClaim } from '#platform/attendanceCore';
import type { SqliteConnection } from '#platform/sqlite';
import { redactSecretsInString } from '@/config/redaction';
import { openOfflineV2Database } from '@/database/findLedger';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { type NativeAttendancePayload, normalizeNativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { errorText } from '@/utils/errorText';
import { finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { isInKioskCustody } from '../kioskCustody';
import type { OfflineSyncService } from '../offlineSyncService';
import { logRuntimeEvent } from '../reporting';
import {
  classifyNativeMaterializationAckDisposition,
  type NativeAckDisposition,
  RowMustWaitError,
  retrySoon,
} from './ackDisposition';
import { buildFailureAck } from './acknowledgement';
import type { MaterializationOptions, NativeMaterializationResult, NativeMaterializationRowResult } from './index';
import { rowResultOf } from './rowCommit';

/** Another claimer has the row, or it is not due: nothing to report. */
const BENIGN_REFUSALS = [
  'outbox_already_claimed',
  'claim_race_lost',
  'retry_not_ready',
  'outbox_missing',
  'outbox_not_claimable',
];

/**
 * `result` is changed in place by each step. `ledger` is the connection that `judgeFailure`
 * compares with the one open at the time of a failure, so it must be the one the pass works on.
 */
export interface Pass {
  engine: OfflineSyncService;
  ledger: SqliteConnection;
  options: MaterializationOptions;
  result: NativeMaterializationResult;
}

/**
 * The payload goes before the column, in the same order as in `resolveRowIdentity`; otherwise a
 * row could be let through for one worker and recorded for another.
 */
export function workerOf(row: NativeAttendanceOutboxRow): string | null {
  return normalizeNativeAttendancePayload(row.payload).workerId ?? trimmedOrNull(row.workerId);
}

/**
 * An unknown worker on either side makes nothing foreign: with `workerId` null every row passes,
 * and so does a row that names nobody.
 */
export function isForeign(row: NativeAttendanceOutboxRow, workerId: string | null): boolean {
  const rowWorkerId = workerOf(row);
  return workerId !== null && rowWorkerId !== null && rowWorkerId !== workerId;
}

/** The worker's own, and what the kiosk took down for others while he keeps it. `listed` came with it. */
export async function leavesWith(
  engine: OfflineSyncService,
  workerId: string | null,
  row: NativeAttendanceOutboxRow,
  listed: readonly NativeAttendanceOutboxRow[],
): Promise<boolean> {
  // Custody is looked up only for foreign rows; the worker's own never need it.
  return !isForeign(row, workerId) || (await isInKioskCustody(engine, row, listed));
}

export async function openLedger(engine: OfflineSyncService): Promise<SqliteConnection | null> {
  return engine.offlineV2Store && (await openOfflineV2Database().catch(() => null));
}

/** The passes of the start and of a repair take what they record for the signed-in worker's own attendance. */
async function takesKioskRow({ engine, options }: Pass, row: NativeAttendanceOutboxRow): Promise<boolean> {
  return options.attemptPhase === 'background_sync' && (await isInKioskCustody(engine, row));
}

export async function materializeRow(pass: Pass, row: NativeAttendanceOutboxRow): Promise<void> {
  const { engine, options, result } = pass;
  const { workerId, claimOwner, attemptPhase } = options;
  const { outboxId, operationId } = row;
  // This has to come before the claim, since a claimed row would be withheld from its owner's pass
  // until the claim ran out. A skipped row is logged but leaves no trace in `result`.
  if (isForeign(row, workerId) && !(await takesKioskRow(pass, row))) {
    const event = 'native_materialization_foreign_row_skipped';
    await logRuntimeEvent({ event, outboxId, operationId, rowWorkerId: workerOf(row), workerId, attemptPhase });
    return;
  }

  const payload = normalizeNativeAttendancePayload(row.payload);
  const { nativeTransitionId, transitionSemantics } = payload;
  const request = { outboxId, nativeTransitionId, transitionSemantics, claimOwner };
  // The claim stands outside the `try` below: if the call itself throws, the exception goes to the
  // caller and nothing is settled, as no claim is known to be held.
  const claim: NativeOutboxClaim | null = await attendanceCoreModule.claimPendingAttendanceOutbox(request);
  if (claim?.claimed !== true) {
    return await reportRefusedClaim(pass, row, payload, trimmedOrNull(claim?.reason) ?? 'native_claim_not_acquired');
  }
  // The commit and the failure acknowledgement both get this copy, so they speak of the same
  // claim. `row` keeps the values it was listed with.
  const claimed: NativeAttendanceOutboxRow = {
    ...row,
    claimOwner: typeof claim.claimOwner === 'string' ? claim.claimOwner : claimOwner,
    claimToken: typeof claim.claimToken === 'string' ? claim.claimToken : null,
    claimedAt: finiteOrNull(claim.claimedAt) ?? phoneTime.now(),
    claimExpiresAt: finiteOrNull(claim.claimExpiresAt),
  };

  let rowResult: NativeMaterializationRowResult;
  try {
    rowResult = await engine.materializeNativeAttendanceOutboxRow(claimed, options);
  } catch (error) {
    return await settleFailedRow(pass, claimed, payload, error);
  }
  if (!rowResult.pushed) return await settleRefusedRow(pass, claimed, payload, rowResult);
  // Only a row that was pushed raises the count. It has no disposition, so its report carries a
  // null `ackStatus`.
  result.rowResults.push(rowResult);
  result.pushed += 1;
  await reportRow(claimed, rowResult, null);
}

async function reportRefusedClaim(
  { options, result }: Pass,
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  reason: string,
): Promise<void> {
  const { outboxId, operationId } = row;
  const { claimOwner, attemptPhase } = options;
  const event = 'native_materialization_claim_not_acquired';
  await logRuntimeEvent({ event, outboxId, operationId, reason, claimOwner, attemptPhase });
  // `claim_race_lost` ends here with just the log line. A reason outside the list, such as the
  // default for a claim without one, also adds an error and a row result.
  if (BENIGN_REFUSALS.includes(reason)) return;
  result.errors.push(`AttendanceCore claim failed ${outboxId}: ${reason}`);
  const classification = 'native_claim_not_acquired';
  const failure = { pushed: false, classification, errorCode: reason, errorMessage: reason };
  result.rowResults.push(rowResultOf(row, payload, options, failure));
}

/** The commit came to the end that the row cannot be recorded, or not yet. */
async function settleRefusedRow(
  pass: Pass,
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  rowResult: NativeMaterializationRowResult,
): Promise<void> {
  // The code stands in for a message that is not there: `x` alone is reported as `x: x`, and a
  // result with neither gives `materialize_failed` twice.
  const errorCode = rowResult.errorCode ?? 'materialize_failed';
  const errorMessage = rowResult.errorMessage ?? errorCode;
  const disposition = classifyNativeMaterializationAckDisposition(errorCode, errorMessage);
  pass.result.errors.push(`AttendanceCore ${disposition.status} ${row.outboxId}: ${errorCode}: ${errorMessage}`);
  await giveRowBack(pass, row, payload, { ...rowResult, errorCode, errorMessage }, disposition);
}

async function settleFailedRow(
  pass: Pass,
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  error: unknown,
): Promise<void> {
  // Redacted first, because this text goes into the errors, the row result and the
  // acknowledgement. The disposition is still judged from the raw error.
  const code = redactSecretsInString(errorText(error));
  const disposition = await judgeFailure(pass, error);
  pass.result.errors.push(`AttendanceCore ${disposition.status} ${row.outboxId}: ${code}`);
  const classification = classifyFailure(payload.action, code);
  const rowResult = rowResultOf(row, payload, pass.options, { pushed: false, classification });
  await giveRowBack(pass, row, payload, { ...rowResult, errorCode: code, errorMessage: code }, disposition);
}

/**
 * The order matters: a row that must wait and a changed ledger are retried whatever their text
 * says, and only then does the text decide. A ledger that can no longer be opened comes back as
 * null, which differs from the pass's connection and so means a retry too.
 */
async function judgeFailure({ engine, ledger }: Pass, error: unknown): Promise<NativeAckDisposition> {
  if (error instanceof RowMustWaitError) return retrySoon();
  // A ledger that was closed or replaced under the row's commit fails it with any text.
  if ((await openLedger(engine)) !== ledger) return retrySoon();
  const errorCode = isRecord(error) ? trimmedOrNull(error.code) : null;
  return classifyNativeMaterializationAckDisposition(errorText(error), errorCode);
}

const CHECKIN_FAILURES: Record<string, string | undefined> = {
  native_checkin_waiting_for_previous_session_to_close: 'checkin_waiting_previous_open',
  native_checkin_linkage_ambiguous: 'checkin_linkage_ambiguous',
};

/**
 * The code counts only when the action is neither an interruption nor a checkout, and it must
 * match in full: `native_checkin_linkage_ambiguous` gives `checkin_linkage_ambiguous`, but the
 * same words inside a longer text give `checkin_outbox_unabsorbed`.
 */
function classifyFailure(action: NativeAttendancePayload['action'], code: string): string {
  if (action === 'session_interrupted') return 'interruption_outbox_unabsorbed';
  if (action === 'checkout') return 'checkout_outbox_unabsorbed';
  return CHECKIN_FAILURES[code] ?? 'checkin_outbox_unabsorbed';
}

/** When the core does not hear of it, the row stays claimed until the claim expires, and is offered again. */
async function giveRowBack(
  { engine, result }: Pass,
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  rowResult: NativeMaterializationRowResult & { errorCode: string; errorMessage: string },
  disposition: NativeAckDisposition,
): Promise<void> {
  const { errorCode, errorMessage } = rowResult;
  // Noted before the acknowledgement is sent, so the outcome is kept even if the core cannot be
  // reached.
  result.rowResults.push(rowResult);
  await engine
    .ackNativeAttendanceOutboxResult(buildFailureAck(row, payload, { errorCode, errorMessage }, disposition))
    .catch(() => undefined);
  await reportRow(row, rowResult, disposition);
}

async function reportRow(
  { retryCount, nextRetryAt }: NativeAttendanceOutboxRow,
  rowResult: NativeMaterializationRowResult,
  disposition: NativeAckDisposition | null,
): Promise<void> {
  // `nextRetryAt` is what the disposition has just set, `nativeNextRetryAt` what the row carried
  // when it was listed.
  await logRuntimeEvent({
    event: 'native_materialization_row_result',
    ...rowResult,
    ackStatus: disposition?.status ?? null,
    materializationState: disposition?.materializationState ?? null,
    nextRetryAt: disposition?.nextRetryAt ?? null,
    nativeRetryCount: finiteOrNull(retryCount),
    nativeNextRetryAt: nextRetryAt ?? null,
  });
}
