import { dropUndefined, isRecord } from '@/utils/plainData';
import { romaniaMidnightOf, toRomaniaDateKey } from '@/utils/romaniaDay';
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

/** For which day, site and task a form is open. */
export interface Opening extends Place {
  day: string;
}

/** A form about a site says so among its fields, which every version of the application reads. Others keep a `Meant`. */
export interface SiteForm {
  projectId: string | null;
  taskId?: string | null;
  /** The task, as a problem calls it. */
  relatedTaskId?: string | null;
  /** The midnight of a journal entry's day. */
  date?: number | null;
  /** The site for which a journal entry was opened. */
  initialProjectId?: string | null;
  opening?: Opening;
  /** The moment of the first letter. */
  begunAt?: OfficeTime;
  correctsId?: string;
  submission: { operationId: string; occurredAt: OfficeTime } | null;
}

export const NOWHERE: Place = { projectId: null, taskId: null };

const isSiteForm = (draft: object): draft is SiteForm => 'projectId' in draft;

export const placeOf = ({ projectId, taskId, relatedTaskId }: SiteForm): Place => ({
  projectId,
  taskId: taskId ?? relatedTaskId ?? null,
});

/** The place as that form has it. */
export const placeIn = (draft: SiteForm, { projectId, taskId }: Place): Partial<SiteForm> => ({
  projectId,
  ...('taskId' in draft && { taskId }),
  ...('relatedTaskId' in draft && { relatedTaskId: taskId }),
});

/** An empty form, as it opens. */
export function openedWith<Draft extends object>(draft: Draft, opening: Opening): Draft {
  if (!isSiteForm(draft)) return { ...draft, opening };
  const { projectId: initialProjectId } = opening;
  return { ...draft, ...placeIn(draft, opening), ...('initialProjectId' in draft && { initialProjectId }), opening };
}

/** None of a form in which nothing was entered: its site is that of its next opening. */
export function meantOf(draft: object, hasContent: boolean): Meant | undefined {
  if (!isSiteForm(draft)) return (draft as { meant?: Meant }).meant;
  const { begunAt, date, submission, correctsId: corrects } = draft;
  if (!hasContent && !corrects) return undefined;
  // Earlier versions kept no moment.
  const at = begunAt ?? officeTime.told(date ?? submission?.occurredAt ?? officeTime.now());
  return { at, ...placeOf(draft), corrects };
}

export function withMeant<Draft extends object>(draft: Draft, meant: Meant | undefined): Draft {
  if (!isSiteForm(draft)) return { ...draft, meant };
  return {
    ...draft,
    ...(meant && placeIn(draft, meant)),
    ...('date' in draft && { date: meant ? romaniaMidnightOf(meant.at) : null }),
    begunAt: meant?.at,
    correctsId: meant?.corrects,
  };
}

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
export const handedIn = (meant: Meant): Meant => ({
  ...meant,
  at: Math.min(meant.at, officeTime.now()) as OfficeTime,
});

/** As an earlier version has stored it. */
export function asNow(stored: unknown, empty: object): unknown {
  if (!isRecord(stored)) return stored;
  if (isRecord(stored.value) && 'corrects' in stored.value) {
    const { corrects, ...value } = stored.value;
    return { value, meant: { at: officeTime.now(), ...NOWHERE, corrects } };
  }
  if (!isSiteForm(empty) || isSiteForm(stored)) return stored;
  // For a while all forms kept a `Meant`, and none the moment of its sending.
  const { projectId, taskId, relatedTaskId, date, initialProjectId } = empty;
  const { meant, ...form } = stored;
  const draft = { ...dropUndefined({ projectId, taskId, relatedTaskId, date, initialProjectId }), ...form };
  if (!isRecord(meant)) return draft;
  const { at: occurredAt } = meant as unknown as Meant;
  const times = { occurredAt, occurredOnDayKey: toRomaniaDateKey(occurredAt) };
  const submission = isRecord(form.submission) ? { ...times, ...form.submission } : null;
  return withMeant({ ...draft, submission }, meant as unknown as Meant);
}
