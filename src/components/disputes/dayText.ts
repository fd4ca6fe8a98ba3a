/*
 * Writes a day as weekday, day number and month, without year.
 */
import { formatWorkerDate } from '@/utils/workerDate';

export const fullDayText = (day: number) => formatWorkerDate(day, { weekday: 'long', day: 'numeric', month: 'long' });
