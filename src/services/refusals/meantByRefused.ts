import type { FieldAction } from '@/database/mobileAgentV1';
import type { Meant } from '@/services/foundation/drafts/meant';
import { finiteOrNull, textOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';

type RefusedEntry = Pick<FieldAction, 'operationId' | 'occurredAt' | 'subject' | 'payload'> &
  Partial<Pick<FieldAction, 'lastErrorCode'>>;

/**
 * A correction is about what the refused entry was about. Only the task is left out where that may be what was wrong: it
 * may be somebody else's since.
 */
export function meantByRefused({ operationId, occurredAt, subject, payload, lastErrorCode }: RefusedEntry): Meant {
  const isTaskInDoubt = /_invalid$/.test(lastErrorCode ?? '');
  // Earlier versions told the day of a journal's entry beside the time of its sending.
  const day = finiteOrNull(payload.date) ?? occurredAt;
  return {
    at: officeTime.told(toRomaniaDateKey(day) === toRomaniaDateKey(occurredAt) ? occurredAt : day),
    projectId: subject.projectId ?? null,
    taskId: isTaskInDoubt ? null : textOrNull(payload.taskId ?? payload.relatedTaskId),
    corrects: operationId,
  };
}
