import { formatWorkerDate } from './workerDate';

// Messages alone follow the phone's own clock and calendar, as in any other application for them.

export function messageTime(instant: number): string {
  const date = new Date(instant);
  return [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
}

export const isSameMessageDay = (one: number, other: number) =>
  new Date(one).toDateString() === new Date(other).toDateString();

export function messageDay(instant: number, fields: Intl.DateTimeFormatOptions, locale?: string): string {
  const date = new Date(instant);
  return formatWorkerDate(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate(), 12), fields, locale);
}
