import type { FieldAction } from '@/database/mobileAgentV1';
import { REPORT_EVENT, STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { reopenJournal, reopenMachine, reopenProblem } from '@/services/fieldWork/corrections';
import type { QueuedAction } from '@/services/fieldWork/outboxWords';
import type { LucrarePhoto } from '@/services/fieldWork/tasks/lucrarePhoto';
import { formatWorkHoursInput } from '@/services/fieldWork/tasks/workHours';
import { enterUnlessBegun } from '@/services/foundation/drafts/enteredDraft';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';

/** What a worker has handed in, as the phone keeps it. */
export type Entry = QueuedAction &
  Pick<FieldAction, 'companyId' | 'workerId' | 'operationId' | 'actionType' | 'subject' | 'payload' | 'occurredAt'>;

interface Kind {
  /** Begins its line in a list. */
  name: string;
  /**
   * Puts a refused one back into its form, and answers where that stands. What the worker has begun there goes first, and
   * is not written over.
   */
  reopen?(refused: Entry): Promise<string>;
}

const UNKNOWN_DAY = { pontajMinutes: null, confirmedMinutes: null, proposedMinutes: null };

async function reopenReport({ companyId, workerId, subject: { subjectId }, payload }: Entry): Promise<string> {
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

const KINDS: Readonly<Record<string, Kind>> = {
  issue_report: { name: 'Problemă', reopen: reopenProblem },
  daily_log_create: { name: 'Înregistrare în jurnal', reopen: reopenJournal },
  equipment_usage: { name: 'Ore la utilaj', reopen: reopenMachine('equipment_usage') },
  equipment_defect: { name: 'Defect la utilaj', reopen: reopenMachine('equipment_defect') },
  equipment_inspection: { name: 'Inspecție la utilaj', reopen: reopenMachine('equipment_inspection') },
  equipment_custody: { name: 'Predare de utilaj' },
  [REPORT_EVENT]: { name: 'Raport de lucrare', reopen: reopenReport },
  [STEPS_EVENT]: { name: 'Pași bifați' },
};

export const kindOf = ({ actionType, payload }: Pick<Entry, 'actionType' | 'payload'>): Kind | undefined =>
  KINDS[actionType === 'task_event' ? String(payload.eventType) : actionType];
