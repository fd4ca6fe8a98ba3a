/*
 * Turns a native check-out into a closed local visit and a queued outbox row.
 * completeNativeCheckoutTransition checks the evidence, takes a claim in the ledger and hands over
 * to a CheckoutCompletion, which closes the visit if it got the claim and otherwise reports what
 * the ledger shows. Closing means looking for an earlier row of the same operation, finding the
 * visit, noting it in the claim, committing, and reading the visit back before the claim is ended.
 * That order lets an attempt cut off at any step be taken up again. Each path ends in a reason,
 * which OUTCOMES translates for the caller.
 */
import type {
  EntryLinkageResolution,
  NativeCheckoutClaimAcquisition,
  NativeCheckoutClaimUpdate,
  OfflineV2Store,
  ResolvedAttendanceEntry,
} from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS, isSameArrival } from '@/database/offlineV2/sameVisit';
import { CLAIM_STATES, OUTBOX_STATES } from '@/database/offlineV2/schema/states';
import type { OutboxRowV2 } from '@/database/offlineV2/types';
import { errorText } from '@/utils/errorText';
import { trimmedOrNull } from '@/utils/plainData';
import { buildNativeCheckoutPayload, type NativeCheckoutEvidence } from '../payloads';
import { endByVisitClock, findVisitGeneration, isArrivalDuring } from '../visitGeneration';

export { SERVER_SAFE_ATTENDANCE_SOURCES } from '../payloads';

/** The visit that the caller already believes to be the right one. */
export interface CanonicalLinkageHint {
  entryId: string;
  sessionId: string;
  workerId: string;
  projectId: string;
  checkInTs: number;
}

/**
 * What the core reports. The arrival, the ids and the departure are its view and may differ from
 * the ledger: the visit that is found supplies the arrival from which the hours are counted.
 */
export interface NativeCheckoutCompletionRequest extends NativeCheckoutEvidence {
  companyId: string;
  workerId: string;
  projectId: string;
  projectName?: string | null;
  checkInTs: number;
  checkOutTs?: number | null;
  operationId?: string | null;
  idempotencyKey?: string | null;
  payloadHash?: string | null;
  sessionGeneration?: number | null;
  offlineV2EntryId?: string | null;
  localEntryId?: string | null;
  offlineV2SessionId?: string | null;
  /**
   * Each field may be missing, since a hint that is incomplete is ignored, not refused.
   */
  canonicalLinkageHint?: { [Field in keyof CanonicalLinkageHint]?: CanonicalLinkageHint[Field] | null } | null;
}

/**
 * The part of the ledger that an attempt touches. `getCheckInOutboxForEntry` is not called
 * directly below; the store is passed on to findVisitGeneration and isArrivalDuring for an
 * interrupted visit.
 */
export type NativeCheckoutStore = Pick<
  OfflineV2Store,
  | 'acquireNativeCheckoutClaim'
  | 'updateNativeCheckoutClaim'
  | 'resolveEntryLinkage'
  | 'getOutboxByOperationId'
  | 'getCheckInOutboxForEntry'
  | 'commitCheckOut'
>;

export interface NativeCheckoutCompletionContext {
  /** Names the caller. A caller may take its own claim up again at any time, others only once it is stale. */
  claimOwner: string;
  offlineV2Store: NativeCheckoutStore;
  /**
   * Milliseconds, one minute when left out. A shorter time lets another caller take over while the
   * first may still be at work.
   */
  staleClaimAfterMs?: number;
}

/** The local visit that a native check-out belongs to. */
export type CompletedVisit = Pick<
  ResolvedAttendanceEntry,
  'entryId' | 'sessionId' | 'workerId' | 'projectId' | 'serverEntryId' | 'checkInTs' | 'checkOutTs'
> &
  Partial<Pick<ResolvedAttendanceEntry, 'sessionStatus'>>;

const NOT_COMPLETED = { completed: false, closedSuccess: false, terminal: false, claimedByOther: false };
/**
 * Not terminal, so the caller should come back: the visit or its local close may still turn up.
 */
const WAITING = { ...NOT_COMPLETED, claimState: 'retry_waiting_linkage' };
const COMPLETED = { ...NOT_COMPLETED, completed: true, terminal: true, claimState: 'done' };

/** What each reason means to the caller. */
const OUTCOMES = {
  missing_claim_key: { ...NOT_COMPLETED, claimState: null },
  claim_owned_elsewhere: { ...NOT_COMPLETED, claimedByOther: true, claimState: null },
  terminal_failure: { ...NOT_COMPLETED, terminal: true, claimState: null },
  missing: WAITING,
  ambiguous: WAITING,
  local_close_missing: WAITING,
  dead_letter: { ...NOT_COMPLETED, terminal: true, claimState: 'abandoned' },
  completed: COMPLETED,
  reused_existing_outbox: COMPLETED,
  closed: { ...COMPLETED, closedSuccess: true, claimState: 'closed_success' },
};

export type NativeCheckoutReason = keyof typeof OUTCOMES;

export interface NativeCheckoutCompletion {
  /**
   * The key derived from this request. The claim row may be stored under the transition's other
   * id, so this is not necessarily the key to look it up by.
   */
  claimKey: string | null;
  operationId: string | null;
  /** The local check-out exists and the visit was seen closed. */
  completed: boolean;
  /** Something else had closed the visit before. */
  closedSuccess: boolean;
  /** Trying again changes nothing. */
  terminal: boolean;
  claimedByOther: boolean;
  linkageStatus: EntryLinkageResolution['status'] | null;
  /**
   * Read from the ledger where the visit was looked up. For a claim that is held or has failed it
   * is put together from the claim and the request, so its departure is then merely the reported
   * one.
   */
  entry: CompletedVisit | null;
  outboxRow: OutboxRowV2 | null;
  claimState: string | null;
  /**
   * State of the claim as this attempt found it, null when there was none. Together with the
   * former owner it tells a first attempt from a repeated one.
   */
  claimStateBefore: string | null;
  claimOwnerBefore: string | null;
  canonicalHintUsed: boolean;
  reason: NativeCheckoutReason;
}

const STALE_CLAIM_AFTER_MS = 60_000;
const HOUR_MS = 3_600_000;

/** A shift that a technical limit cut has no known end: it is recorded as an interruption. */
const TECHNICAL_STOPS: unknown[] = ['max_shift_timeout', 'watchdog_max_shift'];

/**
 * A row that is done or still on its way represents the check-out, and no second one may be
 * queued. A dead letter does not count, nor does any other state outside the active ones.
 */
const standsForCheckOut = ({ state }: OutboxRowV2) => state === 'done' || OUTBOX_STATES.active.includes(state);

/**
 * Closes the local visit that the native core checked the worker out of, exactly once: several callers may try the
 * same transition at the same time, and again after the process was killed at any point.
 */
export async function completeNativeCheckoutTransition(
  request: NativeCheckoutCompletionRequest,
  context: NativeCheckoutCompletionContext,
): Promise<NativeCheckoutCompletion> {
  const claimKey = deriveNativeCheckoutClaimKey(request.nativeTransitionId, request.nativeOutboxId);
  // Without an id there is nothing to claim, which is answered and not thrown. Unusable departure
  // evidence does throw, and does so before the claim is acquired, so it leaves no claim behind.
  if (!claimKey) return completionOf('missing_claim_key');
  const checkOutTs = requireDeparture(request);

  const { offlineV2Store, claimOwner, staleClaimAfterMs = STALE_CLAIM_AFTER_MS } = context;
  // From here on the ledger decides who may work. Both ids are passed along with the key, so that
  // a claim made under one of them can be recognised under the other.
  const acquisition = await offlineV2Store.acquireNativeCheckoutClaim({
    claimKey,
    nativeTransitionId: trimmedOrNull(request.nativeTransitionId),
    nativeOutboxId: trimmedOrNull(request.nativeOutboxId),
    companyId: request.companyId,
    workerId: request.workerId,
    projectId: request.projectId,
    claimOwner,
    staleAfterMs: staleClaimAfterMs,
  });
  const completion = new CheckoutCompletion(offlineV2Store, request, checkOutTs, claimKey, claimOwner, acquisition);
  return acquisition.acquired ? completion.closeVisit() : completion.reportHeldClaim();
}

function requireDeparture({ reasonCode, checkInTs, checkOutTs }: NativeCheckoutCompletionRequest): number {
  if (TECHNICAL_STOPS.includes(reasonCode)) {
    throw new Error('native_checkout_technical_stop_requires_interruption');
  }
  // The type is checked first because a departure in a numeric string must be refused, not
  // converted. A departure equal to the arrival passes and gives zero hours.
  const isDeparture = typeof checkOutTs === 'number' && Number.isFinite(checkInTs) && Number.isFinite(checkOutTs);
  if (!isDeparture || checkOutTs < checkInTs) throw new Error('native_checkout_missing_departure_evidence');
  return checkOutTs;
}

type VisitIds = Pick<ResolvedAttendanceEntry, 'entryId' | 'sessionId' | 'workerId' | 'projectId' | 'checkInTs'>;

/** What the ledger says of a visit that should be closed. */
interface SeenVisit {
  linkageStatus: EntryLinkageResolution['status'];
  entry: CompletedVisit | null;
  isClosed: boolean;
}

/** One attempt at one native check-out. */
class CheckoutCompletion {
  private readonly operationId: string;
  private canonicalHintUsed = false;

  constructor(
    private readonly store: NativeCheckoutStore,
    private readonly request: NativeCheckoutCompletionRequest,
    private readonly checkOutTs: number,
    private readonly claimKey: string,
    private readonly claimOwner: string,
    private readonly acquisition: NativeCheckoutClaimAcquisition,
  ) {
    // Derived from the claim key when the core names none, so each attempt with that key arrives
    // at the same operation and can find the row of an earlier one. Key `t1` gives
    // `native_checkout_complete_t1`.
    this.operationId = trimmedOrNull(request.operationId) ?? defaultCheckoutOperationId(claimKey);
  }

  /** The claim has ended, or somebody else is at work under it. */
  async reportHeldClaim(): Promise<NativeCheckoutCompletion> {
    const { claim, terminal } = this.acquisition;
    const { claimState, entryId, sessionId, workerId, projectId } = claim;
    const { checkInTs } = this.request;
    // A claim that is not closed is either a terminal failure or held by another owner. Neither
    // calls for a look at the ledger, so the visit is described from what the claim has noted, if
    // it has noted both ids.
    if (!CLAIM_STATES.closed.includes(claimState)) {
      const entry =
        entryId && sessionId
          ? { entryId, sessionId, workerId, projectId, serverEntryId: null, checkInTs, checkOutTs: this.checkOutTs }
          : null;
      return this.answer(terminal ? 'terminal_failure' : 'claim_owned_elsewhere', { claimState, entry });
    }
    // A closed claim is not taken at its word. If the visit is open after all, the answer is
    // `local_close_missing`, so the caller does not drop the transition.
    const seen = await this.look({ entryId, sessionId, workerId, projectId, checkInTs });
    const outboxRow = await this.readOperation();
    if (!seen.isClosed) return this.waitForLocalClose(seen, { outboxRow });
    const { linkageStatus, entry } = seen;
    return this.answer(claimState === 'done' ? 'completed' : 'closed', { linkageStatus, entry, outboxRow });
  }

  async closeVisit(): Promise<NativeCheckoutCompletion> {
    // Read before the search because an existing row names the entry and session it was written
    // for, which is better evidence than the request. It also decides below whether a commit is
    // still allowed.
    const earlier = await this.readOperation();
    const linkage = await this.findOpenVisit(earlier);
    const visit = linkage.entry;
    if (!visit) return this.waitForVisit(linkage.status === 'ambiguous' ? 'ambiguous' : 'missing');
    // Written before the commit, so that a caller who meets this claim while it is held can name
    // the visit, and so that an error left by an earlier waiting attempt is cleared.
    await this.updateClaim({ ...idsOf(visit), lastResolutionKind: linkage.status });

    // Comes before the checks of the earlier row: once the visit is closed it no longer matters
    // what became of that row, even if it is a dead letter.
    if (linkage.status === 'closed') return this.acceptClosedVisit(visit);

    if (earlier?.state === 'dead_letter') return this.abandon(visit, earlier, linkage.status);
    if (earlier && standsForCheckOut(earlier)) {
      const kind = earlier.state === 'done' ? 'existing_done' : 'existing_inflight';
      return this.resume(visit, earlier, kind, `${kind}_open_local`);
    }
    // Reached without an earlier row, or with one in a state that neither stands for a check-out
    // nor is a dead letter. In the latter case the operation name is taken already, and `commit`
    // has to deal with the refusal.
    return this.commit(visit, linkage);
  }

  private async findOpenVisit(earlier: OutboxRowV2 | null): Promise<EntryLinkageResolution> {
    const { request } = this;
    // The core may know the visit by another arrival, or by ids that a lost ledger gave it.
    if (earlier) return this.resolve({ ...earlier, checkInTs: request.checkInTs }, true);
    const hint = toCanonicalHint(request);
    if (hint) {
      const linkage = await this.resolve(hint, true);
      // Falls back to the request's own ids only when the hint finds nothing. An ambiguous result
      // is kept, since a wider search must not pick one of the visits that the hint could not tell
      // apart.
      if (linkage.status !== 'missing') {
        this.canonicalHintUsed = true;
        return linkage;
      }
    }
    const { workerId, projectId, checkInTs } = request;
    // The first id that is not blank wins, the OfflineV2 one before the local one. With neither,
    // the search rests on the session id or on worker, site and arrival.
    const entryId = trimmedOrNull(request.offlineV2EntryId) ?? trimmedOrNull(request.localEntryId);
    const sessionId = trimmedOrNull(request.offlineV2SessionId);
    return this.resolve({ entryId, sessionId, workerId, projectId, checkInTs }, true);
  }

  private async waitForVisit(status: 'ambiguous' | 'missing'): Promise<NativeCheckoutCompletion> {
    // The claim is put into a waiting state instead of being ended, with the cause noted, so a
    // later attempt can go on once the check-in is there.
    await this.updateClaim({
      claimState: 'retry_waiting_linkage',
      lastErrorCode:
        status === 'ambiguous' ? 'native_checkout_linkage_ambiguous' : 'native_checkout_waiting_for_matching_session',
      lastErrorMessage: status,
      lastResolutionKind: status,
    });
    return this.answer(status, { linkageStatus: status });
  }

  /** Something else closed the visit, or an earlier attempt that died before it could say so. */
  private async acceptClosedVisit(visit: ResolvedAttendanceEntry): Promise<NativeCheckoutCompletion> {
    // The search preferred an open visit; this second look reads the same ids without that demand
    // and confirms the close before the claim ends for good.
    const seen = await this.look(visit);
    if (!seen.isClosed) return this.waitForLocalClose(seen, { visit });
    await this.updateClaim({ ...idsOf(visit), claimState: 'closed_success', lastResolutionKind: 'closed' });
    return this.answer('closed', { linkageStatus: 'closed', entry: seen.entry });
  }

  private async abandon(
    visit: ResolvedAttendanceEntry,
    outboxRow: OutboxRowV2,
    linkageStatus: EntryLinkageResolution['status'],
  ): Promise<NativeCheckoutCompletion> {
    // The outbox row's own error is copied, so the claim says why the delivery was given up.
    // Nothing is queued again and the visit stays as it is.
    const { lastErrorCode, lastErrorMessage } = outboxRow;
    await this.updateClaim({
      ...idsOf(visit),
      claimState: 'abandoned',
      lastErrorCode,
      lastErrorMessage,
      lastResolutionKind: 'dead_letter',
    });
    return this.answer('dead_letter', { linkageStatus, entry: toCompletedVisit(visit), outboxRow });
  }

  /** The very operation is in the outbox already. */
  private async resume(
    visit: ResolvedAttendanceEntry,
    outboxRow: OutboxRowV2,
    kind: string,
    kindWhenOpen: string,
  ): Promise<NativeCheckoutCompletion> {
    // Writes no check-out, only the claim. With the visit closed, the earlier attempt had merely
    // failed to end its claim; with the visit open, the claim waits under `kindWhenOpen`, which
    // keeps the two situations apart.
    const seen = await this.look(visit);
    if (!seen.isClosed) return this.waitForLocalClose(seen, { visit, outboxRow, kind: kindWhenOpen });
    await this.updateClaim({ ...idsOf(visit), claimState: 'done', lastResolutionKind: kind });
    const { linkageStatus, entry } = seen;
    return this.answer('reused_existing_outbox', { linkageStatus, entry, outboxRow });
  }

  private async commit(
    visit: ResolvedAttendanceEntry,
    linkage: EntryLinkageResolution,
  ): Promise<NativeCheckoutCompletion> {
    const { request, operationId, claimKey, claimOwner } = this;
    const interruption = visit.operationalState === 'interrupted' ? await this.findInterruption(visit, linkage) : null;
    // Identity and arrival are taken from the visit, not from the request, whose arrival may be
    // off by the tolerance or, for a visit begun elsewhere, by far more.
    const { companyId, workerId, projectId, checkInTs } = visit;
    // The reported departure may follow another clock setting than the visit's arrival, so it is
    // brought to the visit's clock first. Subtracting the raw times would put the difference of
    // the two clocks into the hours.
    const end = endByVisitClock({ ...request, endTs: this.checkOutTs }, visit);
    const { endTs: checkOutTs, clockOffsetMs } = end;
    // requireDeparture compared the core's own two times. This compares the converted end with the
    // ledger's arrival, which may be later, and keeps negative hours out.
    if (checkOutTs < checkInTs) throw new Error('native_checkout_invalid_departure_evidence');

    // The interruption is spread last, so the generation of the original check-in replaces the one
    // in the request; null adds nothing. Nine to five is 28,800,000 ms, divided by 3,600,000 gives
    // 8 hours.
    const operation = {
      companyId,
      workerId,
      projectId,
      checkOutTs,
      hoursWorked: (checkOutTs - checkInTs) / HOUR_MS,
      operationId,
      sessionGeneration: request.sessionGeneration ?? null,
      ...interruption,
    };
    try {
      // The same `operation` feeds the ledger and the payload, so times and hours cannot differ
      // between the two. The payload carries the offset that belongs to the converted end, and the
      // mark for review just when that end is in doubt.
      await this.store.commitCheckOut({
        ...operation,
        ...idsOf(visit),
        serverEntryId: visit.serverEntryId,
        idempotencyKey: trimmedOrNull(request.idempotencyKey) ?? operationId,
        payloadHash: trimmedOrNull(request.payloadHash),
        fallbackStep: 'D',
        payload: buildNativeCheckoutPayload(
          { ...request, deviceClockOffsetMs: clockOffsetMs, ...(end.isInDoubt && { requiresReview: true }) },
          { ...operation, checkInTs, claimKey, claimOwner },
        ),
      });
    } catch (error) {
      // A repeated operation means that a row with this name exists, perhaps written by another
      // owner since it was first looked for. Any other failure goes to the caller, and the claim
      // stays held until its owner returns or it becomes stale.
      if (!isRepeatedOperation(error)) throw error;
      const outboxRow = await this.readOperation();
      // The row that caused the refusal must be there and stand for a check-out. Otherwise, as
      // with one in the state `resolved_by_review`, nothing proves that the departure will be
      // delivered, so the attempt fails loudly.
      if (!outboxRow || !standsForCheckOut(outboxRow)) {
        throw new Error(`native_checkout_completion_replay_unavailable:${claimKey}`);
      }
      return this.resume(visit, outboxRow, 'replay_resumed', 'replay_resumed_open_local');
    }

    // The claim is ended last, after the close has been seen. Killed before that, the process
    // leaves a claim that can be taken up again, and the next attempt finds the visit closed; the
    // other way round, a claim could say done for an open visit.
    const seen = await this.look(visit);
    const outboxRow = await this.readOperation();
    if (!seen.isClosed) return this.waitForLocalClose(seen, { visit, outboxRow });
    await this.updateClaim({ ...idsOf(visit), claimState: 'done', lastResolutionKind: linkage.status });
    return this.answer('completed', { linkageStatus: linkage.status, entry: seen.entry, outboxRow });
  }

  /** A check-out may settle an interrupted visit only when there is no doubt that it is the same one. */
  private async findInterruption(visit: ResolvedAttendanceEntry, { matchedBy }: EntryLinkageResolution) {
    const { checkInTs, localRevision, interruptionOperationId } = visit;
    // A match by worker, site and time alone is not enough. Beyond that the arrival must be equal
    // to the millisecond, or isArrivalDuring must accept it, which covers a visit that the core
    // noticed only after it had begun.
    const isExact =
      matchedBy !== 'worker_project_time' &&
      (checkInTs === this.request.checkInTs || (await isArrivalDuring(this.store, visit, this.request)));
    // Revision 0 is valid, hence the integer check and not a test for truth.
    if (!isExact || !interruptionOperationId || !Number.isInteger(localRevision)) {
      throw new Error('native_checkout_interruption_exact_linkage_required');
    }
    const checkIn = await findVisitGeneration(this.store, visit, this.request.sessionGeneration ?? null);
    if (!checkIn) throw new Error('native_checkout_interruption_original_operation_mismatch');
    // The revision read with the visit goes along as the expected one, so the commit can tell
    // whether the visit has changed since. The operation name ties the check-out to the
    // interruption it settles.
    return {
      sessionGeneration: checkIn.sessionGeneration,
      expectedLocalRevision: localRevision,
      resolvesInterruptionOperationId: interruptionOperationId,
    };
  }

  /** A check-out counts only once the ledger shows the visit closed. */
  private async look(ids: Nullable<VisitIds>): Promise<SeenVisit> {
    // Does not require an open visit, since a closed one is what it hopes to find.
    const { status, entry } = await this.resolve(ids, false);
    // Both the departure and the session status must say so. A departure beside a session that is
    // still `active_local` counts as open, and so does a visit that was not found.
    return {
      linkageStatus: status,
      entry: entry && { ...toCompletedVisit(entry), sessionStatus: entry.sessionStatus },
      isClosed: entry !== null && entry.checkOutTs !== null && entry.sessionStatus !== 'active_local',
    };
  }

  private async waitForLocalClose(
    seen: SeenVisit,
    known: { visit?: ResolvedAttendanceEntry; outboxRow?: OutboxRowV2 | null; kind?: string },
  ): Promise<NativeCheckoutCompletion> {
    // Prefers what the ledger has just shown and falls back to the visit known before, so the ids
    // stay in the claim even if this look found nothing. With neither, the spread below adds no
    // ids.
    const entry = seen.entry ?? (known.visit ? toCompletedVisit(known.visit) : null);
    await this.updateClaim({
      ...(entry && idsOf(entry)),
      claimState: 'retry_waiting_linkage',
      lastErrorCode: 'offline_v2_close_missing',
      lastErrorMessage: 'matching OfflineV2 entry/session is not durably closed',
      lastResolutionKind: known.kind ?? seen.linkageStatus,
    });
    const { linkageStatus } = seen;
    return this.answer('local_close_missing', { linkageStatus, entry, outboxRow: known.outboxRow ?? null });
  }

  private resolve(ids: Nullable<VisitIds>, requireOpen: boolean): Promise<EntryLinkageResolution> {
    const { companyId, workerId, projectId, checkInTs } = this.request;
    // The company comes from the request in each case. Worker, site and arrival fall back to the
    // request when the ids lack them, as the ids of a claim or an outbox row may.
    return this.store.resolveEntryLinkage({
      companyId,
      entryId: ids.entryId,
      sessionId: ids.sessionId,
      workerId: trimmedOrNull(ids.workerId) ?? workerId,
      projectId: trimmedOrNull(ids.projectId) ?? projectId,
      checkInTs: ids.checkInTs ?? checkInTs,
      requireOpen,
      toleranceMs: CHECKIN_TOLERANCE_MS,
    });
  }

  private readOperation(): Promise<OutboxRowV2 | null> {
    return this.store.getOutboxByOperationId(this.request.companyId, this.operationId);
  }

  /** Also clears the claim's last error unless one is given. */
  private updateClaim(changes: Partial<NativeCheckoutClaimUpdate>): Promise<void> {
    // The changes come last, so a caller's ids, state and error win over what is set here.
    return this.store.updateNativeCheckoutClaim({
      companyId: this.request.companyId,
      // The transition may have been claimed before under its other id.
      claimKey: this.acquisition.claim.claimKey,
      nativeTransitionId: trimmedOrNull(this.request.nativeTransitionId),
      nativeOutboxId: trimmedOrNull(this.request.nativeOutboxId),
      ...changes,
    });
  }

  private answer(reason: NativeCheckoutReason, details: Partial<NativeCheckoutCompletion>): NativeCheckoutCompletion {
    const { previousClaim } = this.acquisition;
    // The details are spread last, which lets reportHeldClaim put the claim's actual state in
    // place of the null that OUTCOMES holds for its reasons.
    return completionOf(reason, {
      claimKey: this.claimKey,
      operationId: this.operationId,
      claimStateBefore: previousClaim?.claimState ?? null,
      claimOwnerBefore: previousClaim?.claimOwner ?? null,
      canonicalHintUsed: this.canonicalHintUsed,
      ...details,
    });
  }
}

function completionOf(
  reason: NativeCheckoutReason,
  details: Partial<NativeCheckoutCompletion> = {},
): NativeCheckoutCompletion {
  // Later spreads win: empty defaults, then the fixed meaning of the reason, then the details of
  // this attempt. The reason itself closes the list, so details cannot contradict it.
  return {
    claimKey: null,
    operationId: null,
    linkageStatus: null,
    entry: null,
    outboxRow: null,
    claimStateBefore: null,
    claimOwnerBefore: null,
    canonicalHintUsed: false,
    ...OUTCOMES[reason],
    ...details,
    reason,
  };
}

/** Names one native check-out wherever it is known. */
export function deriveNativeCheckoutClaimKey(
  nativeTransitionId: string | null | undefined,
  nativeOutboxId: string | null | undefined,
): string | null {
  // The order matters: a transition that first came with a blank transition id is keyed `o1`, and
  // `t1` once both ids are known. The claim row keeps its first key, which is why updates go by
  // the key of the acquired claim.
  return trimmedOrNull(nativeTransitionId) ?? trimmedOrNull(nativeOutboxId);
}

/** The operation of a check-out whose native row names none. */
export function defaultCheckoutOperationId(claimKey: string): string {
  return `native_checkout_complete_${claimKey}`;
}

type Nullable<T> = { [Field in keyof T]: T[Field] | null };

/** Null unless the hint is complete and speaks of the visit that the native core left. */
function toCanonicalHint({
  canonicalLinkageHint: hint,
  workerId,
  projectId,
  checkInTs,
}: NativeCheckoutCompletionRequest): VisitIds | null {
  const entryId = trimmedOrNull(hint?.entryId);
  const sessionId = trimmedOrNull(hint?.sessionId);
  // A missing time becomes NaN, because `Number(null)` would be 0 and pass for a real moment.
  const hinted = {
    workerId: trimmedOrNull(hint?.workerId),
    projectId: trimmedOrNull(hint?.projectId),
    checkInTs: Number(hint?.checkInTs ?? Number.NaN),
  };
  const left = { workerId: workerId.trim(), projectId: projectId.trim(), checkInTs };
  if (!entryId || !sessionId || !hinted.workerId || !isSameArrival(hinted, left)) return null;
  // Worker and site are the request's own, the arrival is the hinted one. That arrival may lie up
  // to the tolerance away from the core's and is the one the ledger is searched by.
  return { entryId, sessionId, workerId, projectId, checkInTs: hinted.checkInTs };
}

/**
 * Picks just the two ids, so that spreading a whole visit into a claim update or a commit does not
 * carry its other fields along.
 */
function idsOf({ entryId, sessionId }: Pick<VisitIds, 'entryId' | 'sessionId'>) {
  return { entryId, sessionId };
}

function toCompletedVisit(entry: ResolvedAttendanceEntry): CompletedVisit {
  // Copies a fixed set of fields. The session status is missing on purpose of the type, where it
  // is optional: `look` adds it, since there it has just been read.
  const { entryId, sessionId, workerId, projectId, serverEntryId, checkInTs, checkOutTs } = entry;
  return { entryId, sessionId, workerId, projectId, serverEntryId, checkInTs, checkOutTs };
}

function isRepeatedOperation(error: unknown): boolean {
  // Judged by the text alone, in any case: both words must occur, as in a UNIQUE constraint
  // failure that names an operation column. A unique failure on some other column is not a repeat
  // and is thrown on.
  const message = errorText(error).toLowerCase();
  return message.includes('unique') && message.includes('operation');
}
