/*
 * Runs the attendance duty reminders on a simulated phone with faked time and looks at its
 * notices, both those planned and those shown. A test publishes a shift, opens the application at
 * a chosen moment, changes the session, the configuration or the clock, lets time pass and
 * compares titles and due times. The open session and the continuation are variables that the
 * replaced core reads at each call, so assigning them is how a test changes what the worker does.
 * After each test the worker signs out while the reminders still run, and nothing may be left
 * planned.
 */
import '@simulator/testing/coreOnBoard';
import { WORKER } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { replaceAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { ModeServiceInMemory, onBoard, sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import type { PontajConfigView } from '@/services/attendanceMode/pontajModeService';
import { scheduleTimerService } from '@/services/autoTracking/scheduleTimerService';
import { useAuthStore } from '@/store/authStore';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { formatWorkerTime } from '@/utils/workerDate';
import { planDutyRemindersInBackground, startAttendanceDutyReminders } from '.';
import { forgetEarlyRinging, wasAskedTooEarly } from './earlyRinging';

/**
 * The name has to begin with "mock": jest lifts jest.mock above the other code and lets its
 * factory use outer variables only with that prefix.
 */
let mockModeService: ModeServiceInMemory;
jest.mock('@/services/attendanceMode/pontajModeService', () => ({
  // A getter, so that each access finds the service made for the current test; a plain value would
  // be read once, before there is one.
  get pontajModeService() {
    return mockModeService;
  },
}));

const MINUTE = 60_000;
const { companyId, workerId } = WORKER;
const SESSION = { projectId: 'bloc-a', companyId, workerId };

/**
 * Read by the replaced core when it is asked, not when it is set up. Null means that no visit is
 * open.
 */
let session: (typeof SESSION & { sessionGeneration?: number; startedAt?: number }) | null;
let continuation: object;
let stop: () => void;

/**
 * Planned notices are compared by when they are due, shown ones by when they were delivered, both
 * as milliseconds on the phone's clock.
 */
const tray = () => phone.notifications.state();
const planned = () => tray().scheduled.map(({ identifier, dueAt }) => [identifier, dueAt]);
const rung = () => tray().shown.map(({ identifier, deliveredAt }) => [identifier, deliveredAt]);
/**
 * The asynchronous form also lets promises settle between timers, which planning needs in order to
 * get on.
 */
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

/**
 * Instants in milliseconds. With a rule the worker may confirm that he goes on, from the earliest
 * confirmation to the maximum end; without one his hours simply end.
 */
interface Shift {
  from: number;
  to: number;
  rule?: { earliestConfirmationTsUtc: number; maxEndTsUtc: number };
}

/**
 * Publishes a policy with a single interval 'shift' and, if asked for, a single rule 'rule'. These
 * ids come back in the notice identifiers, as in attendance-duty:shift:cutoff and
 * attendance-duty:rule:cutoff. The policy is valid from one hour before the shift to 24 hours
 * after it.
 */
async function publish({ from, to, rule }: Shift) {
  const duty = { dutyId: 'duty', projectId: 'bloc-a' };
  const interval = { ...duty, id: 'shift', startTsUtc: from, endTsUtc: to, source: 'published_schedule' as const };
  const receipt = { ...duty, ruleReceiptId: 'rule', ruleRevision: '1', baseIntervalId: 'shift', baseEndTsUtc: to };
  await mockModeService.setConfig({
    privacyPolicy: {
      version: 1,
      purpose: 'attendance_only',
      companyId,
      workerId,
      revision: '1',
      issuedAt: from - 60 * MINUTE,
      validUntil: to + 24 * 60 * MINUTE,
      intervals: [interval],
      continuationRules: rule ? [{ ...receipt, ...rule }] : [],
    },
  });
}

/** The application opens at this moment, with the worker at work. */
async function open(at: number, shift: Shift) {
  // The time is set before anything starts, so that the first plan is already made for that
  // moment; the 10 ms let it finish.
  jest.setSystemTime(at);
  await publish(shift);
  stop = startAttendanceDutyReminders();
  await pass(10);
}

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  jest.useFakeTimers({ now: romaniaWallTimeToInstant('2026-01-05') });
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  // Shown notices are cleared one by one, so that what an earlier test left in the tray is not
  // counted in this one.
  for (const { identifier } of tray().shown) await phone.notifications.dismiss(identifier);
  session = SESSION;
  continuation = {};
  // Arrow functions over the variables above: an assignment in a test takes effect at the next
  // question, without replacing the core again.
  onBoard.replaced = {
    getHealthSnapshot: async () => ({}),
    getUiProjection: async () => ({ activeSession: session }),
    getAttendanceContinuationState: async () => ({ companyId, workerId, ...continuation }),
  };
  mockModeService = new ModeServiceInMemory();
  replaceAttendanceCorePartners({ pontajModeService: mockModeService });
  signIn();
});
afterEach(async () => {
  // Signing out comes before stop, because it is the running reminders that have to withdraw the
  // plan. In the other order the check for an empty plan would fail for tests that leave a notice
  // planned.
  signOut();
  await pass(10);
  stop();
  expect(planned()).toEqual([]);
  jest.restoreAllMocks();
  jest.useRealTimers();
});

test('who has come while the application was closed is reminded, too', async () => {
  const [from, to] = ['08:00', '16:00'].map((time) => {
    const [hours, minutes] = time.split(':').map(Number) as [number, number];
    return romaniaWallTimeToInstant('2026-06-15', hours, minutes);
  }) as [number, number];
  jest.setSystemTime(from + MINUTE);
  await publish({ from, to });
  // Time is passed before the promise is awaited. With faked timers, awaiting it at once would
  // hang on any timer it depends on.
  const planning = planDutyRemindersInBackground();
  await pass(10);
  await planning;
  expect(planned().map(([, at]) => at)).toEqual([to]);
  // Started after the check, so that the plan above is proved to come from the background run
  // alone. The clean-up needs it too: it calls stop and expects the plan to be withdrawn.
  stop = startAttendanceDutyReminders();
  await pass(10);
});

// The hours are wall times, so the nights differ in length: from 22:00 to 06:00 is 7 hours in the
// March night and 9 in the October one. The shift until 00:03 ends just after the date changes.
test.each([
  ['a day', '2026-06-15', '08:00', '2026-06-15', '16:00'],
  ['a night', '2026-06-15', '22:00', '2026-06-16', '00:03'],
  ['the night in which an hour is left out', '2026-03-28', '22:00', '2026-03-29', '06:00'],
  ['the night in which an hour comes twice', '2026-10-24', '22:00', '2026-10-25', '06:00'],
])('the end of %s of work is told once, at its minute', async (_, day, start, lastDay, end) => {
  // The cast names a single number, but the spread still passes both hour and minute.
  const at = (key: string, time: string) => romaniaWallTimeToInstant(key, ...(time.split(':').map(Number) as [number]));
  const [from, to] = [at(day, start), at(lastDay, end)];
  await open(from + MINUTE, { from, to });
  // The application opened a minute into the shift, so passing its full length ends a minute after
  // the end; a second notice within that minute would show.
  await pass(to - from);
  expect(rung()).toEqual([['attendance-duty:shift:cutoff', to]]);
  expect(tray().shown[0]!.content).toMatchObject({ title: 'Programul publicat se încheie' });
});

test('on a phone whose clock is hours ahead the end is told when it comes, also once the clock is set right', async () => {
  const [from, to] = [romaniaWallTimeToInstant('2026-06-15', 8), romaniaWallTimeToInstant('2026-06-15', 16)];
  // Office time is the phone's time plus this offset. A phone 300 minutes ahead therefore has an
  // offset of -300 and has to ring at the end plus 300 minutes by its own clock.
  const offset = jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(-300 * MINUTE);
  await open(from + 300 * MINUTE, { from, to });
  const ends = (aheadMs: number) => [to + aheadMs];
  expect(planned().map(([, at]) => at)).toEqual(ends(300 * MINUTE));
  offset.mockReturnValue(0);
  jest.setSystemTime(from + MINUTE);
  // An empty change is enough to have the plan made again, now with the right clock; the due time
  // moves back to the plain end.
  await mockModeService.setConfig({});
  await pass(5_000);
  expect(planned().map(([, at]) => at)).toEqual(ends(0));
});

// The second shift starts either an hour after the first one ends or half an hour before. In both
// cases its end at 17:00 is the one to be told.
test.each([
  ['with a break between them', '13:00', ['afternoon', '17:00']],
  ['that overlap', '11:30', ['afternoon', '17:00']],
])('of two shifts at one site %s, the end of the second is told', async (_, start, [shift, end]) => {
  const at = (time: string) => romaniaWallTimeToInstant('2026-06-15', ...(time.split(':').map(Number) as [number]));
  // Opened in the morning with the first shift alone. Both shifts are published later, at 14:00,
  // when the first has been over for two hours.
  await open(at('08:30'), { from: at('08:00'), to: at('12:00') });
  const privacyPolicy = mockModeService.getConfig().privacyPolicy!;
  const hours = { morning: ['08:00', '12:00'], afternoon: [start, '17:00'] } as const;
  const duties = Object.entries(hours).map(([id, [from, to]]) => ({
    ...{ id, dutyId: id, projectId: 'bloc-a', source: 'published_schedule' as const },
    ...{ startTsUtc: at(from), endTsUtc: at(to) },
  }));
  // Each rule bears the id of its shift, so the identifier shows which shift was chosen.
  // Confirmation opens exactly at the end, which puts the notice there too.
  const continuationRules = duties.map(({ id, endTsUtc }) => ({
    ...{ ruleReceiptId: id, ruleRevision: '1', dutyId: id, projectId: 'bloc-a', baseIntervalId: id },
    ...{ baseEndTsUtc: endTsUtc, earliestConfirmationTsUtc: endTsUtc, maxEndTsUtc: endTsUtc + 240 * MINUTE },
  }));
  jest.setSystemTime(at('14:00'));
  await mockModeService.setConfig({ privacyPolicy: { ...privacyPolicy, intervals: duties, continuationRules } });
  await pass(5_000);
  // Other notices may be planned beside it; only this one is required.
  expect(planned()).toContainEqual([`attendance-duty:${shift}:cutoff`, at(end!)]);
});

// The columns are mode, expected wall times, title, and the hour at whose half the test ends, 17
// unless given. With 12 it ends at 12:30, so that row says nothing about the afternoon.
test.each([
  ['whom the phone sees leave is asked when', 'full_auto', ['17:15'], 'Programul publicat se încheie'],
  [
    'who has to say that he leaves is asked before',
    'manual',
    ['12:00', '12:45'],
    'Continui munca în afara programului?',
  ],
  [
    'whose visit the phone ends with his shift hears of that before',
    'scheduled_auto',
    ['12:00'],
    'Programul s-a terminat',
    12,
  ],
])('a worker planned on two sites %s the hours of the last one end', async (_, mode, times, title, until = 17) => {
  const at = (hour: number, minute = 0) => romaniaWallTimeToInstant('2026-06-15', hour, minute);
  const dayKey = '2026-06-15';
  // The planned hours are narrower than the published intervals below: the morning is planned from
  // 08:00 to 12:00 but published from 07:00 to 12:45, the afternoon from 12:30 to 16:30 but
  // published from 12:00 to 17:15. The expected times tell the two apart: 12:00 is a planned end,
  // 12:45 and 17:15 are published ones.
  const shifts = [
    { assignmentId: 'morning', projectId: 'bloc-a', projectName: 'Bloc A', startTime: '08:00', endTime: '12:00' },
    { assignmentId: 'afternoon', projectId: 'bloc-b', projectName: 'Bloc B', startTime: '12:30', endTime: '16:30' },
  ];
  const days = [{ dayKey, status: 'scheduled', shifts }];
  const datedPlan = { version: 1, coverage: 'complete', fromDayKey: dayKey, throughDayKey: dayKey, days };
  jest.spyOn(scheduleTimerService, 'knownSchedule').mockResolvedValue({ datedPlan } as never);
  await mockModeService.setConfig({ mode, runtimeConfigHydration: 'resolved' } as object);
  // The earliest confirmation at 12:00 agrees with the planned end of the morning, which is when
  // the manual worker is first asked; he is asked again at the published end, 12:45.
  const rule = { earliestConfirmationTsUtc: at(12), maxEndTsUtc: at(17) };
  await open(at(11), { from: at(7), to: at(12, 45), rule });
  const privacyPolicy = mockModeService.getConfig().privacyPolicy!;
  const [morning] = privacyPolicy.intervals;
  const hours = { projectId: 'bloc-b', startTsUtc: at(12), endTsUtc: at(17, 15) };
  // The morning interval serves as the pattern for the others, so they keep its source and differ
  // in id, duty, site and hours.
  const intervals = [morning!, { ...morning!, id: 'afternoon', dutyId: 'afternoon', ...hours }];
  // Where the phone sees him come he may also go to them in another order.
  const elsewhere = { startTsUtc: at(12, 30), endTsUtc: at(16, 30) };
  if (mode !== 'manual') intervals.push({ ...morning!, id: 'elsewhere', dutyId: 'elsewhere', ...elsewhere });
  await mockModeService.setConfig({ privacyPolicy: { ...privacyPolicy, intervals } });
  // Counted from the opening at 11:00: six and a half hours for most rows, one and a half for the
  // one that ends at 12:30.
  await pass(at(until, 30) - at(11));
  const told = tray().shown.map(({ content, deliveredAt }) => [
    content.title,
    formatWorkerTime(deliveredAt, undefined, 'ro-RO'),
  ]);
  // Sorted because the order of the tray is not what is tested; the titles are equal within a row,
  // so the wall times decide.
  expect(told.sort()).toEqual(times.map((time) => [title, time]));
});

/**
 * The shift of the tests below runs from 08:00 to 16:00 Romanian time. Under RULE the worker may
 * confirm from 15:50 and go on until 18:00.
 */
const FROM = romaniaWallTimeToInstant('2026-06-15', 8);
const TO = romaniaWallTimeToInstant('2026-06-15', 16);
const RULE = { earliestConfirmationTsUtc: TO - 10 * MINUTE, maxEndTsUtc: TO + 120 * MINUTE };

test('what a clock set right in mid-shift rings hours too early is withdrawn, and excuses one end of duty', async () => {
  // With an offset of +360 minutes the end at 16:00 is planned for 10:00 on the phone's clock. The
  // clock is then set to 11:00, past that moment, so the notice rings although five hours of work
  // remain.
  const offset = jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(360 * MINUTE);
  phone.time.setWallError(-360 * MINUTE);
  await open(FROM + MINUTE, { from: FROM, to: TO });
  offset.mockReturnValue(0);
  jest.setSystemTime(FROM + 180 * MINUTE);
  phone.time.setWallError(0);
  await pass(10);
  expect(rung()).toHaveLength(1);
  // The next planning takes the early notice out of the tray and plans the end anew, at its true
  // time.
  await mockModeService.setConfig({});
  await pass(5_000);
  expect(rung()).toEqual([]);
  expect(planned().map(([, at]) => at)).toEqual([TO]);
  // The early ringing stays noted until it is explicitly forgotten, even though the notice itself
  // is gone.
  expect(await wasAskedTooEarly()).toBe(true);
  await forgetEarlyRinging();
  expect(await wasAskedTooEarly()).toBe(false);
});

// Opens at 15:00 and passes 61 minutes, so the question due at 16:00 has been shown when the
// worker confirms. The 18:00 in its text is the rule's maximum end.
test('a worker who may go on is asked, and after saying so hears only of the last minute', async () => {
  await open(TO - 60 * MINUTE, { from: FROM, to: TO, rule: RULE });
  expect(planned()).toEqual([['attendance-duty:rule:cutoff', TO]]);
  expect(tray().scheduled[0]!.content.body).toContain('până la 18:00.');
  await pass(61 * MINUTE);
  expect(rung()).toHaveLength(1);

  // Names the same duty, rule, revision and maximum end as the published policy; operationId is
  // what the permission refers to as continuationOperationId.
  const confirmation = {
    ...{ companyId, workerId, projectId: 'bloc-a', dutyId: 'duty', ruleReceiptId: 'rule', ruleRevision: '1' },
    ...{ maxEndTsUtc: RULE.maxEndTsUtc, operationId: 'op' },
  };
  const allowed = { allowed: true, continuationOperationId: 'op' };
  // Until the shift is over the core goes by its hours, and names no continuation.
  for (const privacySensingPermission of [{ allowed: true }, allowed]) {
    continuation = { confirmation, privacySensingPermission };
    await pass(5_000);
    expect(planned()).toEqual([['attendance-duty:rule:maximum_cutoff', RULE.maxEndTsUtc]]);
  }
  // Confirming also removes the question that was already shown.
  expect(rung()).toEqual([]);

  // An end noted in the confirmation withdraws the last reminder as well, even with the permission
  // still standing.
  continuation = { confirmation: { ...confirmation, endedAt: TO }, privacySensingPermission: allowed };
  await pass(5_000);
  expect([planned(), rung()]).toEqual([[], []]);
});

// Either the hours move to the next day, leaving the present without a shift, or the policy is
// null in a resolved configuration. In both cases the old end may not stay planned, and one notice
// has to tell him to end his visit himself.
test.each([
  ['whose hours the office withdraws', () => publish({ from: TO + 24 * 60 * MINUTE, to: TO + 32 * 60 * MINUTE })],
  [
    'whom the office makes one by hand, without published hours',
    () => mockModeService.setConfig({ privacyPolicy: null, runtimeConfigHydration: 'resolved' } as object),
  ],
])('a worker %s while he is at work is told to end his visit by hand, once', async (_, change) => {
  await open(FROM + 60 * MINUTE, { from: FROM, to: TO });
  await change();
  await pass(60 * MINUTE);
  expect(planned()).toEqual([]);
  expect(tray().shown.map(({ content }) => content.title)).toEqual(['Programul publicat s-a schimbat']);
  expect(tray().shown[0]!.content.body).toContain('„Am terminat”');
});

// The open visit belongs to sign-in 1. Only a later sign-in in full_auto brings the notice; under
// the same sign-in, or in manual mode, the phone stays silent.
test.each([
  ['full_auto', 2, ['Ești încă pontat']],
  ['full_auto', 1, []],
  ['manual', 2, []],
])(
  'who signs in again after his hours, still at work, is told to end his visit: %s, sign-in %s',
  async (mode, sessionGeneration, told) => {
    session = { ...SESSION, sessionGeneration: 1 };
    signIn({ ...WORKER, sessionGeneration });
    await mockModeService.setConfig({ mode, runtimeConfigHydration: 'resolved' } as Partial<PontajConfigView>);
    // Opened an hour after the shift, with the next one published for the following day, so no
    // published hours cover the open visit.
    await open(TO + 60 * MINUTE, { from: TO + 24 * 60 * MINUTE, to: TO + 32 * 60 * MINUTE });
    await pass(60 * MINUTE);
    expect(tray().shown.map(({ content }) => content.title)).toEqual(told);
  },
);

// The counterpart to the withdrawn hours above: here the published interval stays as it was, and
// only the mode or the site of the visit changes.
test.each([
  ['makes one by hand', () => mockModeService.setConfig({ mode: 'manual' } as Partial<PontajConfigView>)],
  [
    'sends elsewhere',
    () => {
      session = { ...SESSION, projectId: 'bloc-b' };
    },
  ],
])('a worker whom the office %s is not told to end his visit: his phone sees him leave yet', async (_, change) => {
  // Set before opening, so that the change under test is the only one the running reminders see.
  await mockModeService.setConfig({ mode: 'full_auto', runtimeConfigHydration: 'resolved' } as object);
  await open(FROM + 60 * MINUTE, { from: FROM, to: TO });
  await change();
  await pass(60 * MINUTE);
  expect(rung()).toEqual([]);
});

test('an unchanged day plans nothing anew, also when the application is opened again for a moment', async () => {
  await open(TO - 60 * MINUTE, { from: FROM, to: TO });
  const before = tray().scheduled;
  const { privacyPolicy } = mockModeService.getConfig();

  await pass(20 * MINUTE);
  stop();
  // Consent and policy are briefly null, as values not yet known. The restart may not take that
  // for a refusal or a withdrawal and clear the plan.
  useAuthStore.setState({ trackingConsentAccepted: null });
  await mockModeService.setConfig({ privacyPolicy: null });
  stop = startAttendanceDutyReminders();
  await pass(10_000);
  useAuthStore.setState({ trackingConsentAccepted: true });
  await mockModeService.setConfig({ privacyPolicy });
  await pass(10_000);
  expect(tray().scheduled).toHaveLength(1);
  // Compared by identity: a notice cancelled and planned again with equal values would be a new
  // object and fail.
  for (const [index, notice] of tray().scheduled.entries()) expect(notice).toBe(before[index]);
});

/**
 * Returns a function, so the session changes when the test runs it and not while the table is
 * being built.
 */
const nowWorks = (next: typeof session) => () => {
  session = next;
};

// A refusal is false here, unlike the undecided null in the test above. An invalid record of a
// stop is also expected to clear the plan.
test.each<[string, () => unknown]>([
  ['has checked out', nowWorks(null)],
  ['works under another name', nowWorks({ ...SESSION, workerId: 'ion' })],
  ['works elsewhere', nowWorks({ ...SESSION, projectId: 'bloc-b' })],
  ['refuses to be located', () => useAuthStore.setState({ trackingConsentAccepted: false })],
  ['has ended the duty', () => mockModeService.setConfig({ privacyDutyStop: { invalid: true } as never })],
  ['is scheduled until later', () => publish({ from: FROM, to: TO + 60 * MINUTE })],
])('nothing false stays planned for a worker who %s', async (_, change) => {
  await open(TO - 60 * MINUTE, { from: FROM, to: TO });
  expect(planned()).toHaveLength(1);
  await change();
  await pass(5_000);
  // Only notices due by the old end count as false. The longer schedule may keep one for its own
  // end an hour later.
  expect(planned().filter(([, dueAt]) => Number(dueAt) <= TO)).toEqual([]);
});

const ASKED = 'Continui munca în afara programului?';
const ENDS = 'Programul publicat se încheie';

// Each row gives mode, rule, title, due times and, in the last one, a later start of the visit. A
// manual worker hears twice: at 15:50 and 16:00 under RULE, at 15:55 and 16:00 without it. If
// confirmation opens only at 16:00, both would fall together and one remains.
test.each([
  ['whom the phone sees leave, if he is still there after his hours', 'full_auto', RULE, ASKED, [TO]],
  ['whom the phone sees leave, and who may not go on', 'full_auto', undefined, ENDS, [TO]],
  ['who has to say that he leaves, also when he may go', 'manual', RULE, ASKED, [TO - 10 * MINUTE, TO]],
  ['who has to say that he leaves, and may not go on', 'manual', undefined, ENDS, [TO - 5 * MINUTE, TO]],
  ['who may go only with the end', 'manual', { ...RULE, earliestConfirmationTsUtc: TO }, ASKED, [TO]],
  [
    'whose visit the phone ends with his shift, of that alone',
    'scheduled_auto',
    RULE,
    'Programul s-a terminat',
    [TO - 30 * MINUTE],
  ],
  [
    'who has taken up work again after his schedule had ended his visit',
    'scheduled_auto',
    RULE,
    ASKED,
    [TO],
    TO - 20 * MINUTE,
  ],
])('the end of a day is told to a worker %s', async (_, mode, rule, title, times, startedAt = FROM) => {
  session = { ...SESSION, startedAt };
  // This schedule ends at 15:30, half an hour before the published end, which is where
  // scheduled_auto is told. A visit begun at 15:40 lies behind that end, so its worker is asked at
  // 16:00 instead.
  const schedule = { scheduleType: 'fixed', fixedStartTime: '08:00', fixedEndTime: '15:30' };
  jest.spyOn(scheduleTimerService, 'knownSchedule').mockResolvedValue(schedule);
  await mockModeService.setConfig({ mode, runtimeConfigHydration: 'resolved' } as object);
  await open(TO - 60 * MINUTE, { from: FROM, to: TO, rule });
  const told = times.map((at) => [title, at]);
  expect(tray().scheduled.map(({ content, dueAt }) => [content.title, dueAt])).toEqual(told);
  // Until 16:30, past the last due time, to prove that no further notice comes after the planned
  // ones.
  await pass(90 * MINUTE);
  expect(tray().shown.map(({ content }) => content.title)).toEqual(times.map(() => title));
});

test('what he was asked at the end of his hours goes from the phone’s notices when he leaves', async () => {
  await open(TO - 60 * MINUTE, { from: FROM, to: TO, rule: RULE });
  await pass(80 * MINUTE);
  const asked = 'Continui munca în afara programului?';
  expect(tray().shown.map(({ content }) => content.title)).toContain(asked);
  // Signing out leaves the shown question in the tray, since the visit may still be open. It goes
  // once someone is signed in and the core reports no session.
  signOut();
  await pass(5_000);
  expect(tray().shown.map(({ content }) => content.title)).toContain(asked);
  signIn();
  session = null;
  await pass(5_000);
  expect(rung()).toEqual([]);
});

test('a worker who ended yesterday’s duty by hand is reminded of the end of today’s', async () => {
  // 16:00 on the day before, for another duty. The stop counts by its duty: the same record with
  // today's duty, set below, withdraws the reminder.
  const stoppedAt = FROM - 16 * 60 * MINUTE;
  await mockModeService.setConfig({ privacyDutyStop: { companyId, workerId, dutyId: 'of yesterday', stoppedAt } });
  await open(TO - 60 * MINUTE, { from: FROM, to: TO });
  expect(planned()).toHaveLength(1);
  await mockModeService.setConfig({ privacyDutyStop: { companyId, workerId, dutyId: 'duty', stoppedAt: FROM } });
  await pass(5_000);
  expect(planned()).toEqual([]);
});

test('nothing of the last worker stays planned for the next one, who has made no choice yet', async () => {
  await open(TO - 60 * MINUTE, { from: FROM, to: TO });
  expect(planned()).toHaveLength(1);
  // Consent that is merely undecided leaves a plan alone elsewhere; here the worker changes as
  // well, and the plan of the one before him has to go.
  useAuthStore.setState({ trackingConsentAccepted: null });
  useAuthStore.setState({ user: { ...useAuthStore.getState().user!, id: 'ion', workerId: 'ion' }, workerId: 'ion' });
  await pass(5_000);
  expect(planned()).toEqual([]);
});
