import { type Clock, clock } from '#platform/clock';
import { serverTimeOffsetService } from './serverTimeOffsetService';

export type { TimerHandle } from '#platform/clock';
export { isWaitOver, leftOfWait, leftUntil, startWait, type Wait } from './wait';

declare const byTheOffice: unique symbol;

/** Milliseconds since 1970 by the office's clock. The phone's own time is refused where one is asked for. */
export type OfficeTime = number & { readonly [byTheOffice]: true };

declare const byThePhone: unique symbol;

/** A reading of the phone's clock: any number passes for one, but it does not pass for the office's time. */
export type PhoneTime = number & { readonly [byThePhone]?: true };

type NotByThePhone = { readonly [byThePhone]?: never };

/** What is compared with a time from the office. Any number passes but a reading of the phone's clock. */
export type OfficeMoment = number & NotByThePhone;

/** What an outbox takes. A reading of the phone's clock is refused in it, whatever its member is called. */
export type OfficePayload = {
  [member: string]: string | boolean | null | undefined | OfficeMoment | (object & NotByThePhone);
};

/** For all that the office will read, and for what is compared with a time from the office. */
export const officeTime = {
  /** As the phone's clock has it, until the phone has learnt the difference. */
  now: () => Math.round(serverTimeOffsetService.correctedNow()) as OfficeTime,
  /** A moment that this phone has stamped by its own clock, as that stands now. */
  at: (phoneMoment: number) => Math.round(phoneMoment + (serverTimeOffsetService.currentOffsetMs() ?? 0)) as OfficeTime,
  /** For a time that came from the office, or that was the office's when it was written down. */
  told: (moment: number) => moment as OfficeTime,
};

/** The phone's own clock, for what only this phone shows, keeps or measures. The worker can set it wrong. */
export const phoneTime: Pick<Clock, 'monotonic'> & { now(): PhoneTime } = clock;

export const timers: Omit<Clock, 'now' | 'monotonic'> = clock;
