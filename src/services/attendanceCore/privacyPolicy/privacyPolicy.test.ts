/*
 * Fixes the rules for when a worker's position may be captured: which policies are usable, what
 * they allow at a given moment, how a stopped duty cuts in and how long older policies count. The
 * tests share one policy with one interval of eight hours, and small helpers change a single
 * detail of it. Nothing changes the shared objects; each helper makes a copy, which matters
 * because normalised policies are remembered by object.
 */
import type { AttendancePrivacyInterval, AttendancePrivacyPolicy } from '#platform/attendanceCore';
import {
  normalizeAttendancePrivacyDutyStop,
  normalizeAttendancePrivacyPolicy,
  resolveAttendancePrivacyCaptureEligibility,
  resolveAttendancePrivacyEligibility,
  resolveAttendancePrivacyHistoricalEligibility,
  resolveAttendancePrivacyLocalCaptureEligibility,
  retainAttendancePrivacyHistory,
  sameAttendancePrivacyGrant,
} from '.';

const HOUR = 3_600_000;
/**
 * The interval runs from 05:00 to 13:00 UTC.
 */
const START = Date.UTC(2026, 5, 15, 5);
const END = START + 8 * HOUR;
const owner = { companyId: 'firma-1', workerId: 'ana' };

const interval: AttendancePrivacyInterval = {
  id: 'i1',
  dutyId: 'd1',
  projectId: 'p1',
  startTsUtc: START,
  endTsUtc: END,
  source: 'published_schedule',
};
/**
 * Confirmation opens at 12:00, the base interval ends at 13:00 and the extension can last until
 * 15:00, well within the policy, which ends at 23:00.
 */
const rule = {
  ruleReceiptId: 'r1',
  ruleRevision: '1',
  dutyId: 'd1',
  projectId: 'p1',
  baseIntervalId: 'i1',
  baseEndTsUtc: END,
  earliestConfirmationTsUtc: END - HOUR,
  maxEndTsUtc: END + 2 * HOUR,
};
const policy: AttendancePrivacyPolicy = {
  version: 1,
  purpose: 'attendance_only',
  ...owner,
  revision: 'rev-1',
  issuedAt: START - HOUR,
  validUntil: END + 10 * HOUR,
  intervals: [interval],
};
/**
 * Replaces fields of the only interval, not of the policy around it.
 */
const withInterval = (change: object) => ({ ...policy, intervals: [{ ...interval, ...change }] });
const withRule = (change: object) => ({ ...policy, continuationRules: [{ ...rule, ...change }] });
/**
 * The revision goes into each id, so two lists made under different revisions share no interval
 * and none is dropped as a repeat.
 */
const manyIntervals = (count: number, revision = 'many') => ({
  ...policy,
  revision,
  intervals: Array.from({ length: count }, (_, index) => ({ ...interval, id: `${revision}-${index}` })),
});

describe('a policy from outside', () => {
  it('keeps the known fields only, in one order', () => {
    const { intervals, ...rest } = policy;
    // The fields come in another order, with an unknown one among them and a localOnly that isn't
    // true. Both of these must vanish, while the empty list of rules must stay.
    const received = { intervals, extra: 1, localOnly: 'yes', ...rest, continuationRules: [] };
    expect(JSON.stringify(normalizeAttendancePrivacyPolicy(received))).toBe(
      JSON.stringify({ ...policy, continuationRules: [] }),
    );
  });

  // The rows sit right at the limits: 1024 entries pass and 1025 fail, and a rule may not run even
  // one millisecond past the policy or open its confirmation that much after the base end. A null
  // duty is refused although a missing one is fine.
  it.each<[string, unknown, boolean]>([
    ['1024 intervals', manyIntervals(1024), true],
    ['1025 intervals', manyIntervals(1025), false],
    ['1025 rules', { ...policy, continuationRules: Array(1025).fill(rule) }, false],
    ['a rule that holds', withRule({}), true],
    ['no list of rules', { ...policy, continuationRules: null }, false],
    ['a rule that ends after the policy', withRule({ maxEndTsUtc: policy.validUntil + 1 }), false],
    ['a rule confirmed too late', withRule({ earliestConfirmationTsUtc: END + 1 }), false],
    ['a rule that adds no time', withRule({ maxEndTsUtc: END }), false],
    ['a null duty', withInterval({ dutyId: null }), false],
    ['an extension', withInterval({ source: 'authorized_extension', continuationOperationId: 'op' }), true],
    ['a published continuation', withInterval({ continuationOperationId: 'op' }), false],
    ['an interval that ends at its start', withInterval({ endTsUtc: START }), false],
    ['half a millisecond', withInterval({ startTsUtc: START + 0.5 }), false],
    ['another purpose', { ...policy, purpose: 'training' }, false],
    ['a blank worker', { ...policy, workerId: ' ' }, false],
    ['an end before its issue', { ...policy, validUntil: policy.issuedAt }, false],
    ['text', 'policy', false],
  ])('with %s', (_case, value, isUsable) => {
    expect(normalizeAttendancePrivacyPolicy(value) !== null).toBe(isUsable);
  });
});

/**
 * Without a project the question is about any project, as the rows below that pass undefined show.
 */
const ask = (at: number, projectId?: string) => ({ ...owner, at, projectId });

// The start belongs to the interval and the end doesn't: END - 1 is eligible, END is not. The
// cutoff is the earlier of the interval's end and the policy's, so a policy that ends at 12:00
// cuts the interval off an hour early and counts as expired at 12:00 itself. A policy made on the
// phone is no ground for this kind of capture.
it.each<[string, unknown, number, string | undefined, string, number | null]>([
  ['at the first instant', policy, START, 'p1', 'eligible', END],
  ['before it', policy, START - 1, 'p1', 'outside_authorized_window', null],
  ['at the last instant', policy, END - 1, undefined, 'eligible', END],
  ['at the end', policy, END, undefined, 'outside_authorized_window', null],
  ['at another project', policy, START, 'p2', 'outside_authorized_window', null],
  ['when the policy ends first', { ...policy, validUntil: END - HOUR }, START, 'p1', 'eligible', END - HOUR],
  ['when the policy has ended', { ...policy, validUntil: END - HOUR }, END - HOUR, 'p1', 'policy_expired', null],
  ['for another worker', { ...policy, workerId: 'ion' }, START, 'p1', 'owner_mismatch', null],
  ['under the phone’s own policy', { ...policy, localOnly: true }, START, 'p1', 'policy_unavailable', null],
  ['without a policy', null, START, 'p1', 'policy_unavailable', null],
  ['without a trusted time', policy, Number.NaN, 'p1', 'policy_unavailable', null],
])('decides about capture %s', (_case, value, at, projectId, reason, cutoffAt) => {
  const answer = resolveAttendancePrivacyCaptureEligibility(value, ask(at, projectId));
  expect([answer.reason, answer.cutoffAt, answer.allowed]).toEqual([reason, cutoffAt, reason === 'eligible']);
});

const stop = { ...owner, dutyId: 'd1', stoppedAt: START };
/**
 * Lacks the field altogether, which is not the same as a null duty.
 */
const { dutyId: _duty, ...stopWithoutDuty } = stop;

// Doubt counts as a stop: a stop that can't be read blocks sensing, and so does one for d1 when
// the interval names no duty. A null duty stops everything, whereas another duty or another
// worker's stop has no effect. An interval that came from a continuation isn't enough by itself.
it.each<[string, unknown, object, string]>([
  ['the worker has not stopped', null, {}, 'eligible'],
  ['the duty was stopped', stop, {}, 'duty_stopped'],
  ['another duty was stopped', { ...stop, dutyId: 'd2' }, {}, 'eligible'],
  ['the interval names no duty', stop, { dutyId: undefined }, 'duty_stopped'],
  ['all was stopped', { ...stop, dutyId: null }, {}, 'duty_stopped'],
  ['a colleague stopped', { ...stop, workerId: 'ion' }, {}, 'eligible'],
  ['the stop can’t be read', stopWithoutDuty, {}, 'duty_stopped'],
  [
    'only a confirmation allows it',
    null,
    { source: 'authorized_extension', continuationOperationId: 'op' },
    'native_continuation_required',
  ],
])('decides about sensing when %s', (_case, dutyStop, change, reason) => {
  const answer = resolveAttendancePrivacyEligibility(withInterval(change), { ...ask(START), dutyStop });
  // The interval is handed out only together with a yes.
  expect([answer.reason, answer.interval !== null]).toEqual([reason, reason === 'eligible']);
});

it('takes only a complete stop', () => {
  expect(normalizeAttendancePrivacyDutyStop({ ...stop, extra: 1 })).toEqual(stop);
  expect(normalizeAttendancePrivacyDutyStop({ ...stop, stoppedAt: 0 })).toBeNull();
});

describe('earlier policies', () => {
  // The same hours one day earlier. The validity still reaches into today, so only the intervals
  // tell it apart in time from the current policy.
  const yesterday = {
    ...withInterval({ startTsUtc: START - 24 * HOUR, endTsUtc: END - 24 * HOUR }),
    revision: 'rev-0',
    issuedAt: 1,
  };
  const onThePhone = { ...yesterday, localOnly: true };
  // The current policy doesn't cover this moment, so a yes can come only from the history.
  const at = ask(START - 24 * HOUR);

  // A policy made on the phone allows keeping a reading there but not uploading it. The null
  // before it shows that an unusable entry is skipped and doesn't end the search.
  it.each<[string, unknown, boolean, boolean]>([
    ['the server’s', [yesterday], true, true],
    ['the phone’s own', [null, onThePhone], false, true],
    ['none', undefined, false, false],
  ])('that count: %s', (_case, history, forUpload, forThePhone) => {
    const upload = resolveAttendancePrivacyHistoricalEligibility(policy, history, at);
    const keep = resolveAttendancePrivacyLocalCaptureEligibility(policy, history, at);
    expect([upload.allowed, keep.allowed]).toEqual([forUpload, forThePhone]);
    // The refusal carries the current policy's reason, not one about the history.
    if (!upload.allowed) expect(upload.reason).toBe('outside_authorized_window');
  });

  // The revision plays no part in what counts as a repeat. Of the older policy only i2 is left,
  // and a policy whose intervals are all repeated disappears as a whole.
  it('lose the intervals that a newer policy repeats', () => {
    const extra = { ...interval, id: 'i2' };
    const older = { ...policy, revision: 'rev-0', intervals: [interval, extra] };
    expect(retainAttendancePrivacyHistory([older], policy)).toEqual([policy, { ...older, intervals: [extra] }]);
    expect(retainAttendancePrivacyHistory([{ ...policy, revision: 'rev-0' }], policy)).toEqual([policy]);
  });

  // The limit spans all policies: after 1000 intervals of the newest there is room for 24 of the
  // next, which is cut short, and none for the third.
  it('hold 1024 intervals together, the newest', () => {
    const kept = retainAttendancePrivacyHistory([manyIntervals(1000, 'b'), policy], manyIntervals(1000, 'a'));
    expect(kept.map(({ revision, intervals }) => [revision, intervals.length])).toEqual([
      ['a', 1000],
      ['b', 24],
    ]);
  });
});

// The time of issue is ignored, but an empty list of rules differs from none. Two unusable values
// both come down to null and therefore count as the same.
it.each<[string, unknown, unknown, boolean]>([
  ['issued again', policy, { ...policy, issuedAt: 5 }, true],
  ['with an empty list of rules', policy, { ...policy, continuationRules: [] }, false],
  ['one unusable', policy, null, false],
  ['both unusable', 'a', null, true],
])('compares grants: %s', (_case, one, other, isSame) => {
  expect(sameAttendancePrivacyGrant(one, other)).toBe(isSame);
});
