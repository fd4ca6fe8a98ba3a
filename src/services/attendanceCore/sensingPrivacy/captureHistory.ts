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
  key: string;
  worker: string;
  day: string;
}

/**
 * Never asked for yet. They go first, whichever page of evidence names them: days that the server never answers for
 * would take every turn.
 */
const newDays = new Map<string, UncoveredDay>();

function findUncoveredDays(requests: readonly AttendanceCaptureRequest[], now: number): UncoveredDay[] {
  const today = toRomaniaDateKey(now);
  const found = new Map<string, UncoveredDay>();
  for (const request of requests) {
    if (!Number.isFinite(request.at) || request.at <= 0) continue;
    const { allowed, companyId, workerId } = getAttendanceCaptureEligibility(request);
    if (allowed || !companyId || !workerId) continue;
    const day = toRomaniaDateKey(request.at);
    const worker = `${companyId}:${workerId}`;
    const key = `${worker}:${day}`;
    if (day && day < today) found.set(key, { key, worker, day });
  }
  return [...found.values()];
}

/** The day that was asked for the longest ago. */
function findDayToRepeat(uncovered: readonly UncoveredDay[], now: number): UncoveredDay | undefined {
  const age = ({ key }: UncoveredDay) => fetchedDays.ageOf(key, now) ?? 0;
  return uncovered
    .filter(({ key, worker }) => answeredDays.ageOf(key, now) === null || !repeatedWorkers.isRecent(worker, now))
    .filter((day) => age(day) >= REPEAT_PAUSE_MS)
    .sort((one, other) => age(other) - age(one))
    .at(0);
}

/**
 * Learns from the server what was allowed on an earlier day, when evidence of that day is not covered yet: one day at
 * most a call. Never rejects; what stays uncovered is not uploaded.
 */
export async function ensureAttendanceCaptureHistory(requests: readonly AttendanceCaptureRequest[]): Promise<void> {
  try {
    const now = getAttendancePrivacyNow();
    const uncovered = findUncoveredDays(requests, now);
    for (const day of uncovered) if (fetchedDays.ageOf(day.key, now) === null) newDays.set(day.key, day);
    const worker = uncovered.at(0)?.worker;
    if (!worker || fetchedWorkers.isRecent(worker, now)) return;
    const next = [...newDays.values()].find((day) => day.worker === worker) ?? findDayToRepeat(uncovered, now);
    if (!next) return;

    newDays.delete(next.key);
    if (answeredDays.ageOf(next.key, now) !== null) repeatedWorkers.record(worker, now);
    fetchedDays.record(next.key, now);
    fetchedWorkers.record(worker, now);
    const isAnswered = await attendanceCorePartner('pontajModeService').ensureCapturePrivacyDay(next.day);
    if (isAnswered) answeredDays.record(next.key, now);
  } catch {
    // The evidence waits on the phone: a later pass asks again.
  }
}
