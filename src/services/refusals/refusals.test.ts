/*
 * Sends entries that the simulated backend refuses, reopens them and looks at the drafts that
 * result. The first test turns each reopened draft back into what would be sent and compares it
 * with the original payload, so it covers the way into the form and the way out together. It then
 * records a correction and expects the refused entry to leave the list. The second test follows
 * the task of a refused material use while the task is the worker's own and after it moves to
 * somebody else.
 */
import { romaniaMidnightOf } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import '@/services/offlineSync/testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend';
import { changeTask } from '@simulator/backend/rules/tasks/task';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { type FieldActionType, mobileAgentV1Store } from '@/database/mobileAgentV1';
import { fieldIssueDraftSubmissionInput } from '@/services/fieldWork/issues/draft';
import { fieldIssueDraftService } from '@/services/fieldWork/issues/fieldIssueDraftService';
import { usageAmounts } from '@/services/fieldWork/machines/usage';
import { journalDraftCreateInput, journalDraftService } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import {
  ensureMobileAgentRelease1Configured,
  handleMobileAgentRelease1Wake,
  listMobileAgentRelease1FieldActions,
  recordMobileAgentRelease1FieldAction,
} from '@/services/mobileAgent/bridge';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { reopenRefused } from './index';

const { company: companyId, workers, sites } = DEMONSTRATION;
const owner = { companyId, workerId: workers.ion };
const NOON = officeTime.told(1_750_000_000_000);
const problems = { ...owner, entryProjectId: null, entryCategory: 'other' } as const;
/**
 * Stands for the submission that the conversion functions expect on a draft, so a draft can be
 * converted here without being sent.
 */
const submission = (kind: string) => ({ operationId: `field_${kind}:new`, occurredAt: NOON, evidence: null });
const { backend } = withSyncEngine();

/**
 * Reads the draft under the same owner, form and subject that reopening writes it to. `corrects`
 * is undefined where the draft has no `meant`.
 */
async function machineForm(form: FieldActionType) {
  const { value, meant } = await enteredDrafts.load({ ...owner, form, subject: 'excavator' });
  return { written: value as Record<string, string>, corrects: meant?.corrects };
}

/**
 * Turns the reopened draft of each kind into its payload, with `corrects` beside it. The test
 * looks its kind up here without a check, so a new row in its table needs an entry here too.
 */
const toSend: Partial<Record<FieldActionType, () => Promise<unknown>>> = {
  async issue_report() {
    const draft = { ...(await fieldIssueDraftService.load(problems)), submission: submission('issue') };
    return fieldIssueDraftSubmissionInput(problems, draft);
  },
  async daily_log_create() {
    const draft = { ...(await journalDraftService.load(owner)), submission: submission('daily_log') };
    // The journal's input is flat. Taking the submission and the project out leaves just the
    // fields that belong to the payload.
    const { submission: sent, projectId, ...payload } = journalDraftCreateInput(owner, draft);
    return { payload, corrects: sent!.corrects, subject: { projectId } };
  },
  async equipment_defect() {
    const { written, corrects } = await machineForm('equipment_defect');
    // The form keeps only the reason, so `action` is put back before the comparison.
    return { payload: { action: 'report', ...written }, corrects };
  },
  async equipment_usage() {
    const { written, corrects } = await machineForm('equipment_usage');
    const { hours, litres, notes } = written;
    // The form holds texts with a decimal comma, and `usageAmounts` has to read "5,5" back as 5.5
    // for the row to match.
    return { payload: { ...usageAmounts(hours!, litres!), notes }, corrects };
  },
  async equipment_inspection() {
    const { written, corrects } = await machineForm('equipment_inspection');
    return { payload: written, corrects };
  },
};

// The rows mix texts, numbers and booleans on purpose of coverage: a temperature of -2.5 passes
// through the form as text and has to come out as a number again.
test.each<[FieldActionType, Record<string, string | number | boolean>]>([
  [
    'issue_report',
    {
      ...{ title: 'Gol fără plasă', description: 'La etajul doi', category: 'safety', severity: 'high' },
      ...{ location: 'Scara A', blocksWork: true },
    },
  ],
  [
    'daily_log_create',
    {
      date: romaniaMidnightOf(NOON),
      weather: 'rainy',
      workDescription: 'Șapă',
      temperature: -2.5,
      issues: 'Ploaie',
      notes: 'Trei oameni',
    },
  ],
  ['equipment_defect', { action: 'report', reason: 'Pierde ulei' }],
  ['equipment_usage', { hoursUsed: 5.5, fuelUsed: 38, notes: 'Săpat' }],
  ['equipment_inspection', { verdict: 'defective', note: 'Furtun crăpat' }],
])('a refused %s opens with its content, and goes once its correction is on the phone', async (actionType, payload) => {
  await useAuthStore.getState().loginWithToken(backend().controls.createSignInLink({ workerId: workers.ion }));
  await ensureMobileAgentRelease1Configured().publishCapabilities();
  await handleMobileAgentRelease1Wake();
  const projectId = sites.titan;
  // Machine forms are kept by machine, so these kinds need the excavator as subject, the one
  // `machineForm` reads. The others are about the site.
  const subject = /^equipment/.test(actionType)
    ? ({ subjectType: 'equipment', subjectId: 'excavator', projectId } as const)
    : ({ subjectType: 'site', subjectId: projectId, projectId } as const);
  const action = { actionType, subject, payload, expectedOwner: captureSession() } as never;
  const { id } = (await recordMobileAgentRelease1FieldAction(action)) as { id: string };
  // The refusal comes with a later exchange, not with the recording, so the list is asked until
  // the failure is permanent.
  await until(async () =>
    expect(await listMobileAgentRelease1FieldActions(actionType)).toMatchObject([{ failureDisposition: 'permanent' }]),
  );

  // As many as it has sent lie there, and home asks at every change.
  const readSent = jest.spyOn(mobileAgentV1Store, 'listFieldActions').mockClear();
  expect(await reopenRefused(id)).toEqual(expect.any(String));
  expect(readSent).not.toHaveBeenCalled();
  // Fields beyond the payload are allowed, but `corrects` must be the refused id, since that is
  // what ties the new entry to the old one.
  expect(await toSend[actionType]!()).toMatchObject({ payload, corrects: id });
  const correct = (operationId?: string) =>
    recordMobileAgentRelease1FieldAction({ ...(action as object), operationId, corrects: id } as never);
  const listedIds = async () =>
    (await listMobileAgentRelease1FieldActions(actionType)).map(({ operationId }) => operationId);
  // This id of 800 characters makes the recording fail. The refused entry must outlast a
  // correction that was not stored, and this has to be tried first, because a successful one
  // removes the entry.
  await expect(correct('too long'.repeat(100))).rejects.toThrow();
  expect(await listedIds()).toContain(id);
  await correct();
  expect(await listedIds()).not.toContain(id);
  // Once corrected, the entry can no longer be reopened, and the answer is null instead of an
  // address.
  expect(await reopenRefused(id)).toBeNull();
});

test('a refused use of material keeps its task for as long as that is his, whatever was wrong', async () => {
  const { createTask, createSignInLink } = backend().controls;
  const { ion: workerId, mihai } = workers;
  await useAuthStore.getState().loginWithToken(createSignInLink({ workerId }));
  await ensureMobileAgentRelease1Configured().publishCapabilities();
  const projectId = sites.aviatiei;
  // The task is created for this worker before the phone is woken, so the phone can know it by the
  // time the entry is reopened.
  const taskId = createTask({ workerId, projectId, title: 'Zid' });
  await handleMobileAgentRelease1Wake();
  const { id } = (await recordMobileAgentRelease1FieldAction({
    ...{ actionType: 'material_consumption', subject: { subjectType: 'site', subjectId: projectId, projectId } },
    payload: { materialId: 'withdrawn', materialName: 'Ciment', quantityMilli: 2000, unit: 'sac', taskId },
    expectedOwner: captureSession(),
  } as never)) as { id: string };
  // Empties the form before each reopening. Without that, what the earlier call filled in could
  // count as begun and hide the result of the next one.
  const taskOfForm = async () => {
    await materialUseDraftService.save(owner, materialUseDraftService.empty());
    await reopenRefused(id);
    const { materialName, taskId } = await materialUseDraftService.load(owner);
    return { materialName, taskId };
  };
  // Repeated because there is nothing to reopen until the refusal has reached the phone. The
  // `taskId` here is the outer one, not the one read from the draft.
  await until(async () => expect(await taskOfForm()).toEqual({ materialName: 'Ciment', taskId }));

  // The task goes to the other worker on the backend, and the phone learns of it at the wake
  // below. The material must stay in the form while its task becomes null.
  backend().change((db) => changeTask({ db, now: clock.now() }, db.get('tasks', taskId)!, { workerId: mihai }));
  await handleMobileAgentRelease1Wake();
  expect(await taskOfForm()).toEqual({ materialName: 'Ciment', taskId: null });
});
