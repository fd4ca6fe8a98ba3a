import { formatWorkerDate } from './workerDate';

const STATUSES = ['pending', 'approved', 'rejected', 'withdrawn'] as const;

/** Noon UTC of a day written "YYYY-MM-DD"; null for a day that the calendar does not have. */
export function parseLeaveDate(text: string): number | null {
  const noon = /^\d{4}-\d{2}-\d{2}$/.test(text) ? Date.parse(`${text}T12:00:00Z`) : Number.NaN;
  return !Number.isNaN(noon) && new Date(noon).toISOString().startsWith(text) ? noon : null;
}

/** The name of its text below "workerScreens.status". */
export function leaveStatusKey(status: unknown): (typeof STATUSES)[number] | 'unknown' {
  return STATUSES.find((known) => known === status) ?? 'unknown';
}

/** Both ends are noon UTC of their day. */
export function periodText({ startDate, endDate }: { startDate: number; endDate: number }): string {
  return [startDate, endDate].map((day) => formatWorkerDate(day, {})).join(' – ');
}
