/*
 * Checks, for the kinds of entry that can be reopened after a refusal, that the office receives
 * the day, site and task the worker meant when writing, not those of the moment of sending. Each
 * kind is wrapped in a form with the same two steps, type and send, which load the saved draft
 * anew. The test moves the worker between two sites, sets the office clock back while typing, and
 * compares the office's whole list for that kind after each sending. The steps build on each
 * other, so their order matters.
 */
import '@/services/offlineSync/testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend';
import { until } from '@simulator/testing/until';
import { REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { fieldIssueDraftSubmissionInput } from '@/services/fieldWork/issues/draft';
import { DraftEditor } from '@/services/fieldWork/issues/draftEditor';
import { recordEntry } from '@/services/fieldWork/recordEntry';
import { JournalDraftEditor } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { journalDraftCreateInput } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { registerFieldActionQueue } from '@/services/fieldWork/workerDailyLogs/partners';
import { QueuedDailyLogs } from '@/services/fieldWork/workerDailyLogs/queued';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import type { Place } from '@/services/foundation/drafts/meant';
import { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft, MaterialDraftService } from '@/services/materials/drafts/draftService';
import { materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import * as bridge from '@/services/mobileAgent/bridge';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import type { OfficePayload } from '@/utils/time';
import { officeTime } from '@/utils/time';
import { listStoppedEntries, reopenRefused } from './index';
import { KINDS } from './kinds';

const { company: companyId, workers, sites, machines } = DEMONSTRATION;
const owner = { companyId, workerId: workers.ion };
const { aviatiei, titan } = sites;
const { backend } = withSyncEngine();
const office = () => backend().controls;
const DAY = 86_400_000;

/** Each call opens the form anew, as after the end of the process. */
interface Form {
  /** Without words the form is emptied. */
  type(words: string, here?: Place): Promise<unknown>;
  /**
   * Takes no place: what is sent must come from the saved draft.
   */
  send(): Promise<unknown>;
}

async function opened<Editor extends { load(): Promise<void> }>(editor: Editor): Promise<Editor> {
  await editor.load();
  return editor;
}

function material<Draft extends MaterialDraft>(service: MaterialDraftService<Draft>): Form {
  const open = () => opened(new MaterialDraftEditor(service as unknown as MaterialDraftService<MaterialDraft>, owner));
  return {
    async type(words, here) {
      const editor = await open();
      const what = {
        materialId: 'material_cement',
        materialName: words && 'Ciment',
        unit: 'sac',
        quantity: words && '2',
      };
      editor.update(what, here);
      // The next step opens another editor, which can find only what has been saved.
      await editor.flush();
    },
    async send() {
      const editor = await open();
      // The project is the one kept with the draft, although the worker may have another site by
      // now.
      await editor.send(editor.value!.meant!.projectId!, () => true);
    },
  };
}

/**
 * The parameter says names the field that takes the typed words, since the three machine forms
 * call it differently.
 */
function ofMachine(actionType: 'equipment_usage' | 'equipment_inspection' | 'equipment_defect', says: string): Form {
  const subjectId = machines.excavator;
  const open = () =>
    opened(EnteredDraft.of<Record<string, string>>({ ...owner, form: actionType, subject: subjectId }));
  return {
    async type(words, here) {
      const draft = await open();
      // The default applies only when there is no draft. A reopened entry therefore keeps its own
      // taskId even when it is typed at another place, and a place whose taskId is null starts a
      // draft without one.
      const { value = here?.taskId ? { taskId: here.taskId } : {} } = draft.store.getState();
      draft.set(words ? { ...value, [says]: words } : undefined, here);
    },
    async send() {
      const draft = await open();
      const { value, meant } = draft.store.getState();
      // Read when sending, so that an inspection names the revision that the backend has at that
      // time.
      const expectedRevision = backend().change((db) => db.get('equipment', subjectId)!.inspectionRevision);
      // All three payloads are built, though one is used; fields that belong to another form are
      // simply undefined.
      const payloads: Record<typeof actionType, OfficePayload> = {
        equipment_usage: { hoursUsed: 8, notes: value!.notes, taskId: value!.taskId },
        equipment_inspection: { verdict: 'functional', note: value!.note, expectedRevision },
        equipment_defect: { action: 'report', reason: value!.reason },
      };
      // The subject names aviatiei even for the entry that the test expects at titan, so there the
      // site has to come from meant.
      const subject = { subjectType: 'equipment', subjectId, projectId: aviatiei } as const;
      await recordEntry(
        { expectedOwner: captureSession() as never, actionType, subject, payload: payloads[actionType] },
        meant,
      );
      // Without this the next typing would go on from the entry just sent.
      draft.clear();
    },
  };
}

const FORMS: Record<string, Form> = {
  issue_report: {
    async type(words, here) {
      const editor = await opened(new DraftEditor({ ...owner, entryProjectId: null, entryCategory: 'other' }));
      editor.update({ title: words, description: words }, here);
      await editor.flush();
    },
    async send() {
      const scope = { ...owner, entryProjectId: null, entryCategory: 'other' } as const;
      const editor = await opened(new DraftEditor(scope));
      const { revision, meant } = editor.value!;
      // The operation id is made from the draft's revision, and the same revision is handed to the
      // clearing after the entry is queued.
      const submission = { operationId: `field_issue:${revision}`, evidence: null };
      const prepared = await editor.prepareSubmission(revision, meant!.projectId!, submission);
      await bridge.recordMobileAgentRelease1FieldAction(fieldIssueDraftSubmissionInput(scope, prepared));
      await editor.clearAfterQueue(revision);
    },
  },
  daily_log_create: {
    async type(words, here) {
      const editor = await opened(new JournalDraftEditor(owner));
      editor.update({ workDescription: words }, here);
      await editor.flush();
    },
    async send() {
      const editor = await opened(new JournalDraftEditor(owner));
      // What is queued and cleared is the prepared draft, with the revision that prepare answers.
      const draft = await editor.prepare(editor.value!.meant!.projectId!);
      await new QueuedDailyLogs().create(journalDraftCreateInput(owner, draft));
      await editor.clearAfterQueue(draft.revision);
    },
  },
  equipment_usage: ofMachine('equipment_usage', 'notes'),
  equipment_defect: ofMachine('equipment_defect', 'reason'),
  equipment_inspection: ofMachine('equipment_inspection', 'note'),
  material_request: material(materialRequestDraftService),
  material_consumption: material(materialUseDraftService),
};

/**
 * For the other kinds the test expects no task at the office, even though one was given while
 * typing.
 */
const WITH_TASK = ['issue_report', 'material_request', 'material_consumption', 'equipment_usage'];
/** These two say their days themselves, and a report has no site of its own. */
const OTHERS = ['dispute', 'leave_request', REPORT_EVENT];
/**
 * Taken from KINDS, so a new kind that can be reopened joins the test by itself and needs an entry
 * in FORMS.
 */
const kinds = Object.keys(KINDS).filter((kind) => KINDS[kind]!.reopen && !OTHERS.includes(kind));

async function daysAgo(days: number, work: () => Promise<unknown>): Promise<number> {
  // Only officeTime.now is set back, and only while the work runs. The moment is returned so that
  // the test can compare it with occurredAt exactly.
  const then = officeTime.told(officeTime.now() - days * DAY);
  const now = jest.spyOn(officeTime, 'now').mockReturnValue(then);
  await work();
  now.mockRestore();
  return then;
}

/** What the office has of a kind, and what it said to that. */
const atOffice = (kind: string) =>
  office()
    .readAgent({ workerId: owner.workerId })
    .fieldActions.filter(({ action }) => action.actionType === kind)
    .map(({ action: { occurredAt, subject, payload }, status }) => {
      // Kinds name their task differently; a null taskId falls through to relatedTaskId.
      const task = payload.taskId ?? payload.relatedTaskId;
      return { occurredAt, site: subject.projectId, task, status };
    });
const stopped = async (kind: string) =>
  (await listStoppedEntries()).filter(({ actionType }) => actionType === kind).map(({ operationId }) => operationId);

function moveTo(projectId: string): void {
  for (const { _id, projectId: site } of office().listShifts({ workerId: owner.workerId })) {
    // A shift already on the wanted site is kept; the others are withdrawn before the new one is
    // published.
    if (site === projectId) continue;
    // A shift can need two withdrawals, first of its hours and then of the site. The list is read
    // again before each, so a shift that is already gone is not withdrawn again.
    for (const _ of ['its hours', 'the site']) {
      if (
        office()
          .listShifts({ workerId: owner.workerId })
          .some((shift) => shift._id === _id)
      ) {
        office().withdrawShift({ shiftId: _id });
      }
    }
  }
  const hours = { weekdays: [1, 2, 3, 4, 5], startTime: '07:00', endTime: '16:00' };
  office().publishShift({ workerId: owner.workerId, projectId, ...hours });
}

beforeAll(async () => {
  registerFieldActionQueue(bridge as never);
  await useAuthStore.getState().loginWithToken(office().createSignInLink({ workerId: owner.workerId }));
  await bridge.ensureMobileAgentRelease1Configured().publishCapabilities();
  await bridge.handleMobileAgentRelease1Wake();
});

test.each(kinds)(
  'the office has each %s for the day, the site and the task that its worker meant, once',
  async (kind) => {
    const form = FORMS[kind]!;
    moveTo(aviatiei);
    const taskId = office().createTask({ workerId: owner.workerId, projectId: aviatiei, title: 'Zid' });
    const atTask = { projectId: aviatiei, taskId };
    const elsewhere = { projectId: titan, taskId: null };
    const meant = { site: aviatiei, task: WITH_TASK.includes(kind) ? taskId : undefined };
    backend().change((db) => {
      // Clears what earlier moves left, so that each kind starts without former assignments.
      for (const { _id } of db.all('formerAssignments')) db.remove('formerAssignments', _id);
    });

    // Begun in the evening, and sent in the morning from another site.
    const evening = await daysAgo(1, () => form.type('Seara', atTask));
    // The move comes between typing and sending, so a form that took the current site would report
    // titan here.
    moveTo(titan);
    await form.send();
    const first = { ...meant, occurredAt: evening, status: 'accepted' };
    // The whole list is compared, so a second copy of the entry would fail as surely as a wrong
    // day or site.
    await until(async () => expect(atOffice(kind)).toEqual([first]));

    // Refused, opened, emptied and left: what is written next is another entry.
    backend().change((db) => {
      // The first entry was accepted after the move with these rows in place. Without them, the
      // next entry for aviatiei is expected to be rejected.
      for (const { _id } of db.all('formerAssignments')) db.remove('formerAssignments', _id);
    });
    // This entry is older than the first but sent after it, and the expected list follows the
    // order of sending.
    const monday = await daysAgo(2, () => form.type('Luni', atTask));
    await form.send();
    const refused = { ...meant, occurredAt: monday, status: 'rejected' };
    await until(async () => expect(atOffice(kind)).toEqual([first, refused]));
    await until(async () => expect(await stopped(kind)).toHaveLength(1));
    const [id] = await stopped(kind);
    await reopenRefused(id!);
    // Emptying must cut the tie to the refused entry. Otherwise the next words would be taken as
    // its correction, with its day and site.
    await form.type('');
    await form.type('Miercuri', elsewhere);
    await form.send();
    const other = { occurredAt: expect.any(Number), site: titan, task: undefined, status: 'accepted' };
    await until(async () => expect(atOffice(kind)).toEqual([first, refused, other]));
    // Monday lies two days back and the evening one, so a time after the evening shows that
    // neither day was carried over.
    expect(atOffice(kind)[2]!.occurredAt).toBeGreaterThan(evening);
    // Opening a refused entry and leaving it does not settle it: it is still listed under the same
    // id.
    expect(await stopped(kind)).toEqual([id]);

    // Refused, and corrected two days later.
    await reopenRefused(id!);
    // Typed with titan as the place, yet the correction must keep the site, task and day of the
    // refused entry.
    await form.type('Luni, la scara B', elsewhere);
    // Back on aviatiei, the worker can have the correction accepted there.
    moveTo(aviatiei);
    await form.send();
    await until(async () =>
      expect(atOffice(kind)).toEqual([first, refused, other, { ...refused, status: 'accepted' }]),
    );
    // Once the correction is accepted, the refused entry is no longer listed as stopped.
    expect(await stopped(kind)).toEqual([]);
  },
);
