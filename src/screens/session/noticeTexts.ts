import { WORKER_NOTICE_CHOICE_LABELS, type WorkerNoticeAnswer } from '@/services/workerSession/workerNoticeClient';
import { dateFormatter } from '@/utils/formatters';

type Acknowledged = NonNullable<WorkerNoticeAnswer['acknowledged']>;

const inRomania = (time: number, parts: Intl.DateTimeFormatOptions) =>
  dateFormatter('ro-RO', { ...parts, timeZone: 'Europe/Bucharest' }).format(time);

export function formatDay(time: number | null | undefined): string {
  return time ? inRomania(time, { day: 'numeric', month: 'long' }) : '';
}

export function formatMoment(time: number): string {
  return inRomania(time, { day: 'numeric', month: 'long', year: 'numeric', hour: '2-digit', minute: '2-digit' });
}

/** Part of the document, which is Romanian whatever language the application speaks. */
export function confirmationLine(workerName: string | undefined, acknowledged: Acknowledged): string {
  const { channel, signatureUrl, recordedAt, choice } = acknowledged;
  const inApplication = signatureUrl ? 'în aplicație, cu semnătura desenată' : 'în aplicație';
  const how = channel === 'paper' ? 'pe hârtie' : inApplication;
  const label = WORKER_NOTICE_CHOICE_LABELS[choice];
  return `${workerName ?? ''}: confirmat ${how} pe ${formatMoment(recordedAt)}. Alegerea: ${label}.`;
}
