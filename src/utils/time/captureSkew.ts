import { isFiniteNumber, isRecord } from '../plainData';

/** Below this the phone's clock counts as right. */
export const MIN_CORRECTION_MS = 60_000;
/** Above this the measured offset itself is in doubt. */
export const MAX_TRUSTED_SKEW_MS = 12 * 3_600_000;
/** Holds how far the server's time was ahead of the phone's when the attendance was captured. */
export const CAPTURE_OFFSET_PAYLOAD_KEY = 'device_clock_offset_ms';

const CAPTURE_TIMES = ['check_in', 'checkIn', 'checkInTs', 'check_out', 'checkOut', 'checkOutTs', 'interruptedAt'];
/** The server says when attendance moved to another phone, and so ended the open visits. */
const INTERRUPTED_BY_SERVER = 'recovered_on_new_device';

export interface ClockOffsetResult {
  corrected: number;
  original: number;
  offsetMs: number;
  applied: boolean;
  reason: 'no_anchor' | 'within_tolerance' | 'skew_too_large' | 'corrected';
}

export interface PayloadSkewCorrection {
  applied: boolean;
  offsetMs: number;
  correctedKeys: string[];
}

export function applyClockOffset(time: number, offsetMs: number | null | undefined): ClockOffsetResult {
  const unchanged = { corrected: time, original: time, applied: false };
  if (!isFiniteNumber(offsetMs)) return { ...unchanged, offsetMs: 0, reason: 'no_anchor' };
  const size = Math.abs(offsetMs);
  if (size < MIN_CORRECTION_MS) return { ...unchanged, offsetMs, reason: 'within_tolerance' };
  if (size > MAX_TRUSTED_SKEW_MS) return { ...unchanged, offsetMs, reason: 'skew_too_large' };
  return { corrected: time + offsetMs, original: time, offsetMs, applied: true, reason: 'corrected' };
}

/**
 * When that moment was by the office's time: so are visits held against each other, whoever recorded them. Takes how far the
 * office was ahead of the clock that told the moment.
 */
export function byOffice(moment: number, offsetMs: number | null | undefined): number {
  return Math.round(applyClockOffset(moment, offsetMs).corrected);
}

/** When a clock that was wrong by that showed this moment of the office's. */
export function byClock(officeMoment: number, offsetMs: number | null | undefined): number {
  return officeMoment - byOffice(0, offsetMs);
}

/**
 * Turns the phone's times into the server's, and keeps the phone's beside them. Changes the given payload, and must
 * meet it only once: a second time would correct the corrected times again.
 */
export function applyCaptureSkewToPayload(payload: unknown): PayloadSkewCorrection {
  const offsetMs = isRecord(payload) ? payload[CAPTURE_OFFSET_PAYLOAD_KEY] : undefined;
  if (!isRecord(payload) || !isFiniteNumber(offsetMs)) return { applied: false, offsetMs: 0, correctedKeys: [] };
  const correctedKeys = CAPTURE_TIMES.filter((key) => {
    if (key === 'interruptedAt' && payload.interruptionReason === INTERRUPTED_BY_SERVER) return false;
    const time = payload[key];
    const result = isFiniteNumber(time) ? applyClockOffset(time, offsetMs) : null;
    if (!result?.applied) return false;
    payload[`${key}_device_original`] = result.original;
    payload[key] = result.corrected;
    return true;
  });
  return { applied: correctedKeys.length > 0, offsetMs, correctedKeys };
}
