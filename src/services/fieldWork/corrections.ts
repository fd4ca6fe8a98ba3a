import type { FieldAction } from '@/database/mobileAgentV1';
import { toText } from '@/utils/plainData';
import { enterUnlessBegun } from '../foundation/drafts/enteredDraft';
import { ISSUE_CATEGORIES, ISSUE_SEVERITIES } from './issues/draft';
import { fieldIssueDraftService } from './issues/fieldIssueDraftService';
import { type MachineForms, machineFormOf } from './machines/forms';
import { meantByRefused, type RefusedEntry } from './meantByRefused';
import { JOURNAL_WEATHER, journalDraftService } from './workerDailyLogs/journalDraftService';

/** Answers where the form stands. */
type Reopening = (refused: RefusedEntry & Pick<FieldAction, 'companyId' | 'workerId'>) => Promise<string>;

const ISSUE_ENTRY = { entryProjectId: null, entryCategory: 'other' } as const;

export const reopenProblem: Reopening = async (refused) => {
  const { companyId, workerId, payload } = refused;
  const scope = { companyId, workerId, ...ISSUE_ENTRY };
  const { title = '', description = '', location = '', blocksWork } = payload;
  await fieldIssueDraftService.refill(scope, {
    meant: meantByRefused(refused),
    ...{ title: toText(title), description: toText(description), location: toText(location) },
    category: ISSUE_CATEGORIES.find((category) => category === payload.category) ?? 'other',
    severity: ISSUE_SEVERITIES.find((severity) => severity === payload.severity) ?? 'medium',
    blocksWork: blocksWork === true,
  });
  return '/teren-problema';
};

export const reopenJournal: Reopening = async (refused) => {
  const { payload } = refused;
  const { temperature = '', notes = '', workDescription = '', issues = '' } = payload;
  await journalDraftService.refill(refused, {
    meant: meantByRefused(refused),
    weather: JOURNAL_WEATHER.find((weather) => weather === payload.weather) ?? 'sunny',
    ...{ temperature: toText(temperature), notes: toText(notes) },
    ...{ workDescription: toText(workDescription), issues: toText(issues) },
  });
  return '/(tabs)/daily-log?open=entry';
};

export const reopenMachine =
  (form: keyof MachineForms): Reopening =>
  async ({ companyId, workerId, operationId, subject: { subjectId }, payload }) => {
    const value = { ...machineFormOf[form](payload), corrects: operationId };
    await enterUnlessBegun({ companyId, workerId, form, subject: subjectId }, value);
    return `/teren-detaliu?subjectType=equipment&subjectId=${encodeURIComponent(subjectId)}`;
  };
