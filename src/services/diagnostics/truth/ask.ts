import { withTimeLimit } from '@/utils/timeLimit';

const LIMIT_MS = 10_000;

/** A source that fails or is silent, or that this phone lacks, leaves its part at what it says when nothing is known. */
export async function ask<T, Otherwise>(source: () => Promise<T> | T, otherwise: Otherwise): Promise<T | Otherwise> {
  try {
    return await withTimeLimit((async () => source())(), LIMIT_MS, 'diagnostics_source_silent');
  } catch {
    return otherwise;
  }
}
