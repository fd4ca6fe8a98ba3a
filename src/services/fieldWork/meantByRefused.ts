import type { FieldAction } from '@/database/mobileAgentV1';
import type { Meant } from '@/services/foundation/drafts/meant';
import { textOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';

type Refused = Pick<FieldAction, 'operationId' | 'occurredAt' | 'subject' | 'payload' | 'lastErrorCode'>;

/**
 * A correction is about what the refused entry was about. Only the task is left out where that may be what was wrong: it
 * may be somebody else's since.
 */
export function meantByRefused({ operationId, occurredAt, subject, payload, lastErrorCode }: Refused): Meant {
  const isTaskInDoubt = /_invalid$/.test(lastErrorCode ?? '');
  return {
    at: officeTime.told(occurredAt),
    projectId: subject.projectId ?? null,
    taskId: isTaskInDoubt ? null : textOrNull(payload.taskId ?? payload.relatedTaskId),
    corrects: operationId,
  };
}
