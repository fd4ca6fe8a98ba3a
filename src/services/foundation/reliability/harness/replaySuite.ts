/*
 * Plays fixed scenarios against the attendance rules and reports which still come out as expected.
 * Each replay feeds one rule, be it the state machine, the site ranking, the eligibility check or
 * the sync state, and hands the expectation, the outcome and the failed checks to a common judge,
 * for which an empty diff is a pass. The suite runs the replays in order and the report counts the
 * passes. Scenario times are fixed or offsets from the moment passed in, so the spans between
 * events stay the same on every run.
 */
import { phoneTime } from '@/utils/time';
import { deriveSyncTruthState } from '../syncTruth';
import {
  type AttendanceEvent as AttendanceMachineEvent,
  type AttendanceState,
  AttendanceStateMachine,
} from './attendanceStateMachine';
import { roundTo } from './numbers';
import { rankSiteCandidates, type SiteCandidate } from './siteRanking';

const MINUTE_MS = 60_000;
const FULL_AUTO_DWELL_MS = 60_000;
const SCHEDULED_DWELL_MS = 1000;

export interface AutoCheckInEligibilityInput {
  hasAssignedOffice: boolean;
  hasLocationPermission: boolean;
  geofenceState: string;
  dwellMs: number;
  withinWorkingHours: boolean;
  mode: string;
}

export interface AutoCheckInEligibility {
  eligible: boolean;
  blockers: string[];
}

/**
 * Each rule returns true when it blocks. The order here is the order in which codes are reported.
 * The two dwell rules ask for different modes, so at most one of them can fire for an input.
 */
const BLOCKERS: readonly (readonly [string, (input: AutoCheckInEligibilityInput) => boolean])[] = [
  ['missing_assigned_office', ({ hasAssignedOffice }) => !hasAssignedOffice],
  ['location_permission_denied', ({ hasLocationPermission }) => !hasLocationPermission],
  ['outside_geofence', ({ geofenceState }) => geofenceState !== 'inside'],
  ['outside_working_hours', ({ withinWorkingHours }) => !withinWorkingHours],
  ['manual_mode', ({ mode }) => mode === 'manual'],
  ['insufficient_dwell', ({ mode, dwellMs }) => mode === 'full_auto' && dwellMs < FULL_AUTO_DWELL_MS],
  ['schedule_trigger_missing', ({ mode, dwellMs }) => mode === 'scheduled_auto' && dwellMs < SCHEDULED_DWELL_MS],
];

/**
 * Runs every rule instead of stopping at the first hit, so the caller learns all the reasons at
 * once.
 */
export function evaluateAutoCheckInEligibility(input: AutoCheckInEligibilityInput): AutoCheckInEligibility {
  const blockers = BLOCKERS.filter(([, blocks]) => blocks(input)).map(([code]) => code);
  return { eligible: blockers.length === 0, blockers };
}

export interface WorkedMinutesReplay {
  workedMinutes: number;
  legalTransitions: number;
  finalState: AttendanceState;
}

export interface ReplayIssueResult {
  issueId: string;
  title: string;
  passed: boolean;
  expected: object;
  actual: object;
  /** One line for each check that failed. */
  diff: string[];
}

/**
 * Two decimals of a minute: 90_500 ms becomes 1.51.
 */
const toMinutes = (ms: number) => roundTo(ms / MINUTE_MS, 2);

/** What a list of events makes of a day, however they are ordered. A span that never ends counts nothing. */
export function computeWorkedMinutesFromReplay(
  events: readonly (AttendanceMachineEvent & { timestamp: number })[],
): WorkedMinutesReplay {
  const machine = new AttendanceStateMachine({ state: 'idle' });
  // Start of the span being counted, or null while none is open. It keeps a check-out without a
  // check-in from adding time.
  let openSince: number | null = null;
  let workedMs = 0;
  let legalTransitions = 0;
  // Sorts a copy, since sort works in place and the caller's list is read-only. The machine
  // depends on order, so this must come before the first transition.
  for (const event of [...events].sort((one, other) => one.timestamp - other.timestamp)) {
    // An event the machine refuses neither counts as a transition nor opens or closes a span.
    if (!machine.transition(event).legal) continue;
    legalTransitions += 1;
    // A further legal check-in overwrites the start, so time since the earlier one is dropped:
    // check-ins at 0 and 10 with a check-out at 20 give 10 minutes.
    if (event.type === 'CHECK_IN_CONFIRMED') openSince = event.timestamp;
    if (event.type === 'CHECK_OUT_CONFIRMED' && openSince !== null) {
      workedMs += Math.max(0, event.timestamp - openSince);
      openSince = null;
    }
  }
  return { workedMinutes: toMinutes(workedMs), legalTransitions, finalState: machine.getSnapshot().state };
}

/**
 * Compares the JSON texts, which lets arrays be compared by content. Order matters: the same site
 * ids in another sequence count as a difference.
 */
function compareField(expected: unknown, actual: unknown, field: string): string[] {
  const [wanted, found] = [JSON.stringify(expected), JSON.stringify(actual)];
  return wanted === found ? [] : [`${field}: expected=${wanted} actual=${found}`];
}

function judge(issueId: string, title: string, expected: object, actual: object, diff: string[]): ReplayIssueResult {
  return { issueId, title, passed: diff.length === 0, expected, actual, diff };
}

/**
 * A long stay broken twice by position jitter. Worked time runs from t + 60_000 to t + 3_960_000,
 * that is 3_900_000 ms or 65 minutes, provided the cancelled transitions leave the open span
 * alone.
 */
function replayRtAdm001(t: number): ReplayIssueResult {
  const jitter = { fromSiteId: 'dravenu', toSiteId: 'dravenu_shadow' };
  const { workedMinutes, finalState, legalTransitions } = computeWorkedMinutesFromReplay([
    { timestamp: t, type: 'SITE_ENTERED', siteId: 'dravenu', reason: 'enter_site' },
    { timestamp: t + 60_000, type: 'CHECK_IN_CONFIRMED', siteId: 'dravenu', reason: 'checkin_start' },
    { timestamp: t + 600_000, type: 'SITE_TRANSITION_DETECTED', ...jitter, reason: 'gps_jitter_detected' },
    { timestamp: t + 660_000, type: 'SITE_TRANSITION_CANCELLED', ...jitter, reason: 'gps_jitter_cancelled' },
    { timestamp: t + 1_500_000, type: 'SITE_TRANSITION_DETECTED', ...jitter, reason: 'gps_jitter_detected_2' },
    { timestamp: t + 1_560_000, type: 'SITE_TRANSITION_CANCELLED', ...jitter, reason: 'gps_jitter_cancelled_2' },
    { timestamp: t + 3_960_000, type: 'CHECK_OUT_CONFIRMED', siteId: 'dravenu', reason: 'checkout_end' },
  ]);
  // A floor of 60 and not the exact 65, hence the hand-written check below in place of
  // compareField.
  const expected = { minWorkedMinutes: 60, finalState: 'checked_out' };
  const isTooShort = workedMinutes < expected.minWorkedMinutes;
  return judge(
    'RT-ADM-001',
    'Long stay should not collapse to 5 minutes',
    expected,
    { workedMinutes, finalState, legalTransitions },
    [
      ...(isTooShort ? [`workedMinutes: expected>=${expected.minWorkedMinutes} actual=${workedMinutes}`] : []),
      ...compareField(expected.finalState, finalState, 'finalState'),
    ],
  );
}

/**
 * Two circles overlap. The nearer site, at 40 m, has 8 s of dwell and a heading 110 degrees off;
 * the farther one, at 55 m, has 82 s and 8 degrees. Distance alone must not decide. The reason for
 * the tie-break is reported but not checked.
 */
function replayRtAdm002(): ReplayIssueResult {
  const shared = { effectiveRadiusMeters: 120, isPreviousSite: false, insideGeometry: 'circle' } as const;
  const candidates: SiteCandidate[] = [
    {
      ...shared,
      siteId: 'c1_morlei',
      siteName: 'C1 Morlei',
      distanceMeters: 40,
      dwellMs: 8000,
      headingDeltaDeg: 110,
    },
    {
      ...shared,
      siteId: 'talvora_district',
      siteName: 'Talvora District',
      distanceMeters: 55,
      dwellMs: 82_000,
      headingDeltaDeg: 8,
    },
  ];
  const { selectedSiteId, tieBreakReason } = rankSiteCandidates(candidates, { now: 1_700_000_005_000 });
  const expected = { selectedSiteId: 'talvora_district' };
  return judge(
    'RT-ADM-002',
    'Overlap should select Talvora District over pass-through site',
    expected,
    { selectedSiteId, tieBreakReason },
    compareField(expected.selectedSiteId, selectedSiteId, 'selectedSiteId'),
  );
}

/**
 * Goes through three sites without a check-out in between. Events reach the machine as listed,
 * with no sorting, so the list itself has to stay in time order.
 */
function replayRtAdm003(t: number): ReplayIssueResult {
  const machine = new AttendanceStateMachine({ state: 'idle' });
  const events: AttendanceMachineEvent[] = [
    { timestamp: t + 1000, type: 'SITE_ENTERED', siteId: 'assoc_A' },
    { timestamp: t + 2000, type: 'CHECK_IN_CONFIRMED', siteId: 'assoc_A' },
    { timestamp: t + 60_000, type: 'SITE_TRANSITION_DETECTED', fromSiteId: 'assoc_A', toSiteId: 'assoc_B' },
    { timestamp: t + 62_000, type: 'CHECK_IN_CONFIRMED', siteId: 'assoc_B' },
    { timestamp: t + 120_000, type: 'SITE_TRANSITION_DETECTED', fromSiteId: 'assoc_B', toSiteId: 'assoc_C' },
    { timestamp: t + 123_000, type: 'CHECK_IN_CONFIRMED', siteId: 'assoc_C' },
    { timestamp: t + 180_000, type: 'CHECK_OUT_CONFIRMED', siteId: 'assoc_C' },
  ];
  // Takes the site from the machine's answer and not from the event, so a machine that stays on
  // the first site shows up in the sequence. A refused check-in leaves a gap.
  const visitedSequence = events.flatMap((event) => {
    const { legal, nextSiteId } = machine.transition(event);
    return legal && event.type === 'CHECK_IN_CONFIRMED' && nextSiteId ? [nextSiteId] : [];
  });
  const { state: finalState } = machine.getSnapshot();
  const expected = { visitedSequence: ['assoc_A', 'assoc_B', 'assoc_C'], finalState: 'checked_out' };
  return judge(
    'RT-ADM-003',
    'Tracking should not remain stuck on first association',
    expected,
    { visitedSequence, finalState },
    [
      ...compareField(expected.visitedSequence, visitedSequence, 'visitedSequence'),
      ...compareField(expected.finalState, finalState, 'finalState'),
    ],
  );
}

/**
 * Every input is in favour and 95_000 ms of dwell is above the 60_000 that full_auto asks for, so
 * any blocker at all is a failure.
 */
function replayRtAdm004(): ReplayIssueResult {
  const { eligible, blockers } = evaluateAutoCheckInEligibility({
    hasAssignedOffice: true,
    hasLocationPermission: true,
    geofenceState: 'inside',
    dwellMs: 95_000,
    withinWorkingHours: true,
    mode: 'full_auto',
  });
  const expected = { eligible: true, blockers: [] };
  return judge('RT-ADM-004', 'Auto check-in should start for eligible workers', expected, { eligible, blockers }, [
    ...compareField(expected.eligible, eligible, 'eligible'),
    ...compareField(expected.blockers, blockers, 'blockers'),
  ]);
}

/**
 * The phone has a running session the server does not know of, with two items pending. The state
 * must say that a sync is due, and its code may be anything but idle.
 */
function replayRtAdm005(): ReplayIssueResult {
  const { code, reasonCode, pendingServerSync } = deriveSyncTruthState({
    hasLocalActiveSession: true,
    hasServerActiveEntry: false,
    syncStatus: { isOnline: true, isSyncing: true, pendingCount: 2, failedCount: 0, lastError: null },
  });
  const expected = { pendingServerSync: true, disallowedCode: 'idle' };
  return judge(
    'RT-ADM-005',
    'Local active timer must not be surfaced as admin inactive',
    expected,
    { code, reasonCode, pendingServerSync },
    [
      ...compareField(expected.pendingServerSync, pendingServerSync, 'pendingServerSync'),
      ...(code === expected.disallowedCode ? [`code: expected!=${expected.disallowedCode} actual=${code}`] : []),
    ],
  );
}

/** Five faults that workers once had, each played against the rule that must prevent it. */
export function runZeverorReplaySuite(now: number = phoneTime.now()): ReplayIssueResult[] {
  // The order fixes the order of the results. The third replay starts five minutes later than the
  // first; each builds its own machine, so none sees the state of another.
  return [
    replayRtAdm001(now),
    replayRtAdm002(),
    replayRtAdm003(now + 5 * MINUTE_MS),
    replayRtAdm004(),
    replayRtAdm005(),
  ];
}

export type ZeverorReplayReport = ReturnType<typeof buildZeverorReplayReport>;

export function buildZeverorReplayReport(generatedAt: number = phoneTime.now()) {
  const results = runZeverorReplaySuite(generatedAt);
  const total = results.length;
  const passed = results.filter((result) => result.passed).length;
  // An empty suite counts as fully passed, which also avoids dividing by zero. Four passes of five
  // would give 80.
  const passRatePercent = total === 0 ? 100 : roundTo((passed / total) * 100, 2);
  return { generatedAt, total, passed, failed: total - passed, passRatePercent, results };
}
