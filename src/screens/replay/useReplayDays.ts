/*
 * Reads one worker's samples from the phone's database, groups them into days and keeps which day
 * is open. The read reaches back from now by the retention period of raw samples.
 */
import { useState } from 'react';
import { offlineDb } from '@/database/asyncStorageDb';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useRead } from '@/hooks/useRead';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { phoneTime } from '@/utils/time';
import { groupIntoDays, type ReplayDay } from './replayRules';

async function readDays(workerId: string): Promise<ReplayDay[]> {
  // Without a worker the answer is no days, and the database is not touched.
  if (!workerId) return [];
  await offlineDb.initialize();
  const now = phoneTime.now();
  return groupIntoDays(await offlineDb.getLocationSamplesByDateRange(now - RAW_RETENTION_MS, now, workerId));
}

/** Of one worker: the screen is mounted anew for the next, and a late answer finds nobody. */
export function useReplayDays(workerId: string) {
  const days = useRead('days', () => readDays(workerId));
  // Holds the day itself and not its date, so a refresh leaves an open day as it was.
  const [selected, select] = useState<ReplayDay | null>(null);
  const { isBusy: isRefreshing, run } = useOneAtATime();
  return { days, selected, select, isRefreshing, refresh: () => run(days.refresh) };
}
