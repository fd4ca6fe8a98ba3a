/*
 * Names the kinds of entry a worker hands in and, for those that have a form, rebuilds that form
 * from a refused entry's stored payload. `kindOf` picks the `Kind`, and its `reopen` turns the
 * payload into form values, asks `meantByRefused` which day, project and task they concern, writes
 * both into a draft and answers the address where that draft opens. The draft is written before
 * the address is answered, so a caller should wait for the promise before it leads anybody there.
 * Payloads arrive as untyped records, so many fields are converted to text or matched against a
 * known list on the way.
 */
import type { FieldAction } from '@/database/mobileAgentV1';
import { REPORT_EVENT, STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { copy } from '@/i18n/copy';
import { type FieldIssueDraft, ISSUE_CATEGORIES, ISSUE_SEVERITIES } from '@/services/fieldWork/issues/draft';
import { fieldIssueDraftService } from '@/services/fieldWork/issues/fieldIssueDraftService';
import { EMPTY_MACHINE_FORMS, type MachineForms } from '@/services/fieldWork/machines/forms';
import type { LucrarePhoto } from '@/services/fieldWork/tasks/lucrarePhoto';
import { UNKNOWN_DAY } from '@/services/fieldWork/tasks/taskContext';
import { formatWorkHoursInput } from '@/services/fieldWork/tasks/workHours';
import {
  JOURNAL_WEATHER,
  type JournalDraft,
  journalDraftService,
} from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { enterUnlessBegun } from '@/services/foundation/drafts/enteredDraft';
import type { Meant } from '@/services/foundation/drafts/meant';
import type { MaterialDraft } from '@/services/materials/drafts/draftService';
import {
  type MaterialRequestDraft,
  materialRequestDraftService,
  URGENCIES,
} from '@/services/materials/drafts/requestDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import { getMobileAgentRelease1FieldSubject } from '@/services/mobileAgent/bridge';
import {
  type DisputeFields,
  emptyDisputeFields,
  type HoursAndMinutes,
  NO_TIME,
} from '@/services/submissions/disputeForm';
import { type LeaveDraft, leaveDraftService } from '@/services/submissions/leaveDraftService';
import type { DisputeSubmission, LeavePeriod, LeaveType } from '@/services/submissions/types';
import type { CompleteSessionOwner } from '@/store/authStore';
import { disputeTypeLabel } from '@/utils/disputeTypeLabel';
import { periodText } from '@/utils/leaveDisplay';
import { finiteOrNull, type PlainRecord, textOrNull, toCount, toText, trimmedOrNull } from '@/utils/plainData';
import { formatQuantityMilli } from '@/utils/quantity';
import { toRomaniaDateKey, toRomaniaWallTime } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { formatWorkerDate } from '@/utils/workerDate';

/** What a worker has handed in. */
export type HandedIn = Pick<
  FieldAction,
  'companyId' | 'workerId' | 'operationId' | 'subject' | 'payload' | 'occurredAt'
>;

/**
 * A kind without `reopen` can be named in a list but has no form to go back to, as with
 * `equipment_custody` and the ticked steps. Callers must check for it before calling.
 */
interface Kind {
  /** Begins its line in a list. */
  name: string;
  /** Which days it is about, where it was not written on that day. */
  days?(payload: PlainRecord): string;
  /**
   * Puts a refused one back into its form, and answers where that stands. What the worker has begun there goes first, and
   * is not written over.
   */
  reopen?(refused: HandedIn): Promise<string>;
}

/** A correction is about what the refused entry was about. Only a task that has gone to somebody else is left out. */
async function meantByRefused({ operationId, occurredAt, subject, payload }: HandedIn): Promise<Meant> {
  // `relatedTaskId` counts only where `taskId` is null or undefined. Without either, the lookup
  // below is skipped and the answer's `taskId` is null, the same as for a task that is not found
  // or carries a `deletedAt`.
  const taskId = textOrNull(payload.taskId ?? payload.relatedTaskId);
  const task = taskId && (await getMobileAgentRelease1FieldSubject('task', taskId));
  // Earlier versions told the day of a journal's entry beside the time of its sending.
  const day = finiteOrNull(payload.date) ?? occurredAt;
  // Days are compared as Romanian calendar days. An entry for 3 June sent at 15:00 that day keeps
  // 15:00; sent on 4 June, it takes the instant in `payload.date`, so that the correction stays
  // with 3 June.
  return {
    at: officeTime.told(toRomaniaDateKey(day) === toRomaniaDateKey(occurredAt) ? occurredAt : day),
    projectId: subject.projectId ?? null,
    taskId: task && task.deletedAt === null ? taskId : null,
    corrects: operationId,
  };
}

/**
 * Shared by all addresses made here and raised before use, so the first one ends in `turn=1`. It
 * lives as long as the module does and is not stored.
 */
let turns = 0;

/** Leads to that form of the page, also from the page itself and a second time: no address is like another. */
const formOnPage = ({ subjectType, subjectId }: HandedIn['subject'], form: string) =>
  `/teren-detaliu?subjectType=${subjectType}&subjectId=${encodeURIComponent(subjectId)}&form=${form}&turn=${++turns}`;

/**
 * One report fills up to three drafts of the same subject: note, hours and photos. Each is entered
 * by itself, so a note already begun does not keep the hours or photos from coming back, and a
 * part the payload lacks leaves its draft alone. They are awaited in turn: if one fails, those
 * before it stay entered and no address is answered.
 */
async function reopenReport(refused: HandedIn): Promise<string> {
  const { companyId, workerId, payload } = refused;
  const { subjectId } = refused.subject;
  // The new report takes the place of the refused one by itself.
  const meant = { ...(await meantByRefused(refused)), corrects: undefined };
  const enter = (form: string, value: unknown) =>
    enterUnlessBegun({ companyId, workerId, form, subject: subjectId }, value, meant);
  const [note, minutes, hours] = [payload.note, payload.workMinutes, payload.actualHours];
  // Finite `workMinutes` win over `actualHours`. With neither, the text is empty and the hours
  // draft is not touched.
  const text = finiteOrNull(minutes) === null ? String(hours ?? '') : formatWorkHoursInput(minutes as number);
  const photos = Array.isArray(payload.evidenceRefs) ? payload.evidenceRefs : [];
  if (trimmedOrNull(note)) await enter('task_note', note);
  if (text) {
    // The form takes a decimal comma, so `actualHours` of 7.5 becomes "7,5". The day is marked
    // unknown only where the payload has no `actualHours` at all, which is the case for a report
    // that tells its time in minutes alone.
    const typed = { text: text.replace('.', ','), day: hours === undefined ? UNKNOWN_DAY : null };
    await enter('task_hours', typed);
  }
  // The server has them: their files are gone.
  if (photos.length > 0) {
    // The evidence id fills `uri` as well, so that value cannot be opened as a file on the phone.
    const sent = photos.map((evidenceId): LucrarePhoto => ({ uri: evidenceId, evidenceId, state: 'ready' }));
    await enter('photos', sent);
  }
  return formOnPage(refused.subject, REPORT_EVENT);
}

/** Into a form that has a store of its own. */
function into<Draft>(
  drafts: { refill(owner: CompleteSessionOwner, written: Partial<Draft>, meant: Meant): Promise<void> },
  form: string,
  writtenOf: (payload: PlainRecord) => Partial<Draft>,
): Kind['reopen'] {
  // `writtenOf` runs before anything is awaited, so a payload it cannot convert rejects here while
  // the draft is still untouched. The store is given the owner but no subject, and `form` is a
  // fixed address, unlike the machine forms below.
  return async (refused) => {
    const { companyId, workerId, payload } = refused;
    await drafts.refill({ companyId, workerId }, writtenOf(payload), await meantByRefused(refused));
    return form;
  };
}

/** Those that he left out are as in an empty form. */
const texts = <Name extends string>(payload: PlainRecord, ...names: Name[]) =>
  Object.fromEntries(
    names.flatMap((name) => (payload[name] === undefined ? [] : [[name, toText(payload[name])]])),
  ) as Partial<Record<Name, string>>;

/** Into a form on the page of its machine. */
function intoMachine<Form extends keyof MachineForms>(
  form: Form,
  writtenOf: (payload: PlainRecord) => Partial<MachineForms[Form]>,
): Kind['reopen'] {
  return async (refused) => {
    const { companyId, workerId, subject, payload } = refused;
    // Has to come before the form values, because its checked `taskId` replaces the one in the
    // payload. Otherwise `equipment_usage`, which copies the task into its form, would bring back
    // a task that `meantByRefused` has dropped.
    const meant = await meantByRefused(refused);
    // Later spreads win: the empty form supplies what `writtenOf` leaves out. A key present with
    // the value undefined would still blank the empty form's value, which is why `texts` omits
    // such keys.
    const written = { ...EMPTY_MACHINE_FORMS[form], ...writtenOf({ ...payload, taskId: meant.taskId }) };
    await enterUnlessBegun({ companyId, workerId, form, subject: subject.subjectId }, written, meant);
    return formOnPage(subject, form);
  };
}

/**
 * Turns a number into form text with a decimal comma, 5.5 into "5,5". Null and undefined count as
 * empty text.
 */
const amount = (value: unknown) => toText(value ?? '').replace('.', ',');

/**
 * Takes the UTC date, which is right for an instant at noon: noon in Romania is 9:00 or 10:00 UTC
 * on the same day. Midnight in Romania would give the day before. An undefined value makes
 * `toISOString` throw, which rejects the reopening before the draft is written.
 */
const dayOf = (noon: unknown) => new Date(noon as number).toISOString().slice(0, 10);

/** Each way in has a draft of its own. */
const problems = {
  // The issue store's key also has an entry project and an entry category. Refused problems go
  // under no project and 'other', whatever category the payload names, so a reader must load with
  // that same key to find them.
  refill: (owner: CompleteSessionOwner, written: Partial<FieldIssueDraft>, meant: Meant) =>
    fieldIssueDraftService.refill({ ...owner, entryProjectId: null, entryCategory: 'other' }, written, meant),
};

/**
 * Gives Romanian wall time as two texts, with only the minutes padded: five past eight becomes "8"
 * and "05". A time that was not claimed gives `NO_TIME`.
 */
function clockFields(instant: number | undefined): HoursAndMinutes {
  if (instant === undefined) return NO_TIME;
  const { hours, minutes } = toRomaniaWallTime(instant);
  return { hours: String(hours), minutes: String(minutes).padStart(2, '0') };
}

/**
 * The draft is kept under the refused operation's id, so two refused disputes do not share one.
 * The address carries the same id in `corrects`.
 */
const reopenDispute: Kind['reopen'] = async (refused) => {
  const { companyId, workerId, operationId: subject, payload } = refused;
  const dispute = payload as unknown as DisputeSubmission;
  // Rounding to whole minutes before splitting keeps the minutes below 60: 7.75 hours is 465
  // minutes, so 7 and 45, and 7.999 hours rounds to 480, so 8 and 0. A missing claim counts as 0
  // and becomes `NO_TIME`.
  const minutes = Math.round((dispute.claimedHours ?? 0) * 60);
  const written: DisputeFields = {
    ...emptyDisputeFields(dispute.date, dispute.message),
    ...{ type: dispute.type, claimedProjectId: dispute.claimedProjectId ?? null },
    duration: minutes > 0 ? { hours: String(Math.floor(minutes / 60)), minutes: String(minutes % 60) } : NO_TIME,
    ...{ arrival: clockFields(dispute.claimedCheckIn), departure: clockFields(dispute.claimedCheckOut) },
  };
  await enterUnlessBegun({ companyId, workerId, form: 'dispute', subject }, written, await meantByRefused(refused));
  return `/contestatii?corrects=${encodeURIComponent(subject)}`;
};

/**
 * Most keys are action types, but `REPORT_EVENT` and `STEPS_EVENT` are event types of a task
 * event; `kindOf` knows which to look up. Categories, severities, weather and urgencies are
 * searched for in the current lists, so a value that is no longer offered becomes undefined
 * instead of reaching the form.
 */
export const KINDS: Readonly<Record<string, Kind>> = {
  issue_report: {
    name: 'Problemă',
    reopen: into<FieldIssueDraft>(problems, '/teren-problema', (payload) => ({
      ...texts(payload, 'title', 'description', 'location'),
      category: ISSUE_CATEGORIES.find((category) => category === payload.category),
      severity: ISSUE_SEVERITIES.find((severity) => severity === payload.severity),
      blocksWork: payload.blocksWork === true,
    })),
  },
  daily_log_create: {
    name: 'Înregistrare în jurnal',
    reopen: into<JournalDraft>(journalDraftService, '/(tabs)/daily-log?open=entry', (payload) => ({
      ...texts(payload, 'temperature', 'notes', 'workDescription', 'issues'),
      weather: JOURNAL_WEATHER.find((weather) => weather === payload.weather),
    })),
  },
  material_request: {
    name: 'Cerere de materiale',
    reopen: into<MaterialRequestDraft>(materialRequestDraftService, '/materiale?open=request', (payload) => ({
      // The catalogue may know the material no more.
      ...texts(payload, 'materialName', 'quantity', 'unit', 'notes'),
      urgency: URGENCIES.find((urgency) => urgency === payload.urgency),
    })),
  },
  material_consumption: {
    name: 'Am folosit material',
    reopen: into<MaterialDraft>(materialUseDraftService, '/materiale?open=use', (payload) => ({
      // The stock knows its material by the catalogue alone.
      ...texts(payload, 'materialId', 'materialName', 'unit'),
      quantity: formatQuantityMilli(toCount(payload.quantityMilli)),
    })),
  },
  leave_request: {
    name: 'Cerere de concediu',
    days: (payload) => periodText(payload as unknown as LeavePeriod),
    reopen: into<LeaveDraft>(leaveDraftService, '/concedii', (payload) => ({
      ...{ type: payload.type as LeaveType, startDate: dayOf(payload.startDate), endDate: dayOf(payload.endDate) },
      ...{ ...texts(payload, 'notes'), showNotes: payload.notes !== undefined },
    })),
  },
  dispute: {
    name: 'Contestație',
    days: ({ type, date }) => `${copy(disputeTypeLabel(type))} · ${formatWorkerDate(date as number)}`,
    reopen: reopenDispute,
  },
  equipment_usage: {
    name: 'Ore la utilaj',
    reopen: intoMachine('equipment_usage', (payload) => ({
      ...{ hours: amount(payload.hoursUsed), litres: amount(payload.fuelUsed) },
      ...{ ...texts(payload, 'notes'), taskId: textOrNull(payload.taskId) },
    })),
  },
  equipment_defect: {
    name: 'Defect la utilaj',
    reopen: intoMachine('equipment_defect', (payload) => texts(payload, 'reason')),
  },
  equipment_inspection: {
    name: 'Inspecție la utilaj',
    reopen: intoMachine<'equipment_inspection'>('equipment_inspection', (payload) => ({
      ...texts(payload, 'note'),
      verdict: payload.verdict === 'defective' ? 'defective' : 'functional',
    })),
  },
  equipment_custody: { name: 'Predare de utilaj' },
  [REPORT_EVENT]: { name: 'Raport de lucrare', reopen: reopenReport },
  [STEPS_EVENT]: { name: 'Pași bifați' },
};

/**
 * 'task_event' is not a key itself: its `eventType` decides. An unknown type, or a task event
 * without one, gives undefined, which callers have to handle.
 */
export const kindOf = ({ actionType, payload }: { actionType: string; payload: object }): Kind | undefined =>
  KINDS[actionType === 'task_event' ? String((payload as PlainRecord).eventType) : actionType];
