import { finiteOrNull, lenientNumber } from '@/utils/plainData';

export interface OvertimeGuardState {
  state: 'idle' | 'ok' | 'approaching_8h' | 'over_max';
  /** When the shift will have lasted eight hours; only while it is "ok". */
  etaTo8h: number | null;
  hoursSoFar: number;
  maxShiftHours: number;
}

export type ShiftLimit = { maxShiftHours?: unknown } | null | undefined;

const HOUR_MS = 3_600_000;
const FULL_DAY_HOURS = 8;
/** After which the worker is warned. His visit goes on: how long it may last is another question. */
const DEFAULT_MAX_SHIFT_HOURS = 12;

export function deriveOvertimeGuard(
  config: ShiftLimit,
  checkInTime: number | null | undefined,
  now: number,
): OvertimeGuardState {
  const configured = lenientNumber(config?.maxShiftHours) ?? 0;
  const maxShiftHours = configured > 0 ? configured : DEFAULT_MAX_SHIFT_HOURS;
  const since = finiteOrNull(checkInTime);
  if (since === null) return { state: 'idle', etaTo8h: null, hoursSoFar: 0, maxShiftHours };

  const hoursSoFar = Math.max(0, now - since) / HOUR_MS;
  const shift = { etaTo8h: null, hoursSoFar, maxShiftHours };
  if (hoursSoFar >= maxShiftHours) return { ...shift, state: 'over_max' };
  if (hoursSoFar >= FULL_DAY_HOURS) return { ...shift, state: 'approaching_8h' };
  return { ...shift, state: 'ok', etaTo8h: since + FULL_DAY_HOURS * HOUR_MS };
}
