/*
 * Hands in numbered papers through the application's own draft editors, stores and queues, and
 * reads back which of them the phone lists, and in what state. A number goes in as words, as an
 * identifier or as a photo's width, and the matching list takes it out again, so both halves of a
 * form must agree on its place. Forms with a draft load it and send what is left in it before they
 * write, flush and send the new paper.
 */
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { mobileAgentV1Store } from '@/database/mobileAgentV1';
import { SafetyIncidentOutboxRepository } from '@/database/offlineV2';
import { fieldIssueDraftSubmissionInput } from '@/services/fieldWork/issues/draft';
import { DraftEditor } from '@/services/fieldWork/issues/draftEditor';
import { reportTask } from '@/services/fieldWork/tasks/taskChanges';
import { readTaskStepsSnapshot, stepsPayload } from '@/services/fieldWork/tasks/taskSteps';
import { JournalDraftEditor } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import { journalDraftCreateInput } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { recordDailyLog } from '@/services/fieldWork/workerDailyLogs/queued';
import { letGo } from '@/services/foundation/captures';
import { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft, MaterialDraftService } from '@/services/materials/drafts/draftService';
import { materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import {
  createDocumentOperationId,
  createWorkerReplyClientMessageId,
  getRelease1Session,
  getSavedWorkerDocumentConfirmation,
  listMobileAgentRelease1FieldActions,
  listMobileAgentRelease1WorkerDocumentSignIntents,
  readMobileAgentTaskSteps,
  recordMobileAgentRelease1FieldAction,
  recordMobileAgentRelease1WorkerConversationPhoto,
  release1MediaOutbox,
  retrySavedWorkerDocumentConfirmation,
  type SavedDocumentConfirmation,
  saveWorkerDocumentConfirmation,
} from '@/services/mobileAgent/bridge';
import { ConversationDraftEditor } from '@/services/mobileAgent/conversations/draftEditor';
import { threadConversationKey } from '@/services/mobileAgent/conversations/draftStore';
import { queueConversationText } from '@/services/mobileAgent/conversations/sending';
import { safetyIncidentRuntime } from '@/services/safety/incidents';
import { pendingSubmissionsService, sendAtOnce } from '@/services/submissions';
import { LeaveDraftEditor } from '@/services/submissions/leaveDraftEditor';
import {
  drainWorksiteQuantities,
  listPhoneQuantities,
  saveQuantityOnPhone,
} from '@/services/worksiteQuantities/quantityRuntime';
import { pouredConcrete } from '@/services/worksiteQuantities/testing';
import { type CompleteSessionOwner, consentOwner, useAuthStore } from '@/store/authStore';
import { captureCompleteSession, captureSession } from '@/store/signedIn';
import { type OfficePayload, officeTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { numberIn, signatureUnder, taskOf, wordsOf } from './paperWords';
import type { Paper } from './story';

const SITE = 'site_bloc_aviatiei';
const OFFICE = 'office:primary';
const DAY = 86_400_000;
/** Nobody looks at a turning wheel for longer. */
const PATIENCE_MS = 30_000;

/**
 * The number is null when the row holds no words of a paper, and for a signature that was refused.
 */
export interface OnPhone {
  number: number | null;
  state: string;
}

/**
 * A null number means that nothing new is written: a form with a draft sends only what was left,
 * the signature form sees to its saved confirmation, and the others return at once.
 */
interface Form {
  /** The worker opens the form, sends what an earlier try has left in it, and then what he has come for. */
  fillIn(owner: CompleteSessionOwner, number: number | null): Promise<unknown>;
  /** What the phone shows of it. */
  list(owner: CompleteSessionOwner): Promise<OnPhone[]>;
}

/**
 * The caller picks the part of a row to search, since numberIn takes the first number after "nr."
 * in it. A payload with the note "Lucrarea nr.7" gives 7, one without such words gives null.
 */
const shown = (rows: readonly { state: string }[], wordsIn: (row: never) => unknown): OnPhone[] =>
  rows.map((row) => ({ number: numberIn(wordsIn(row as never)), state: row.state }));
/**
 * It is called while the module loads, to build FORMS, so this constant must stay above it.
 * isRefused may stand below, being reached only when a form runs.
 */
const fieldActions = (type: string) => async () =>
  shown(await listMobileAgentRelease1FieldActions(type), ({ payload }: { payload: object }) => payload);

function materialForm<Draft extends MaterialDraft>(service: MaterialDraftService<Draft>, type: string): Form {
  return {
    async fillIn(owner, number) {
      const editor = new MaterialDraftEditor(service as unknown as MaterialDraftService<MaterialDraft>, owner);
      await editor.load();
      const send = () => editor.send(SITE, () => true);
      // The name tells whether an earlier try left something, because the update below fills it in
      // with the rest. What was left goes first, or the update would overwrite it.
      if (editor.store.getState().value!.materialName) await send();
      if (number === null) return;
      const materialName = `Ciment, ${wordsOf(number)}`;
      editor.update({ materialId: 'material_cement', materialName, unit: 'sac', quantity: '2,5' });
      await editor.flush();
      await send();
    },
    list: fieldActions(type),
  };
}

/** Every second task has a list, and is ticked before it is reported. */
async function tick(owner: CompleteSessionOwner, taskId: string): Promise<void> {
  const { snapshot, action } = await readMobileAgentTaskSteps({ ...owner, taskId });
  const steps = readTaskStepsSnapshot(snapshot?.payload.taskSteps);
  // Without readable steps there is nothing to tick, and when the task already has an action, a
  // repeated call records no second one.
  if (!steps || action) return;
  const ids = steps.items.map(({ id }) => id);
  await recordMobileAgentRelease1FieldAction({
    actionType: 'task_event',
    subject: snapshot!.subject,
    payload: stepsPayload(steps, ids, snapshot!.serverRevision) as OfficePayload,
    guardPendingTask: true,
  });
}

/** As the screens do it. */
export const FORMS: Record<Paper, Form> = {
  message: {
    async fillIn(owner, number) {
      const editor = new ConversationDraftEditor({ ...owner, conversationKey: threadConversationKey(OFFICE) });
      await editor.load();
      const send = async () => {
        const { revision, text, submission } = await editor.prepareSubmission(editor.value!.revision, {
          clientMessageId: createWorkerReplyClientMessageId(),
          occurredAt: officeTime.now(),
          threadId: OFFICE,
          replyToMessageId: null,
          subject: null,
        });
        // Clearing comes after queueing: if queueing throws, the text stays in the form and the
        // next fillIn sends it. The revision is that of the prepared text, not whatever the editor
        // holds by then.
        await queueConversationText(owner, text, submission!);
        await editor.clearAfterQueue(revision);
      };
      if (editor.value!.text) await send();
      if (number === null) return;
      editor.update(wordsOf(number));
      await editor.flush();
      await send();
    },
    async list() {
      const replies = await mobileAgentV1Store.listWorkerReplies((await getRelease1Session())!);
      return shown(replies, ({ body }: { body: string }) => body);
    },
  },

  photo: {
    async fillIn(_, number) {
      if (number === null) return;
      const photoUri = `${files.cacheDirectory()}photo-${crypto.randomUuid()}.jpg`;
      await files.writeText(photoUri, wordsOf(number));
      // The number travels as the width: paper 7 is 7 wide and 1 high, and list reads 7 back from
      // the metadata.
      const photo = { photoUri, width: number, height: 1, capturedAt: officeTime.now() };
      await recordMobileAgentRelease1WorkerConversationPhoto({
        worker: captureSession(),
        threadId: OFFICE,
        ...photo,
      }).catch(async (error) => {
        // Asked about it, he gives it up, and takes another one later.
        await letGo(photoUri);
        // The error goes on to the caller, who would otherwise take the abandoned photo for one
        // handed in.
        throw error;
      });
    },
    async list() {
      await release1MediaOutbox().finishBegunCaptures();
      const photos = await mobileAgentV1Store.listMediaManifests((await getRelease1Session())!);
      return photos.map(({ metadata, state }) => ({ number: Number(metadata.width), state }));
    },
  },

  taskReport: {
    async fillIn(owner, number) {
      if (number === null) return;
      const taskId = taskOf(owner.workerId, number);
      const task = { session: captureSession(), taskId };
      // The tick is awaited before the report, since it decides where the report will wait: among
      // the task events or among the field actions. That is why list reads both.
      await tick(owner, taskId);
      await answerWithin(reportTask(task, { note: wordsOf(number), workMinutes: 60 }), PATIENCE_MS);
    },
    async list({ workerId }) {
      // The events are fetched without naming a worker, so those of anybody else on the same phone
      // are left out here.
      const events = (await mobileAgentV1Store.listTaskEvents()).filter((event) => event.workerId === workerId);
      // It waits among the field actions when its task was ticked.
      const actions = await listMobileAgentRelease1FieldActions('task_event');
      // A field action keeps its event type inside the payload. Lifting it to the top lets one
      // filter serve both sources, and drop the actions that report no completion.
      const told = [...events, ...actions.map((action) => ({ ...action, eventType: action.payload.eventType }))];
      const reports = told.filter(({ eventType }) => eventType === 'completion_submitted');
      return shown(reports, ({ payload }: { payload: object }) => payload);
    },
  },

  problem: {
    async fillIn(owner, number) {
      const scope = { ...owner, entryProjectId: null, entryCategory: 'other' } as const;
      const editor = new DraftEditor(scope);
      await editor.load();
      const send = async () => {
        const prepared = await editor.prepareSubmission(editor.value!.revision, SITE, editor.identify(null));
        await recordMobileAgentRelease1FieldAction(fieldIssueDraftSubmissionInput(scope, prepared));
        await editor.clearAfterQueue(prepared.revision);
      };
      if (editor.store.getState().value!.title) await send();
      if (number === null) return;
      editor.update({ title: wordsOf(number), description: 'Lipsește balustrada' });
      await editor.flush();
      await send();
    },
    list: fieldActions('issue_report'),
  },

  incident: {
    async fillIn(owner, number) {
      if (number === null) return;
      // The number goes into the alert's identifier, as "alert:nr.7", in the form that numberIn
      // looks for. For this reason list searches the whole row.
      await safetyIncidentRuntime.recordDetectedIncident(captureCompleteSession()!, {
        phase: 'detected',
        type: 'fall_detected',
        localAlertId: `alert:nr.${number}`,
        occurredAt: officeTime.now(),
        workerId: owner.workerId,
        projectId: SITE,
      });
    },
    async list({ companyId, workerId }) {
      const outbox = await SafetyIncidentOutboxRepository.fromDefaultDatabase();
      return shown(await outbox.listAllForWorker(companyId, workerId), (row: { localAlertId: string }) => row);
    },
  },

  materialRequest: materialForm(materialRequestDraftService, 'material_request'),
  materialUse: materialForm(materialUseDraftService, 'material_consumption'),

  quantity: {
    async fillIn(_, number) {
      if (number === null) return;
      // The quantity is saved on the phone before the drain begins, so the time limit bounds only
      // the sending.
      await saveQuantityOnPhone(pouredConcrete({ note: wordsOf(number) }));
      await answerWithin(drainWorksiteQuantities(), PATIENCE_MS);
    },
    list: async () => shown(await listPhoneQuantities(SITE), ({ note }: { note: string }) => note),
  },

  journalNote: {
    async fillIn(owner, number) {
      const editor = new JournalDraftEditor(owner);
      await editor.load();
      const send = async () => {
        const draft = await editor.prepare(SITE);
        await recordDailyLog(journalDraftCreateInput(owner, draft));
        await editor.clearAfterQueue(draft.revision);
      };
      if (editor.store.getState().value!.workDescription) await send();
      if (number === null) return;
      editor.update({ workDescription: wordsOf(number) });
      await editor.flush();
      await send();
    },
    list: fieldActions('daily_log_create'),
  },

  leave: {
    async fillIn(owner, number) {
      const editor = new LeaveDraftEditor(owner);
      await editor.load();
      const send = async () => {
        // The operation id is read from the store at the moment of sending, so what was left and
        // the new request each go out with the id their draft has then.
        const item = await editor.queueRequest(editor.store.getState().value!.operationId);
        await answerWithin(sendAtOnce(item), PATIENCE_MS);
      };
      if (editor.store.getState().value!.startDate) await send();
      if (number === null) return;
      // Different numbers give different days, so their requests do not overlap: number 5 gives
      // 2031-03-06, as month 2 is March. Counting in UTC keeps a change of clocks from shifting
      // the date.
      const day = new Date(Date.UTC(2031, 2, 1) + number * DAY).toISOString().slice(0, 10);
      editor.update({ startDate: day, endDate: day, notes: wordsOf(number) });
      await editor.flush();
      await send();
    },
    list: () => listSubmissions('leave_request'),
  },

  dispute: {
    async fillIn(owner, number) {
      if (number === null) return;
      const dispute = {
        type: 'missing_hours',
        date: officeTime.now(),
        message: wordsOf(number),
        claimedHours: 8,
      } as const;
      // The inner await ends before the time limit starts, so the dispute is already queued when
      // its sending fails or takes too long.
      await answerWithin(sendAtOnce(await pendingSubmissionsService.enqueue('dispute', dispute, owner)), PATIENCE_MS);
    },
    list: () => listSubmissions('dispute'),
  },

  signature: {
    async fillIn({ workerId }, number) {
      // Finds the intent whose notes carry the wanted number, and does nothing when there is none.
      // The signature is drawn under the notes as they are at that moment.
      const sign = async (wanted: number) => {
        const intents = await listMobileAgentRelease1WorkerDocumentSignIntents();
        const intent = intents.find(({ notes }) => numberIn(notes) === wanted);
        if (!intent) return;
        const signatureData = signatureUnder(workerId, intent.notes);
        // Saving comes before sending, under a new operation id for each signing. A failed sending
        // can be swallowed, because a saved confirmation without a receipt is tried again by the
        // next fillIn.
        await saveWorkerDocumentConfirmation({ intent, operationId: createDocumentOperationId(), signatureData });
        await retrySavedWorkerDocumentConfirmation().catch(() => undefined);
      };
      // An unanswered confirmation is sent again before anything new is signed. It is then read
      // afresh, as the retry may have brought a receipt, even a refusal.
      const before = await getSavedWorkerDocumentConfirmation();
      if (before && !before.receipt) await retrySavedWorkerDocumentConfirmation().catch(() => undefined);
      const saved = await getSavedWorkerDocumentConfirmation();
      // The refused document comes before the new one: when 4 was refused and 5 is wanted, 4 is
      // signed again and then 5.
      if (isRefused(saved)) await sign(numberIn(saved!.payload.intent.notes)!);
      if (number !== null) await sign(number);
    },
    async list() {
      // Gives at most one row, whose state is "waiting" until there is a receipt. A refused one
      // keeps its state but loses its number.
      const saved = await getSavedWorkerDocumentConfirmation();
      // The document of a refused one is to be signed once more.
      const number = isRefused(saved) ? null : numberIn(saved?.payload.intent.notes);
      return saved ? [{ number, state: saved.receipt?.status ?? 'waiting' }] : [];
    },
  },
};

const isRefused = (saved: SavedDocumentConfirmation | null) => saved?.receipt?.status === 'rejected';

/**
 * Lists the pending submissions of one type for the worker in the auth store. Those of other
 * owners, or without an owner, are left out, and the rest count as "waiting" because no state is
 * read from them.
 */
async function listSubmissions(type: 'leave_request' | 'dispute'): Promise<OnPhone[]> {
  const { workerId } = consentOwner(useAuthStore.getState());
  const waiting = await pendingSubmissionsService.list(type);
  const own = waiting.filter(({ owner }) => owner?.workerId === workerId);
  return own.map(({ payload }) => ({ number: numberIn(payload), state: 'waiting' }));
}
