import { dropUndefined, finiteOrNull, isRecord, type PlainRecord, textOrNull } from '@/utils/plainData';
import { type OfficeTime, officeTime } from '@/utils/time';

export interface Place {
  projectId: string | null;
  taskId: string | null;
}

/** What an entry is about, whenever it is sent. */
export interface Meant extends Place {
  at: OfficeTime;
  /** What the office has refused, and this one is written for. */
  corrects?: string;
}

export const NOWHERE: Place = { projectId: null, taskId: null };

/**
 * An entry belongs to the moment of its first letter: then its day, and the site and task that the worker saw, are fixed.
 * An emptied form has none. Only a correction keeps its own until the form is left: to write another figure, the worker
 * takes the refused one out first.
 */
export function meantWith(hasContent: boolean, earlier: Meant | undefined, here = NOWHERE): Meant | undefined {
  if (earlier?.corrects) return earlier;
  return hasContent ? (earlier ?? { at: officeTime.now(), ...here }) : undefined;
}

/** As it is handed in. The phone may have learnt since that its clock is ahead. */
export const handedIn = (meant: Meant, projectId = meant.projectId): Meant => ({
  ...meant,
  projectId,
  at: Math.min(meant.at, officeTime.now()) as OfficeTime,
});

/** Earlier versions kept this among the form's fields, and its time only from the sending on. */
export function withMeant(stored: unknown): unknown {
  if (!isRecord(stored) || isRecord(stored.meant)) return stored;
  if (isRecord(stored.value) && 'corrects' in stored.value) {
    const { corrects, ...value } = stored.value;
    return { value, meant: { at: officeTime.now(), ...NOWHERE, corrects } };
  }
  if (!('projectId' in stored)) return stored;
  const { projectId, taskId, relatedTaskId, correctsId, date, initialProjectId, ...form } = stored;
  const { occurredAt } = (form.submission ?? {}) as PlainRecord;
  const meant: Meant = dropUndefined({
    at: officeTime.told(finiteOrNull(occurredAt) ?? finiteOrNull(date) ?? officeTime.now()),
    ...{ projectId: textOrNull(projectId), taskId: textOrNull(taskId ?? relatedTaskId) },
    corrects: textOrNull(correctsId) ?? undefined,
  });
  return { ...form, meant };
}
