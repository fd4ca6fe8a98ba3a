/*
 * Runs the whole task form hook against a mocked bridge, a mocked ledger and a simulated phone,
 * mostly to prove of which shift a report is and which hours it proposes. A case sets the clock,
 * the visits in the ledger, the drafts left behind and the server's context, then draws the hook
 * and reads its hours. The helper open does this in one order, and pass lets timers and promises
 * run inside act. The remaining tests cover moving an old report to today and losing the network
 * while a task is open.
 */
import { phone } from '@simulator/testing/phone';
import { act, renderHook } from '@testing-library/react-native';
import { findOfflineV2Store } from '@/database/findLedger';
import { signIn } from '@/services/attendanceCore/testing';
import { singleCalls } from '@/services/foundation/callNow';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import { phoneRow } from '@/services/hours/testing';
import * as bridge from '@/services/mobileAgent/bridge';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { isCompleteOwner } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { useTaskWork } from './useTaskWork';

jest.mock('@/services/mobileAgent/bridge');
// The rest of the module stays real. By default no store is found, until keepVisits puts one in
// its place.
jest.mock('@/database/findLedger', () => ({
  ...jest.requireActual('@/database/findLedger'),
  findOfflineV2Store: jest.fn(() => null),
  openOfflineV2Database: async () => null,
}));

/**
 * pass(0) moves no clock forward, but lets the reads that are already on their way finish and be
 * drawn.
 */
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

/**
 * Every list is empty and complete, so a test has to add just what it is about.
 */
function mockStore(): void {
  jest.mocked(bridge.subscribeMobileAgentTaskTransitions).mockReturnValue(() => undefined);
  jest.mocked(bridge.listMobileAgentPendingTaskTransitions).mockResolvedValue({ complete: true, rows: [] });
  jest.mocked(bridge.readMobileAgentTaskSteps).mockResolvedValue({ snapshot: null, action: null });
  jest.mocked(bridge.listMobileAgentRelease1FieldActions).mockResolvedValue([]);
  jest.mocked(bridge.listMobileAgentRelease1TaskEvents).mockResolvedValue([]);
  jest.mocked(bridge.listMobileAgentRelease1FieldSubjects).mockResolvedValue([]);
}

test('a report that was begun days ago and is of today keeps its note and its hours', async () => {
  mockStore();
  jest.spyOn(singleCalls, 'query').mockRejectedValue(new Error('offline'));
  signIn();
  const { companyId, workerId } = captureSession();
  const owner = { companyId, workerId };
  if (!isCompleteOwner(owner)) throw new Error('nobody is signed in');
  const now = officeTime.now();
  // Two days before now, so the draft is plainly of an earlier day until makeTodays is called.
  const meant = { ...NOWHERE, at: officeTime.told(now - 2 * 86_400_000) };
  const scope = { ...owner, form: 'task_note', subject: 'gard' };
  await enteredDrafts.save(scope, { value: 'Lipsesc stâlpi', meant });
  const { result } = renderHook(() => useTaskWork('gard'));
  await pass(0);
  act(() => result.current.hours.type('8'));
  expect(result.current.hours.meant?.at).toBe(meant.at);
  // The write fault is set before the report is moved to today: the note and the hours must stay
  // on the screen meanwhile, and the note must still be in storage afterwards.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'task_note', after: 1, effect: 'full' }]);
  act(() => result.current.makeTodays());
  expect(result.current).toMatchObject({ note: 'Lipsesc stâlpi', hours: { text: '8' } });
  expect(result.current.hours.meant!.at).toBeGreaterThanOrEqual(now);
  await pass(0);
  phone.storage.setFaults([]);
  expect(await enteredDrafts.load(scope)).toMatchObject({ value: 'Lipsesc stâlpi' });
});

describe('a report that was begun in the evening', () => {
  beforeEach(mockStore);
  // Hours count from midnight of 10 June in Romania and may leave that day: 24 + 8 is eight the
  // next morning, -8 is four in the afternoon of the day before, 16.1 is six minutes past four.
  const at = (hours: number) => romaniaWallTimeToInstant('2026-06-10', hours);
  const attended = (minutes: number) => ({ hours: { pontajMinutes: minutes, proposedMinutes: minutes } });
  const typed = (text: string) => ({
    text,
    day: { pontajMinutes: null, confirmedMinutes: null, proposedMinutes: null },
  });

  /** Of which earlier day the form has said that it is, from its first drawing on. */
  let daysShown: unknown[];

  /** What the worker has handed in for other tasks, at some hour and in some state. */
  function reportOthers(...reports: [task: string, at: number, workMinutes: number, state?: string][]): void {
    // Only 'poarta' lies on another site than the one the form is opened for.
    const tasks = reports.map(([subjectId]) => ({
      subject: { subjectId, projectId: subjectId === 'poarta' ? 'depozit' : 'bloc' },
    }));
    jest.mocked(bridge.listMobileAgentRelease1FieldSubjects).mockResolvedValue(tasks as never);
    const events = reports.map(([taskId, hour, workMinutes, state = 'done']) => ({
      ...{ taskId, state, occurredAt: at(hour), createdAt: at(hour) },
      ...{ eventType: 'completion_submitted', payload: { workMinutes } },
    }));
    jest.mocked(bridge.listMobileAgentRelease1TaskEvents).mockResolvedValue(events as never);
  }

  // The start is counted as in at, and the length is in hours; null is a visit that has not ended.
  // [31, 1] is from seven to eight on 11 June.
  type Visit = [from: number, hours: number | null, operationalState?: 'interrupted'];

  /** What the ledger has of them by now. */
  function keepVisits(visits: Visit[]): void {
    // Replaces all visits of the ledger and tells nobody, so a test decides itself whether the
    // form hears of the change.
    const { companyId, workerId } = captureSession();
    const rows = visits.map(([from, lasted, operationalState]) =>
      phoneRow('2026-06-10', from, lasted, {
        companyId: companyId!,
        workerId: workerId!,
        syncState: 'pending',
        ...(operationalState && { operationalState }),
      }),
    );
    jest.mocked(findOfflineV2Store).mockReturnValue({
      listAttendanceHistory: async () => ({ rows, nextCursor: null }),
      getLatestAttendanceHistoryEntry: async () => null,
      getOpenEntryForWorker: async () => null,
    } as never);
  }

  /** Tells the site's hours as the backend does, of the present shift. */
  async function open(
    hours: number,
    visits: Visit[],
    drafts: Record<string, unknown>,
    { begunAt = 23, context = attended(37) } = {},
  ) {
    // The clock comes first, because what follows is dated by it. The drafts must be stored before
    // the hook is drawn, or it would begin as an untouched form.
    jest.setSystemTime(at(hours));
    jest.spyOn(singleCalls, 'query').mockResolvedValue(context);
    signIn();
    const { companyId, workerId } = captureSession();
    const owner = { companyId, workerId };
    if (!isCompleteOwner(owner)) throw new Error('nobody is signed in');
    keepVisits(visits);
    // Hours and visits are part of the name, so that two cases within one test do not share their
    // drafts.
    const subject = `gard-${hours}-${visits}`;
    const meant = { ...NOWHERE, at: officeTime.told(at(begunAt)) };
    for (const form of ['task_note', 'task_hours'])
      await enteredDrafts.save(
        { ...owner, form, subject },
        drafts[form] === undefined ? {} : { value: drafts[form], meant },
      );
    daysShown = [];
    const { result } = renderHook(() => {
      const work = useTaskWork(subject, 'bloc');
      // Noted at each drawing: a wrong day that shows for a moment and then goes would escape a
      // check of the last result.
      daysShown.push(work.hours.earlierDay);
      return work;
    });
    await pass(0);
    return result;
  }

  test('keeps the hours of its shift on the next morning, and those of the present one after midnight', async () => {
    const note = { task_note: 'Gata' };
    // It is eight on 11 June and the report was begun at 23 the evening before. Its shift is the
    // visit from 7 to 16, so 540 minutes, and neither the hour of this morning nor the server's 37
    // minutes.
    const day = await open(
      24 + 8,
      [
        [7, 9],
        [31, 1],
      ],
      note,
    );
    expect(day.current.hours).toMatchObject({ text: '9:00', meant: { at: at(23) }, value: { workMinutes: 540 } });
    // At two in the night the visit begun at 22 is still the present shift, so the server's 37
    // minutes are proposed.
    const night = await open(24 + 2, [[22, 4]], note);
    expect(night.current.hours).toMatchObject({ text: '0:37', day: { pontajMinutes: 37 } });
    expect(daysShown).not.toContain('2026-06-10');
  });

  test('is proposed nothing for a visit whose end nobody knows', async () => {
    const forgotten = await open(24 + 8, [[7, 23, 'interrupted']], { task_note: 'Gata' });
    expect(forgotten.current.hours).toMatchObject({ text: '', earlierDay: '2026-06-10' });
  });

  test('keeps them also where its worker has come to the next night since, or came in the afternoon and is still there', async () => {
    const note = { task_note: 'Gata' };
    // Begun at 5:30 on 11 June, within the visit from 22 to 6. That shift gives 480 minutes and
    // counts for the day on which it started, though the next night is already open.
    const nights = await open(
      24 + 23,
      [
        [22, 8],
        [46, null],
      ],
      note,
      { begunAt: 24 + 5.5 },
    );
    expect(nights.current.hours).toMatchObject({ text: '8:00', value: { workMinutes: 480 }, earlierDay: '2026-06-10' });
    // From 15:00 to 0:30 are 570 minutes. The visit is still open, so midnight makes no earlier
    // day of it.
    const late = await open(24 + 0.5, [[15, null]], note, { context: attended(570) });
    expect(late.current.hours).toMatchObject({ text: '9:30', day: { pontajMinutes: 570 }, earlierDay: null });
  });

  test('is proposed what he has not told of another task of the site, in its shift as in the present one', async () => {
    // The last two are of another site, and of the day before.
    reportOthers(
      ['usa', 16, 300],
      ['usa', 16.1, 360],
      ['geam', 16.2, 60, 'dead_letter'],
      ['poarta', 16.3, 30],
      ['scara', -8, 120],
    );
    // The later report on 'usa' takes the place of the earlier, and the one in dead_letter is not
    // counted: 540 - 360 = 180 minutes, or 3:00.
    const yesterdays = await open(24 + 8, [[7, 9]], { task_note: 'Gata' });
    expect(yesterdays.current.hours).toMatchObject({ text: '3:00', value: { workMinutes: 180 } });

    // A phone with a year of work takes long to go through it: not with each of the agent's writes.
    const reads = jest.mocked(bridge.listMobileAgentRelease1FieldActions).mock.calls.length;
    // Calls every listener that was registered, as a write of the agent would. The count of reads
    // must stay as it was a second later.
    for (const [onChange] of jest.mocked(bridge.subscribeMobileAgentTaskTransitions).mock.calls) onChange();
    await pass(1000);
    expect(bridge.listMobileAgentRelease1FieldActions).toHaveBeenCalledTimes(reads);

    // The office has them already, or the report still waits.
    const [has, lacks] = [180, 540].map((proposedMinutes) => ({ hours: { pontajMinutes: 540, proposedMinutes } }));
    // The first context has the 360 minutes taken off already, the second has not. Both must end
    // at 3:00, so they may be taken off neither twice nor not at all.
    for (const context of [has, lacks]) {
      const todays = await open(17, [[7, 9]], {}, { context });
      expect(todays.current.hours).toMatchObject({ text: '3:00', day: { pontajMinutes: 540 } });
    }
  });

  test.each([
    ['the same day', 17, {}],
    ['the next morning', 24 + 8, { task_note: 'Gata' }],
  ])(
    'has its hours also where it is handed in on %s before the phone has read what it knows itself',
    async (_, hours, drafts) => {
      let answer = (_: never[]) => {};
      // The list of events stays unanswered until the test calls answer, so the form is handed in
      // while that read is still open.
      jest
        .mocked(bridge.listMobileAgentRelease1TaskEvents)
        .mockReturnValue(new Promise((resolve) => (answer = resolve)));
      const { current } = await open(hours, [[7, 9]], drafts, { context: attended(540) });
      // Called before the answer and awaited after it: toHandIn has to wait for the read and not
      // give empty hours.
      const handedIn = current.hours.toHandIn();
      answer([]);
      expect(await handedIn).toEqual({ workMinutes: 540 });
    },
  );

  test('has the hours of a departure that reaches the ledger only after the form was opened', async () => {
    const open24 = () => open(24 + 8, [[7, null]], { task_note: 'Gata' });
    const followed = await open24();
    // With the departure missing the visit has no length, so there is nothing to propose yet.
    expect(followed.current.hours.value).toEqual({});
    keepVisits([[7, 9]]);
    offlineSyncService.takenFromCore.tell();
    await pass(1000);
    expect(followed.current.hours).toMatchObject({ text: '9:00', value: { workMinutes: 540 } });

    // Nobody has told of it yet.
    const { current } = await open24();
    // Here no change is told, so toHandIn has to look into the ledger itself.
    keepVisits([[7, 9]]);
    expect(await current.hours.toHandIn()).toEqual({ workMinutes: 540 });
  });

  test('is of the present shift where the phone has learnt since that its clock was a day ahead', async () => {
    // 41 is 17:00 on 11 June, a day after the present hour. A start that lies ahead must not be
    // taken for another shift.
    const { current } = await open(17, [[7, 9]], { task_note: 'Gata' }, { begunAt: 41, context: attended(540) });
    expect(current.hours).toMatchObject({ text: '9:00', earlierDay: null });
  });

  test('and was left with an emptied field counts as never touched there, and the next figure is of now', async () => {
    const { current } = await open(24 + 8, [[7, 9]], { task_hours: typed('') });
    expect(current.hours).toMatchObject({ text: '0:37', meant: undefined });
    // Opened an hour later, which also gives it a subject of its own. The figure typed now is
    // dated now and not by the draft of last evening, and emptying the field again brings back no
    // proposal.
    const result = await open(24 + 9, [[7, 9]], { task_hours: typed('') });
    act(() => result.current.hours.type('2'));
    expect(result.current.hours.meant!.at).toBeGreaterThanOrEqual(at(24 + 9));
    act(() => result.current.hours.type(''));
    expect(result.current.hours).toMatchObject({ text: '', value: {} });
  });

  test('stays of its shift, and empty under his hands, while he corrects its hours on the next morning', async () => {
    // A figure was left in this draft, so emptying the field is a correction: the report keeps its
    // start at 23, unlike the draft that was found empty.
    const result = await open(24 + 8, [[7, 9]], { task_hours: typed('7:30') });
    act(() => result.current.hours.type(''));
    await pass(0);
    expect(result.current.hours).toMatchObject({ text: '', meant: { at: at(23) } });
    act(() => result.current.hours.type('8'));
    expect(result.current.hours).toMatchObject({ text: '8', meant: { at: at(23) } });
  });
});

test('a task that stays open follows the day’s hours, and keeps its safety line where no network is', async () => {
  mockStore();
  const ssm = { hazards: ['Lucru la înălțime'], requiredEip: ['Ham'] };
  const attended = (minutes: number) => ({ ssm, hours: { pontajMinutes: minutes, proposedMinutes: minutes } });
  const query = jest.spyOn(singleCalls, 'query').mockResolvedValue(attended(11));
  phone.application.setState('active');
  signIn();
  const { result } = renderHook(() => useTaskWork('zid'));
  await pass(0);
  expect(result.current.hours).toMatchObject({ text: '0:11', day: { pontajMinutes: 11 } });

  query.mockResolvedValue(attended(251));
  // Five minutes on an open screen are enough for a new read: 251 minutes are 4:11.
  await pass(5 * 60_000);
  expect(result.current.hours).toMatchObject({ text: '4:11', day: { pontajMinutes: 251 } });

  query.mockRejectedValue(new Error('offline'));
  // A failed read leaves the last figure standing while the application stays in front.
  await pass(5 * 60_000);
  expect(result.current.hours.text).toBe('4:11');
  // Coming back to the front without network drops the hours, which may be old by now, but the
  // safety context stays.
  phone.application.setState('background');
  phone.application.setState('active');
  await pass(0);
  expect(result.current).toMatchObject({ hours: { text: '', isFreeField: false }, beforeWork: { context: { ssm } } });
});
