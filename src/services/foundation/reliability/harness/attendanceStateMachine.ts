/*
 * Models one worker's attendance as a table of legal transitions plus a snapshot of the state and
 * three site ids. For each event, transition looks up the current state in the table; if the event
 * is listed there, sitesAfter works out the sites and a new snapshot replaces the old one. The
 * answer describes the step in either case. Snapshots from outside pass through normalizeSnapshot
 * first, so the stored state is one that the table knows.
 */
import type { PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { ensureOperationId } from '../operationId';

/**
 * The state type and the runtime check both derive from this list, and the transition table must
 * have an entry for each name in it.
 */
export const ATTENDANCE_STATES = [
  'idle',
  'candidate_site',
  'checked_in',
  'transitioning_site',
  'checked_out',
  'needs_review',
] as const;

export const ATTENDANCE_EVENT_TYPES = [
  'SITE_ENTERED',
  'SITE_EXITED',
  'CHECK_IN_CONFIRMED',
  'CHECK_OUT_CONFIRMED',
  'SITE_TRANSITION_DETECTED',
  'SITE_TRANSITION_CONFIRMED',
  'SITE_TRANSITION_CANCELLED',
  'RESET_IDLE',
  'MARK_NEEDS_REVIEW',
] as const;

export type AttendanceState = (typeof ATTENDANCE_STATES)[number];
export type AttendanceEventType = (typeof ATTENDANCE_EVENT_TYPES)[number];

/**
 * Used when an event brings no reason of its own. The Record type makes the compiler demand a text
 * for every event type.
 */
const DEFAULT_REASONS: Readonly<Record<AttendanceEventType, string>> = {
  SITE_ENTERED: 'site_enter_detected',
  SITE_EXITED: 'site_exit_detected',
  CHECK_IN_CONFIRMED: 'checkin_confirmed',
  CHECK_OUT_CONFIRMED: 'checkout_confirmed',
  SITE_TRANSITION_DETECTED: 'site_transition_detected',
  SITE_TRANSITION_CONFIRMED: 'site_transition_confirmed',
  SITE_TRANSITION_CANCELLED: 'site_transition_cancelled',
  RESET_IDLE: 'state_reset_to_idle',
  MARK_NEEDS_REVIEW: 'needs_review_marked',
};

/** The next state for each event that is legal in a state. */
export const ATTENDANCE_LEGAL_TRANSITIONS: Readonly<
  Record<AttendanceState, Readonly<Partial<Record<AttendanceEventType, AttendanceState>>>>
> = {
  idle: {
    SITE_ENTERED: 'candidate_site',
    CHECK_IN_CONFIRMED: 'checked_in',
    RESET_IDLE: 'idle',
    MARK_NEEDS_REVIEW: 'needs_review',
  },
  candidate_site: {
    SITE_ENTERED: 'candidate_site',
    SITE_EXITED: 'idle',
    CHECK_IN_CONFIRMED: 'checked_in',
    RESET_IDLE: 'idle',
    MARK_NEEDS_REVIEW: 'needs_review',
  },
  checked_in: {
    SITE_ENTERED: 'checked_in',
    SITE_EXITED: 'needs_review',
    CHECK_IN_CONFIRMED: 'checked_in',
    SITE_TRANSITION_DETECTED: 'transitioning_site',
    SITE_TRANSITION_CANCELLED: 'checked_in',
    CHECK_OUT_CONFIRMED: 'checked_out',
    RESET_IDLE: 'idle',
    MARK_NEEDS_REVIEW: 'needs_review',
  },
  transitioning_site: {
    SITE_TRANSITION_CONFIRMED: 'checked_in',
    SITE_TRANSITION_CANCELLED: 'checked_in',
    CHECK_IN_CONFIRMED: 'checked_in',
    CHECK_OUT_CONFIRMED: 'checked_out',
    RESET_IDLE: 'idle',
    MARK_NEEDS_REVIEW: 'needs_review',
  },
  checked_out: {
    SITE_ENTERED: 'candidate_site',
    CHECK_IN_CONFIRMED: 'checked_in',
    RESET_IDLE: 'idle',
    MARK_NEEDS_REVIEW: 'needs_review',
  },
  needs_review: {
    SITE_ENTERED: 'candidate_site',
    CHECK_IN_CONFIRMED: 'checked_in',
    CHECK_OUT_CONFIRMED: 'checked_out',
    RESET_IDLE: 'idle',
    MARK_NEEDS_REVIEW: 'needs_review',
  },
};

export interface AttendanceSnapshot {
  state: AttendanceState;
  /** The site of the open check-in. */
  activeSiteId: string | null;
  /** A site entered, but not yet confirmed. */
  candidateSiteId: string | null;
  /** Where a detected move is heading. */
  transitionTargetSiteId: string | null;
}

type Sites = Omit<AttendanceSnapshot, 'state'>;

export interface AttendanceEvent {
  type: AttendanceEventType;
  siteId?: string | null;
  fromSiteId?: string | null;
  toSiteId?: string | null;
  reason?: string | null;
  timestamp?: number | null;
  operationId?: string | null;
  metadata?: PlainRecord;
}

/**
 * Previous and next site refer to the active site only. The three optional site ids repeat what
 * the event said, not what the machine made of it.
 */
export interface AttendanceTransition {
  legal: boolean;
  eventType: AttendanceEventType;
  operationId: string;
  reason: string;
  timestamp: number;
  previousState: AttendanceState;
  nextState: AttendanceState;
  previousSiteId: string | null;
  nextSiteId: string | null;
  siteId?: string | null;
  fromSiteId?: string | null;
  toSiteId?: string | null;
  metadata?: PlainRecord;
}

/**
 * Most cases spread this and then set the one site that survives, so sites left over from an
 * earlier step cannot linger.
 */
const NO_SITES: Sites = { activeSiteId: null, candidateSiteId: null, transitionTargetSiteId: null };

/**
 * Checks at run time, because stored or cast values can carry a state that the type does not
 * allow.
 */
function isAttendanceState(value: unknown): value is AttendanceState {
  return (ATTENDANCE_STATES as readonly unknown[]).includes(value);
}

/**
 * Blank or non-string ids become null, which lets the ?? chains below move on to their next
 * choice. Other ids are returned untrimmed, so ' A ' and 'A' remain different sites.
 */
function toSiteId(value: unknown): string | null {
  return typeof value === 'string' && value.trim() ? value : null;
}

/**
 * An unknown state becomes idle, but valid site ids given along with it are kept.
 */
function normalizeSnapshot(snapshot: Partial<AttendanceSnapshot>): AttendanceSnapshot {
  return {
    state: isAttendanceState(snapshot.state) ? snapshot.state : 'idle',
    activeSiteId: toSiteId(snapshot.activeSiteId),
    candidateSiteId: toSiteId(snapshot.candidateSiteId),
    transitionTargetSiteId: toSiteId(snapshot.transitionTargetSiteId),
  };
}

function operationTypeOf(eventType: AttendanceEventType): string {
  if (eventType === 'CHECK_IN_CONFIRMED') return 'checkin';
  return eventType === 'CHECK_OUT_CONFIRMED' ? 'checkout' : 'activity_update';
}

/**
 * Works out the sites after a legal event; transition does not call it for illegal ones. A site
 * named by the event comes first, and remembered sites fill in when it names none.
 */
function sitesAfter(event: AttendanceEvent, nextState: AttendanceState, before: Sites): Sites {
  const { activeSiteId, candidateSiteId, transitionTargetSiteId } = before;
  switch (event.type) {
    case 'SITE_ENTERED':
      // Entering a site while checked in leaves the open check-in and its site as they were.
      // Otherwise the entered site becomes the only one remembered.
      return nextState === 'candidate_site' ? { ...NO_SITES, candidateSiteId: toSiteId(event.siteId) } : before;
    case 'SITE_EXITED':
      // Leaving a mere candidate forgets it. Leaving during a check-in keeps the active site, so
      // that a later check-out still shows which site it closed.
      return nextState === 'idle' ? NO_SITES : { ...NO_SITES, activeSiteId };
    case 'CHECK_IN_CONFIRMED':
      // The order matters: with active site A, target B and no site in the event, the check-in
      // goes to B. The active site comes last, so a repeated check-in without a site stays where
      // it was.
      return {
        ...NO_SITES,
        activeSiteId: toSiteId(event.siteId) ?? transitionTargetSiteId ?? candidateSiteId ?? activeSiteId,
      };
    // The active site stays the origin until the move is confirmed, so cancelling can simply drop
    // the target.
    case 'SITE_TRANSITION_DETECTED':
      return {
        activeSiteId: toSiteId(event.fromSiteId) ?? activeSiteId,
        candidateSiteId: null,
        transitionTargetSiteId: toSiteId(event.toSiteId),
      };
    case 'SITE_TRANSITION_CONFIRMED':
      return { ...NO_SITES, activeSiteId: toSiteId(event.toSiteId) ?? transitionTargetSiteId };
    case 'SITE_TRANSITION_CANCELLED':
      return { ...NO_SITES, activeSiteId };
    case 'CHECK_OUT_CONFIRMED':
    case 'RESET_IDLE':
      return NO_SITES;
    case 'MARK_NEEDS_REVIEW':
      return before;
  }
}

/**
 * Returns the events in the order the table lists them. The check comes first so that an unknown
 * name gets a clear TypeError, and an inherited property name is not looked up in the table.
 */
export function getAllowedAttendanceEvents(state: AttendanceState): AttendanceEventType[] {
  if (!isAttendanceState(state)) throw new TypeError(`Unknown attendance state: ${state}`);
  return Object.keys(ATTENDANCE_LEGAL_TRANSITIONS[state]) as AttendanceEventType[];
}

/** The reference model of one worker's attendance: recorded days are replayed against it. */
export class AttendanceStateMachine {
  private snapshot: AttendanceSnapshot;

  constructor(initial: Partial<AttendanceSnapshot> = {}) {
    this.snapshot = normalizeSnapshot(initial);
  }

  getSnapshot(): AttendanceSnapshot {
    // A copy, so that callers cannot alter the machine's state through it.
    return { ...this.snapshot };
  }

  /**
   * Overlays the given fields on the current snapshot. Undefined means "keep", while null is a
   * value and clears a site: a null candidateSiteId removes the candidate and leaves the rest.
   */
  hydrate(partial: Partial<AttendanceSnapshot>): void {
    const given = Object.fromEntries(Object.entries(partial).filter(([, value]) => value !== undefined));
    this.snapshot = normalizeSnapshot({ ...this.snapshot, ...given });
  }

  /** An illegal event changes nothing, and is answered like any other. */
  transition(event: AttendanceEvent): AttendanceTransition {
    // Snapshots are replaced rather than modified, so this reference still holds the old state and
    // site when the answer is built.
    const before = this.snapshot;
    const legalEvents = ATTENDANCE_LEGAL_TRANSITIONS[before.state];
    // Only own keys count. With a plain lookup, an event type such as 'toString' would find an
    // inherited function and pass for legal.
    const nextState = Object.hasOwn(legalEvents, event.type) ? legalEvents[event.type] : undefined;
    if (nextState) this.snapshot = { state: nextState, ...sitesAfter(event, nextState, before) };

    // After an illegal event the snapshot is still the old one, so next state and site equal the
    // previous ones. A missing or empty reason takes the default text, and a timestamp of 0 is
    // kept because ?? replaces only null and undefined.
    return {
      legal: nextState !== undefined,
      eventType: event.type,
      operationId: ensureOperationId(event.operationId, operationTypeOf(event.type)),
      reason: (event.reason || DEFAULT_REASONS[event.type] || '').trim(),
      timestamp: event.timestamp ?? phoneTime.now(),
      previousState: before.state,
      nextState: this.snapshot.state,
      previousSiteId: before.activeSiteId,
      nextSiteId: this.snapshot.activeSiteId,
      siteId: event.siteId,
      fromSiteId: event.fromSiteId,
      toSiteId: event.toSiteId,
      metadata: event.metadata,
    };
  }
}
