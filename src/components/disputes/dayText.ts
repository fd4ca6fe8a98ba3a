import { ROMANIA_TIME_ZONE } from '@/utils/romaniaDay';
import { formatWorkerDate } from '@/utils/workerDate';

/** A disputed day is a day in Romania, wherever the phone thinks it is. */
export const dayText = (day: number | undefined, fields: Intl.DateTimeFormatOptions) =>
  formatWorkerDate(day, { ...fields, timeZone: ROMANIA_TIME_ZONE });

export const fullDayText = (day: number) => dayText(day, { weekday: 'long', day: 'numeric', month: 'long' });
