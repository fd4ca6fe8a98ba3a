/*
 * Checks how the duty prompt is derived and how three functions put it into words. `shown` merges
 * a change into default facts, derives the prompt and joins the lines that are not empty, so that
 * one result holds both the fields and the text. The fixtures build on one another: a published
 * interval that ends at END, a policy that ties it to a duty, and an extensible policy that adds
 * the rule for going on. All moments are counted from END, so no test depends on the real clock.
 */
import { publishedPolicy } from '@/services/attendanceCore/testing';
import type { ReadState } from '@/services/foundation/readState';
import {
  type DutyFacts,
  deriveAttendanceDutyPrompt,
  describeContinuation,
  describeObstacle,
  describeSchedule,
} from './dutyPrompt';

const HOUR = 3_600_000;
/** 16:00 in Romania. */
const END = Date.UTC(2026, 5, 10, 13);
const published = publishedPolicy([{ from: END - 8 * HOUR, to: END }]);
const [{ id: baseIntervalId, projectId }] = published.intervals as [(typeof published.intervals)[number]];
/**
 * Bound to the base interval by its id and its end. Confirmation opens at 15:30 and work may go on
 * until 18:00, so the default clock of `shown`, 15:55, is already inside the rule.
 */
const rule = {
  ruleReceiptId: 'rule',
  ruleRevision: '1',
  dutyId: 'duty',
  projectId,
  baseIntervalId,
  baseEndTsUtc: END,
  earliestConfirmationTsUtc: END - HOUR / 2,
  maxEndTsUtc: END + 2 * HOUR,
};
const policy = {
  ...published,
  issuedAt: END - 24 * HOUR,
  validUntil: END + 24 * HOUR,
  intervals: published.intervals.map((interval) => ({ ...interval, dutyId: 'duty' })),
};
const extensible = { ...policy, continuationRules: [rule] };

/**
 * The default clock stands exactly 300,000 ms before the end, where the prompt already counts as
 * near the boundary. A key given as undefined still replaces its default, which is how a test
 * takes the project away.
 */
function shown(change: Partial<DutyFacts>, state: ReadState = 'ready') {
  const facts = { policy, projectId, active: true, now: END - 300_000, dutyStop: null, native: {}, ...change };
  const prompt = deriveAttendanceDutyPrompt(facts);
  const lines = [
    describeSchedule(prompt, true, state),
    describeContinuation(prompt, facts.native),
    describeObstacle(prompt),
  ];
  return { ...prompt, text: lines.filter(Boolean).join(' | ') };
}

// The first two rows sit on either side of the five-minute limit: one millisecond earlier, nothing
// is said about going on. At END the interval is over, because its end is exclusive, yet the ended
// interval of the same project keeps the boundary near. NaN fails every comparison, so there is
// neither an interval nor a boundary. An extension without an operation id is read as a visit
// outside the published hours.
test.each<[Partial<DutyFacts>, string]>([
  [{ now: END - 300_001 }, 'Program publicat până la 16:00.'],
  [{}, 'Program publicat până la 16:00. | Firma nu a autorizat continuarea programului.'],
  [{ now: END }, 'În afara programului publicat. Poți ponta manual. | Firma nu a autorizat continuarea programului.'],
  [{ now: Number.NaN }, 'În afara programului publicat. Poți ponta manual.'],
  [{ policy: { version: 2 } }, 'Firma nu a publicat programul. Poți ponta manual.'],
  [
    { policy: { ...policy, intervals: policy.intervals.map((one) => ({ ...one, source: 'authorized_extension' })) } },
    'În afara programului publicat. | Firma nu a autorizat continuarea programului.',
  ],
  [{ dutyStop: { invalid: true } }, 'Ai oprit colectarea. Pontajul deschis rămâne păstrat.'],
])('%j reads: %s', (change, text) => {
  expect(shown(change).text).toBe(text);
});

test('no schedule is said to be missing, and none to be over, before it is read', () => {
  const told = (['loading', 'error'] as const).map((state) => shown({ policy: null }, state).text);
  expect(told).toEqual([
    'Verificăm programul publicat…',
    'Nu putem verifica acum programul publicat. Poți ponta manual.',
  ]);
  // Nine hours before the end is an hour before the shift starts: a schedule exists but no
  // interval is in force, so the loading text wins. In the next line an interval is in force and
  // is told even while loading.
  expect(shown({ now: END - 9 * HOUR }, 'loading').text).toBe('Verificăm programul publicat…');
  expect(shown({ now: END - HOUR }, 'loading').text).toBe('Program publicat până la 16:00.');
});

test('the worker may go on only under the very rule that the core offers, and not after his own stop', () => {
  const offered = { policy: extensible, native: { eligible: true, rule } };
  expect(shown(offered)).toMatchObject({
    canContinue: true,
    text: expect.stringMatching(/continuarea până la 18:00\.$/),
  });
  // The receipt is the same but the revision is not. The rule stays in the prompt, so the obstacle
  // is worded as not available now and not as a missing authorization.
  expect(shown({ ...offered, native: { eligible: true, rule: { ...rule, ruleRevision: '2' } } })).toMatchObject({
    canContinue: false,
    text: expect.stringContaining('Continuarea nu este disponibilă acum.'),
  });
  const stop = { companyId: policy.companyId, workerId: policy.workerId, stoppedAt: END - 10 * HOUR };
  // A stop record that names no duty still blocks going on; only one that names another duty is
  // passed over.
  expect(shown({ ...offered, dutyStop: {} }).canContinue).toBe(false);
  expect(shown({ ...offered, dutyStop: { ...stop, dutyId: 'duty' } }).canContinue).toBe(false);
  expect(shown({ ...offered, dutyStop: { ...stop, dutyId: 'of yesterday' } }).canContinue).toBe(true);
  // Without an open shift the rule is withheld, while its open confirmation window still marks the
  // boundary as near.
  expect(shown({ ...offered, active: false })).toMatchObject({ canContinue: false, rule: null, nearBoundary: true });
});

test('who has ended the work that he went on with reads no later end of the published hours, and who only steps out does', () => {
  // The extension starts at the very moment the base ends, so at END plus one hour it alone can be
  // in force.
  const [base] = policy.intervals;
  const goneOn = {
    ...{ ...base!, id: 'more', startTsUtc: END, endTsUtc: END + 2 * HOUR },
    ...{ source: 'authorized_extension', continuationOperationId: 'operation' },
  };
  const facts = { policy: { ...policy, intervals: [base!, goneOn] }, now: END + HOUR };
  expect(shown(facts).text).toBe('Program publicat până la 18:00.');
  // With no project to compare, the missing confirmation is the only thing that keeps the
  // extension out of force. The same operation id in `native` below brings it back.
  const away = { ...facts, active: false, projectId: undefined };
  expect(shown(away).text).toMatch(/^În afara programului publicat/);
  const confirmation = { ...rule, ...{ companyId: policy.companyId, workerId: policy.workerId, confirmedAt: END } };
  const native = {
    confirmation: { ...confirmation, operationId: 'operation', idempotencyKey: 'key', episodeId: 'one' },
  };
  expect(shown({ ...away, native })).toMatchObject({ interval: { id: 'more' } });
});

test('in the second shift of a day the rule of the first one is over', () => {
  const shifts = [
    { id: 'morning', from: END - 8 * HOUR, to: END - 4 * HOUR },
    { id: 'afternoon', from: END - 3 * HOUR, to: END },
  ];
  // The second spread replaces the whole validity window as well, so both of its ends are put back
  // from `policy`.
  const twice = {
    ...policy,
    ...publishedPolicy(shifts),
    issuedAt: policy.issuedAt,
    validUntil: policy.validUntil,
  };
  // After the filter, the place serves as index into `shifts`, so the intervals must come in the
  // same order as the shifts.
  const intervals = twice.intervals
    .filter((interval) => interval.projectId === projectId)
    .map((interval, place) => ({ ...interval, dutyId: shifts[place]!.id }));
  const continuationRules = intervals.map(({ id, dutyId, endTsUtc }) => ({
    ...{ ...rule, ruleReceiptId: dutyId, dutyId, baseIntervalId: id, baseEndTsUtc: endTsUtc },
    ...{ earliestConfirmationTsUtc: endTsUtc - HOUR / 2, maxEndTsUtc: endTsUtc + 4 * HOUR },
  }));
  // The morning rule would run from 11:30 to 16:00 by its own times, so at 14:00 only the start of
  // the second shift rules it out. At 12:00, when the morning has just ended, it is still offered.
  const at = (now: number) => shown({ policy: { ...twice, intervals, continuationRules }, now });
  expect(at(END - 2 * HOUR)).toMatchObject({ rule: null, text: 'Program publicat până la 16:00.' });
  expect([at(END - 4 * HOUR), at(END - HOUR / 4)].map((prompt) => prompt.rule?.dutyId)).toEqual([
    'morning',
    'afternoon',
  ]);
});
