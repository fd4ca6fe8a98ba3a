import { useMemo, useState } from 'react';
import { offlineDb } from '@/database/asyncStorageDb';
import { useMobileCopy } from '@/i18n';
import {
  type DaySnoozeMap,
  daySnoozeKey,
  readDaySnoozes,
  SNOOZE_MS,
  writeDaySnoozes,
} from '@/services/hours/daySnoozes';
import { findSuspectDays, groupSampleRowsByDay, type SuspectDay } from '@/services/hours/suspectDays';
import { leftUntil, phoneTime } from '@/utils/time';
import { useSessionOwner } from '../useSessionOwner';
import { useMonthLedger } from './useMonthLedger';
import { useOwnedRead } from './useOwnedRead';

/** A month begins in Romania some hours before it does in UTC. */
const LEAD_MS = 6 * 3_600_000;

async function readPresence(workerId: string, monthKey: string) {
  const from = Date.parse(`${monthKey}-01`) - LEAD_MS;
  return groupSampleRowsByDay(await offlineDb.listLocationSampleStampsInRange(workerId, from, phoneTime.now()));
}

export function useDayDiscrepancies(): { suspects: SuspectDay[]; isLoading: boolean } {
  const { locale } = useMobileCopy();
  const { companyId, workerId } = useSessionOwner();
  const { ledger } = useMonthLedger();
  const key = workerId && ledger ? JSON.stringify([companyId, workerId, ledger.monthKey]) : null;
  const groups = useOwnedRead(key, () => readPresence(workerId!, ledger!.monthKey).catch(() => []));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the suggested messages name the month in the language
  const suspects = useMemo(() => (ledger && groups ? findSuspectDays(ledger, groups) : []), [ledger, groups, locale]);
  return { suspects, isLoading: groups === null };
}

/** The suspect days that the worker has not put off. */
export function useUnsnoozedSuspects(): { suspects: SuspectDay[]; snooze(dayKey: string): void } {
  const { companyId, workerId } = useSessionOwner();
  const { suspects } = useDayDiscrepancies();
  const key = companyId && workerId ? daySnoozeKey(companyId, workerId) : null;
  const stored = useOwnedRead(key, () => readDaySnoozes(key!));
  const [changed, setChanged] = useState<{ key: string; snoozes: DaySnoozeMap } | null>(null);
  const snoozes = changed?.key === key ? changed.snoozes : stored;

  return {
    suspects: snoozes ? suspects.filter(({ dayKey }) => leftUntil(snoozes[dayKey] ?? 0, SNOOZE_MS) === 0) : [],
    snooze(dayKey) {
      if (!key) return;
      const next = { ...snoozes, [dayKey]: phoneTime.now() + SNOOZE_MS };
      setChanged({ key, snoozes: next });
      void writeDaySnoozes(key, next);
    },
  };
}
