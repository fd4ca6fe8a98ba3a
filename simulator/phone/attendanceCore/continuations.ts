/*
 * Offers a worker with an open session to go on beyond the scheduled hours, and keeps the answer
 * until the application delivers it. The state is worked out anew from trusted time, the session,
 * the privacy policy and the kept confirmations; confirming checks the request against that same
 * state. A kept confirmation counts while it has neither been ended nor passed its latest end.
 * Delivery is separate: an acknowledgement adds a receipt, which takes it off the pending list but
 * does not end it.
 */
import type {
  AttendanceContinuationRule,
  AttendancePrivacyPolicy,
  DutyContinuationAck,
  DutyContinuationAnswer,
  DutyContinuationRequest,
  DutyContinuationState,
  PendingDutyContinuation,
} from '@/platform/attendanceCore/attendanceCore.types';
import type { Attendance, OpenSession } from './attendance';
import { type HeldConfiguration, type Owner, ownerKey } from './configuration';
import type { KeptConfirmation, Sensing } from './sensing';
import { isSameRule, policyFor } from './sensingPermission';
import type { TrustedTime } from './trustedTime';

/** A worker who is still at work when the scheduled hours end may say that the duty goes on. */
export class Continuations {
  constructor(
    private readonly configuration: HeldConfiguration,
    private readonly time: TrustedTime,
    private readonly attendance: Attendance,
    private readonly sensing: Sensing,
  ) {}

  state(): DutyContinuationState {
    const owner = this.configuration.owner;
    const session = this.attendance.openSession(owner);
    const state = {
      companyId: owner?.companyId ?? null,
      workerId: owner?.workerId ?? null,
      projectId: session?.projectId ?? null,
      privacySensingPermission: this.sensing.permission(),
    };
    const now = this.time.now();
    if (now === null) return { ...state, eligible: false, reason: 'trusted_time_unavailable' };
    const standing = this.standing(now);
    if (!session) return { ...state, eligible: false, reason: 'no_active_session', confirmation: standing[0] };

    const rule = ruleOfShift(policyFor(this.sensing.question()), session.projectId, now);
    // No rule means that nothing is offered; a rule whose earliest time is still ahead gives
    // 'too_early', so the application can tell waiting from having no offer.
    if (!rule || rule.earliestConfirmationTsUtc > now) {
      return { ...state, eligible: false, reason: rule ? 'too_early' : 'continuation_not_offered' };
    }
    const offered = { ...state, rule, episodeId: this.episodeOf(session, rule) };
    const confirmation = standing.find((one) => isSameRule(rule, one));
    if (confirmation) return { ...offered, eligible: false, reason: 'already_confirmed', confirmation };
    // While a departure is being noticed, the worker may no longer be there, so the offer is held
    // back.
    return this.attendance.presence(owner).departure
      ? { ...offered, eligible: false, reason: 'presence_unconfirmed' }
      : { ...offered, eligible: true };
  }

  confirm(request: DutyContinuationRequest): DutyContinuationAnswer {
    const state = this.state();
    // A repeated request gets the confirmation already kept for its operation, so a retry after a
    // lost answer neither fails nor stores a second one.
    if (state.confirmation?.operationId === request.operationId) return this.accepted(state.confirmation);
    const { rule } = state;
    const now = this.time.now();
    // The request must name the same owner and episode as the current offer. Laying it over the
    // rule means that a rule field it carries with another value shows up as a difference, while a
    // field it leaves out counts as agreeing.
    const isOffered =
      state.eligible &&
      rule &&
      ownerKey(request) === ownerKey(this.configuration.owner) &&
      request.episodeId === state.episodeId &&
      isSameRule(rule, { ...rule, ...request });
    if (!isOffered || now === null) {
      return { accepted: false, reason: state.reason ?? 'continuation_not_offered' };
    }
    const { companyId, workerId, operationId, idempotencyKey, episodeId } = request;
    const confirmation = { ...rule, companyId, workerId, operationId, idempotencyKey, episodeId, confirmedAt: now };
    this.sensing.confirmations.set(operationId, confirmation);
    this.sensing.tellChange();
    return this.accepted(confirmation);
  }

  pending(limit: number): PendingDutyContinuation[] {
    // Ended or expired confirmations stay in this list too until they have a receipt.
    return this.sensing.confirmations
      .all()
      .filter(({ receiptId }) => !receiptId)
      .slice(0, limit)
      .map((confirmation) => ({
        companyId: confirmation.companyId,
        workerId: confirmation.workerId,
        projectId: confirmation.projectId,
        ruleReceiptId: confirmation.ruleReceiptId,
        ruleRevision: confirmation.ruleRevision,
        dutyId: confirmation.dutyId,
        baseIntervalId: confirmation.baseIntervalId,
        confirmedAt: confirmation.confirmedAt,
        operationId: confirmation.operationId,
        idempotencyKey: confirmation.idempotencyKey,
        maxEndTsUtc: confirmation.maxEndTsUtc,
      }));
  }

  acknowledge(ack: DutyContinuationAck): { acked: boolean; reason?: string } {
    const confirmation = this.sensing.confirmations.get(ack.operationId);
    // An acknowledgement for another worker or company is answered as if the confirmation did not
    // exist.
    if (!confirmation || ownerKey(confirmation) !== ownerKey(ack))
      return { acked: false, reason: 'continuation_missing' };
    this.sensing.confirmations.set(ack.operationId, { ...confirmation, receiptId: ack.receiptId });
    return { acked: true };
  }

  /** The worker has said that he is done. Whoever only steps out is back at the work that he has confirmed. */
  end(owner: Owner): void {
    // Uses the moment's own time, which is a number even when trusted time is unavailable; the
    // worker's word must take effect then too.
    const now = this.time.moment().at;
    for (const confirmation of this.standing(now, owner)) {
      this.sensing.confirmations.set(confirmation.operationId, { ...confirmation, endedAt: now });
    }
  }

  private standing(now: number, owner = this.configuration.owner): KeptConfirmation[] {
    // The latest end is exclusive: at exactly that time the confirmation no longer stands.
    return this.sensing.confirmations
      .all()
      .filter((one) => ownerKey(one) === ownerKey(owner) && !one.endedAt && now < one.maxEndTsUtc);
  }

  private accepted(confirmation: KeptConfirmation): DutyContinuationAnswer {
    return { accepted: true, confirmation, privacySensingPermission: this.sensing.permission() };
  }

  /**
   * The check-in time is part of the id, so an offer shown during an earlier visit cannot be
   * confirmed in a later one.
   */
  private episodeOf(session: OpenSession, rule: AttendanceContinuationRule): string {
    return `${rule.dutyId}:${session.checkIn.at}`;
  }
}

/** Each shift of a day has its own: the one that counts is that of the shift which runs, or ran last. */
function ruleOfShift(policy: AttendancePrivacyPolicy | null, projectId: string, now: number) {
  // Only shifts of this project that have begun count, without those that a continuation itself
  // created, latest end first. With shifts 8 to 12 and 13 to 17, 12:30 picks the first and 14:00
  // the second.
  const [shift] = (policy?.intervals ?? [])
    .filter((one) => one.projectId === projectId && !one.continuationOperationId && one.startTsUtc <= now)
    .sort((one, other) => other.endTsUtc - one.endTsUtc);
  const rule = policy?.continuationRules?.find(({ baseIntervalId }) => baseIntervalId === shift?.id);
  // A rule past its latest end is no longer offered.
  return rule && now < rule.maxEndTsUtc ? rule : null;
}
