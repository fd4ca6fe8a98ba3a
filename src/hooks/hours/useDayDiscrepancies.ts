/*
 * Finds the days of the current month on which the phone's location samples and the recorded hours
 * do not agree, and lets the worker put such a day off for a while. Server entries and phone
 * visits are joined into shifts, the samples are grouped by those shifts, and the groups are held
 * against the month's ledger. The snoozes are laid over that result and kept on the phone under a
 * key of company and worker.
 */
import { useMemo, useState } from 'react';
import { offlineDb } from '@/database/asyncStorageDb';
import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { useMobileCopy } from '@/i18n';
import {
  type DaySnoozeMap,
  daySnoozeKey,
  readDaySnoozes,
  SNOOZE_MS,
  writeDaySnoozes,
} from '@/services/hours/daySnoozes';
import { findSuspectDays, groupSampleRowsByDay, type SuspectDay } from '@/services/hours/suspectDays';
import { type Shift, shiftsOf } from '@/utils/shifts';
import { leftUntil, phoneTime } from '@/utils/time';
import { useRead } from '../useRead';
import { useSessionOwner } from '../useSessionOwner';
import { useMonthLedger } from './useMonthLedger';

/** A month begins in Romania some hours before it does in UTC. */
const LEAD_MS = 6 * 3_600_000;

async function readPresence(workerId: string, monthKey: string, shifts: readonly Shift[]) {
  // For 2024-05 the parse gives midnight UTC on 1 May, and the lead moves it to 18:00 UTC on 30
  // April. The Romanian month begins at 21:00 UTC that evening, so its first hours are read too.
  const from = Date.parse(`${monthKey}-01`) - LEAD_MS;
  const stamps = await offlineDb.listLocationSampleStampsInRange(workerId, from, phoneTime.now());
  return groupSampleRowsByDay(stamps, shifts);
}

/** The visits are those that the phone has recorded; null while they are not known, and then no day is suspect. */
export function useDayDiscrepancies(visits: readonly AttendanceHistoryRow[] | null): {
  suspects: SuspectDay[];
  isLoading: boolean;
} {
  const { locale } = useMobileCopy();
  const { companyId, workerId } = useSessionOwner();
  const { ledger, entries } = useMonthLedger();
  const shifts = useMemo(() => visits && shiftsOf([...entries, ...visits]), [entries, visits]);
  // A null key means no read, which is why the callback below may assert its values. The shifts
  // are in the key because the grouping depends on them.
  const key = workerId && ledger && shifts ? JSON.stringify([companyId, workerId, ledger.monthKey, shifts]) : null;
  const { answer: groups, state } = useRead(key, () => readPresence(workerId!, ledger!.monthKey, shifts!));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the suggested messages name the month in the language
  const suspects = useMemo(
    () => (ledger && groups && visits ? findSuspectDays(ledger, groups, { visits }) : []),
    [ledger, groups, visits, locale],
  );
  return { suspects, isLoading: state === 'loading' };
}

/** The suspect days that the worker has not put off. */
export function useUnsnoozedSuspects(visits: readonly AttendanceHistoryRow[] | null): {
  suspects: SuspectDay[];
  snooze(dayKey: string): void;
} {
  const { companyId, workerId } = useSessionOwner();
  const { suspects } = useDayDiscrepancies(visits);
  const key = companyId && workerId ? daySnoozeKey(companyId, workerId) : null;
  const { answer: stored } = useRead(key, () => readDaySnoozes(key!));
  const [changed, setChanged] = useState<{ key: string; snoozes: DaySnoozeMap } | null>(null);
  // What was put off here counts before what was read, but only under the same key: after a change
  // of worker it no longer applies.
  const snoozes = changed?.key === key ? changed.snoozes : stored;

  // Until the snoozes are known no day is shown, or one already put off would appear for a moment.
  return {
    suspects: snoozes ? suspects.filter(({ dayKey }) => leftUntil(snoozes[dayKey] ?? 0, SNOOZE_MS) === 0) : [],
    snooze(dayKey) {
      if (!key) return;
      const next = { ...snoozes, [dayKey]: phoneTime.now() + SNOOZE_MS };
      // The state is set first, so the day goes from the list without waiting for storage.
      setChanged({ key, snoozes: next });
      void writeDaySnoozes(key, next);
    },
  };
}
