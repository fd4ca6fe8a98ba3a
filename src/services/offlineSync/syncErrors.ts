import { isRecord, type PlainRecord, toText } from '@/utils/plainData';

export type CheckInConflictCode = 'checkin_already_active_same_project' | 'checkin_already_active_other_project';

export interface CheckInConflictInfo {
  code: CheckInConflictCode;
  kind: 'same_project' | 'other_project';
  message: string;
  activeProjectId?: string;
  activeProjectName?: string;
  activeEntryId?: string;
  activeCheckInTs?: number;
}

const KINDS: Record<CheckInConflictCode, CheckInConflictInfo['kind']> = {
  checkin_already_active_same_project: 'same_project',
  checkin_already_active_other_project: 'other_project',
};

/** Older backends name the conflict only in the message, in either language. The first phrase found decides. */
const PHRASES: readonly [phrase: string, code: CheckInConflictCode][] = [
  ['checkin_already_active_same_project', 'checkin_already_active_same_project'],
  ['ești deja pontat aici', 'checkin_already_active_same_project'],
  ['esti deja pontat aici', 'checkin_already_active_same_project'],
  ['already checked in today', 'checkin_already_active_same_project'],
  ['already checked in here', 'checkin_already_active_same_project'],
  ['checkin_already_active_other_project', 'checkin_already_active_other_project'],
  ['ai deja un check-in activ la alt proiect', 'checkin_already_active_other_project'],
  ['ai deja un check in activ la alt proiect', 'checkin_already_active_other_project'],
  ['aveți deja un check-in activ la alt proiect', 'checkin_already_active_other_project'],
  ['aveti deja un check-in activ la alt proiect', 'checkin_already_active_other_project'],
  ['already active on another project', 'checkin_already_active_other_project'],
  ['already active on a different project', 'checkin_already_active_other_project'],
];

/** What the backend's application errors carry beside their message. */
function payloadOf(error: unknown): PlainRecord {
  return isRecord(error) && isRecord(error.data) ? error.data : {};
}

function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined;
}

export function extractSyncErrorMessage(error: unknown): string {
  if (typeof error === 'string') return error;
  const own = error instanceof Error ? filledText(error.message) : undefined;
  return own ?? filledText(payloadOf(error).message) ?? toText(error);
}

function findConflictCode(payload: PlainRecord, message: string): CheckInConflictCode | undefined {
  if (typeof payload.code === 'string' && Object.hasOwn(KINDS, payload.code)) {
    return payload.code as CheckInConflictCode;
  }
  const text = message.toLowerCase();
  return PHRASES.find(([phrase]) => text.includes(phrase))?.[1];
}

/** The backend's refusal of a check-in because the worker already has an open one; null for any other error. */
export function extractCheckInConflictInfo(error: unknown): CheckInConflictInfo | null {
  const payload = payloadOf(error);
  const message = extractSyncErrorMessage(error);
  const code = findConflictCode(payload, message);
  if (!code) return null;
  const { activeCheckInTs } = payload;
  return {
    code,
    kind: KINDS[code],
    message,
    activeProjectId: filledText(payload.activeProjectId),
    activeProjectName: filledText(payload.activeProjectName),
    activeEntryId: filledText(payload.activeEntryId),
    activeCheckInTs:
      typeof activeCheckInTs === 'number' && Number.isFinite(activeCheckInTs) ? activeCheckInTs : undefined,
  };
}
