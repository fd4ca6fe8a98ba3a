/*
 * Replays short sequences of events through the attendance state machine and checks legality,
 * state and active site after each step. Further tests cover bad starting values, illegal events,
 * partial hydration and the list of allowed events.
 */
import { type AttendanceEvent, AttendanceStateMachine, getAllowedAttendanceEvents } from './attendanceStateMachine';

/**
 * Runs the events in order on the machine it is given, so each step starts from the state the
 * previous one left, and a second call carries on from there.
 */
function replay(machine: AttendanceStateMachine, events: AttendanceEvent[]) {
  return events.map((event) => {
    const { legal, nextState, nextSiteId } = machine.transition(event);
    return [legal, nextState, nextSiteId];
  });
}

test('a day on two sites', () => {
  // The first step reports no site because nextSiteId shows only the active one, and A is still a
  // candidate. The confirmed move names no site, so B comes from the target stored when the move
  // was detected.
  const steps = replay(new AttendanceStateMachine(), [
    { type: 'SITE_ENTERED', siteId: 'A' },
    { type: 'CHECK_IN_CONFIRMED', siteId: 'A' },
    { type: 'SITE_TRANSITION_DETECTED', fromSiteId: 'A', toSiteId: 'B' },
    { type: 'SITE_TRANSITION_CONFIRMED' },
    { type: 'CHECK_IN_CONFIRMED', siteId: 'B' },
    { type: 'CHECK_OUT_CONFIRMED' },
  ]);
  expect(steps).toEqual([
    [true, 'candidate_site', null],
    [true, 'checked_in', 'A'],
    [true, 'transitioning_site', 'A'],
    [true, 'checked_in', 'B'],
    [true, 'checked_in', 'B'],
    [true, 'checked_out', null],
  ]);
});

test('leaving without a check-out needs review, and keeps the site until it is settled', () => {
  const machine = new AttendanceStateMachine({ state: 'checked_in', activeSiteId: 'A' });
  expect(replay(machine, [{ type: 'SITE_TRANSITION_CANCELLED' }, { type: 'SITE_EXITED' }])).toEqual([
    [true, 'checked_in', 'A'],
    [true, 'needs_review', 'A'],
  ]);
  // Same machine as above, now in needs_review, where a check-out is legal and clears the site.
  expect(replay(machine, [{ type: 'CHECK_OUT_CONFIRMED' }])).toEqual([[true, 'checked_out', null]]);
});

test('a check-in without a site is taken for the site that the worker moved to', () => {
  const machine = new AttendanceStateMachine({
    state: 'transitioning_site',
    activeSiteId: 'A',
    transitionTargetSiteId: 'B',
  });
  // The stored target B takes precedence over the active site A.
  expect(replay(machine, [{ type: 'CHECK_IN_CONFIRMED' }])).toEqual([[true, 'checked_in', 'B']]);
});

test('an illegal event is described and changes nothing', () => {
  // The unknown state falls back to idle and the blank site to null. Leaving a site is not legal
  // in idle.
  const machine = new AttendanceStateMachine({ state: 'paused' as never, activeSiteId: '  ' });
  const before = machine.getSnapshot();
  const operationId = 'op_checkin_1718000000000_abc12345';
  expect(machine.transition({ type: 'SITE_EXITED', reason: ' gone ', timestamp: 5, operationId })).toMatchObject({
    legal: false,
    previousState: 'idle',
    nextState: 'idle',
    operationId,
    reason: 'gone',
    timestamp: 5,
  });
  expect(machine.transition({ type: 'SITE_EXITED' })).toMatchObject({
    operationId: expect.stringMatching(/^op_activity_update_/),
    reason: 'site_exit_detected',
  });
  expect(machine.getSnapshot()).toEqual(before);
  expect(before).toEqual({ state: 'idle', activeSiteId: null, candidateSiteId: null, transitionTargetSiteId: null });
});

test('hydrating keeps what it is not given', () => {
  const machine = new AttendanceStateMachine({ state: 'checked_in', activeSiteId: 'A' });
  // An explicit undefined must not count as a value, or the state would be normalized to idle.
  machine.hydrate({ candidateSiteId: 'B', state: undefined });
  expect(machine.getSnapshot()).toMatchObject({ state: 'checked_in', activeSiteId: 'A', candidateSiteId: 'B' });
});

test('only the states have events', () => {
  expect(getAllowedAttendanceEvents('idle')).toEqual([
    'SITE_ENTERED',
    'CHECK_IN_CONFIRMED',
    'RESET_IDLE',
    'MARK_NEEDS_REVIEW',
  ]);
  // Every plain object inherits 'constructor', so a bare table lookup would find something instead
  // of failing.
  expect(() => getAllowedAttendanceEvents('constructor' as never)).toThrow(TypeError);
});
