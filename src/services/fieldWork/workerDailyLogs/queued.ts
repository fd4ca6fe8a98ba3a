import { crypto } from '#platform/crypto';
import type { SessionOwner } from '@/store/authStore';
import { monthOfDay } from '@/utils/calendarMonth';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { type OfficeTime, officeTime } from '@/utils/time';
import { DAILY_LOG_ACTION, mergeWorkerDailyLogs, type WorkerDailyLog } from './merge';
import { findFieldActionQueue, type QueuedFieldAction } from './partners';

export interface NewDailyLog {
  projectId: string;
  date?: number;
  weather?: string;
  temperature?: number;
  workDescription?: string;
  issues?: string;
  notes?: string;
  /** Of an entry that was sent off before, and may have been recorded. */
  submission?: {
    operationId: string;
    occurredAt: OfficeTime;
    expectedOwner: { companyId: string; workerId: string };
    /** A refused entry that this one takes the place of. */
    corrects?: string;
  };
}

/** The journal entries that this phone has recorded, as far as the queue still holds them. */
export const listQueuedDailyLogs = async (): Promise<QueuedFieldAction[]> =>
  (await findFieldActionQueue()?.listMobileAgentRelease1FieldActions(DAILY_LOG_ACTION)) ?? [];

/** Where the worker has written this month, last first: the office may have moved him since. */
export async function listSitesOfMonth({ companyId, workerId }: SessionOwner): Promise<string[]> {
  const local = await listQueuedDailyLogs();
  const written = mergeWorkerDailyLogs({ remote: [], local, companyId, workerId, projectId: null });
  const monthOf = (time: number) => monthOfDay(toRomaniaDateKey(time));
  const isOfMonth = ({ date }: WorkerDailyLog) => monthOf(date) === monthOf(officeTime.now());
  return [...new Set(written.filter(isOfMonth).flatMap(({ projectId }) => projectId ?? []))];
}

/** Answers the operation id. */
export async function recordDailyLog({ projectId, submission, ...entry }: NewDailyLog): Promise<string> {
  const occurredAt = submission?.occurredAt ?? officeTime.now();
  const tail = crypto.random().toString(36).slice(2, 12);
  const operationId = submission?.operationId ?? `field_daily_log:${occurredAt.toString(36)}:${tail}`;
  const { date = occurredAt, weather, temperature, workDescription, issues, notes } = entry;
  const recorded = await findFieldActionQueue()?.recordMobileAgentRelease1FieldAction({
    ...(submission && { expectedOwner: submission.expectedOwner, corrects: submission.corrects }),
    operationId,
    idempotencyKey: operationId,
    actionType: DAILY_LOG_ACTION,
    subject: { subjectType: 'site', subjectId: projectId, projectId },
    payload: { date, weather, temperature, workDescription, issues, notes },
    occurredAt,
  });
  if (recorded?.status !== 'recorded') throw new Error('daily_log_not_recorded');
  return operationId;
}
