import { getRomaniaWeekDayKeys, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { Document, Reader } from '../store';
import { entriesOf } from './entries';

type Entry = Document<'timeEntries'>;

const FULL_DAY_MINUTES = 8 * 60;

/** Hours of finished visits; the phone itself adds the one that is running. */
export function dashboardStats(db: Reader, workerId: string, now: number) {
  const entries = entriesOf(db, new Set([workerId]));
  const week = getRomaniaWeekDayKeys(now);
  const weekDailyHours = week.map((date) => ({
    date,
    hours: hoursOf(entries.filter((entry) => dayOf(entry) === date)),
  }));
  const isPartial = entries.some((entry) => entry.operationalState === 'interrupted' && week.includes(dayOf(entry)));
  return {
    todayHours: weekDailyHours.find(({ date }) => date === toRomaniaDateKey(now))?.hours ?? 0,
    weekHours: weekDailyHours.reduce((sum, { hours }) => sum + hours, 0),
    weekDailyHours,
    isCheckedIn: entries.some((entry) => entry.operationalState === 'active'),
    hoursCompleteness: isPartial ? 'partial' : 'complete',
  };
}

export function payrollOf(db: Reader, workerId: string, now: number) {
  const periodMonthKey = toRomaniaDateKey(now).slice(0, 7);
  const entries = entriesOf(db, new Set([workerId]));
  const daysFrom = (isIncluded: (dayKey: string) => boolean) =>
    [...new Set(entries.map(dayOf).filter(isIncluded))].sort().map((dayKey) => payrollDay(dayKey, entries));
  const week = getRomaniaWeekDayKeys(now);
  const days = daysFrom((dayKey) => dayKey.startsWith(periodMonthKey));
  return {
    periodMonthKey,
    month: { ...totalsOf(days), nightMinutes: 0, status: 'open', locked: false },
    week: totalsOf(daysFrom((dayKey) => week.includes(dayKey))),
    days,
  };
}

function payrollDay(dayKey: string, entries: Entry[]) {
  const ofDay = entries.filter((entry) => dayOf(entry) === dayKey);
  const workedMinutes = minutesOf(ofDay);
  return {
    dayKey,
    workedMinutes,
    payableMinutes: minutesOf(ofDay.filter((entry) => entry.payrollStatus === 'approved')),
    overtimeMinutes: Math.max(0, workedMinutes - FULL_DAY_MINUTES),
  };
}

function totalsOf(days: ReturnType<typeof payrollDay>[]) {
  const sum = (field: 'workedMinutes' | 'payableMinutes' | 'overtimeMinutes') =>
    days.reduce((total, day) => total + day[field], 0);
  return {
    workedMinutes: sum('workedMinutes'),
    payableMinutes: sum('payableMinutes'),
    overtimeMinutes: sum('overtimeMinutes'),
    daysWorked: days.filter((day) => day.workedMinutes > 0).length,
    paidDays: days.filter((day) => day.payableMinutes > 0).length,
  };
}

function hoursOf(entries: Entry[]): number {
  return entries.reduce((sum, entry) => sum + (entry.hoursWorked ?? 0), 0);
}

function minutesOf(entries: Entry[]): number {
  return Math.round(hoursOf(entries) * 60);
}

function dayOf(entry: Entry): string {
  return toRomaniaDateKey(entry.date);
}
