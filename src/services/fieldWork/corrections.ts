import type { FieldAction } from '@/database/mobileAgentV1';
import { listMobileAgentRelease1FieldActions } from '@/services/mobileAgent/bridge';
import { finiteOrNull, textOrNull, toText } from '@/utils/plainData';
import { enterUnlessBegun } from '../foundation/drafts/enteredDraft';
import type { ShownSubject } from './fieldSubjects';
import { draftHasContent, emptyFieldIssueDraft, ISSUE_CATEGORIES, ISSUE_SEVERITIES } from './issues/draft';
import { fieldIssueDraftService } from './issues/fieldIssueDraftService';
import { type MachineForms, machineFormOf } from './machines/forms';
import {
  emptyJournalDraft,
  hasJournalDraftEdits,
  JOURNAL_WEATHER,
  journalDraftService,
} from './workerDailyLogs/journalDraftService';

type Refusable = Pick<FieldAction, 'actionType' | 'failureDisposition' | 'subject'>;
/** Answers where the form stands. */
type Reopening = (refused: FieldAction) => Promise<string>;

const ISSUE_ENTRY = { entryProjectId: null, entryCategory: 'other' } as const;

const reopenProblem: Reopening = async ({ companyId, workerId, operationId, subject, payload }) => {
  const scope = { companyId, workerId, ...ISSUE_ENTRY };
  const { title = '', description = '', location = '', blocksWork, relatedTaskId } = payload;
  await fieldIssueDraftService.change(scope, (begun) =>
    draftHasContent(begun, scope)
      ? begun
      : {
          ...emptyFieldIssueDraft(scope),
          ...{ correctsId: operationId, projectId: subject.subjectId, relatedTaskId: textOrNull(relatedTaskId) },
          ...{ title: toText(title), description: toText(description), location: toText(location) },
          category: ISSUE_CATEGORIES.find((category) => category === payload.category) ?? 'other',
          severity: ISSUE_SEVERITIES.find((severity) => severity === payload.severity) ?? 'medium',
          blocksWork: blocksWork === true,
        },
  );
  return '/teren-problema';
};

const reopenJournal: Reopening = async ({ companyId, workerId, operationId, occurredAt, subject, payload }) => {
  const { temperature = '', notes = '', workDescription = '', issues = '' } = payload;
  await journalDraftService.change({ companyId, workerId }, (begun) =>
    begun.submission || hasJournalDraftEdits(begun)
      ? begun
      : {
          ...emptyJournalDraft(),
          ...{ correctsId: operationId, date: finiteOrNull(payload.date) ?? occurredAt, projectId: subject.subjectId },
          weather: JOURNAL_WEATHER.find((weather) => weather === payload.weather) ?? 'sunny',
          ...{ temperature: toText(temperature), notes: toText(notes) },
          ...{ workDescription: toText(workDescription), issues: toText(issues) },
        },
  );
  return '/(tabs)/daily-log?open=entry';
};

const reopenMachine =
  (form: keyof MachineForms): Reopening =>
  async ({ companyId, workerId, operationId, subject: { subjectId }, payload }) => {
    const value = { ...machineFormOf[form](payload), corrects: operationId };
    await enterUnlessBegun({ companyId, workerId, form, subject: subjectId }, value);
    return `/teren-detaliu?subjectType=equipment&subjectId=${encodeURIComponent(subjectId)}`;
  };

/** The forms in which a worker can correct what the office has refused. Those for material are open below their list. */
const FORMS: Partial<Record<string, Reopening>> = {
  issue_report: reopenProblem,
  daily_log_create: reopenJournal,
  equipment_usage: reopenMachine('equipment_usage'),
  equipment_inspection: reopenMachine('equipment_inspection'),
  equipment_defect: reopenMachine('equipment_defect'),
};

/** A machine that has gone to somebody else has no form any more. */
export const canCorrect = (action: Refusable, known?: readonly ShownSubject[]): boolean =>
  action.failureDisposition === 'permanent' &&
  FORMS[action.actionType] !== undefined &&
  (action.subject.subjectType !== 'equipment' ||
    !known ||
    known.some(({ subject }) => subject.subjectId === action.subject.subjectId));

/**
 * Puts what was refused back into its form, and answers where that stands. What the worker has begun there goes first,
 * and is not written over. Null for what is no longer refused.
 */
export async function reopenRefused(operationId: string): Promise<string | null> {
  const refused = (await listMobileAgentRelease1FieldActions()).find((action) => action.operationId === operationId);
  return refused && canCorrect(refused) ? FORMS[refused.actionType]!(refused) : null;
}
