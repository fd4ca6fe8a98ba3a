import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { attendanceCorePartner } from '../partners';
import { type AttendanceCaptureRequest, getAttendanceCaptureEligibility } from './eligibility';
import { getAttendancePrivacyNow } from './privacyClock';

const SAME_DAY_PAUSE_MS = 300_000;
const SAME_WORKER_PAUSE_MS = 20_000;
const MAX_KEYS = 32;

class FetchTimes {
  private readonly times = new Map<string, number>();

  constructor(private readonly pauseMs: number) {}

  isRecent(key: string, now: number): boolean {
    const age = now - (this.times.get(key) ?? Number.NaN);
    return age >= 0 && age < this.pauseMs;
  }

  record(key: string, now: number): void {
    this.times.set(key, now);
    for (const earliest of this.times.keys()) {
      if (this.times.size <= MAX_KEYS) return;
      this.times.delete(earliest);
    }
  }
}

const fetchedDays = new FetchTimes(SAME_DAY_PAUSE_MS);
const fetchedWorkers = new FetchTimes(SAME_WORKER_PAUSE_MS);

/**
 * Learns from the server what was allowed on an earlier day, when evidence of that day is not covered yet: one day at
 * most a call. Never rejects; what stays uncovered is not uploaded.
 */
export async function ensureAttendanceCaptureHistory(requests: readonly AttendanceCaptureRequest[]): Promise<void> {
  try {
    const now = getAttendancePrivacyNow();
    const today = toRomaniaDateKey(now);
    for (const request of requests) {
      if (!Number.isFinite(request.at) || request.at <= 0) continue;
      const { allowed, companyId, workerId } = getAttendanceCaptureEligibility(request);
      if (allowed || !companyId || !workerId) continue;
      const day = toRomaniaDateKey(request.at);
      const worker = `${companyId}:${workerId}`;
      if (!day || day >= today || fetchedDays.isRecent(`${worker}:${day}`, now)) continue;
      if (fetchedWorkers.isRecent(worker, now)) return;
      fetchedDays.record(`${worker}:${day}`, now);
      fetchedWorkers.record(worker, now);
      await attendanceCorePartner('pontajModeService').ensureCapturePrivacyDay(day);
      return;
    }
  } catch {
    // The evidence waits on the phone: a later pass asks again.
  }
}
