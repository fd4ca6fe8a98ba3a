import type { FieldAction, TaskWorkerEvent } from '@/database/mobileAgentV1';
import { STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { copy } from '@/i18n/copy';
import { finiteOrNull, firstText } from '@/utils/plainData';
import { formatWorkerDate } from '@/utils/workerDate';
import { fieldSubjectTitle, type ShownSubject } from './fieldSubjects';
import type { QueuedAction } from './outboxWords';
import { workHoursWords } from './tasks/workHours';

type FieldPaper = QueuedAction & Pick<FieldAction, 'operationId' | 'actionType' | 'subject' | 'payload' | 'occurredAt'>;

const KINDS = {
  issue_report: 'Problemă',
  daily_log_create: 'Înregistrare în jurnal',
  equipment_usage: 'Ore la utilaj',
  equipment_defect: 'Defect la utilaj',
  equipment_inspection: 'Inspecție la utilaj',
  equipment_custody: 'Predare de utilaj',
};

const OF_TASK = { completion_submitted: 'Raport de lucrare', [STEPS_EVENT]: 'Pași bifați' };

function kindOf({ actionType, payload }: FieldPaper): string | undefined {
  const [kinds, kind]: [Partial<Record<string, string>>, string] =
    actionType === 'task_event' ? [OF_TASK, String(payload.eventType)] : [KINDS, actionType];
  return kinds[kind];
}

/** There is no other end to an event's attempts than the server's refusal. */
const fromEvent = ({ eventId, taskId, eventType, payload, state, ...event }: TaskWorkerEvent): FieldPaper => ({
  ...event,
  operationId: eventId,
  actionType: 'task_event',
  subject: { subjectType: 'task', subjectId: taskId },
  payload: { ...payload, eventType },
  state,
  failureDisposition: state === 'dead_letter' ? 'permanent' : null,
});

/**
 * What the worker wrote and the server does not have, newest first. The task or machine may have gone to a colleague
 * meanwhile, or the worker to another site: nothing else on the phone would tell of it.
 */
export function stoppedFieldPapers(actions: readonly FieldPaper[], events: readonly TaskWorkerEvent[]): FieldPaper[] {
  const newer = new Set<string>();
  return [...actions, ...events.map(fromEvent)]
    .sort((one, other) => other.occurredAt - one.occurredAt)
    .filter((paper) => {
      const kind = kindOf(paper);
      if (paper.actionType !== 'task_event' || !kind) return kind;
      const what = `${kind} ${paper.subject.subjectId}`;
      const isLatest = !newer.has(what);
      newer.add(what);
      return isLatest;
    })
    .filter(
      // The server has that report already: only the event that repeats it was refused.
      ({ state, payload }) => state === 'dead_letter' && payload.source !== 'canonical_confirmed',
    );
}

/** Enough for the worker to tell the office what it was. */
export function fieldPaperLine(paper: FieldPaper, known: readonly ShownSubject[], locale: string): string {
  const { payload, subject, occurredAt } = paper;
  const about = known.find(
    (one) => one.subject.subjectType === subject.subjectType && one.subject.subjectId === subject.subjectId,
  );
  const minutes = finiteOrNull(payload.workMinutes);
  const hours = finiteOrNull(payload.actualHours ?? payload.hoursUsed);
  return [
    copy(kindOf(paper)!),
    firstText(payload.title, about && fieldSubjectTitle(about)),
    formatWorkerDate(occurredAt, { day: 'numeric', month: 'short' }, locale),
    minutes === null ? hours !== null && workHoursWords(hours * 60) : workHoursWords(minutes),
    firstText(payload.note, payload.notes, payload.reason, payload.description, payload.workDescription),
  ]
    .filter(Boolean)
    .join(' · ');
}
