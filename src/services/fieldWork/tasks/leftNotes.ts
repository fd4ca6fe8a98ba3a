import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { listMobileAgentRelease1FieldSubjects } from '@/services/mobileAgent/bridge';
import { isCompleteOwner, type SessionOwner } from '@/store/authStore';
import { trimmedOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';

const TOLD_FOR_MS = 14 * 86_400_000;

export interface LeftNote {
  taskId: string;
  note: string;
}

/** What a worker had begun to write about tasks that were given to others since: his list leads to them no more. */
export async function readLeftNotes(owner: SessionOwner): Promise<LeftNote[]> {
  if (!isCompleteOwner(owner)) return [];
  const { companyId, workerId } = owner;
  const tasks = await listMobileAgentRelease1FieldSubjects({ subjectType: 'task', includeDeleted: true });
  const toldSince = officeTime.now() - TOLD_FOR_MS;
  const left = tasks.flatMap(({ subject, deletedAt }) => ((deletedAt ?? 0) > toldSince ? subject.subjectId : []));
  const notes = await Promise.all(
    left.map(async (taskId) => {
      const { value } = await enteredDrafts.load({ companyId, workerId, form: 'task_note', subject: taskId });
      return { taskId, note: trimmedOrNull(value) };
    }),
  );
  return notes.flatMap(({ taskId, note }) => (note ? { taskId, note } : []));
}
