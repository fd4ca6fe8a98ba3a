import { answerWithin } from '@/utils/timeLimit';

/** A native core that falls silent in the middle must not keep the samples out of the ledger for good. */
const LONGEST_MS = 15_000;

const underWay = new Set<Promise<unknown>>();

/**
 * Taking a departure into the ledger needs a dozen turns of its queue. Between any two of them stood fifty of the samples
 * that wait after a day without a network, and the worker read meanwhile that he was still at work.
 */
export function attendanceFirst<T>(work: Promise<T>): Promise<T> {
  const end = () => void underWay.delete(taking);
  const taking: Promise<unknown> = answerWithin(work, LONGEST_MS).then(end, end);
  underWay.add(taking);
  return work;
}

/** For evidence in bulk, before each of its turns. */
export async function afterAttendance(): Promise<void> {
  while (underWay.size > 0) await Promise.all(underWay);
}
