/*
 * Times two calculations on a worker's hours with much data and with little: reading a month from
 * the ledger and building its calendar, and grouping sample stamps by day. The first goes through
 * a real store on each of two ledgers, the second works on arrays in memory. Ledgers and arrays
 * are ready before `compare` begins, so that only the calculation lies in `run`.
 */
import { OfflineV2Store } from '@/database/offlineV2';
import { groupSampleRowsByDay } from '@/services/hours/suspectDays';
import { buildWorkerCalendar } from '@/services/hours/workerCalendar';
import { calendarMonthBounds, monthOfDay, shiftMonth } from '@/utils/calendarMonth';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { compare, type Measure } from './compare';
import { HOUR, OWNER, openLedgerWith } from './ledger';

export async function measureCalendarMonth(): Promise<Measure[]> {
  const now = Date.now();
  // Last month is a whole one on every day of this.
  const monthKey = shiftMonth(monthOfDay(toRomaniaDateKey(now)), -1);
  const ledgers = [await openLedgerWith(50_000), await openLedgerWith(500)];
  const [large, small] = ledgers.map((ledger) => {
    const store = new OfflineV2Store({ getDb: async () => ledger });
    return {
      async run() {
        const { rows } = await store.listAttendanceHistory({ ...OWNER, ...calendarMonthBounds(monthKey) });
        // The server's side is empty but marked complete, so the calendar is built from the local
        // rows alone.
        const server = { serverEntries: [], payrollDays: [], serverComplete: true };
        return buildWorkerCalendar({ monthKey, now, localEntries: rows, localComplete: true, ...server });
      },
    };
  });
  const times = await compare(large!, small!, 200);
  await Promise.all(ledgers.map((ledger) => ledger.close()));
  const name = 'Reading and building a calendar month out of 50,000 visits';
  return [{ name, referenceName: 'out of 500', ...times, unit: 'ms', goal: 1.5 }];
}

export async function measureSampleGrouping(): Promise<Measure[]> {
  const now = Date.now();
  const grouping = (count: number, times: number) => {
    // Both lists cover the same 30 days and differ in density only: a stamp every 51,840 ms for
    // 50,000, every 518,400 ms for 5,000.
    const step = (30 * 24 * HOUR) / count;
    const month = () =>
      Array.from({ length: count }, (_, index) => ({ timestamp: now - index * step, projectId: 'site' }));
    const months = Array.from({ length: times }, month);
    return { run: async () => months.map((stamps) => groupSampleRowsByDay(stamps)) };
  };
  // Ten short lists: one alone would slip between the interruptions that a busy machine deals the long one, and one
  // read ten times would lie in the processor's cache.
  const { measured, reference } = await compare(grouping(50_000, 1), grouping(5_000, 10), 200);
  // The reference run groups ten lists, so a tenth of it is the time of one. The long list has ten
  // times the stamps: steady growth gives a ratio of 10, and the goal of 12 leaves a little room
  // above it.
  const times = { measured, reference: reference / 10 };
  return [{ name: 'Grouping 50,000 sample stamps by day', referenceName: '5,000', ...times, unit: 'ms', goal: 12 }];
}
