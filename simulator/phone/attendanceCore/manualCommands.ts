/*
 * Carries out check-ins, check-outs and the resuming of sensing that arrive as commands instead of
 * being decided from positions. A submitted command is first checked against earlier answers and
 * the hold, then run and remembered in one journal step. On the way it is resolved to an owner
 * and, for a check-in, to a place; what cannot be done comes back as a reason, not as an
 * exception. Check-in and check-out both wipe what was noticed about the worker's presence, so
 * that the automatic watch starts afresh.
 */
import { randomUUID } from 'node:crypto';
import type {
  NativeManualFallbackAnswer,
  NativeManualFallbackCommand,
} from '@/platform/attendanceCore/attendanceCore.types';
import {
  type Attendance,
  doubtAbout,
  isTooLongAgo,
  type OpenSession,
  type Place,
  placeOfSite,
  type TransitionEvidence,
} from './attendance';
import type { HeldConfiguration, Owner } from './configuration';
import type { Continuations } from './continuations';
import type { Collection, Journal } from './journal';
import { certainDeparture, isUnderWay, NOTHING_NOTICED } from './presence';
import type { Moment, TrustedTime } from './trustedTime';

/**
 * The outboxId is missing when nothing was recorded, as for a check-in into the project already
 * open or for resumed sensing.
 */
type Accepted = { accepted: true; operationId: string; outboxId?: string };
type Answer = Accepted | { accepted: false; reason: string; operationId?: string };

/** Check-ins and check-outs that a person or the application orders. */
export class ManualCommands {
  /**
   * Keeps accepted answers only, and in the journal, so a repeat is recognised after a restart
   * too. A refused command may be sent again under the same id.
   */
  private readonly answered: Collection<Accepted & { at: number }>;

  constructor(
    private readonly journal: Journal,
    private readonly configuration: HeldConfiguration,
    private readonly time: TrustedTime,
    private readonly attendance: Attendance,
    private readonly continuations: Continuations,
    private readonly isHeld: () => boolean,
  ) {
    this.answered = journal.collection('manualCommands');
  }

  /** An operation id is carried out once: whoever stopped waiting and asks again gets the first answer. */
  submit(command: NativeManualFallbackCommand): NativeManualFallbackAnswer {
    // A command without an id gets a new one each time, so sending it twice makes two commands and
    // not a repeat.
    const operationId = command.operationId || `native_manual_${randomUUID()}`;
    // Asked before the hold is, so an answer already given is returned even while the core is
    // held.
    const earlier = this.answered.get(operationId);
    if (earlier) return { accepted: true, operationId, outboxId: earlier.outboxId };
    if (this.isHeld()) return { accepted: false, reason: 'restore_hold', operationId };

    // The transition and the remembered answer stand or fall together; if only the first were
    // kept, a repeat would be carried out again.
    return this.journal.atomically(() => {
      const answer = this.carryOut({ ...command, operationId }, operationId);
      if (answer.accepted) this.answered.set(operationId, { ...answer, at: this.time.moment().at });
      return answer;
    });
  }

  private carryOut(command: NativeManualFallbackCommand, operationId: string): Answer {
    const owner = this.ownerOf(command);
    if (!owner) return { accepted: false, reason: 'worker_scope_missing', operationId };
    const session = this.attendance.openSession(owner);
    // Handled before the test for a session, since a check-in is the one action that expects none.
    if (command.action === 'checkin') return this.checkIn(command, operationId, owner, session);
    if (!session) return { accepted: false, reason: 'no_active_session', operationId };
    // Whatever is neither check-in nor check-out counts as resuming, which leaves the session as
    // it is.
    return command.action === 'checkout'
      ? this.checkOut(command, operationId, session)
      : this.resumeSensing(command, operationId, session);
  }

  private checkIn(
    command: NativeManualFallbackCommand,
    operationId: string,
    owner: Owner,
    session: OpenSession | null,
  ): Answer {
    const place = this.placeOf(command);
    if (!place) return { accepted: false, reason: 'project_missing', operationId };
    if (session) {
      // With project A open, another check-in for A is accepted without a new row and answered
      // with the session's own operation id where it has one; one for B is refused.
      return session.projectId === place.projectId
        ? { accepted: true, operationId: session.operationId ?? operationId }
        : { accepted: false, reason: 'session_already_open', operationId };
    }
    // The explicit flag wins. Without it, a reason code containing 'auto' marks the application as
    // the one who orders, and a missing reason code counts as a person.
    const isOrderedByPerson = command.manualUserAction === true || !command.reasonCode?.includes('auto');
    if (this.configuration.value.config.privacyDutyStop && !isOrderedByPerson) {
      return { accepted: false, reason: 'duty_stopped', operationId };
    }

    // The stop is that of whoever is signed in, and no colleague's arrival at the kiosk ends it.
    if (isOrderedByPerson && command.reasonCode !== 'kiosk_checkin') this.configuration.clearDutyStop();
    // A departure noticed earlier would otherwise give the session that begins now a check-out
    // deadline of its own.
    this.attendance.setPresence(owner, NOTHING_NOTICED);
    // An order does not show that he is at the site, so wasSeenThere starts as false until the
    // watch sets it. The phase is idle even under a roundtrip lifecycle.
    const context = {
      automationLifecycleKind: this.configuration.lifecycle.kind,
      boundaryPhase: 'idle',
      wasSeenThere: false,
    };
    const evidence = this.evidenceOf(command, operationId);
    // Takes an age, not a time: a button pressed 5,000 ms ago dates the check-in five seconds
    // back.
    const moment = this.time.moment(command.pressedAgoMs);
    const row = this.attendance.checkIn(owner, place, moment, context, evidence);
    return { accepted: true, operationId, outboxId: row.outboxId };
  }

  private checkOut(command: NativeManualFallbackCommand, operationId: string, session: OpenSession): Answer {
    // Must come before the presence is cleared, because endOf reads the departure from it.
    const moment = this.endOf(session);
    this.attendance.setPresence(session.owner, NOTHING_NOTICED);
    const evidence = { ...this.evidenceOf(command, operationId), ...doubtAbout(moment.at, session.lastSeenAt) };
    const row = this.attendance.checkOut(session, moment, evidence);
    this.continuations.end(session.owner);
    return { accepted: true, operationId, outboxId: row.outboxId };
  }

  /** On his way home he is still awaited back from lunch, and has left when he was seen to leave. */
  private endOf(session: OpenSession): Moment {
    // Seen to leave at 16:00 and still away when the button is pressed at 16:20, he is checked out
    // at 16:00. Without a certain departure, or when the last sighting away is too old, it is
    // 16:20.
    const now = this.time.moment();
    const noticed = this.attendance.presence(session.owner);
    const departure = isUnderWay(session) ? null : certainDeparture(noticed, this.configuration.value.timing);
    const isStillAway = departure !== null && !isTooLongAgo(departure.lastAwayAt, now.at);
    return isStillAway ? this.time.momentAt(departure.since) : now;
  }

  private resumeSensing(command: NativeManualFallbackCommand, operationId: string, session: OpenSession): Answer {
    // The visit goes by three ids, and any of them will do. The check-in time must match as well,
    // so that a command meant for an earlier visit does not lift the stop during a later one.
    const { localEntryId, offlineV2SessionId } = session.links;
    const isSameVisit =
      [offlineV2SessionId, localEntryId, session.sessionId].includes(command.expectedSessionId) &&
      command.expectedCheckInTs === session.checkIn.at;
    if (!isSameVisit) return { accepted: false, reason: 'session_changed', operationId };
    this.configuration.clearDutyStop();
    return { accepted: true, operationId };
  }

  /**
   * The command may name someone other than the configured worker. Company and generation are
   * borrowed from the configuration only for that same worker; for another, the company comes from
   * the command or his open session, and a missing generation stays null.
   */
  private ownerOf({ workerId, companyId, sessionGeneration }: NativeManualFallbackCommand): Owner | null {
    const configured = this.configuration.owner;
    const worker = workerId || configured?.workerId;
    if (!worker) return null;
    const isConfigured = worker === configured?.workerId;
    const company =
      companyId || (isConfigured ? configured.companyId : this.attendance.openSessionOfWorker(worker)?.owner.companyId);
    if (!company) return null;
    const generation = sessionGeneration ?? (isConfigured ? configured.sessionGeneration : null);
    return { workerId: worker, companyId: company, sessionGeneration: generation };
  }

  private placeOf(command: NativeManualFallbackCommand): Place | null {
    const { siteId, projectId, runtimeCandidateKey } = command;
    // Missing names are dropped, so that a site without a candidateId does not match a command
    // without one.
    const named = [runtimeCandidateKey, siteId, projectId].filter(Boolean);
    const { sites } = this.configuration;
    // A match by key, site id or candidate id goes before one by project, which several sites may
    // share; of those, the first worksite is taken.
    const site =
      sites.find(({ key, siteId: id, candidateId }) => [key, id, candidateId].some((name) => named.includes(name))) ??
      sites.find((candidate) => candidate.role === 'worksite' && named.includes(candidate.projectId));
    // A site id alone is enough: with no known site it serves as the project too.
    const project = projectId || site?.projectId || siteId;
    if (!project) return null;
    const known = site ? placeOfSite(site) : null;
    // Names in the command win over known ones. The id is the last resort, so there is some name
    // in any case.
    const projectName = command.projectName || command.siteName || known?.projectName || project;
    return {
      projectId: project,
      projectName,
      siteId: siteId || known?.siteId || project,
      siteName: command.siteName || known?.siteName || projectName,
      site: site ?? null,
    };
  }

  private evidenceOf(command: NativeManualFallbackCommand, operationId: string): TransitionEvidence {
    // Both coordinates or none: a latitude alone counts as no position. The type is tested, not
    // the truth value, so that 0 remains a valid coordinate.
    const hasPosition = typeof command.latitude === 'number' && typeof command.longitude === 'number';
    const needsReview = command.requiresSupervisorApproval === true || command.missingGps === true;
    return {
      kind: 'attendance_manual_fallback',
      operationId,
      reasonCode: command.reasonCode || `manual_${command.action}`,
      reasonMessage: command.reasonMessage,
      locationProofState: hasPosition ? 'reported' : 'unavailable',
      accuracy: command.gpsAccuracyAtCheckin,
      reviewReason: needsReview ? (command.locationUnavailableReason ?? 'manual_confirmation') : null,
      extra: {
        ...(hasPosition ? { latitude: command.latitude, longitude: command.longitude } : {}),
        ...(command.manualPhotoUri ? { manualPhotoUri: command.manualPhotoUri } : {}),
      },
    };
  }
}
