/*
 * Brings the open session that the core holds into line with what the application tells it, and
 * says why when it will not. A reconcile command is first tested against the session now shown,
 * then goes to adopt or clear in one journal transaction. The other ways in lead to the same two
 * methods without those tests, except that a session of somebody else goes into its own cell.
 * Inside, a null answer means success and a string is the reason for refusal. The close guard is
 * not stored: it is worked out from the latest transition and its outbox row.
 */
import { randomUUID } from 'node:crypto';
import type {
  CanonicalSessionReconcileAnswer,
  CanonicalSessionReconcileCommand,
  NativeActiveSession,
  NativeAdoptionPayload,
  NativeCloseGuard,
  NativeCloseGuardDecision,
  NativeProjectionClearAnswer,
  NativeProjectionClearRequest,
} from '@/platform/attendanceCore/attendanceCore.types';
import { type Attendance, linksIn, type OpenSession } from './attendance';
import type { HeldConfiguration, Owner } from './configuration';
import type { Cell, Journal } from './journal';
import type { AttendanceOutbox } from './outbox';
import type { TrustedTime } from './trustedTime';

/** The application's own records are the truth: here it brings the core's view in line with them. */
export class Reconciliation {
  /**
   * Holds the operation id of the cleared guard instead of a flag, so a later check-out with
   * another id raises a guard again.
   */
  private readonly resolvedGuard: Cell<string | null>;
  /** A session of somebody whom the core does not serve: it is shown until it is cleared, and nothing comes of it. */
  private readonly foreign: Cell<OpenSession | null>;

  constructor(
    private readonly journal: Journal,
    private readonly configuration: HeldConfiguration,
    private readonly time: TrustedTime,
    private readonly attendance: Attendance,
    private readonly outbox: AttendanceOutbox,
  ) {
    this.resolvedGuard = journal.cell<string | null>('resolvedCloseGuard', null);
    this.foreign = journal.cell<OpenSession | null>('foreignSession', null);
  }

  /** The session that the application is shown. */
  shownSession(): OpenSession | null {
    // The served worker's own session hides a foreign one, which comes into view only while he has
    // none open.
    return this.attendance.openSession(this.configuration.owner) ?? this.foreign.get();
  }

  /**
   * The preconditions are tested before anything changes, and each refusal carries the state found
   * at the start, so the caller can decide again from it.
   */
  reconcile(command: CanonicalSessionReconcileCommand): CanonicalSessionReconcileAnswer {
    const session = this.shownSession();
    const liveState = session ? this.stateOf(session) : null;
    const refused = (rejected: string) => ({ applied: false, dedupe: false, rejected, liveState });

    const { expectedWorkerContextEpoch, ...expected } = command.preconditions;
    const epoch = this.configuration.value.workerContextEpoch;
    // A command without a numeric epoch skips this test; an epoch of 0 is still compared.
    if (typeof expectedWorkerContextEpoch === 'number' && expectedWorkerContextEpoch !== epoch) {
      return refused('worker_context_changed');
    }
    // The caller decided on a projection that is no longer the present one.
    if (expected.expectedProjectionAbsent === true && session) return refused('projection_changed');
    if (expected.expectedProjectionAbsent === false && !session) return refused('projection_changed');
    // An expectation that was left out falls back on the session's own value and so passes. With
    // no session open, neither the check-in time nor the state is looked at.
    if (session && (expected.expectedProjectionCheckInTs ?? session.checkIn.at) !== session.checkIn.at) {
      return refused('projection_changed');
    }
    if (session && (expected.expectedProjectionState ?? liveState) !== liveState) return refused('projection_changed');

    return this.journal.atomically(() => {
      const rejected =
        command.command === 'adopt'
          ? this.adopt(command.session as NativeAdoptionPayload)
          : this.clear(command.session as NativeProjectionClearRequest);
      if (rejected) return refused(rejected);
      const live = this.shownSession();
      // dedupe compares the object, not its content. Clearing when nothing was shown gives null
      // === null, so the answer is applied and dedupe at once.
      return { applied: true, dedupe: live === session, rejected: null, liveState: live ? this.stateOf(live) : null };
    });
  }

  /** Takes a session as it is told, also one of somebody else. */
  adoptLocal(payload: NativeAdoptionPayload): string | null {
    // Somebody else's session borrows the served owner's other fields, but not his session
    // generation. It goes into the foreign cell, replacing an earlier one there, and never reaches
    // the attendance records.
    const { owner } = this.configuration;
    if (!owner || !payload.workerId || payload.workerId === owner.workerId) return this.adopt(payload);
    this.foreign.set(this.adoptedSession({ ...owner, workerId: payload.workerId, sessionGeneration: null }, payload));
    return null;
  }

  /** Answers why not, or null. */
  adopt(payload: NativeAdoptionPayload): string | null {
    const owner = this.configuration.owner;
    if (owner?.workerId !== payload.workerId) return 'owner_mismatch';
    const session = this.attendance.openSession(owner);
    // The same project and the same check-in time make it the same visit. Telling it again only
    // merges links, the new ones winning, and succeeds even while transitions are unresolved,
    // because this comes before both refusals below.
    const isSame = session?.projectId === payload.projectId && session.checkIn.at === payload.checkInTs;
    if (session && isSame) {
      this.attendance.changeSession(session, { links: { ...session.links, ...linksIn(payload) } });
      return null;
    }
    // This refuses also when no session is open at all: preserving then means that none may be
    // created.
    if (payload.preserveExistingState) return 'projection_changed';
    // What the core has recorded and not yet handed over would be lost from sight.
    if (session && this.outbox.unresolved(owner.workerId).length > 0) return 'unresolved_transitions';
    this.attendance.adopt(this.adoptedSession(owner, payload));
    return null;
  }

  /** The open visit of a backup. */
  restore(session: NativeActiveSession): void {
    const { workerId, projectId, siteId } = session;
    // The first of the three times that is neither null nor undefined counts, and if it is not a
    // number the backup is passed over. A site stands in for a missing project. A refusal by adopt
    // is not reported, and the present session then stays as it was.
    const checkInTs = session.startedAt ?? session.checkInTs ?? session.checkInTime;
    const project = projectId ?? siteId;
    if (!workerId || !project || typeof checkInTs !== 'number') return;
    const projectName = session.projectName ?? session.siteName ?? project;
    this.adopt({ ...session, workerId, projectId: project, projectName, checkInTs, startedAt: checkInTs });
  }

  clear(request: NativeProjectionClearRequest): string | null {
    const owner = this.configuration.owner;
    if (!owner) return 'owner_missing';
    // Without the test for a worker id, a request that names nobody would match an empty cell, as
    // undefined equals undefined.
    const isForeign = Boolean(request.workerId) && request.workerId === this.foreign.get()?.owner.workerId;
    if (isForeign) this.foreign.set(null);
    // Whoever is served by now has a session of his own to clear as well.
    if (request.workerId && request.workerId !== owner.workerId) return isForeign ? null : 'owner_mismatch';
    const session = this.attendance.openSession(owner);
    // The project is compared only if the request names one and a session is open.
    if (session && request.projectId && request.projectId !== session.projectId) return 'projection_changed';
    const mayDropCheckout = request.allowRecoverableCheckoutClear === true;
    // Unresolved rows hold back the clearing even when no session is open; only a literal true in
    // the request lifts this.
    if (!mayDropCheckout && this.outbox.unresolved(owner.workerId).length > 0) return 'unresolved_transitions';
    this.attendance.forget(owner);
    return null;
  }

  clearStaleProjection(request: NativeProjectionClearRequest): NativeProjectionClearAnswer {
    const reason = this.clear(request);
    return reason ? { cleared: false, reason } : { cleared: true };
  }

  /** Stands while a check-out waits to be taken over, until the application says that nothing backs it any more. */
  closeGuard(owner: Owner | null): NativeCloseGuard | null {
    const transition = this.attendance.recentTransition(owner);
    const row = transition?.operationId ? this.outbox.find(transition.operationId) : undefined;
    // The row is sought by reference, so find and unresolved must hand out the same object for the
    // guard to stand.
    const isOpen = row && this.outbox.unresolved().includes(row);
    if (transition?.transitionSemantics !== 'checkout' || !isOpen) return null;
    if (this.resolvedGuard.get() === row.operationId) return null;
    return {
      siteId: transition.siteId,
      transitionId: row.operationId,
      startedAt: row.createdAt,
      reason: 'checkout_materialization_pending',
    };
  }

  resolveCloseGuard({ transitionId, resolution }: NativeCloseGuardDecision): Record<string, unknown> {
    const guard = this.closeGuard(this.configuration.owner);
    // The guard is worked out afresh, so a late decision about an earlier check-out is refused.
    // Only 'clear' is remembered; after another resolution closeGuard keeps giving the same guard.
    if (guard?.transitionId !== transitionId) return { resolved: false, reason: 'close_guard_absent' };
    if (resolution === 'clear') this.resolvedGuard.set(transitionId);
    return { resolved: true, resolution };
  }

  stateOf(session: OpenSession): string {
    return this.attendance.presence(session.owner).departure ? 'pending_exit' : 'active';
  }

  private adoptedSession(owner: Owner, payload: NativeAdoptionPayload): OpenSession {
    const site = this.configuration.sites.find(({ key, siteId }) => [key, siteId].includes(payload.siteId ?? ''));
    const present = this.time.moment();
    const clockOffsetMs = this.time.deviceClockOffset();
    // The offset is taken off the present time before the check-in is subtracted. With a present
    // time of 1,000,000, an offset of 2,000 and a check-in at 398,000 the age is 600,000; at
    // 500,000 elapsed, the check-in gets -100,000. A check-in that lies ahead counts as age 0, and
    // an unknown offset as 0.
    const ageMs = Math.max(0, present.at - (clockOffsetMs ?? 0) - payload.checkInTs);
    return {
      owner,
      projectId: payload.projectId,
      projectName: payload.projectName,
      siteId: payload.siteId || payload.projectId,
      siteName: payload.siteName || payload.projectName,
      site: site ?? null,
      sessionId: payload.offlineV2SessionId || `native-session-${randomUUID()}`,
      // A session older than this run of the phone began before its elapsed time did.
      checkIn: { ...present, at: payload.checkInTs, elapsedMs: present.elapsedMs - ageMs },
      clockOffsetMs,
      operationId: null,
      triggerReason: 'canonical_adopt',
      automationLifecycleKind: payload.automationLifecycleKind || this.configuration.lifecycle.kind,
      boundaryPhase: payload.boundaryPhase || 'idle',
      wasSeenThere: false,
      links: linksIn(payload),
    };
  }
}
