/*
 * Turns one row of the core's outbox into a change of the ledger and tells the core about it. The
 * payload is normalized, its owner is settled against the row and the sign-in, and the action
 * picks the commit. Each commit first looks for what the ledger already holds, writes only what is
 * new, and acknowledges after the write, so that a row offered again after a crash is found
 * instead of repeated. RowMustWaitError stands for an obstacle that may pass. A check-out that
 * can't be completed yet is returned with pushed false and a classification.
 */
import type { AttendanceCoreUiProjection, NativeAttendanceOutboxRow, NativeOutboxAck } from '#platform/attendanceCore';
import type {
  EntryLinkageResolution,
  OfflineV2Store,
  OpenCanonicalSession,
  ResolvedAttendanceEntry,
} from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import {
  completeNativeCheckoutTransition,
  type NativeCheckoutCompletion,
} from '@/services/attendanceCore/checkoutCompletion';
import { reconcileNativeCloseGuard } from '@/services/attendanceCore/closeGuard';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import {
  buildNativeCheckInCommand,
  type NativeAttendancePayload,
  normalizeNativeAttendancePayload,
} from '@/services/attendanceCore/payloads';
import { materializeNativeSessionInterruption } from '@/services/attendanceCore/sessionInterruption';
import {
  endByVisitClock,
  findEndedVisitByKiosk,
  findVisitByKiosk,
  isArrivalDuring,
  noticedByOffice,
} from '@/services/attendanceCore/visitGeneration';
import { interruptForgottenVisit, isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { buildOfflineV2RecoveryIdentity } from '@/services/sessionAuthority/recoveryIdentity';
import { errorText } from '@/utils/errorText';
import { finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { asClockStandsNow, phoneTime } from '@/utils/time';
import { isInKioskCustody } from '../kioskCustody';
import type { OfflineSyncService } from '../offlineSyncService';
import { logRuntimeEvent } from '../reporting';
import { RowMustWaitError } from './ackDisposition';
import { type AcknowledgedEntry, buildNativeAttendanceAckResult } from './acknowledgement';
import type { MaterializationOptions, NativeMaterializationRowResult } from './index';

/** Whose attendance a native row is, and what it is known by. */
interface NativeRowIdentity {
  action: NonNullable<NativeAttendancePayload['action']>;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  sessionGeneration: number | null;
  idempotencyKey: string;
  sourceLabel: 'attendance_core_native_commit' | 'attendance_core_manual_fallback';
}

/**
 * A kind that is not listed gives undefined, and resolveRowIdentity then refuses the row before
 * anything is written.
 */
const SOURCE_LABELS: Record<string, NativeRowIdentity['sourceLabel'] | undefined> = {
  attendance_native_commit: 'attendance_core_native_commit',
  attendance_manual_fallback: 'attendance_core_manual_fallback',
};

/**
 * What the steps for one row share. The identity has been checked by the time this exists, so the
 * commits take worker, company and project from there and not from the raw row.
 */
interface RowToCommit {
  engine: OfflineSyncService;
  store: OfflineV2Store;
  row: NativeAttendanceOutboxRow;
  payload: NativeAttendancePayload;
  identity: NativeRowIdentity;
  options: MaterializationOptions;
  /** The visit by the kiosk that the row ends, where the core names it as a damaged ledger did. */
  lostVisitByKiosk: OpenCanonicalSession | null;
}

type RowResult = NativeMaterializationRowResult;

/**
 * Keyed by the action type, so a new action does not compile until it has its commit.
 */
const COMMITS: Record<NativeRowIdentity['action'], (work: RowToCommit) => Promise<RowResult>> = {
  checkin: commitCheckIn,
  checkout: commitCheckOut,
  session_interrupted: commitInterruption,
};

/** Makes one claimed row of the native core a fact of the ledger, exactly once however often the row is offered. */
export async function materializeNativeAttendanceOutboxRow(
  engine: OfflineSyncService,
  row: NativeAttendanceOutboxRow,
  options: MaterializationOptions,
): Promise<RowResult> {
  const store = engine.offlineV2Store;
  if (!store) throw new RowMustWaitError('offline_v2_store_unavailable');
  const payload = normalizeNativeAttendancePayload(row.payload);
  const identity = resolveRowIdentity(engine, row, payload, await isInKioskCustody(engine, row));
  const work: RowToCommit = { engine, store, row, payload, identity, options, lostVisitByKiosk: null };
  // Has to come before the commit: a lost visit that is taken back must be in the ledger when the
  // check-out or the interruption looks for it. A check-in begins a visit and has none to take
  // back.
  if (identity.action !== 'checkin') work.lostVisitByKiosk = await takeBackLostVisit(work);
  const result = await COMMITS[identity.action](work);
  if (result.pushed) engine.takenFromCore.tell();
  return result;
}

const WAITS_FOR_OPEN_VISIT = 'native_outbox_lost_visit_waits_for_open_one';

/**
 * The core tells how a visit ended that went with a damaged ledger: it still knows when that began. Answers the visit by
 * the kiosk of which it was a part, and which this ledger has again under other ids.
 */
async function takeBackLostVisit({ store, row, payload, identity }: RowToCommit): Promise<OpenCanonicalSession | null> {
  const { companyId, workerId, projectId, projectName, sessionGeneration } = identity;
  const { checkInTs, deviceClockOffsetMs } = payload;
  const entryId = payload.offlineV2EntryId ?? payload.localEntryId;
  // Without an id and a time of arrival there is nothing by which to recognize a lost visit, and
  // the row goes on the usual way.
  if (!entryId || checkInTs === null) return null;
  const arrivedAt = noticedByOffice({ ...payload, checkInTs });
  // The clock may have been set between the arrival and the loss.
  const cameAt = asClockStandsNow(checkInTs, deviceClockOffsetMs ?? undefined);
  // The loss may be noted under either reading of the arrival, the recorded one or the one by the
  // clock as it stands now. One match is enough.
  const isLost = (await store.hasLostVisitOf(checkInTs)) || (await store.hasLostVisitOf(cameAt));
  if (!isLost) return null;
  const linkage = await resolveNativeAttendanceLinkage(store, { ...payload, workerId }, companyId, false);
  // Two signs that there is nothing to take back: the ledger finds the visit, open or ended, or it
  // has this operation in its own outbox. Without the second check, a row offered again could
  // adopt its visit twice.
  if (linkage.status !== 'missing' || (await store.getOutboxByOperationId(companyId, row.operationId))) return null;
  const visit = { workerId, projectId, checkInTs, entryId, sessionId: payload.offlineV2SessionId };
  const open = await settleOtherVisit(store, identity, arrivedAt);
  if (open?.serverEntryId && (await isArrivalDuring(store, open, payload))) {
    // It may also be an earlier one of this phone, whose end went with the ledger: the worker was away in between.
    const officialId = await store.findInOfficialCopy({ ...visit, companyId, arrivedAt });
    // Three answers are told apart. The id of the open visit means that the lost one was a part of
    // it, and that visit is handed on. With undefined the row waits. Any other answer means a
    // different visit, so the open one still has to pass the check below.
    if (officialId === open.serverEntryId) return open;
    if (officialId === undefined) throw new RowMustWaitError(WAITS_FOR_OPEN_VISIT);
  }
  if (open) {
    // The lost visit can't come back beside another open one. Only a forgotten visit that was
    // begun elsewhere is interrupted to make room; otherwise the row waits, and nothing has been
    // adopted.
    if (!(await isForgottenElsewhere(store, open))) throw new RowMustWaitError(WAITS_FOR_OPEN_VISIT);
    await interruptForgottenVisit(store, open, phoneTime.now());
  }
  const origin = 'native_outbox';
  await store.adoptAuthoritativeLocalSession({
    companyId,
    workerId,
    projectId,
    projectName,
    checkInTs,
    dateKey: toRomaniaDateKey(checkInTs),
    ...buildOfflineV2RecoveryIdentity(visit, origin),
    sessionGeneration,
    payload: {
      recovery_origin: origin,
      ...(deviceClockOffsetMs !== null && { device_clock_offset_ms: deviceClockOffsetMs }),
    },
  });
  // Null although the visit is back: it now stands in the ledger with an identity built from this
  // row's visit, so the commit finds it without a hint.
  return null;
}

/**
 * A row that contradicts itself can never be recorded. One that only does not fit who is signed in now waits for its
 * owner: on a shared phone, a colleague who signs in must not cost anybody an hour.
 */
function resolveRowIdentity(
  engine: OfflineSyncService,
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  isInKioskCustody: boolean,
): NativeRowIdentity {
  const { action, projectId, projectName } = payload;
  const sourceLabel = SOURCE_LABELS[payload.kind ?? ''];
  if (!sourceLabel || !action) throw new Error('unsupported_native_outbox_payload');

  const signedIn = engine.resolveCriticalTelemetryContext();
  const own = {
    workerId: trimmedOrNull(row.workerId),
    companyId: trimmedOrNull(row.companyId),
    sessionGeneration: wholeOrNull(row.sessionGeneration),
  };
  const workerId = payload.workerId ?? own.workerId;
  const isOwnerSignedIn = workerId !== null && signedIn.workerId === workerId;
  const stampedCompanyId = payload.companyId ?? own.companyId;
  // The company of the sign-in fills the gap only for the owner's own row. Otherwise a colleague's
  // sign-in would put his company on somebody else's hours.
  const companyId = stampedCompanyId ?? (isOwnerSignedIn ? signedIn.companyId : undefined);
  const sessionGeneration = payload.sessionGeneration ?? own.sessionGeneration;

  const isComplete = workerId !== null && projectId !== null && projectName !== null;
  // The kind of failure depends on the rest of the row. With worker, project and project name
  // present only the company is lacking, and the row waits. If one of those is lacking too, no
  // sign-in could complete it, and the failure is a plain error.
  if (!companyId) {
    // The owner's next sign-in tells the company.
    const Failure = isComplete ? RowMustWaitError : Error;
    throw new Failure('native_outbox_company_scope_missing');
  }
  if (!isComplete) throw new Error('native_outbox_missing_identity_fields');
  // The payload has precedence over the row's own columns above, so a contradiction between the
  // two would pass unnoticed without these comparisons. A row of generation 4 with a payload of
  // generation 5 is refused; where only one of them names a generation, that one counts.
  if (own.workerId !== null && own.workerId !== workerId) throw new Error('native_outbox_worker_scope_mismatch');
  if (own.companyId !== null && own.companyId !== companyId) throw new Error('native_outbox_company_scope_mismatch');
  if (own.sessionGeneration !== null && own.sessionGeneration !== sessionGeneration) {
    throw new Error('native_outbox_session_generation_mismatch');
  }

  // With nobody signed in there is no worker to contradict the row, and it passes. Kiosk custody
  // lifts this check and the one for the generation, but not the one for the company.
  if (signedIn.workerId && !isOwnerSignedIn && !isInKioskCustody)
    throw new RowMustWaitError('native_outbox_worker_scope_mismatch');
  if (signedIn.companyId && signedIn.companyId !== companyId) {
    throw new RowMustWaitError('native_outbox_company_scope_mismatch');
  }
  // A new sign-in of the same worker must not hold back his earlier rows. Take a row of generation
  // 3 under a sign-in of generation 5: it is recorded if the worker is the same and the company
  // was written on the row itself and matches. If the company was only filled in from the sign-in,
  // the row waits.
  const isStampedForSignedIn = isOwnerSignedIn && stampedCompanyId !== null && signedIn.companyId === companyId;
  const isOtherGeneration =
    signedIn.sessionGeneration !== undefined &&
    sessionGeneration !== null &&
    sessionGeneration !== signedIn.sessionGeneration;
  if (isOtherGeneration && !isStampedForSignedIn && !isInKioskCustody) {
    throw new RowMustWaitError('native_outbox_session_generation_mismatch');
  }

  // The last resort is built from the operation id, which makes it the same each time the row is
  // offered: operation op-7 gives attendance_core_op-7. A random key would let a repeated check-in
  // past the unique index.
  const idempotencyKey =
    payload.idempotencyKey ?? trimmedOrNull(row.idempotencyKey) ?? `attendance_core_${row.operationId}`;
  return { action, companyId, workerId, projectId, projectName, sessionGeneration, idempotencyKey, sourceLabel };
}

/**
 * Cuts toward zero, so 3.9 becomes 3; what is not a finite number becomes null and counts as not
 * stated.
 */
function wholeOrNull(value: unknown): number | null {
  const number = finiteOrNull(value);
  return number === null ? null : Math.trunc(number);
}

async function commitInterruption(work: RowToCommit): Promise<RowResult> {
  const { store, row, payload, identity, options, lostVisitByKiosk } = work;
  const { companyId } = identity;
  // Absent times go in as NaN, which equals no number and is neither before nor after one. A zero
  // would pass for a real moment in 1970.
  const { entry } = await materializeNativeSessionInterruption(
    {
      version: payload.interruptionVersion ?? 0,
      companyId,
      workerId: identity.workerId,
      projectId: identity.projectId,
      checkInTs: payload.checkInTs ?? Number.NaN,
      interruptedAt: payload.interruptedAt ?? Number.NaN,
      interruptionReason: payload.interruptionReason ?? '',
      deviceClockOffsetMs: payload.deviceClockOffsetMs,
      healthCounters: payload.healthCounters,
      operationId: row.operationId,
      idempotencyKey: identity.idempotencyKey,
      nativeOutboxId: row.outboxId,
      nativeTransitionId: payload.nativeTransitionId ?? '',
      sessionGeneration: identity.sessionGeneration,
      originCheckInOperationId: payload.originCheckInOperationId,
      offlineV2EntryId: payload.offlineV2EntryId ?? payload.localEntryId,
      offlineV2SessionId: payload.offlineV2SessionId,
    },
    store,
    lostVisitByKiosk,
  );
  // An interruption is no departure, so the acknowledgement is told explicitly that there is no
  // time of check-out.
  await acknowledgeCommitted(work, entry, { companyId, checkOutTs: null });
  return rowResultOf(row, payload, options, { pushed: true, linkageStatus: 'interrupted', ...idsOf(entry) });
}

async function commitCheckIn(work: RowToCommit): Promise<RowResult> {
  const { store, row, identity, options } = work;
  const { companyId, workerId, projectId } = identity;
  // A core that wrote no time of arrival wrote the row when the worker arrived.
  const checkInTs = work.payload.checkInTs ?? finiteOrNull(row.createdAt);
  const payload = { ...work.payload, workerId, checkInTs };
  // The present moment stands in only for the new entry and the questions about other visits. The
  // payload keeps its null, so the search for a known visit does not take an invented time for the
  // arrival.
  const arrivedAt = checkInTs ?? phoneTime.now();

  const { status: linkageStatus, entry: known } = await resolveNativeAttendanceLinkage(store, payload, companyId, true);
  if (linkageStatus === 'ambiguous') throw new Error('native_checkin_linkage_ambiguous');
  // The known visit is passed along so that the worker's own open visit is not taken for an
  // obstacle to itself.
  const open = await settleOtherVisit(store, identity, noticedByOffice({ ...payload, checkInTs: arrivedAt }), known);
  if (open) {
    // The worker was already there by the open visit when the core noticed him. The row becomes a
    // part of that visit: the core gets its ids, and no second entry is written.
    if (await isArrivalDuring(store, open, payload)) {
      await acknowledgeKnown(work, open);
      return rowResultOf(row, payload, options, { pushed: true, linkageStatus, ...idsOf(open) });
    }
    // Nothing of the core would end yesterday's visit by the kiosk: the new check-in leaves it to the office.
    if (!known && !(Number(checkInTs) >= open.checkInTs && (await isForgottenElsewhere(store, open)))) {
      throw new Error('native_checkin_waiting_for_previous_session_to_close');
    }
  }
  // Its departure may have ended the visit by the kiosk before the core heard that the arrival was a part of that.
  const visit = known ?? (await findEndedVisitByKiosk(store, identity, { ...payload, checkInTs: arrivedAt }));
  // Covers a visit the ledger knew from the start as well as one that the kiosk has ended since.
  // Neither needs a write, only the acknowledgement.
  if (visit) {
    await acknowledgeKnown(work, visit);
    return rowResultOf(row, payload, options, { pushed: true, linkageStatus, ...idsOf(visit) });
  }

  const { operationId } = row;
  const command = buildNativeCheckInCommand({ ...identity, payload, operationId, checkInTs: arrivedAt });
  let ids: { entryId: string; sessionId: string };
  try {
    ids = await store.commitCheckIn(command);
  } catch (error) {
    // Only a refusal by the two known indexes can mean that the check-in is already there. A full
    // disk or a broken table has to come out as the error it is.
    if (!isNativeCheckInIdempotencyDuplicate(error)) throw error;
    // Asked again without the demand for an open visit, because the earlier one may have ended. If
    // nothing is found, the index was hit by some other visit of the worker, and the refusal is
    // passed on.
    const earlier = await resolveNativeAttendanceLinkage(store, payload, companyId, false);
    if (!earlier.entry) throw error;
    await acknowledgeKnown(work, earlier.entry);
    return rowResultOf(row, payload, options, {
      pushed: true,
      linkageStatus: earlier.status,
      classification: 'checkin_already_materialized',
      ...idsOf(earlier.entry),
    });
  }
  const entry = { ...idsOf(ids), workerId, projectId, checkInTs: arrivedAt, checkOutTs: null };
  await acknowledgeCommitted(work, entry);
  return rowResultOf(row, payload, options, { pushed: true, linkageStatus, ...idsOf(ids) });
}

/**
 * The open visit that keeps the worker's own from being recorded. One that he had left by the kiosk before he arrived, by
 * the office's time, ends here.
 */
async function settleOtherVisit(
  store: OfflineV2Store,
  { companyId, workerId }: NativeRowIdentity,
  arrivedAt: number,
  known: ResolvedAttendanceEntry | null = null,
): Promise<OpenCanonicalSession | null> {
  const find = async () => {
    // Hides the known visit while it is open: with e1 open and e1 known without a check-out the
    // answer is null. If the known e1 has a check-out, the open entry is returned. With neither an
    // open nor a known visit both ids are undefined, and the missing entry itself is returned.
    const open = await store.getOpenEntryForWorker(companyId, workerId);
    return open?.entryId === known?.entryId && known?.checkOutTs === null ? null : open;
  };
  const other = await find();
  // Looks a second time only if a visit was ended, since the first answer is then out of date.
  // Otherwise the visit found before still stands in the way.
  return other && (await store.endVisitAsOfficial({ companyId, workerId, until: arrivedAt })) ? await find() : other;
}

async function isForgottenElsewhere(
  store: OfflineV2Store,
  { companyId, workerId, entryId, sessionId, checkInTs: checkInTime, clockOffsetMs }: OpenCanonicalSession,
): Promise<boolean> {
  if (!(await isForgotten({ checkInTime, clockOffsetMs }))) return false;
  // Being forgotten is not enough. A visit whose check-in is in this ledger's outbox was begun
  // here, and its end may still come from the core.
  return (await store.getCheckInOutboxForEntry(companyId, workerId, entryId, sessionId)) === null;
}

/** The local visit that the row speaks of, if there is one. */
function resolveNativeAttendanceLinkage(
  store: OfflineV2Store,
  payload: NativeAttendancePayload,
  companyId: string,
  requireOpen: boolean,
): Promise<EntryLinkageResolution> {
  // The ids are tried in the same order in which rowResultOf reports them, so a result without an
  // outcome of its own names the visit that was looked for. Change both together.
  return store.resolveEntryLinkage({
    companyId,
    workerId: payload.workerId ?? '',
    projectId: payload.projectId ?? '',
    checkInTs: payload.checkInTs ?? Number.NaN,
    entryId: payload.offlineV2EntryId ?? payload.localEntryId ?? payload.entryLookupId,
    sessionId: payload.offlineV2SessionId ?? payload.sessionId,
    requireOpen,
    toleranceMs: CHECKIN_TOLERANCE_MS,
  });
}

/** The ledger has this check-in already: its indexes refuse the second one. */
export function isNativeCheckInIdempotencyDuplicate(error: unknown): boolean {
  // SQLite names the violated columns in its message, and that is all there is to tell the indexes
  // apart. The first column stands for the same check-in offered twice, the second for a worker
  // who already has a session. Renaming either column breaks this test without a compile error.
  const text = errorText(error).toLowerCase();
  return (
    text.includes('unique constraint failed') &&
    (text.includes('time_entries_v2.idempotency_key') || text.includes('sessions.worker_id'))
  );
}

async function commitCheckOut(work: RowToCommit): Promise<RowResult> {
  const { store, row, payload, identity, options, lostVisitByKiosk } = work;
  const { checkInTs } = payload;
  const named = payload.offlineV2EntryId ?? payload.localEntryId;
  // The core has not heard yet of which visit its own check-in was a part.
  const isUnheard = !named && checkInTs !== null;
  // A visit recognized while taking back a lost one has precedence. The ledger is searched only
  // when the row names no visit but does tell the arrival; a row with an id of its own is taken at
  // its word.
  const atKiosk =
    lostVisitByKiosk ?? (isUnheard ? await findVisitByKiosk(store, identity, { ...payload, checkInTs }) : null);
  const open = await store.getOpenEntryForWorker(identity.companyId, identity.workerId);
  // Has to be decided before the completion below, which would end the open visit. The ids must
  // agree first, so that an open visit the row does not speak of is left to the completion.
  if (open && open.entryId === (atKiosk?.entryId ?? named) && (await hadGoneBefore(store, open, payload))) {
    await acknowledgeKnown(work, open);
    return rowResultOf(row, payload, options, { pushed: true, ...idsOf(open) });
  }
  // The order of the spreads matters: the checked identity replaces what the payload says of
  // worker and company, and the ids of the visit by the kiosk come last to replace those the core
  // knew.
  const completion = await completeNativeCheckoutTransition(
    {
      ...payload,
      ...identity,
      checkInTs: payload.checkInTs ?? Number.NaN,
      operationId: row.operationId,
      nativeOutboxId: row.outboxId,
      localEntryId: payload.localEntryId ?? payload.entryLookupId,
      offlineV2SessionId: payload.offlineV2SessionId ?? payload.sessionId,
      canonicalLinkageHint: options.canonicalLinkageHint,
      ...(atKiosk && { offlineV2EntryId: atKiosk.entryId, offlineV2SessionId: atKiosk.sessionId }),
    },
    { claimOwner: options.claimOwner, offlineV2Store: store },
  );
  const { entry, claimKey, claimStateBefore, claimState, linkageStatus, canonicalHintUsed } = completion;
  const outcome = {
    claimKey,
    claimStateBefore,
    claimStateAfter: claimState,
    linkageStatus,
    canonicalHintUsed,
    entryId: entry?.entryId ?? null,
    sessionId: entry?.sessionId ?? null,
  };
  // Both are required, because the acknowledgement needs the ids of the entry. A completion
  // without one is treated as a failure.
  if (completion.completed && entry) {
    await acknowledgeCommitted(work, entry);
    return rowResultOf(row, payload, options, { pushed: true, ...outcome });
  }

  // Comes before the result is built: if the guard can't be settled, the RowMustWaitError from
  // there takes the place of the classification.
  await reconcileCloseGuard(work);
  const failure = classifyCheckoutMaterializationFailure(completion);
  // The reason of the completion is closer to the cause and goes first. Without one, the code
  // serves as the message as well.
  const errorMessage = completion.reason ?? failure.errorCode;
  return rowResultOf(row, payload, options, { pushed: false, ...outcome, ...failure, errorMessage });
}

/** The core saw the worker come and go again before he came by the kiosk: that visit goes on. */
async function hadGoneBefore(
  store: OfflineV2Store,
  visit: OpenCanonicalSession,
  payload: NativeAttendancePayload,
): Promise<boolean> {
  const { checkOutTs: endTs, deviceClockOffsetMs } = payload;
  if (payload.checkInTs === null || endTs === null) return false;
  const { endTs: leftAt } = endByVisitClock({ endTs, deviceClockOffsetMs }, visit);
  // Both times are on the visit's clock here. If the kiosk visit began at 9:00 and the core saw
  // the worker leave at 8:55, the visit can stay open; a departure at 9:00 sharp is not before it,
  // and the check-out goes on to end it.
  return leftAt < visit.checkInTs && (await isArrivalDuring(store, visit, payload));
}

/** The first that holds decides. */
const CHECKOUT_FAILURES: readonly {
  holds(completion: NativeCheckoutCompletion): boolean;
  classification: string;
  errorCode: string;
}[] = [
  {
    // Stands first because another owner of the claim outweighs whatever the linkage says: with
    // claimedByOther and a linkage of missing, the answer is still that the completion is in
    // progress.
    holds: ({ claimedByOther }) => claimedByOther,
    classification: 'checkout_claim_owned_elsewhere',
    errorCode: 'native_checkout_completion_in_progress',
  },
  {
    holds: ({ linkageStatus, reason }) => linkageStatus === 'ambiguous' || reason === 'ambiguous',
    classification: 'checkout_linkage_ambiguous',
    errorCode: 'native_checkout_linkage_ambiguous',
  },
  {
    holds: ({ linkageStatus, reason }) => linkageStatus === 'missing' || reason === 'missing',
    classification: 'checkout_linkage_missing',
    errorCode: 'native_checkout_waiting_for_matching_session',
  },
  {
    // Reached only when the linkage was neither ambiguous nor missing. A missing linkage with the
    // reason local_close_missing is classified by the entry above.
    holds: ({ reason }) => reason === 'local_close_missing',
    classification: 'checkout_outbox_unabsorbed',
    errorCode: 'offline_v2_close_missing',
  },
  { holds: () => true, classification: 'checkout_outbox_unabsorbed', errorCode: 'materialize_failed' },
];

function classifyCheckoutMaterializationFailure(completion: NativeCheckoutCompletion) {
  // The assertion rests on the last entry of the list, which holds for every completion. New
  // entries belong before it, or they are never reached.
  const { classification, errorCode } = CHECKOUT_FAILURES.find(({ holds }) => holds(completion))!;
  return { classification, errorCode };
}

async function reconcileCloseGuard({ store, row, payload, identity }: RowToCommit): Promise<void> {
  let projection: AttendanceCoreUiProjection | null = null;
  // The projection only helps the guard. If the core is not available or its answer fails, the
  // guard is settled with null, and the check-out is not held up for that alone.
  if (isAttendanceCoreNativeAvailable()) projection = await attendanceCoreModule.getUiProjection().catch(() => null);
  try {
    await reconcileNativeCloseGuard({
      bridge: attendanceCoreModule,
      offlineV2Store: store,
      companyId: identity.companyId,
      projection: isRecord(projection) ? projection : null,
      unresolvedNativeOutboxRows: [row],
      nativeTransitionId: payload.nativeTransitionId,
      nativeOutboxId: row.outboxId,
      siteId: payload.projectId,
      reasonBase: 'sync_materialization',
      logger: (resolution) => console.info('[OfflineSyncService] native close guard', resolution),
    });
  } catch (error) {
    throw new RowMustWaitError(errorText(error));
  }
}

/** The commit stands whatever the core says: a row that it offers again is found recorded. */
async function acknowledgeCommitted(
  work: RowToCommit,
  entry: AcknowledgedEntry,
  changes: Partial<NativeOutboxAck> = {},
): Promise<void> {
  const { engine, row, payload } = work;
  try {
    // By now the ledger has changed. A throw from here would report the row as failed although its
    // attendance is recorded, so the failure goes only into the log and the caller still answers
    // pushed.
    await engine.ackNativeAttendanceOutboxResult(buildNativeAttendanceAckResult(row, payload, entry, changes));
  } catch (error) {
    const { outboxId, operationId } = row;
    const errorMessage = errorText(error);
    const event = 'native_materialization_done_ack_failed_after_commit';
    await logRuntimeEvent({ event, outboxId, operationId, action: payload.action, ...idsOf(entry), errorMessage });
  }
}

/** Nothing was to be done but to tell the core: when that fails, the row has to come again. */
async function acknowledgeKnown({ engine, row, payload }: RowToCommit, entry: AcknowledgedEntry): Promise<void> {
  try {
    await engine.ackNativeAttendanceOutboxResult(buildNativeAttendanceAckResult(row, payload, entry));
  } catch (error) {
    throw new RowMustWaitError(errorText(error));
  }
}

/**
 * Picks exactly two fields, so that spreading an entry into a result does not carry its times and
 * other fields along.
 */
function idsOf({ entryId, sessionId }: Pick<AcknowledgedEntry, 'entryId' | 'sessionId'>) {
  return { entryId, sessionId };
}

/** The result of a row, with what is not said left empty; its links are those of the payload. */
export function rowResultOf(
  { outboxId, operationId }: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  { attemptPhase }: Pick<MaterializationOptions, 'attemptPhase'>,
  outcome: Partial<NativeMaterializationRowResult> & Pick<NativeMaterializationRowResult, 'pushed'>,
): NativeMaterializationRowResult {
  // The outcome comes last and wins even with null: a check-out that found no entry reports a null
  // entryId, although the payload may have named one.
  return {
    outboxId,
    operationId,
    action: payload.action,
    attemptPhase,
    claimKey: null,
    claimStateBefore: null,
    claimStateAfter: null,
    linkageStatus: null,
    canonicalHintUsed: false,
    classification: null,
    errorCode: null,
    errorMessage: null,
    entryId: payload.offlineV2EntryId ?? payload.localEntryId ?? payload.entryLookupId,
    sessionId: payload.offlineV2SessionId ?? payload.sessionId,
    ...outcome,
  };
}
