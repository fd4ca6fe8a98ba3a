import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';

const BY_HAND: unknown[] = ['manual', 'blocked'];

/** The core begins and ends no visit by itself. */
export function isByHand({ mode }: AttendanceCoreUiProjection): boolean {
  return BY_HAND.includes(mode);
}
