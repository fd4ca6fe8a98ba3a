import { fieldSubjectStatus, fieldSubjectTitle, isClosedTaskStatus } from '@/services/fieldWork/fieldSubjects';
import { listMobileAgentRelease1FieldSubjects } from '@/services/mobileAgent/bridge';
import { useOwnedRead } from '../hours/useOwnedRead';
import { useWorkerSession } from '../useWorkerSession';

export interface SiteTaskChoices {
  state: 'loading' | 'ready' | 'error';
  tasks: { id: string; title: string }[];
}

/** How many of them a form offers. */
export const TASK_CHOICES_SHOWN = 8;

async function readChoices(projectId: string): Promise<SiteTaskChoices> {
  const snapshots = await listMobileAgentRelease1FieldSubjects({ subjectType: 'task', limit: 200 }).catch(() => null);
  const tasks = (snapshots ?? [])
    .filter((task) => task.subject.projectId === projectId && !isClosedTaskStatus(fieldSubjectStatus(task)))
    .map((task) => ({ id: task.subject.subjectId, title: fieldSubjectTitle(task) }));
  return { state: snapshots ? 'ready' : 'error', tasks };
}

/** The worker's open tasks on one site, as the phone has them; the last to change come first. */
export function useSiteTaskChoices(projectId: string | null | undefined): SiteTaskChoices {
  const { session } = useWorkerSession();
  const key = projectId ? JSON.stringify([projectId, session]) : null;
  return useOwnedRead(key, () => readChoices(projectId!)) ?? { state: key ? 'loading' : 'ready', tasks: [] };
}
