import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { type DiagnosticsOwner, readDiagnosticsOwner, withoutForeignRecords } from './owner';

export interface PhoneHolder extends DiagnosticsOwner {
  /** What has no name on it and is older may have been left by whoever had the phone before. */
  heldSince: number;
  /** By a clock that was ahead, whoever had the phone before may have left things in the holder's time. */
  notBetween: { from: number; until: number } | null;
}

const ALL = 1000;
/** How long somebody may have worked on after the last that the journal says of him. */
const SHIFT_MS = 86_400_000;

export async function readPhoneHolder(): Promise<PhoneHolder> {
  const owner = readDiagnosticsOwner();
  await authTransitionTelemetryService.initialize();
  const newestFirst = authTransitionTelemetryService.getEventsAsWritten();
  const own = new Set(withoutForeignRecords(newestFirst, owner).map(({ id }) => id));
  const lastOfOther = newestFirst.findIndex(({ id }) => !own.has(id));
  // The journal forgets, and cannot always be read: it answers for its own time only.
  if (lastOfOther === -1) {
    return { ...owner, heldSince: newestFirst.at(-1)?.timestamp ?? Number.POSITIVE_INFINITY, notBetween: null };
  }
  const firstOfHolder = newestFirst.slice(0, lastOfOther).findLast(({ workerId }) => workerId);
  const heldSince = (firstOfHolder ?? newestFirst[lastOfOther]!).timestamp;
  const ahead = newestFirst.slice(lastOfOther).flatMap(({ timestamp }) => (timestamp > heldSince ? timestamp : []));
  const notBetween = ahead.length > 0 ? { from: Math.min(...ahead), until: Math.max(...ahead) + SHIFT_MS } : null;
  return { ...owner, heldSince, notBetween };
}

export function isTimeOfHolder({ heldSince, notBetween }: PhoneHolder, time: number): boolean {
  return time >= heldSince && !(notBetween && time >= notBetween.from && time <= notBetween.until);
}

/** Whoever signed in on this phone, as far as its journal of sign-ins has been read. */
export function workersSeenHere(): string[] {
  return authTransitionTelemetryService.getRecentEvents(ALL).flatMap(({ workerId }) => workerId ?? []);
}

/** The records that name the holder, and those without a name from the holder's own time. */
export function recordsOfHolder<T extends object>(
  records: readonly T[],
  holder: PhoneHolder,
  timeOf: (record: T) => number,
): T[] {
  const namesHolder = (record: T) => {
    const text = JSON.stringify(record);
    return holder.ids.some((id) => text.includes(JSON.stringify(id)));
  };
  return withoutForeignRecords([...records], holder).filter(
    (record) => isTimeOfHolder(holder, timeOf(record)) || namesHolder(record),
  );
}
