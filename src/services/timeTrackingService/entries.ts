/*
 * The two list readers reject, while the row mapper and the elapsed-time getters throw at the call
 * itself, as they are not async. For those a caller needs try/catch instead of a catch on a
 * promise.
 */
import type { TimeTrackingService } from './index';
import type { TimeEntry } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function getTodayEntries(_service: TimeTrackingService, _workerId?: string | null): Promise<TimeEntry[]> {
  unavailable();
}

export async function getWeekEntries(_service: TimeTrackingService, _workerId?: string | null): Promise<TimeEntry[]> {
  unavailable();
}

export function mapLocalToTimeEntry(_row: object): TimeEntry {
  unavailable();
}

export function getElapsedSeconds(_service: TimeTrackingService): number {
  unavailable();
}

export function getElapsedFormatted(_service: TimeTrackingService): string {
  unavailable();
}
