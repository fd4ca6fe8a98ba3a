import { fieldSubjectStatus, fieldSubjectTitle, isClosedTaskStatus } from '@/services/fieldWork/fieldSubjects';
import { isRead, type ReadState } from '@/services/foundation/readState';
import { listMobileAgentRelease1FieldSubjects } from '@/services/mobileAgent/bridge';
import { trimmedOrNull } from '@/utils/plainData';
import { useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';

export interface SiteTaskChoices {
  state: ReadState;
  tasks: { id: string; title: string; siteName: string | null }[];
}

/** How many of them a form offers. */
export const TASK_CHOICES_SHOWN = 8;

/** Of a task that he has finished, the worker comes for none. */
export const isOver = ({ state, tasks }: SiteTaskChoices, taskId?: string | null): boolean =>
  isRead(state) && !tasks.some(({ id }) => id === taskId);

const NONE: never[] = [];

async function readChoices(projectId: string): Promise<SiteTaskChoices['tasks']> {
  const snapshots = await listMobileAgentRelease1FieldSubjects({ subjectType: 'task', limit: 200 });
  return snapshots
    .filter((task) => task.subject.projectId === projectId && !isClosedTaskStatus(fieldSubjectStatus(task)))
    .map((task) => ({
      id: task.subject.subjectId,
      title: fieldSubjectTitle(task),
      siteName: trimmedOrNull(task.payload.projectName),
    }));
}

/** The worker's open tasks on one site, as the phone has them; the last to change come first. */
export function useSiteTaskChoices(projectId: string | null | undefined): SiteTaskChoices {
  const { session } = useWorkerSession();
  const key = projectId ? JSON.stringify([projectId, session]) : null;
  const { answer = NONE, state } = useRead(key, () => readChoices(projectId!));
  return { state, tasks: answer };
}
