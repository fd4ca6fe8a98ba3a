/** Raw evidence stays on the phone for 30 days after its capture and no longer. */
export const RAW_RETENTION_MS = 2_592_000_000;

export type RawTimeTrust = 'trusted_server_anchor' | 'uncertain_after_reboot' | 'device_wall_unanchored';

/**
 * The trusted time and the elapsed time are two separate ways to measure an age; either may be
 * null when it is unknown.
 */
export interface RawRetentionClock {
  /** The current time anchored to the server's clock. */
  trustedNowUtc: number | null;
  /**
   * Elapsed times can be compared only while this count is the same, since they start anew with
   * each boot.
   */
  bootCount: number | null;
  /** Monotonic time since boot. */
  elapsedRealtimeMs: number | null;
  timeTrust: RawTimeTrust;
}

export interface RawCaptureEnvelope {
  rawRetentionVersion: 1;
  rawCapturedAtUtc: number | null;
  rawCaptureBootCount: number | null;
  rawCaptureElapsedMs: number | null;
  rawCaptureTimeTrust: RawTimeTrust;
  /**
   * Always the capture time plus the retention period, or null with it; rawRetentionState works
   * without it.
   */
  rawExpiresAtUtc: number | null;
}

/**
 * The version and the trust are wider here than at capture, because a stored record may hold
 * values that this code does not know.
 */
export interface RawRetentionEnvelope extends Omit<RawCaptureEnvelope, 'rawRetentionVersion' | 'rawCaptureTimeTrust'> {
  /** Absent on records from before envelopes existed. */
  rawRetentionVersion: number | null;
  rawCaptureTimeTrust: string | null;
  rawRetiredAtUtc: number | null;
  rawRetiredReason: string | null;
}

/** "clock_uncertain" when no trustworthy age can be measured now. */
export type RawRetentionState = 'expired' | 'valid' | 'clock_uncertain' | 'legacy';

export const RETIRED_BY_AGE = 'raw_retention_expired';

const ENVELOPE_FIELDS = [
  'rawRetentionVersion',
  'rawCapturedAtUtc',
  'rawCaptureBootCount',
  'rawCaptureElapsedMs',
  'rawCaptureTimeTrust',
  'rawExpiresAtUtc',
  'rawRetiredAtUtc',
  'rawRetiredReason',
] as const satisfies readonly (keyof RawRetentionEnvelope)[];

/**
 * Negative numbers, fractions, NaN and numbers written as text all become null. 0 passes, so
 * callers for whom 0 is no real time must rule it out themselves.
 */
function wholeNumber(value: unknown): number | null {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : null;
}

function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function recordOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}

/** Reads whatever the native core answered; a malformed value counts as unknown. */
export function normalizeRawRetentionClock(raw: unknown): RawRetentionClock {
  const clock = recordOf(raw);
  const timeTrust =
    clock.timeTrust === 'trusted_server_anchor' || clock.timeTrust === 'uncertain_after_reboot'
      ? clock.timeTrust
      : 'device_wall_unanchored';
  // A time is kept only under a server anchor, and a time of 0 becomes null as well. Boot count
  // and elapsed time do not depend on the trust, so they survive an unanchored clock.
  return {
    trustedNowUtc: timeTrust === 'trusted_server_anchor' ? wholeNumber(clock.trustedNowUtc) || null : null,
    bootCount: wholeNumber(clock.bootCount),
    elapsedRealtimeMs: wholeNumber(clock.elapsedRealtimeMs),
    timeTrust,
  };
}

/**
 * States when a record was captured, in trusted time and in time since boot.
 * The hints say when the capture really happened, if that was before now.
 */
export function captureRawRetention(
  clock: RawRetentionClock,
  capturedAtHint?: number | null,
  capturedElapsedHint?: number | null,
): RawCaptureEnvelope {
  const elapsedHint = wholeNumber(capturedElapsedHint);
  const capturedAt = captureTime(clock, wholeNumber(capturedAtHint), elapsedHint);
  // An elapsed hint is stored as given, even if it lies ahead of the clock. The trust describes
  // the capture time: when that is null, the trust of the clock is kept instead.
  return {
    rawRetentionVersion: 1,
    rawCapturedAtUtc: capturedAt,
    rawCaptureBootCount: clock.bootCount,
    rawCaptureElapsedMs: elapsedHint ?? elapsedAtCapture(clock, capturedAt),
    rawCaptureTimeTrust: capturedAt === null ? clock.timeTrust : 'trusted_server_anchor',
    rawExpiresAtUtc: capturedAt === null ? null : capturedAt + RAW_RETENTION_MS,
  };
}

/**
 * The elapsed hint goes before the time hint, unless it lies ahead of the clock. With an elapsed
 * time of 1_000_000 and a hint of 990_000 the age is 10_000, so the capture lies 10_000 ms before
 * the trusted now.
 */
function captureTime(clock: RawRetentionClock, timeHint: number | null, elapsedHint: number | null): number | null {
  const { trustedNowUtc: now, elapsedRealtimeMs: elapsed } = clock;
  if (now === null) return null;
  if (elapsedHint !== null && elapsed !== null && elapsed >= elapsedHint) {
    const age = elapsed - elapsedHint;
    // An age as large as the time itself would lead to 0 or below, which is no usable capture
    // time.
    return now > age ? now - age : null;
  }
  // A hint ahead of now is replaced by now, so it cannot push the expiry further out.
  return timeHint !== null && timeHint <= now ? timeHint : now;
}

/**
 * Takes the trusted age off the time since boot. Without a trusted capture time the age counts as
 * 0, so the present elapsed time is used. A negative result means a capture before this boot,
 * which has no place on this scale, hence null.
 */
function elapsedAtCapture(clock: RawRetentionClock, capturedAt: number | null): number | null {
  if (clock.elapsedRealtimeMs === null) return null;
  const age = clock.trustedNowUtc === null || capturedAt === null ? 0 : clock.trustedNowUtc - capturedAt;
  const elapsed = clock.elapsedRealtimeMs - age;
  return elapsed >= 0 ? elapsed : null;
}

/** Judged from the capture facts and the present clock; the stored expiry is never consulted. */
export function rawRetentionState(
  envelope: Partial<RawRetentionEnvelope>,
  clock: RawRetentionClock,
): RawRetentionState {
  // This comes before the version check, so a record retired by age stays expired whatever else
  // its envelope holds or lacks.
  if (envelope.rawRetiredReason === RETIRED_BY_AGE) return 'expired';
  if (isPresent(envelope.rawRetiredReason)) return 'clock_uncertain';
  if (!isPresent(envelope.rawRetentionVersion)) return 'legacy';
  if (envelope.rawRetentionVersion !== 1) return 'clock_uncertain';

  // Compared with null and not by truth, because an age of 0 is a real age and makes a fresh
  // record valid.
  const ages = [wallAge(envelope, clock), elapsedAge(envelope, clock)].filter((age) => age !== null);
  // One age at the limit is enough, even if the other is smaller: a trusted clock that has hardly
  // moved does not keep a record whose elapsed age is 30 days.
  if (ages.some((age) => age >= RAW_RETENTION_MS)) return 'expired';
  return ages.length > 0 ? 'valid' : 'clock_uncertain';
}

/**
 * Needs a trusted time at both ends. A clock that now stands before the capture gives null, not a
 * negative age that would pass as valid.
 */
function wallAge(envelope: Partial<RawRetentionEnvelope>, clock: RawRetentionClock): number | null {
  const capturedAt = wholeNumber(envelope.rawCapturedAtUtc);
  if (envelope.rawCaptureTimeTrust !== 'trusted_server_anchor' || !capturedAt) return null;
  return clock.trustedNowUtc !== null && clock.trustedNowUtc >= capturedAt ? clock.trustedNowUtc - capturedAt : null;
}

function elapsedAge(envelope: Partial<RawRetentionEnvelope>, clock: RawRetentionClock): number | null {
  const bootCount = wholeNumber(envelope.rawCaptureBootCount);
  const capturedAt = wholeNumber(envelope.rawCaptureElapsedMs);
  // The null check comes first, since two unknown boot counts would be equal and make times from
  // different boots look comparable.
  if (bootCount === null || bootCount !== clock.bootCount || capturedAt === null) return null;
  const elapsed = clock.elapsedRealtimeMs;
  return elapsed !== null && elapsed >= capturedAt ? elapsed - capturedAt : null;
}

/** The envelope fields that the record carries, for another record of the same capture. */
export function copyRawRetention(record: object): Partial<RawRetentionEnvelope> {
  const source = record as Record<string, unknown>;
  // Null fields are left out, while 0 is carried. Spread over another record, the result therefore
  // never replaces a value with null.
  const carried = ENVELOPE_FIELDS.filter((field) => isPresent(source[field]));
  return Object.fromEntries(carried.map((field) => [field, source[field]]));
}

export type RetiredRawEnvelope = Partial<RawRetentionEnvelope> &
  Pick<RawRetentionEnvelope, 'rawRetiredAtUtc' | 'rawRetiredReason'>;

/**
 * Returns the envelope alone, without the other fields of the record. The first retirement time is
 * kept; if the trusted time was unknown then, it is null, and retiring again under a trusted clock
 * fills it in.
 */
export function retireRawEnvelope(record: object, clock: RawRetentionClock): RetiredRawEnvelope {
  const envelope = copyRawRetention(record);
  return {
    ...envelope,
    rawRetiredAtUtc: envelope.rawRetiredAtUtc ?? clock.trustedNowUtc,
    rawRetiredReason: RETIRED_BY_AGE,
  };
}
