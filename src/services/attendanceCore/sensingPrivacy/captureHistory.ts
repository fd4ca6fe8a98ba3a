import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { attendanceCorePartner } from '../partners';
import { type AttendanceCaptureRequest, getAttendanceCaptureEligibility } from './eligibility';
import { getAttendancePrivacyNow } from './privacyClock';

const REPEAT_PAUSE_MS = 300_000;
const SAME_WORKER_PAUSE_MS = 20_000;
const MAX_KEYS = 32;

class FetchTimes {
  private readonly times = new Map<string, number>();

  constructor(private readonly pauseMs: number) {}

  /** Null when it was never fetched, or under a clock that was ahead. */
  ageOf(key: string, now: number): number | null {
    const age = now - (this.times.get(key) ?? Number.NaN);
    return age >= 0 ? age : null;
  }

  isRecent(key: string, now: number): boolean {
    const age = this.ageOf(key, now);
    return age !== null && age < this.pauseMs;
  }

  record(key: string, now: number): void {
    this.times.set(key, now);
    for (const earliest of this.times.keys()) {
      if (this.times.size <= MAX_KEYS) return;
      this.times.delete(earliest);
    }
  }
}

const fetchedDays = new FetchTimes(REPEAT_PAUSE_MS);
const answeredDays = new FetchTimes(REPEAT_PAUSE_MS);
const fetchedWorkers = new FetchTimes(SAME_WORKER_PAUSE_MS);
/** However many days stay uncovered, one of them is asked for again at a time. */
const repeatedWorkers = new FetchTimes(REPEAT_PAUSE_MS);

interface UncoveredDay {
  worker: string;
  day: string;
  age: number | null;
}

/** A day that was not answered yet, else the one whose answer is the oldest. */
function findUncoveredDay(requests: readonly AttendanceCaptureRequest[], now: number): UncoveredDay | null {
  const today = toRomaniaDateKey(now);
  let oldest: UncoveredDay | null = null;
  for (const request of requests) {
    if (!Number.isFinite(request.at) || request.at <= 0) continue;
    const { allowed, companyId, workerId } = getAttendanceCaptureEligibility(request);
    if (allowed || !companyId || !workerId) continue;
    const day = toRomaniaDateKey(request.at);
    const worker = `${companyId}:${workerId}`;
    if (!day || day >= today || fetchedDays.isRecent(`${worker}:${day}`, now)) continue;
    const age = answeredDays.ageOf(`${worker}:${day}`, now);
    if (age === null) return { worker, day, age };
    if (age > (oldest?.age ?? 0)) oldest = { worker, day, age };
  }
  return oldest;
}

/**
 * Learns from the server what was allowed on an earlier day, when evidence of that day is not covered yet: one day at
 * most a call. Never rejects; what stays uncovered is not uploaded.
 */
export async function ensureAttendanceCaptureHistory(requests: readonly AttendanceCaptureRequest[]): Promise<void> {
  try {
    const now = getAttendancePrivacyNow();
    const uncovered = findUncoveredDay(requests, now);
    if (!uncovered || fetchedWorkers.isRecent(uncovered.worker, now)) return;
    const { worker, day, age } = uncovered;
    if (age !== null) {
      if (repeatedWorkers.isRecent(worker, now)) return;
      repeatedWorkers.record(worker, now);
    }
    fetchedDays.record(`${worker}:${day}`, now);
    fetchedWorkers.record(worker, now);
    const isAnswered = await attendanceCorePartner('pontajModeService').ensureCapturePrivacyDay(day);
    if (isAnswered) answeredDays.record(`${worker}:${day}`, now);
  } catch {
    // The evidence waits on the phone: a later pass asks again.
  }
}
