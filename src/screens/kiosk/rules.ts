import { copy } from '@/i18n';
import { KIOSK_ERRORS, LOCKED_OUT, secondsOfLockOut } from '@/services/kiosk/errors';
import { LONGEST_PIN, SHORTEST_PIN } from '@/services/kiosk/pins';
import type { KioskRosterWorker } from '@/services/kiosk/types';
import type { SyncStatus } from '@/services/offlineSync/offlineSyncService';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { DAY_AND_TIME, formatWorkerDate, formatWorkerTime } from '@/utils/workerDate';

const KNOWN_ERRORS: readonly string[] = Object.values(KIOSK_ERRORS);

export function kioskErrorText(error: string | undefined): string {
  const seconds = secondsOfLockOut(error ?? '');
  if (seconds !== null) return copy(LOCKED_OUT, { seconds });
  return copy(error && KNOWN_ERRORS.includes(error) ? error : 'Pontajul nu a putut fi confirmat. Încearcă din nou.');
}

/** Whoever forgot to leave stands in the list for days. */
export const timeInList = (time: number, today: string) =>
  toRomaniaDateKey(time) === today ? formatWorkerTime(time) : formatWorkerDate(time, DAY_AND_TIME);

/** The same in a sentence, which another day words differently. */
export const tellTime = (time: number, today: string, [ofToday, ofAnotherDay]: readonly [string, string]) =>
  copy(toRomaniaDateKey(time) === today ? ofToday : ofAnotherDay, {
    day: formatWorkerDate(time, { day: 'numeric', month: 'short' }),
    time: formatWorkerTime(time),
  });

type Counts =
  'pendingCount' | 'failedCount' | 'criticalPendingCount' | 'offlineV2NeedsReviewCount' | 'offlineV2DeadLetterCount';

export function syncBacklogOf(status: Partial<Pick<SyncStatus, Counts>>) {
  const { pendingCount: pending = 0, failedCount: failed = 0, criticalPendingCount: critical = 0 } = status;
  const review = (status.offlineV2NeedsReviewCount ?? 0) + (status.offlineV2DeadLetterCount ?? 0);
  // The critical ones are among those that wait: added up, each check-in would count twice.
  return { pending, failed, critical, review, total: Math.max(pending + failed, critical) + review };
}

/** Equal for rosters that say the same. It holds the PINs: for memory only. */
export function rosterSignature(projectId: string, roster: readonly KioskRosterWorker[]): string {
  const rows = roster.map(({ id, name, pin, nfcCardUid }) => [id, name, pin || null, nfcCardUid || null]);
  return JSON.stringify([projectId, rows]);
}

export const KEYS = ['1', '2', '3', '4', '5', '6', '7', '8', '9', 'C', '0', '⌫'] as const;
export type PinKey = (typeof KEYS)[number];

export const isErasing = (key: PinKey) => key === 'C' || key === '⌫';

export function entryAfter(entry: string, key: PinKey, pinLength = LONGEST_PIN): string {
  if (isErasing(key)) return key === 'C' ? '' : entry.slice(0, -1);
  return entry.length < pinLength ? entry + key : entry;
}

/** Of a PIN whose length is not known, any entry that could be one. */
export const isSubmittable = (entry: string, pinLength = SHORTEST_PIN) => entry.length >= pinLength;
