/*
 * Checks that days and hours follow the clock of the site and not that of the phone. The clock
 * stands still at a moment when the two are on different dates, so any rule that used the phone's
 * own day would give another answer. The functions are called directly with small made-up records,
 * without a simulated phone.
 */
import { clock } from '#platform/clock';
import { groupByDay, journalToday, spokenCard } from '@/screens/dailyLog/journalRules';
import { groupIntoDays } from '@/screens/replay/replayRules';
import { fieldTaskMeta, planFieldRows } from '@/services/fieldWork/fieldPlan';
import type { ShownSubject } from '@/services/fieldWork/fieldSubjects';
import { describeRecentEntry } from '@/services/hours/entryWording';
import { findSuspectDays } from '@/services/hours/suspectDays';
import { requestWhereWords } from '@/services/materials/myMaterials';
import { validateTimeEntryData } from '@/services/offlineSync/legacyQueue/timeEntryPayload';
import { formatWorkerDayLabel } from '@/utils/workerDate';

// These tests run in UTC, as on a phone that was never set to Romania's time.

const HOUR = 3_600_000;
/** On the site it is half past midnight of 11 June. */
const NOW = Date.UTC(2026, 5, 10, 21, 30);
const TODAY = '2026-06-11';
/**
 * In June the site is three hours ahead of UTC, so its 11 June begins at 21:00 UTC on the 10th.
 */
const MIDNIGHT = Date.UTC(2026, 5, 10, 21);
const [ARRIVED, LEFT] = [Date.UTC(2026, 5, 10, 5), Date.UTC(2026, 5, 10, 13)];

beforeAll(() => {
  // Makes sure that the tests really run in UTC. In Romania's zone they would pass without proving
  // anything.
  expect(new Date(NOW).getHours()).toBe(21);
  jest.spyOn(clock, 'now').mockReturnValue(NOW);
});

test('a shift has its hours on the site, in "Ore" and in the complaint to the office', () => {
  expect(describeRecentEntry({ checkIn: ARRIVED, checkOut: LEFT }).timeLabel).toBe('08:00 → 16:00');
  const day = { dayKey: '2026-06-10', state: 'missing', hours: 0 } as never;
  // From 05:00 to 13:00 UTC are the 480 minutes that the site reads as 08:00 to 16:00.
  const seen = { inZoneSamples: 30, samples: 30, firstSeen: ARRIVED, lastSeen: LEFT, presenceSpanMinutes: 480 };
  const [suspect] = findSuspectDays({ days: [day] }, [{ dayKey: '2026-06-10', ...seen }]);
  expect(suspect!.suggestedDispute.prefillMessage).toContain('între 08:00–16:00');
});

test("a new day begins at the site's midnight: for tasks, materials, the journal and what was recorded", () => {
  const task = (dueDate: number): ShownSubject => ({
    subject: { subjectType: 'task', subjectId: 't' },
    payload: { status: 'assigned', dueDate },
  });
  const words = { today: 'azi', tomorrow: 'mâine', urgent: '', high: '' };
  const meta = (dueDate: number) => fieldTaskMeta(task(dueDate), 'ro-RO', NOW, words);
  // On the site these are 23:30 on the 10th, 01:30 on the 11th and 00:30 on the 12th. In UTC the
  // first two would share a date.
  expect([meta(NOW - HOUR), meta(NOW + HOUR), meta(NOW + 24 * HOUR)]).toEqual(['10 iun.', 'azi', 'mâine']);
  expect(planFieldRows([task(NOW + 23 * HOUR)], NOW)[0]!.key).toBe('today');

  const onItsWay = { status: 'approved', onTheWay: { since: NOW - HOUR } } as never;
  expect(requestWhereWords(onItsWay, NOW).text).toBe('Pe drum din ieri, 23:30');
  expect([NOW, NOW - HOUR].map((time) => formatWorkerDayLabel(time))).toEqual(['Astăzi', 'Ieri']);

  expect(journalToday()).toBe(MIDNIGHT);
  const log = { _id: 'l', date: MIDNIGHT, createdAt: NOW };
  expect(groupByDay([log])[0]!.dayKey).toBe(TODAY);
  expect(spokenCard(log, 'Titan')).toContain('00:30');

  // The check writes the missing date into this same object.
  const entry: Record<string, unknown> = { check_in: NOW };
  validateTimeEntryData(entry, 'create');
  expect(entry.date).toBe(MIDNIGHT);
  expect(groupIntoDays([{ timestamp: NOW }] as never)[0]!.date).toBe(TODAY);
});
