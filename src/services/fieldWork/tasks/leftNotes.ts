/*
 * Finds the drafts that a worker still has on the phone for tasks deleted from it in the last 14
 * days. The task list gives the ids, and for each one the note, hours and photo drafts are loaded
 * under the same company, worker and task.
 */
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { listMobileAgentRelease1FieldSubjects } from '@/services/mobileAgent/bridge';
import { isCompleteOwner, type SessionOwner } from '@/store/authStore';
import { trimmedOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { isUnseen, type LucrarePhoto } from './lucrarePhoto';

const TOLD_FOR_MS = 14 * 86_400_000;

export interface LeftNote {
  taskId: string;
  /** Absent where he has only photographed, or told his hours. */
  note?: string;
}

/** What a worker had prepared for tasks that were given to others since: his list leads to them no more. */
export async function readLeftNotes(owner: SessionOwner): Promise<LeftNote[]> {
  if (!isCompleteOwner(owner)) return [];
  const { companyId, workerId } = owner;
  const tasks = await listMobileAgentRelease1FieldSubjects({ subjectType: 'task', includeDeleted: true });
  const toldSince = officeTime.now() - TOLD_FOR_MS;
  // A task without a deletion time counts as 0 and drops out; one deleted 13 days ago stays, one
  // of 15 days does not.
  const left = tasks.flatMap(({ subject, deletedAt }) => ((deletedAt ?? 0) > toldSince ? subject.subjectId : []));
  const notes = await Promise.all(
    left.map(async (taskId) => {
      const load = (form: string) => enteredDrafts.load({ companyId, workerId, form, subject: taskId });
      const forms = [load('task_note'), load('task_hours'), load('photos')] as const;
      const [written, hours, { value: photos = [] }] = await Promise.all(forms);
      const note = trimmedOrNull(written.value) ?? undefined;
      // One of the three is enough, so the entry may come without a note.
      const isLeft =
        note || (hours.value as { text: string } | undefined)?.text || (photos as LucrarePhoto[]).some(isUnseen);
      return isLeft ? [{ taskId, note }] : [];
    }),
  );
  return notes.flat();
}
