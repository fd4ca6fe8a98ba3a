/*
 * Types and sends a worker's entries through the application's own drafts, queues and bridge,
 * without screens. Typing and sending are separate calls that meet only in the stored draft, so
 * each opens its editor anew. FORMS says for each kind how both are done, and inEachForm plays one
 * of the two for the kinds that can be reopened. The exported functions are the steps of a story:
 * sign in, write, send, and reopen what was refused. Sending ends only when no active action is
 * left in the outbox.
 */
import '@simulator/testing/buildSettings';
import { DEMONSTRATION } from '@simulator/backend';
import { until } from '@simulator/testing/until';
import { AGENT_STATES, REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { isOneOf } from '@/database/mobileAgentV1/typeLists';
import { fieldIssueDraftSubmissionInput } from '@/services/fieldWork/issues/draft';
import { DraftEditor } from '@/services/fieldWork/issues/draftEditor';
import { inspectionRevisionOf } from '@/services/fieldWork/machines/inspections';
import { recordEntry } from '@/services/fieldWork/recordEntry';
import { readTaskBase } from '@/services/fieldWork/tasks/taskChanges';
import { JournalDraftEditor } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { journalDraftCreateInput } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { registerFieldActionQueue } from '@/services/fieldWork/workerDailyLogs/partners';
import { recordDailyLog } from '@/services/fieldWork/workerDailyLogs/queued';
import { EnteredDraft, enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import type { Place } from '@/services/foundation/drafts/meant';
import { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft, MaterialDraftService } from '@/services/materials/drafts/draftService';
import { materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import * as bridge from '@/services/mobileAgent/bridge';
import { listStoppedEntries, reopenRefused } from '@/services/refusals';
import { KINDS, kindOf } from '@/services/refusals/kinds';
import { pendingSubmissionsService, sendAtOnce } from '@/services/submissions';
import { buildDispute, type DisputeFields, emptyDisputeFields } from '@/services/submissions/disputeForm';
import { LeaveDraftEditor } from '@/services/submissions/leaveDraftEditor';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { noonOfDay } from '@/utils/calendarMonth';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { type OfficePayload, officeTime } from '@/utils/time';

const { company: companyId, workers, machines } = DEMONSTRATION;
const owner = { companyId, workerId: workers.ion };
const DAY = 86_400_000;

interface Entry {
  /** None empty the form. */
  words: string;
  /**
   * Where the worker is while he types. Disputes and leave do not pass it on.
   */
  here?: Place;
  /** The task that a report is of. */
  reported: string;
  isCorrection?: boolean;
}

/**
 * Both get the same entry, but sending takes the words from the stored draft and not from the
 * entry.
 */
interface Form {
  type(entry: Entry): Promise<unknown>;
  send(entry: Entry): Promise<unknown>;
}

/**
 * Hands out an editor only once it has loaded, so that no form reads or changes a draft that is
 * not there yet.
 */
async function opened<Editor extends { load(): Promise<void> }>(editor: Editor): Promise<Editor> {
  await editor.load();
  return editor;
}

/** A form whose fields are stored by themselves. Answers when they are. */
async function enter<Value>(form: string, subject: string, value: Value | undefined, here?: Place) {
  const scope = { ...owner, form, subject };
  // An undefined value empties the form: the forms below pass it for empty words, and again after
  // sending.
  (await opened(EnteredDraft.of<Value>(scope))).set(value, here);
  await enteredDrafts.load(scope);
}

/**
 * Reads the form through a new draft: the value is undefined where nothing is entered, and meant
 * is the place that was stored with it.
 */
const entered = async <Value>(form: string, subject: string) =>
  (await opened(EnteredDraft.of<Value>({ ...owner, form, subject }))).store.getState();

/**
 * Both material kinds go through one editor and differ only in the service behind it.
 */
function material<Draft extends MaterialDraft>(service: MaterialDraftService<Draft>): Form {
  const open = () => opened(new MaterialDraftEditor(service as unknown as MaterialDraftService<MaterialDraft>, owner));
  return {
    async type({ words, here }) {
      const editor = await open();
      // Empty words also empty the name and the quantity, while the material's id and unit stay.
      const what = { materialId: 'material_cement', materialName: words && 'Ciment', unit: 'sac' };
      editor.update({ ...what, quantity: words && '2' }, here);
      await editor.flush();
    },
    async send() {
      const editor = await open();
      // The site is the one in the stored draft, so typing must have given it one.
      await editor.send(editor.value!.projectId!, () => true);
    },
  };
}

/**
 * The argument says is the field that takes the words: notes, reason or note, depending on the
 * kind.
 */
function ofMachine(actionType: 'equipment_usage' | 'equipment_inspection' | 'equipment_defect', says: string): Form {
  type Fields = Record<string, string>;
  const subjectId = machines.excavator;
  return {
    async type({ words, here }) {
      // A stored value is kept and only its words change, so a reopened entry keeps its task. The
      // task of the place counts only where the form was empty: with taskId null the form begins
      // as an empty object.
      const { value = here?.taskId ? { taskId: here.taskId } : {} } = await entered<Fields>(actionType, subjectId);
      await enter(actionType, subjectId, words ? { ...value, [says]: words } : undefined, here);
    },
    async send() {
      const { value, meant } = await entered<Fields>(actionType, subjectId);
      const { payload: machine, subject } = (await bridge.getMobileAgentRelease1FieldSubject('equipment', subjectId))!;
      // Read when sending and not when typing: the expected revision has to take in the
      // inspections that were recorded in between.
      const made = await bridge.listMobileAgentRelease1FieldActions(actionType);
      const expectedRevision = inspectionRevisionOf(machine, made);
      // All three are built each time and one is picked, so fields that the other kinds lack are
      // merely undefined in payloads that nobody uses.
      const payloads: Record<typeof actionType, OfficePayload> = {
        equipment_usage: { hoursUsed: 8, notes: value!.notes, taskId: value!.taskId },
        equipment_inspection: { verdict: 'functional', note: value!.note, expectedRevision },
        equipment_defect: { action: 'report', reason: value!.reason },
      };
      const entry = { expectedOwner: captureSession() as never, actionType, subject, payload: payloads[actionType] };
      // The stored place goes along, so that the entry belongs where it was typed even if the
      // worker has moved since. The form is emptied only afterwards: if recording fails, the words
      // are still there.
      await recordEntry(entry, meant);
      await enter(actionType, subjectId, undefined);
    },
  };
}

const problems = { ...owner, entryProjectId: null, entryCategory: 'other' } as const;
/**
 * The draft of a correction lies under the id of the dispute it corrects, and that of a new
 * dispute under 'none'. A correction therefore needs a dispute that is still pending; the first
 * one in the list is taken.
 */
const aboutHours = async ({ isCorrection }: Entry) =>
  isCorrection ? (await pendingSubmissionsService.list('dispute'))[0]!.id : 'none';

/**
 * The keys have to match those of KINDS: a kind that can be reopened but has no form here makes
 * the whole round fail.
 */
const FORMS: Readonly<Record<string, Form>> = {
  issue_report: {
    async type({ words, here }) {
      const editor = await opened(new DraftEditor(problems));
      editor.update({ title: words, description: words }, here);
      await editor.flush();
    },
    async send() {
      const editor = await opened(new DraftEditor(problems));
      const { revision, projectId } = editor.value!;
      // One revision serves both steps: the submission is prepared from it, and the draft is
      // cleared by it.
      const prepared = await editor.prepareSubmission(revision, projectId!, editor.identify(null));
      await bridge.recordMobileAgentRelease1FieldAction(fieldIssueDraftSubmissionInput(problems, prepared));
      // Only after the bridge has recorded the report, as until then the draft is what holds the
      // words.
      await editor.clearAfterQueue(revision);
    },
  },
  daily_log_create: {
    async type({ words, here }) {
      const editor = await opened(new JournalDraftEditor(owner));
      editor.update({ workDescription: words }, here);
      await editor.flush();
    },
    async send() {
      const editor = await opened(new JournalDraftEditor(owner));
      const draft = await editor.prepare();
      await recordDailyLog(journalDraftCreateInput(owner, draft));
      // Cleared by the revision that was prepared, and only once the log is recorded.
      await editor.clearAfterQueue(draft.revision);
    },
  },
  equipment_usage: ofMachine('equipment_usage', 'notes'),
  equipment_defect: ofMachine('equipment_defect', 'reason'),
  equipment_inspection: ofMachine('equipment_inspection', 'note'),
  material_request: material(materialRequestDraftService),
  material_consumption: material(materialUseDraftService),
  [REPORT_EVENT]: {
    // Each task has a note of its own, stored under the task's id.
    type: ({ words, here, reported }) => enter('task_note', reported, words || undefined, here),
    async send({ reported }) {
      const { value: note, meant } = await entered<string>('task_note', reported);
      const { subject } = (await bridge.getMobileAgentRelease1FieldSubject('task', reported))!;
      // Read when sending, so that the report builds on the task as it stands then and not as it
      // stood when the note was typed.
      const { taskBaseRevision } = await readTaskBase(owner, reported);
      const payload = { eventType: REPORT_EVENT, note, taskBaseRevision };
      await recordEntry({ guardPendingTask: true, actionType: 'task_event', subject, payload }, meant);
      await enter('task_note', reported, undefined);
    },
  },
  dispute: {
    async type(entry) {
      const subject = await aboutHours(entry);
      // Today is the day of a new dispute only. A stored value replaces all of this, so a reopened
      // dispute keeps its own day while its message changes.
      const begun = { ...emptyDisputeFields(noonOfDay(toRomaniaDateKey(officeTime.now()))), type: 'overtime_dispute' };
      const { value = begun } = await entered<DisputeFields>('dispute', subject);
      await enter('dispute', subject, entry.words ? { ...value, message: entry.words } : undefined);
    },
    async send(entry) {
      const subject = await aboutHours(entry);
      const { value } = await entered<DisputeFields>('dispute', subject);
      const dispute = buildDispute(value!, {});
      // A string in place of a dispute names the field that is missing.
      if (typeof dispute === 'string') throw new Error(`The dispute lacks its ${dispute}`);
      const item = await pendingSubmissionsService.enqueue('dispute', dispute, owner, undefined, undefined, subject);
      // Emptied once the dispute is queued and before it is sent: from then on the queued item
      // holds the words, even if the office refuses it.
      await enter('dispute', subject, undefined);
      await sendAtOnce(item);
    },
  },
  leave_request: {
    async type({ words: notes }) {
      const editor = await opened(new LeaveDraftEditor(owner));
      // Empty notes empty the day as well. Otherwise the day in the draft wins over today, so a
      // request that is corrected two days later still asks for its first day.
      const day = notes && (editor.value!.startDate || toRomaniaDateKey(officeTime.now()));
      editor.update({ startDate: day, endDate: day, notes });
      await editor.flush();
    },
    async send() {
      const editor = await opened(new LeaveDraftEditor(owner));
      await sendAtOnce(await editor.queueRequest(editor.value!.operationId));
    },
  },
};

/** What comes back from the office has a form, and that form is played. */
async function inEachForm(play: (form: Form) => Promise<unknown>): Promise<void> {
  // Done in every round, because a round may be the first thing that its process does.
  await useAuthStore.getState().loadStoredAuth();
  registerFieldActionQueue(bridge as never);
  for (const kind of Object.keys(KINDS).filter((kind) => KINDS[kind]!.reopen)) {
    // The kinds are played one after another. The first that fails ends the round, and the error
    // names its kind.
    await play(FORMS[kind]!).catch((error) => {
      throw new Error(`${kind}: ${error}`, { cause: error });
    });
  }
}

/**
 * Gathers entries from two sources under their ids, so that one found in both counts once.
 */
async function listRefused() {
  const entries = new Map((await listStoppedEntries()).map((entry) => [entry.operationId, kindOf(entry)!.name]));
  // Which of these were refused, the process forgets.
  for (const type of ['dispute', 'leave_request'] as const) {
    // Whatever is still in the list counts as refused, waiting items included, so this answers
    // rightly only after sending has been tried.
    for (const { id } of await pendingSubmissionsService.list(type)) entries.set(id, KINDS[type]!.name);
  }
  return [...entries].map(([id, kind]) => ({ id, kind }));
}

export async function signIn(link: string) {
  await useAuthStore.getState().loginWithToken(link);
  await bridge.ensureMobileAgentRelease1Configured().publishCapabilities();
  await bridge.handleMobileAgentRelease1Wake();
}

/** Answers on which day that was. */
export async function write(entry: Entry, daysAgo = 0) {
  const { now } = officeTime;
  // The former clock is kept apart because the new one calls it: with daysAgo at 2, the office's
  // time is 172,800,000 ms earlier. The change lasts for as long as the process does.
  officeTime.now = () => officeTime.told(now() - daysAgo * DAY);
  await inEachForm((form) => form.type(entry));
  return toRomaniaDateKey(officeTime.now());
}

/** Answers the kinds of which something is refused then. */
export async function send(entry: Entry) {
  await useAuthStore.getState().loadStoredAuth();
  await bridge.handleMobileAgentRelease1Wake();
  await inEachForm((form) => form.send(entry));
  // The throw makes until try again, and every try wakes the agent anew. If it gives up, the
  // message names the kinds that were still waiting.
  await until(async () => {
    await bridge.handleMobileAgentRelease1Wake();
    const waiting = (await bridge.listMobileAgentRelease1FieldActions()).filter(({ state }) =>
      isOneOf(AGENT_STATES.active, state),
    );
    if (waiting.length > 0) throw new Error(`In the outbox: ${waiting.map(({ actionType }) => actionType)}`);
  });
  // One name for each refused entry, so a kind that was refused twice stands here twice.
  return (await listRefused()).map(({ kind }) => kind).sort();
}

export async function reopen() {
  await useAuthStore.getState().loadStoredAuth();
  // The list is complete before the first entry is reopened, so reopening cannot change what is
  // being walked through.
  for (const { id } of await listRefused()) await reopenRefused(id);
}
