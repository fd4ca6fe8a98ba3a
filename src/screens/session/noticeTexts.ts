/*
 * Builds the Romanian wording for a worker's answer to a notice. The two date formatters go
 * through one helper that fixes the locale, and confirmationLine puts the moment, the channel and
 * the label of the choice into one sentence.
 */
import { WORKER_NOTICE_CHOICE_LABELS, type WorkerNoticeAnswer } from '@/services/workerSession/workerNoticeClient';
import { formatWorkerDate } from '@/utils/workerDate';

type Acknowledged = NonNullable<WorkerNoticeAnswer['acknowledged']>;

const inRomanian = (time: number, parts: Intl.DateTimeFormatOptions) => formatWorkerDate(time, parts, 'ro-RO');

export function formatDay(time: number | null | undefined): string {
  // A time of 0 counts as absent, just like null and undefined, and gives an empty string.
  return time ? inRomanian(time, { day: 'numeric', month: 'long' }) : '';
}

export function formatMoment(time: number): string {
  return inRomanian(time, { day: 'numeric', month: 'long', year: 'numeric', hour: '2-digit', minute: '2-digit' });
}

/** Part of the document, which is Romanian whatever language the application speaks. */
export function confirmationLine(workerName: string | undefined, acknowledged: Acknowledged): string {
  const { channel, signatureUrl, recordedAt, choice } = acknowledged;
  const inApplication = signatureUrl ? 'în aplicație, cu semnătura desenată' : 'în aplicație';
  // Paper outranks a signature: an answer with both reads "pe hârtie".
  const how = channel === 'paper' ? 'pe hârtie' : inApplication;
  const label = WORKER_NOTICE_CHOICE_LABELS[choice];
  return `${workerName ?? ''}: confirmat ${how} pe ${formatMoment(recordedAt)}. Alegerea: ${label}.`;
}
