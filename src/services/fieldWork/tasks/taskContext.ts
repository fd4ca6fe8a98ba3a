import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';

export interface TaskHours {
  /** Attended today. Null while it is not known. */
  pontajMinutes: number | null;
  confirmedMinutes: number | null;
  proposedMinutes: number | null;
}

/** While the day's attendance is read again, and where it cannot be: the worker says himself how long it was. */
export const UNKNOWN_DAY: TaskHours = { pontajMinutes: null, confirmedMinutes: null, proposedMinutes: null };

/** What a worker should know of a task before and while working. */
export interface TaskFieldContext<Steps = unknown> {
  plannedStartDay: number | null;
  plannedDays: number | null;
  waitsFor: { title: string; accepted: boolean } | null;
  ssm: { hazards: string[]; requiredEip: string[] } | null;
  /** Null when the task has no checklist. */
  steps: Steps;
  hours: TaskHours | null;
}

export type TaskFieldContextState =
  { status: 'ready'; context: TaskFieldContext } | { status: 'unavailable'; context?: undefined };

export const EMPTY_TASK_CONTEXT: TaskFieldContext<null> = {
  plannedStartDay: null,
  plannedDays: null,
  waitsFor: null,
  ssm: null,
  steps: null,
  hours: null,
};

const textsOf = (list: unknown) => (Array.isArray(list) ? list.flatMap((item) => trimmedOrNull(item) ?? []) : []);

/** Never rejects. */
export async function readTaskFieldContext(session: CapturedSession, taskId: string): Promise<TaskFieldContextState> {
  const answer = await callNow(session, 'tasks:getTaskFieldContextForSession', { taskId }, 'query').catch(() => null);
  if (!isRecord(answer)) return { status: 'unavailable' };
  const { waitsFor, ssm, hours } = answer;
  return {
    status: 'ready',
    context: {
      plannedStartDay: finiteOrNull(answer.plannedStartDay),
      plannedDays: finiteOrNull(answer.plannedDays),
      waitsFor: isRecord(waitsFor)
        ? { title: trimmedOrNull(waitsFor.title) ?? '', accepted: waitsFor.accepted === true }
        : null,
      ssm: isRecord(ssm) ? { hazards: textsOf(ssm.hazards), requiredEip: textsOf(ssm.requiredEip) } : null,
      steps: answer.steps,
      hours: isRecord(hours)
        ? {
            pontajMinutes: finiteOrNull(hours.pontajMinutes) ?? 0,
            confirmedMinutes: finiteOrNull(hours.confirmedMinutes),
            proposedMinutes: finiteOrNull(hours.proposedMinutes),
          }
        : null,
    },
  };
}
