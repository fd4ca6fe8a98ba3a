/*
 * Finds out why the backend refused evidence, whatever shape the caught error has: its data is
 * tried first, then JSON inside its text, and a verdict of nulls remains when neither gives a
 * code.
 */
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { isRecord, trimmedOrNull } from '@/utils/plainData';

/** Why the backend refused an upload of evidence. */
export interface SampleRejectVerdict {
  code: string | null;
  /** False: sending it again is useless. */
  recoverable: boolean | null;
  sessionCode: string | null;
}

export function extractSampleRejectVerdict(error: unknown): SampleRejectVerdict {
  // The pattern is greedy, from the first opening brace to the last closing one, so nested objects
  // stay whole.
  return (
    toVerdict(isRecord(error) ? error.data : null) ??
    toVerdict(attempt(() => JSON.parse(/\{[\s\S]*\}/.exec(errorText(error))?.[0] ?? ''))) ?? {
      code: null,
      recoverable: null,
      sessionCode: null,
    }
  );
}

function toVerdict(data: unknown): SampleRejectVerdict | null {
  if (!isRecord(data)) return null;
  const code = trimmedOrNull(data.code);
  if (code === null) return null;
  const { recoverable } = data;
  return {
    code,
    recoverable: typeof recoverable === 'boolean' ? recoverable : null,
    sessionCode: trimmedOrNull(data.sessionCode),
  };
}

/**
 * An unknown answer (null) is not final; only an explicit false is.
 */
export function isTerminalSampleReject(verdict: SampleRejectVerdict): boolean {
  return verdict.recoverable === false;
}
