import type { FieldAction } from '@/database/mobileAgentV1';
import { REPORT_EVENT, STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { reopenJournal, reopenMachine, reopenProblem } from '@/services/fieldWork/corrections';
import { meantByRefused } from '@/services/fieldWork/meantByRefused';
import type { LucrarePhoto } from '@/services/fieldWork/tasks/lucrarePhoto';
import { formatWorkHoursInput } from '@/services/fieldWork/tasks/workHours';
import { enterUnlessBegun } from '@/services/foundation/drafts/enteredDraft';
import { materialRequestDraftService, URGENCIES } from '@/services/materials/drafts/requestDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';
import {
  type DisputeFields,
  emptyDisputeFields,
  type HoursAndMinutes,
  NO_TIME,
} from '@/services/submissions/disputeForm';
import { leaveDraftService } from '@/services/submissions/leaveDraftService';
import type { DisputeSubmission, LeaveRequestSubmission } from '@/services/submissions/types';
import { finiteOrNull, type PlainRecord, textOrNull, toCount, toText, trimmedOrNull } from '@/utils/plainData';
import { formatQuantityMilli } from '@/utils/quantity';
import { toRomaniaDateKey, toRomaniaWallTime } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';

/** What a worker has handed in. */
export type HandedIn = Pick<
  FieldAction,
  'companyId' | 'workerId' | 'operationId' | 'subject' | 'payload' | 'occurredAt' | 'lastErrorCode'
>;

interface Kind {
  /** Begins its line in a list. */
  name: string;
  /**
   * Puts a refused one back into its form, and answers where that stands. What the worker has begun there goes first, and
   * is not written over.
   */
  reopen?(refused: HandedIn): Promise<string>;
}

const UNKNOWN_DAY = { pontajMinutes: null, confirmedMinutes: null, proposedMinutes: null };

async function reopenReport({ companyId, workerId, subject: { subjectId }, payload }: HandedIn): Promise<string> {
  const enter = (form: string, value: unknown) =>
    enterUnlessBegun({ companyId, workerId, form, subject: subjectId }, value);
  const [note, minutes, hours] = [payload.note, payload.workMinutes, payload.actualHours];
  const text = finiteOrNull(minutes) === null ? String(hours ?? '') : formatWorkHoursInput(minutes as number);
  const photos = Array.isArray(payload.evidenceRefs) ? payload.evidenceRefs : [];
  if (trimmedOrNull(note)) await enter('task_note', note);
  if (text) {
    const typed = { text: text.replace('.', ','), day: hours === undefined ? UNKNOWN_DAY : null };
    await enter(`task_hours_${toRomaniaDateKey(phoneTime.now())}`, typed);
  }
  // The server has them: their files are gone.
  if (photos.length > 0) {
    const sent = photos.map((evidenceId): LucrarePhoto => ({ uri: evidenceId, evidenceId, state: 'ready' }));
    await enter('photos', sent);
  }
  return `/teren-detaliu?subjectType=task&subjectId=${encodeURIComponent(subjectId)}`;
}

const reopenRequest: Kind['reopen'] = async (refused) => {
  const { materialName = '', quantity = '', unit = 'buc', notes = '', urgency } = refused.payload;
  await materialRequestDraftService.refill(refused, {
    ...{ materialName: toText(materialName), quantity: toText(quantity), unit: toText(unit), notes: toText(notes) },
    urgency: URGENCIES.find((one) => one === urgency) ?? 'normal',
    meant: meantByRefused(refused),
  });
  return '/materiale?open=request';
};

const reopenUse: Kind['reopen'] = async (refused) => {
  const { materialId, materialName = '', quantityMilli, unit = 'buc' } = refused.payload;
  await materialUseDraftService.refill(refused, {
    // The stock knows its material by the catalogue alone.
    ...{ materialId: textOrNull(materialId), materialName: toText(materialName), unit: toText(unit) },
    quantity: formatQuantityMilli(toCount(quantityMilli)),
    meant: meantByRefused(refused),
  });
  return '/materiale?open=use';
};

const reopenLeave: Kind['reopen'] = async (refused) => {
  const { type, startDate, endDate, notes = '' } = refused.payload as unknown as LeaveRequestSubmission;
  const [first, last] = [startDate, endDate].map((noon) => new Date(noon).toISOString().slice(0, 10));
  const period = { startDate: first, endDate: last };
  await leaveDraftService.refill(refused, {
    ...{ type, ...period, notes, showNotes: notes !== '' },
    meant: meantByRefused(refused),
  });
  return '/concedii';
};

function clockFields(instant: number | undefined): HoursAndMinutes {
  if (instant === undefined) return NO_TIME;
  const { hours, minutes } = toRomaniaWallTime(instant);
  return { hours: String(hours), minutes: String(minutes).padStart(2, '0') };
}

const reopenDispute: Kind['reopen'] = async ({ companyId, workerId, operationId: subject, payload }) => {
  const dispute = payload as unknown as DisputeSubmission;
  const minutes = Math.round((dispute.claimedHours ?? 0) * 60);
  const written: DisputeFields = {
    ...emptyDisputeFields(dispute.date, dispute.message),
    ...{ type: dispute.type, claimedProjectId: dispute.claimedProjectId ?? null },
    duration: minutes > 0 ? { hours: String(Math.floor(minutes / 60)), minutes: String(minutes % 60) } : NO_TIME,
    ...{ arrival: clockFields(dispute.claimedCheckIn), departure: clockFields(dispute.claimedCheckOut) },
  };
  await enterUnlessBegun({ companyId, workerId, form: 'dispute', subject }, written);
  return `/contestatii?corrects=${encodeURIComponent(subject)}`;
};

const KINDS: Readonly<Record<string, Kind>> = {
  issue_report: { name: 'Problemă', reopen: reopenProblem },
  daily_log_create: { name: 'Înregistrare în jurnal', reopen: reopenJournal },
  equipment_usage: { name: 'Ore la utilaj', reopen: reopenMachine('equipment_usage') },
  equipment_defect: { name: 'Defect la utilaj', reopen: reopenMachine('equipment_defect') },
  equipment_inspection: { name: 'Inspecție la utilaj', reopen: reopenMachine('equipment_inspection') },
  equipment_custody: { name: 'Predare de utilaj' },
  material_request: { name: 'Cerere de materiale', reopen: reopenRequest },
  material_consumption: { name: 'Am folosit material', reopen: reopenUse },
  dispute: { name: 'Contestație', reopen: reopenDispute },
  leave_request: { name: 'Cerere de concediu', reopen: reopenLeave },
  [REPORT_EVENT]: { name: 'Raport de lucrare', reopen: reopenReport },
  [STEPS_EVENT]: { name: 'Pași bifați' },
};

export const kindOf = ({ actionType, payload }: { actionType: string; payload: object }): Kind | undefined =>
  KINDS[actionType === 'task_event' ? String((payload as PlainRecord).eventType) : actionType];
