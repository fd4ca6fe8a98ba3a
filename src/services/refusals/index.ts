import { isOneOf, type TaskWorkerEvent } from '@/database/mobileAgentV1';
import { AGENT_STATES, STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { copy, getMobileLocale } from '@/i18n/copy';
import { fieldSubjectTitle, type ShownSubject } from '@/services/fieldWork/fieldSubjects';
import type { QueuedAction } from '@/services/fieldWork/outboxWords';
import { workHoursWords } from '@/services/fieldWork/tasks/workHours';
import {
  giveUpMobileAgentRelease1FieldAction,
  listMobileAgentRelease1FieldActions,
  listMobileAgentRelease1StoppedFieldActions,
  listMobileAgentRelease1TaskEvents,
} from '@/services/mobileAgent/bridge';
import { type PendingSubmission, pendingSubmissionsService } from '@/services/submissions';
import { isSignedIn } from '@/store/signedIn';
import { finiteOrNull, firstText } from '@/utils/plainData';
import { formatWorkerDate } from '@/utils/workerDate';
import { type HandedIn, kindOf } from './kinds';

/** As the phone keeps it. */
export type Entry = HandedIn & QueuedAction & { actionType: string; createdAt: number };

/** There is no other end to an event's attempts than the server's refusal. */
const fromEvent = ({ eventId, taskId, eventType, payload, state, ...event }: TaskWorkerEvent): Entry => ({
  ...event,
  operationId: eventId,
  actionType: 'task_event',
  subject: { subjectType: 'task', subjectId: taskId },
  payload: { ...payload, eventType },
  state,
  failureDisposition: state === 'dead_letter' ? 'permanent' : null,
});

/** A refused one, as the other outboxes keep theirs. */
const fromSubmission = ({ id, type, owner, payload, createdAt }: PendingSubmission): Entry => ({
  ...owner!,
  ...{ operationId: id, actionType: type, payload: { ...payload }, createdAt, occurredAt: createdAt },
  ...{ state: 'dead_letter', failureDisposition: 'permanent', lastErrorCode: null },
  subject: { subjectType: 'site', subjectId: '' },
});

const listSubmissions = async (): Promise<PendingSubmission[]> =>
  [
    ...(await pendingSubmissionsService.list('dispute')),
    ...(await pendingSubmissionsService.list('leave_request')),
  ].filter(({ owner }) => isSignedIn(owner));

/**
 * What the worker wrote and the server does not have, newest first. The task or machine may have gone to a colleague
 * meanwhile, or the worker to another site: nothing else on the phone would tell of it.
 */
export async function listStoppedEntries(): Promise<Entry[]> {
  const actions = await listMobileAgentRelease1StoppedFieldActions();
  const events = await listMobileAgentRelease1TaskEvents();
  const submissions = (await listSubmissions()).filter(pendingSubmissionsService.wasRefused);
  const newer = new Set<string>();
  return [...actions, ...events.map(fromEvent), ...submissions.map(fromSubmission)]
    .sort((one, other) => other.createdAt - one.createdAt)
    .filter((entry) => {
      const { actionType, subject, payload } = entry;
      if (actionType !== 'task_event' || !kindOf(entry)) return kindOf(entry);
      const isOutdone = newer.has(`${payload.eventType} ${subject.subjectId}`);
      // A report tells of the steps, too: it is begun before them, and handed in later.
      for (const eventType of [payload.eventType, STEPS_EVENT]) newer.add(`${eventType} ${subject.subjectId}`);
      return !isOutdone;
    })
    .filter(
      // The server has that report already: only the event that repeats it was refused.
      ({ state, payload }) => state === 'dead_letter' && payload.source !== 'canonical_confirmed',
    );
}

/** The list has no card of a problem before the server has made one of it. */
export const listWaitingProblems = async (): Promise<Entry[]> =>
  (await listMobileAgentRelease1FieldActions('issue_report')).filter(({ state }) =>
    isOneOf(AGENT_STATES.active, state),
  );

const isAbout = ({ subject }: Pick<Entry, 'subject'>, known: ShownSubject) =>
  known.subject.subjectType === subject.subjectType && known.subject.subjectId === subject.subjectId;

/** A task or machine that has gone to somebody else has no form any more. */
const canCorrect = (entry: Entry, known: readonly ShownSubject[]) =>
  !!kindOf(entry)?.reopen && (entry.subject.subjectType === 'site' || known.some((one) => isAbout(entry, one)));

/** Enough for the worker to tell the office what it was. */
export function describeEntry(entry: Entry, known: readonly ShownSubject[], locale: string) {
  const { payload, occurredAt } = entry;
  const kind = kindOf(entry)!;
  const about = known.find((one) => isAbout(entry, one));
  const minutes = finiteOrNull(payload.workMinutes);
  const hours = finiteOrNull(payload.actualHours ?? payload.hoursUsed);
  const { note, notes, reason, description, workDescription, message } = payload;
  const name = [
    firstText(payload.title, payload.materialName, about && fieldSubjectTitle(about)),
    kind.days?.(payload) ?? formatWorkerDate(occurredAt, { day: 'numeric', month: 'short' }, locale),
    minutes === null ? hours !== null && workHoursWords(hours * 60) : workHoursWords(minutes),
    firstText(note, notes, reason, description, workDescription, message),
  ];
  return {
    ...entry,
    title: copy(kind.name),
    name: name.filter(Boolean).join(' · '),
    canCorrect: canCorrect(entry, known),
  };
}

export const describeRefused = (item: PendingSubmission) => describeEntry(fromSubmission(item), [], getMobileLocale());

/** Answers where the form with its content stands. Null for what is no longer refused. */
export async function reopenRefused(id: string): Promise<string | null> {
  const all = [...(await listStoppedEntries()), ...(await listSubmissions()).map(fromSubmission)];
  const refused = all.find(({ operationId }) => operationId === id);
  return (refused && (await kindOf(refused)!.reopen?.(refused))) ?? null;
}

/** The worker no longer wants what the office has refused. Each entry lies in one of the two. */
export async function giveUpRefused(id: string): Promise<void> {
  await giveUpMobileAgentRelease1FieldAction(id);
  await pendingSubmissionsService.acknowledge(id);
}
