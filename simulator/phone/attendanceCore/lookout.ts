/*
 * Turns positions and the passing of time into check-ins, check-outs and interruptions of
 * sessions. A pushed fix and a timed look share one evaluation, which records the sighting and
 * hands it to one of two watchers; the decisions that come back are carried out on the attendance.
 * Both entrances end by arming a single timer for the next moment worth looking at. What has been
 * noticed about a worker lives in the presence that the attendance holds, while the object itself
 * keeps just the last fix, a counter and the timer.
 */
import { randomUUID } from 'node:crypto';
import type { Position } from '@/platform/location/location.types';
import { shiftsOf } from '@/utils/shifts';
import { doubtAbout, isTooLongAgo, type OpenSession, placeOfSite, type TransitionEvidence } from './attendance';
import type { Owner } from './configuration';
import type { CoreParts } from './parts';
import {
  absenceBeforeCheckout,
  certainDeparture,
  type Decision,
  isUnderWay,
  mayBeAtWork,
  NOTHING_NOTICED,
  type Presence,
  type PresenceRules,
  type Sighting,
  siteAround,
  watchWorksites,
} from './presence';
import { watchRoundtrip } from './roundtrip';
import type { SensingWindow } from './sensingPermission';

/**
 * An upper bound for the wait while sensing is permitted and the time is known, not a fixed beat:
 * a nearer deadline or window boundary shortens it.
 */
const LOOK_EVERY_MS = 60_000;
/** A position may be shown for a minute: a map in front needs the next one well before that. */
const LOOK_IN_FRONT_EVERY_MS = 15_000;
/**
 * Inclusive: a fix exactly 60 seconds old still counts, an older one is dropped before anything is
 * recorded.
 */
const LONGEST_FIX_AGE_MS = 60_000;
/** A coarser position says nothing about a work site. */
const COARSEST_ACCURACY_M = 200;
/**
 * Assumed when a position comes without an accuracy. It lies below the coarsest limit, so such a
 * position can still decide something.
 */
const USUAL_ACCURACY_M = 50;
/**
 * Sixteen hours, for a configuration that names no limit of its own.
 */
const DEFAULT_MAX_SHIFT_MS = 57_600_000;

/**
 * The accuracy stays null here when the provider gave none, although the decision was then made
 * with the assumed 50 m.
 */
export interface EvaluatedFix {
  latitude: number;
  longitude: number;
  accuracyM: number | null;
  speedMps: number | null;
  elapsedMs: number;
  /**
   * Looked up before the accuracy limit is applied, so a fix too coarse for a decision may still
   * name a site.
   */
  candidate: { siteId: string; siteName: string; projectId: string } | null;
}

/** Watches where the worker is, and decides from that alone when a session begins and ends. */
export class Lookout {
  lastFix: EvaluatedFix | null = null;
  /**
   * Counts only the fixes that passed the checks in evaluate; stale, held and blocked mock
   * positions do not raise it.
   */
  fixes = 0;
  private timer: object | null = null;

  /**
   * For decisions on a fix, whenRecorded is called while the journal step is still open, so an
   * exception from it rolls that step back.
   */
  constructor(
    private readonly core: Pick<
      CoreParts,
      'surroundings' | 'journal' | 'configuration' | 'time' | 'attendance' | 'sensing' | 'evidence'
    > & { isHeld(): boolean },
    private readonly whenRecorded: () => void,
  ) {}

  /** A fix of the phone's location provider. */
  positionFix(position: Position): void {
    // This has to come first: the evaluation may move lastSeenAt forward, and the gap that reveals
    // the new shift would be gone.
    this.giveUpEarlierShift();
    this.evaluate(position);
    this.settle();
  }

  /** Looks at the clock and, where that is allowed, at the position. */
  look(): void {
    // Neither of these two needs a position, so they run even where sensing is not permitted.
    this.interruptEndlessSessions();
    this.giveUpEarlierShift();
    if (this.core.sensing.isPermitted()) {
      const position = this.core.surroundings.measure?.();
      if (position) this.evaluate(position);
    } else {
      // Only the arrival is dropped; a departure stays, because the next call needs it to end the
      // session.
      this.forgetArrival();
      this.endWhereHeHadLeft();
    }
    this.settle();
  }

  /**
   * Cancels the pending look but is no lasting switch: the next fix or look arms a timer again.
   */
  stop(): void {
    this.core.surroundings.clock.clearTimeout(this.timer);
    this.timer = null;
  }

  /**
   * Put together anew at each call because it depends on the hour: once the shift is over the
   * break grace is 0, and no return from a break is waited for.
   */
  rules(): PresenceRules {
    const { config, timing } = this.core.configuration.value;
    const { duties, since } = this.core.sensing.openHours();
    return {
      timing,
      breakGraceMs: this.core.sensing.isShiftOver() ? 0 : (config.sameSiteBreakGraceMs ?? 0),
      sites: this.core.configuration.sites,
      openDuties: duties,
      watchingSince: since,
    };
  }

  /** How long a session may last before it counts as forgotten; null when nobody set a limit. */
  maxShift(): number | null {
    // Only an explicit false lifts the limit; a missing setting keeps it. A configured 0 is taken
    // as it stands.
    const { config } = this.core.configuration.value;
    return config.nativeMaxShiftEnabled === false ? null : (config.maxShiftDurationMs ?? DEFAULT_MAX_SHIFT_MS);
  }

  /** When the present absence becomes a check-out. */
  exitDeadline(): number | null {
    // With a departure at 1,000,000 and an allowed absence of 300,000 ms the answer is 1,300,000.
    // Without an open session there is nothing to check out, hence null.
    const { owner } = this.core.configuration;
    const { departure } = this.core.attendance.presence(owner);
    return departure && this.core.attendance.openSession(owner)
      ? departure.since + absenceBeforeCheckout(this.rules())
      : null;
  }

  /**
   * The delay is worked out after the evaluation, since a transition just recorded changes what is
   * awaited. Clearing the old timer first keeps at most one pending.
   */
  private settle(): void {
    this.core.sensing.tellChange();
    this.stop();
    const delay = this.delayBeforeNextLook();
    if (delay !== null) this.timer = this.core.surroundings.clock.setTimeout(() => this.look(), delay);
  }

  private evaluate(position: Position): void {
    const owner = this.core.configuration.owner;
    if (!owner || this.core.isHeld() || !this.core.sensing.isPermitted()) return;
    // A wrongly set wall clock cancels out in the age if it also stamped the position. A timestamp
    // ahead of the clock counts as age 0.
    const ageMs = Math.max(0, this.core.surroundings.clock.wallClock() - position.timestamp);
    if (ageMs > LONGEST_FIX_AGE_MS) return;
    // Only an explicit false lets a mocked position through, and the sighting still carries the
    // mark.
    if (position.mocked && this.core.configuration.value.config.autoMockLocationGateEnabled !== false) {
      this.core.evidence.diagnose(owner, 'attendance_auto_checkin_blocked_mock', { reason: 'mock_location' });
      return;
    }

    const moment = this.core.time.moment(ageMs);
    const sighting: Sighting = {
      latitude: position.latitude,
      longitude: position.longitude,
      accuracy: position.accuracy ?? USUAL_ACCURACY_M,
      at: moment.at,
      isMocked: position.mocked === true,
    };
    const candidate = siteAround(this.core.configuration.sites, sighting);
    this.fixes += 1;
    this.lastFix = {
      latitude: position.latitude,
      longitude: position.longitude,
      accuracyM: position.accuracy,
      speedMps: position.speed,
      elapsedMs: moment.elapsedMs,
      candidate: candidate && { siteId: candidate.siteId, siteName: candidate.name, projectId: candidate.projectId },
    };
    // Recording, deciding and moving lastSeenAt are one journal step. The counter and lastFix
    // above are plain fields and are not rolled back with it.
    this.core.journal.atomically(() => {
      this.core.evidence.recordFix(owner, this.core.attendance.openSession(owner), sighting, candidate);
      if (this.core.configuration.isAutomatic && sighting.accuracy <= COARSEST_ACCURACY_M) this.decide(owner, sighting);
      // Read again, because decide may just have opened or closed a session.
      const session = this.core.attendance.openSession(owner);
      if (session && mayBeAtWork(session, sighting, this.core.configuration.sites)) {
        this.core.attendance.changeSession(session, { lastSeenAt: sighting.at });
      }
    });
  }

  private decide(owner: Owner, sighting: Sighting): void {
    const session = this.core.attendance.openSession(owner);
    const { lifecycle } = this.core.configuration;
    const presence = this.core.attendance.presence(owner);
    // The lifecycle chooses the watcher. Both answer in the same form, the next presence and a
    // list of decisions, so what follows need not tell them apart.
    const { presence: next, decisions } =
      lifecycle.kind === 'boundary_roundtrip'
        ? watchRoundtrip(presence, session, sighting, this.rules(), lifecycle)
        : watchWorksites(presence, session, sighting, this.rules());
    // Compared as text, so that a fix which changes nothing does not store the presence again.
    if (JSON.stringify(next) !== JSON.stringify(presence)) this.core.attendance.setPresence(owner, next);
    if (session && next.hasTravelled && session.boundaryPhase === 'started') {
      this.core.attendance.changeSession(session, { boundaryPhase: 'travelling' });
    }
    // The open session is looked up anew for each decision, so a later one works on what an
    // earlier one left; their order matters.
    for (const decision of decisions) this.carryOut(owner, decision, sighting);
  }

  /**
   * A seen_there decision only marks the session and returns early: no evidence, no record, no
   * callback. The other kinds share one evidence, whose operation id also ties the recorded
   * decision to the transition.
   */
  private carryOut(owner: Owner, decision: Decision, sighting: Sighting): void {
    const session = this.core.attendance.openSession(owner);
    if (decision.kind === 'seen_there') {
      if (session) this.core.attendance.changeSession(session, { wasSeenThere: true });
      return;
    }
    const evidence: TransitionEvidence = {
      kind: 'attendance_native_commit',
      operationId: `native_${decision.kind}_${randomUUID()}`,
      reasonCode: decision.kind === 'checkin' ? 'site_dwell' : decision.reason,
      locationProofState: 'confirmed',
      accuracy: sighting.accuracy,
    };
    if (decision.kind === 'checkin') {
      const { kind } = this.core.configuration.lifecycle;
      // A roundtrip begins in 'started', the one phase from which decide moves it on to
      // 'travelling'.
      const boundaryPhase = kind === 'boundary_roundtrip' ? 'started' : 'idle';
      const context = { automationLifecycleKind: kind, boundaryPhase, wasSeenThere: true };
      // The decision carries its own time, and the check-in is dated by that, not by the sighting
      // that led to it.
      const moment = this.core.time.momentAt(decision.at);
      this.core.configuration.clearDutyStop();
      this.core.attendance.checkIn(owner, placeOfSite(decision.site), moment, context, evidence);
    } else if (session) this.checkOut(session, decision.at, decision.lastInsideAt, evidence);
    // For a check-in this is the session read before it began, not the new one.
    this.core.evidence.recordDecision(owner, session, evidence.operationId!, decision, sighting);
    this.whenRecorded();
  }

  private checkOut(
    session: OpenSession,
    leftAt: number,
    lastInsideAt: number | null,
    evidence: TransitionEvidence,
  ): void {
    const lastSeenAt = lastInsideAt ?? leftAt - this.core.attendance.ageOf(session);
    const doubt = doubtAbout(leftAt, lastSeenAt);
    this.core.attendance.checkOut(session, this.core.time.momentAt(leftAt), { ...evidence, ...doubt });
  }

  /** Who was away when his hours ended is not seen to come back. Of whom it has lost sight at lunch it knows nothing. */
  private endWhereHeHadLeft(): void {
    const { owner, isAutomatic, value } = this.core.configuration;
    const session = this.core.attendance.openSession(owner);
    if (!owner || !session || !isAutomatic || this.core.isHeld() || isUnderWay(session)) return;
    // The absence must be certain by the configured timing and its last sighting recent enough;
    // otherwise he may have come back unseen.
    const departure = certainDeparture(this.core.attendance.presence(owner), value.timing);
    if (!departure || isTooLongAgo(departure.lastAwayAt, this.core.time.moment().at)) return;
    // Permission can be missing although the hours are not over, and then the session stays open.
    if (!this.core.sensing.areHoursOver()) return;
    // Dated back to the start of the absence: who left at 15:50 and whose hours end at 16:00 is
    // checked out at 15:50.
    this.checkOut(session, departure.since, departure.lastInsideAt, {
      kind: 'attendance_native_commit',
      reasonCode: 'site_exit',
      locationProofState: 'confirmed',
    });
    this.core.attendance.setPresence(owner, NOTHING_NOTICED);
    this.whenRecorded();
  }

  /** Whether the worker stays can no longer be seen. */
  private forgetArrival(): void {
    const { owner } = this.core.configuration;
    const presence = this.core.attendance.presence(owner);
    if (owner && presence.arrival) this.core.attendance.setPresence(owner, { ...presence, arrival: null });
  }

  /**
   * Covers all open sessions, not just the owner's. The end is check-in plus limit, not the
   * present: with 16 hours, a session begun at 6:00 ends at 22:00 even if the next look comes the
   * following morning.
   */
  private interruptEndlessSessions(): void {
    const longest = this.maxShift();
    if (longest === null || this.core.isHeld()) return;
    for (const session of this.core.attendance.openSessions()) {
      if (this.core.attendance.ageOf(session) < longest) continue;
      this.core.attendance.interrupt(session, session.checkIn.at + longest, 'max_shift_timeout');
      this.whenRecorded();
    }
  }

  /** Nobody saw him leave, and another shift has begun since: what he works now is of that. */
  private giveUpEarlierShift(): void {
    const { owner } = this.core.configuration;
    const session = this.core.attendance.openSession(owner);
    if (!owner || !session?.lastSeenAt || this.core.isHeld()) return;
    const { lastSeenAt } = session;
    const isPublished = ({ source }: SensingWindow) => source === 'published_schedule';
    // In a cellar it sees nobody for all of them.
    const hours = this.core.sensing
      .windows()
      .filter((one) => isPublished(one) && one.startTsUtc <= lastSeenAt && lastSeenAt < one.endTsUtc);
    // The stay is taken to last until the end of the published window he was last seen in. Seen
    // last at 10:00 in a window from 7:00 to 16:00, he counts as there until 16:00; outside such
    // windows the stay ends at the sighting itself.
    const stay = { checkIn: lastSeenAt, checkOut: Math.max(lastSeenAt, ...hours.map(({ endTsUtc }) => endTsUtc)) };
    // A later window is not enough, for it may belong to the same shift: shiftsOf must put the
    // stay and its start into separate groups.
    const isNext = (one: SensingWindow) =>
      isPublished(one) && one.startTsUtc > lastSeenAt && shiftsOf([stay, { checkIn: one.startTsUtc }]).length > 1;
    const next = this.core.sensing.openHours().duties.find(isNext);
    if (!next) return;
    // Window times are brought onto the session's clock by taking off its offset: a start at
    // 1,000,000 with an offset of 5,000 ends the session at 995,000.
    this.core.attendance.interrupt(session, next.startTsUtc - (session.clockOffsetMs ?? 0), 'next_shift_began');
    this.core.attendance.setPresence(owner, NOTHING_NOTICED);
    this.whenRecorded();
  }

  /** The next moment at which something can become certain, or null when nothing is awaited. */
  private delayBeforeNextLook(): number | null {
    if (this.core.isHeld()) return null;
    const now = this.core.time.now();
    const delays = this.core.attendance
      .openSessions()
      .map((session) => (this.maxShift() ?? Number.POSITIVE_INFINITY) - this.core.attendance.ageOf(session));
    // Session limits are measured as ages and can be awaited without a known time; boundaries and
    // deadlines cannot, so they are left out then.
    if (now !== null) {
      const boundaries = this.core.sensing.windows().flatMap(({ startTsUtc, endTsUtc }) => [startTsUtc, endTsUtc]);
      // Only boundaries still ahead count. A past one would give a delay of 0, and the looks would
      // follow each other without pause.
      delays.push(...boundaries.filter((boundary) => boundary > now).map((boundary) => boundary - now));
      if (this.core.sensing.isPermitted()) {
        const deadlines = this.deadlines(this.core.attendance.presence(this.core.configuration.owner));
        const cadence = this.core.surroundings.isInFront?.() ? LOOK_IN_FRONT_EVERY_MS : LOOK_EVERY_MS;
        // With a deadline 20 seconds ahead the next look comes in 20 seconds, but in front already
        // after 15.
        delays.push(cadence, ...deadlines.filter((deadline) => deadline > now).map((deadline) => deadline - now));
      }
    }
    // An empty list gives Infinity, as does a session without a limit; both mean that no timer is
    // needed.
    const next = Math.min(...delays);
    return Number.isFinite(next) ? Math.max(0, next) : null;
  }

  /**
   * These are absolute times and may already have passed; the caller sorts those out. While too
   * few sightings outside were counted, the end of the minimum time outside is awaited as well.
   */
  private deadlines({ arrival, departure }: Presence): number[] {
    const rules = this.rules();
    const deadlines = arrival ? [arrival.since + rules.timing.checkInDwellMs] : [];
    if (departure) {
      deadlines.push(departure.since + absenceBeforeCheckout(rules));
      if (departure.sightings < rules.timing.outsideConsecutiveThreshold) {
        deadlines.push(departure.since + rules.timing.outsideMinDurationMs);
      }
    }
    return deadlines;
  }
}
