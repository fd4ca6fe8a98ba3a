import { type Clock, clock } from '#platform/clock';
import { MIN_CORRECTION_MS, serverTimeOffsetService } from './serverTimeOffsetService';

export type { TimerHandle } from '#platform/clock';
export { isWaitOver, type Lock, leftOfWait, leftUntil, lockNow, startLock, startWait, type Wait } from './wait';

/**
 * Which reading to take:
 * - `officeTime` for what the office will read, and for what is held against a time of the office: a paper and its day,
 *   the end of a session, published hours.
 * - `startWait` and `isWaitOver` for a pause, a lock, or how long something counts as fresh.
 * - `phoneTime` for what only this phone shows, keeps or measures.
 *
 * Attendance is recorded by `phoneTime`, too, with the difference beside it (`captureSkew.ts`). It is corrected once, on
 * its way to the office: never correct a visit's times before. Diagnostics tell the phone's clock as it was.
 */
export const officeTime = {
  /** As the phone's clock has it, until the phone has learnt the difference. */
  now: () => Math.round(serverTimeOffsetService.correctedNow()) as OfficeTime,
  /** A moment that this phone has stamped by its own clock, as that stands now. */
  at: (phoneMoment: number) => Math.round(phoneMoment + (serverTimeOffsetService.likelyOffsetMs() ?? 0)) as OfficeTime,
  /** For a time that came from the office, or that was the office's when it was written down. */
  told: (moment: number) => moment as OfficeTime,
};

/**
 * When that moment was by the phone's clock as it stands now: a worker who sets it right in mid-shift has worked no hour
 * more. It takes how far the office's time was ahead of the phone's when the moment was stamped.
 */
export function asClockStandsNow(phoneMoment: number, offsetThenMs: number | undefined): number {
  const offsetNowMs = serverTimeOffsetService.likelyOffsetMs();
  const wasSetByMs = offsetNowMs === null || offsetThenMs === undefined ? 0 : offsetThenMs - offsetNowMs;
  return Math.abs(wasSetByMs) < MIN_CORRECTION_MS ? phoneMoment : phoneMoment + wasSetByMs;
}

/**
 * When the phone's clock will show that moment of the office's: its alarms go by that clock. To the minute, so that an alarm
 * stays the same one each time the difference is measured.
 */
export function whenPhoneShows(officeMoment: number): number {
  const behindMs = serverTimeOffsetService.likelyOffsetMs() ?? 0;
  return officeMoment - Math.round(behindMs / MIN_CORRECTION_MS) * MIN_CORRECTION_MS;
}

/** The worker can set it wrong by years, at any moment. */
export const phoneTime: Pick<Clock, 'monotonic'> & { now(): PhoneTime } = clock;

export const timers: Omit<Clock, 'now' | 'monotonic'> = clock;

declare const byTheOffice: unique symbol;
declare const byThePhone: unique symbol;
type NotByThePhone = { readonly [byThePhone]?: never };

/** What goes to the office as a time asks for this type: only `officeTime` makes one. */
export type OfficeTime = number & { readonly [byTheOffice]: true };

/** Any number passes for one. It passes for every number but these of the office. */
type PhoneTime = number & { readonly [byThePhone]?: true };

/** What is held against a time of the office. Any number passes but a reading of the phone's clock. */
export type OfficeMoment = number & NotByThePhone;

/**
 * What an outbox takes. A reading of the phone's clock is refused anywhere in it, whatever its member is called. The
 * compiler looks into types for that, and not into interfaces.
 */
export type OfficePayload = { [member: string]: PayloadValue };
type PayloadValue = string | boolean | null | undefined | OfficeMoment | OfficePayload | readonly PayloadValue[];
