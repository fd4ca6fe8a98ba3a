import { answerWithin } from '@/utils/timeLimit';
import type { CheckInResult } from './types';

const NATIVE_COMMAND_LIMIT_MS = 12_000;

/**
 * What became of a command to the native core. Its effects follow the answer, however late that is. Who asked is told
 * after a while that the outcome is open.
 */
export async function outcomeOf<Result>(settled: Promise<Result>, open: () => Result): Promise<Result> {
  return (await answerWithin(settled, NATIVE_COMMAND_LIMIT_MS)) ?? open();
}

export function reasonOf(reason: unknown, otherwise: string): string {
  return typeof reason === 'string' && reason !== '' ? reason : otherwise;
}

/** The core has not said yet what became of it. */
export function isOutcomeOpen({ fallbackReason }: CheckInResult): boolean {
  return fallbackReason?.startsWith('progress_unknown:') === true;
}
