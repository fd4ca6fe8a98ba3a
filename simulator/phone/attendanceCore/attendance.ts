import { randomUUID } from 'node:crypto';
import type {
  AttendanceAction,
  NativeAttendanceTransition,
  NativeLocalLinks,
  NativeOutboxAck,
} from '@/platform/attendanceCore/attendanceCore.types';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { type Owner, ownerKey, type Site } from './configuration';
import type { IntegrityChain } from './integrity';
import type { Collection, Journal } from './journal';
import type { AttendanceOutbox, OutboxRow } from './outbox';
import { NOTHING_NOTICED, type Presence } from './presence';
import type { Moment, TrustedTime } from './trustedTime';

export interface Place {
  projectId: string;
  projectName: string;
  siteId: string;
  siteName: string;
  site: Site | null;
}

export interface OpenSession extends Place {
  sessionId: string;
  owner: Owner;
  /** By the phone's clock at the check-in, which goes on as this session's clock whatever the phone is told later. */
  checkIn: Moment;
  /** What turns the session's times into the server's; null when that was not known at the check-in. */
  clockOffsetMs: number | null;
  /** The core's own check-in; null for a session that the application had begun. */
  operationId: string | null;
  triggerReason: string;
  automationLifecycleKind: string;
  boundaryPhase: string;
  wasSeenThere: boolean;
  /** By the core itself: it watches nobody outside his hours, and not everybody within them. */
  lastSeenAt?: number;
  links: NativeLocalLinks;
}

export interface RecordedTransition extends NativeAttendanceTransition {
  outboxId: string;
}

/** Why a transition was recorded, and how sure the core is of it. */
export interface TransitionEvidence {
  kind: 'attendance_native_commit' | 'attendance_manual_fallback';
  operationId?: string;
  reasonCode: string;
  reasonMessage?: string | null;
  locationProofState: 'confirmed' | 'reported' | 'unavailable';
  reviewReason?: string | null;
  /** For whoever decides on an unproven departure. */
  lastSeenAt?: number;
  accuracy?: number | null;
  extra?: Record<string, unknown>;
}

const LONGEST_BLIND_MS = 900_000;

/** Whoever was last seen longer ago may have come and gone in between. */
export const isTooLongAgo = (lastSeenAt: number, at: number) => at - lastSeenAt > LONGEST_BLIND_MS;

export function doubtAbout(leftAt: number, lastSeenAt = leftAt): Partial<TransitionEvidence> {
  return isTooLongAgo(lastSeenAt, leftAt) ? { reviewReason: 'location_gap_before_departure', lastSeenAt } : {};
}

function confidenceOf(accuracy: number | null | undefined): string {
  if (typeof accuracy !== 'number') return 'none';
  if (accuracy <= 25) return 'high';
  return accuracy <= 75 ? 'medium' : 'low';
}

export function placeOfSite(site: Site): Place {
  const { projectId, projectName, siteId, name } = site;
  return { projectId, projectName, siteId, siteName: name, site };
}

/** The open sessions of the phone's workers, and the one way in which they begin and end. */
export class Attendance {
  private readonly sessions: Collection<OpenSession>;
  private readonly noticed: Collection<Presence>;
  private readonly transitions: Collection<RecordedTransition>;

  constructor(
    private readonly journal: Journal,
    private readonly time: TrustedTime,
    private readonly outbox: AttendanceOutbox,
    private readonly integrity: IntegrityChain,
  ) {
    this.sessions = journal.collection('sessions');
    this.noticed = journal.collection('presence');
    this.transitions = journal.collection('recentTransitions');
  }

  openSession(owner: Pick<Owner, 'companyId' | 'workerId'> | null): OpenSession | null {
    return this.sessions.get(ownerKey(owner)) ?? null;
  }

  openSessions(): OpenSession[] {
    return this.sessions.all();
  }

  openSessionOfWorker(workerId: string): OpenSession | null {
    return this.sessions.all().find(({ owner }) => owner.workerId === workerId) ?? null;
  }

  recentTransition(owner: Owner | null): RecordedTransition | null {
    return this.transitions.get(ownerKey(owner)) ?? null;
  }

  presence(owner: Owner | null): Presence {
    return this.noticed.get(ownerKey(owner)) ?? NOTHING_NOTICED;
  }

  setPresence(owner: Owner, presence: Presence): void {
    this.noticed.set(ownerKey(owner), presence);
  }

  changeSession(session: OpenSession, fields: Partial<OpenSession>): void {
    this.sessions.set(ownerKey(session.owner), { ...session, ...fields });
  }

  checkIn(
    owner: Owner,
    place: Place,
    moment: Moment,
    context: Pick<OpenSession, 'automationLifecycleKind' | 'boundaryPhase' | 'wasSeenThere'>,
    evidence: TransitionEvidence,
  ): OutboxRow {
    return this.journal.atomically(() => {
      const operationId = evidence.operationId ?? `native_checkin_${randomUUID()}`;
      const clockOffsetMs = this.time.deviceClockOffset();
      const session: OpenSession = {
        ...place,
        ...context,
        sessionId: `native-session-${randomUUID()}`,
        owner,
        checkIn: { ...moment, at: moment.at - (clockOffsetMs ?? 0) },
        clockOffsetMs,
        operationId,
        triggerReason: evidence.reasonCode,
        links: {},
      };
      this.sessions.set(ownerKey(owner), session);
      return this.record('checkin', session, operationId, moment, evidence, {});
    });
  }

  checkOut(session: OpenSession, moment: Moment, evidence: TransitionEvidence): OutboxRow {
    return this.journal.atomically(() => {
      this.sessions.delete(ownerKey(session.owner));
      const operationId = evidence.operationId ?? `native_checkout_${randomUUID()}`;
      const checkOutTs = this.endOf(session, moment);
      // Switched on again without a network, it goes by the phone's clock, and cannot say how wrong that is.
      const isUnknown = moment.bootCount !== session.checkIn.bootCount && moment.timeTrust !== 'trusted_server_anchor';
      const clock = isUnknown ? { deviceClockOffsetMs: undefined } : {};
      return this.record('checkout', session, operationId, moment, evidence, { checkOutTs, ...clock });
    });
  }

  /** Ends a session whose real end nobody knows: its hours are left to a person. */
  interrupt(session: OpenSession, interruptedAt: number, reason: string): OutboxRow {
    return this.journal.atomically(() => {
      this.sessions.delete(ownerKey(session.owner));
      const moment = this.time.moment();
      // A phone that was off all night ends yesterday's visit when today's hours have begun.
      const at = session.lastSeenAt ?? interruptedAt + (session.clockOffsetMs ?? 0);
      const finished = { projectId: session.projectId, at };
      this.setPresence(session.owner, { ...NOTHING_NOTICED, finished });
      const operationId = `native_interruption_${randomUUID()}`;
      const evidence: TransitionEvidence = {
        kind: 'attendance_native_commit',
        reasonCode: reason,
        locationProofState: 'unavailable',
        reviewReason: reason,
        lastSeenAt: session.lastSeenAt,
      };
      return this.record('session_interrupted', session, operationId, moment, evidence, {
        version: 1,
        interruptedAt: Math.max(interruptedAt, session.checkIn.at),
        reason,
        ...(session.operationId ? { originCheckInOperationId: session.operationId } : {}),
      });
    });
  }

  /** A session that the application knows already: nothing is recorded for it. */
  adopt(session: OpenSession): void {
    this.journal.atomically(() => {
      this.sessions.set(ownerKey(session.owner), session);
      this.setPresence(session.owner, NOTHING_NOTICED);
      this.transitions.delete(ownerKey(session.owner));
    });
  }

  forget(owner: Owner): void {
    this.journal.atomically(() => {
      this.sessions.delete(ownerKey(owner));
      this.transitions.delete(ownerKey(owner));
      this.setPresence(owner, NOTHING_NOTICED);
    });
  }

  /** The application has taken a row over: from now on the session knows its local records. */
  settle(row: OutboxRow, ack: NativeOutboxAck): void {
    const key = ownerKey({ companyId: row.companyId ?? '', workerId: row.workerId ?? '' });
    const links = linksIn(ack);
    const transition = this.transitions.get(key);
    if (transition?.outboxId === row.outboxId) {
      const materializationState = this.outbox.materializationState(row);
      this.transitions.set(key, { ...transition, ...links, materializationState });
    }
    const session = this.sessions.get(key);
    if (session?.operationId === row.operationId) {
      this.sessions.set(key, { ...session, links: { ...session.links, ...links } });
    }
  }

  /** How long the session has been open for certain, whatever the phone's clock was told meanwhile. */
  ageOf(session: OpenSession): number {
    const now = this.time.moment();
    if (now.bootCount === session.checkIn.bootCount) return now.elapsedMs - session.checkIn.elapsedMs;
    if (now.timeTrust !== 'trusted_server_anchor') return 0;
    return Math.max(0, this.bySessionClock(session, now) - session.checkIn.at);
  }

  /** A session ends by the time that really passed, else its hours would be wrong. */
  private endOf(session: OpenSession, end: Moment): number {
    const { checkIn } = session;
    const isSameRun = checkIn.bootCount === end.bootCount;
    const at = isSameRun ? checkIn.at + end.elapsedMs - checkIn.elapsedMs : this.bySessionClock(session, end);
    return Math.max(at, checkIn.at);
  }

  private bySessionClock({ clockOffsetMs }: OpenSession, { at, timeTrust }: Moment): number {
    return timeTrust === 'trusted_server_anchor' ? at - (clockOffsetMs ?? 0) : at;
  }

  private record(
    action: AttendanceAction,
    session: OpenSession,
    operationId: string,
    moment: Moment,
    evidence: TransitionEvidence,
    facts: Record<string, unknown>,
  ): OutboxRow {
    const { owner, site, links, clockOffsetMs } = session;
    const { companyId, workerId, sessionGeneration } = owner;
    const anchorAge = this.time.anchorAge();
    const transition: NativeAttendanceTransition = {
      transitionSemantics: action,
      materializationState: 'pending',
      nativeTransitionId: operationId,
      operationId,
      companyId,
      workerId,
      siteId: session.siteId,
      projectId: session.projectId,
      projectName: session.projectName,
      checkInTs: session.checkIn.at,
      ...(typeof facts.checkOutTs === 'number' ? { checkOutTs: facts.checkOutTs } : {}),
      ...links,
    };
    const payload = {
      kind: evidence.kind,
      action,
      ...transition,
      sessionGeneration,
      siteName: session.siteName,
      dateKey: toRomaniaDateKey(session.checkIn.at),
      ...(clockOffsetMs === null ? {} : { deviceClockOffsetMs: clockOffsetMs }),
      ...facts,
      timeTrust: moment.timeTrust,
      bootCount: moment.bootCount,
      capturedElapsedRealtimeMs: moment.elapsedMs,
      ...(anchorAge === null ? {} : { serverTimeAnchorAgeMs: anchorAge }),
      fixConfidenceClass: confidenceOf(evidence.accuracy),
      reasonCode: evidence.reasonCode,
      ...(evidence.reasonMessage ? { reasonMessage: evidence.reasonMessage } : {}),
      ...(site ? { runtimeCandidateKey: site.key, candidateId: site.candidateId, candidateRole: site.role } : {}),
      automationLifecycleKind: session.automationLifecycleKind,
      boundaryPhase: session.boundaryPhase,
      locationProofState: evidence.locationProofState,
      ...(evidence.lastSeenAt ? { healthCounters: { lastSeenAt: evidence.lastSeenAt } } : {}),
      ...(evidence.reviewReason ? { requiresReview: true, reviewReason: evidence.reviewReason } : {}),
      ...evidence.extra,
    };
    const row = this.outbox.add(
      { operationId, companyId, workerId, sessionGeneration },
      { ...payload, ...this.integrity.extend(payload) },
    );
    this.transitions.set(ownerKey(owner), {
      ...transition,
      transitionId: operationId,
      eventType: action,
      outboxId: row.outboxId,
    });
    return row;
  }
}

export function linksIn(source: NativeLocalLinks): NativeLocalLinks {
  const names = ['localEntryId', 'offlineV2SessionId', 'offlineV2EntryId'] as const;
  return Object.fromEntries(names.filter((name) => source[name]).map((name) => [name, source[name]]));
}
