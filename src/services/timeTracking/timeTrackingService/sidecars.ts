import { reportFailure } from '@/services/offlineSync/reporting';
import type { PlainRecord } from '@/utils/plainData';
import { answerWithin } from '@/utils/timeLimit';

/** How long anything beside the attendance itself is waited for, or may fail with a report. */
export const SIDECAR_START_LIMIT_MS = 3000;
export const SIDECAR_STOP_LIMIT_MS = 2000;

/** Starts work that must not hold up a check-in or check-out. Only a failure in time is reported. */
export function startSidecar(label: string, start: () => Promise<unknown>, details: PlainRecord = {}): void {
  answerWithin((async () => start())(), SIDECAR_START_LIMIT_MS).catch((error) => reportFailure(error, label, details));
}
