import type { CompleteSessionOwner } from '@/store/authStore';
import type { OfficeMoment, OfficePayload, OfficeTime } from '@/utils/time';

export const LEAVE_TYPES = ['CO', 'CM', 'CFP', 'CIC'] as const;
export type LeaveType = (typeof LEAVE_TYPES)[number];

export type DisputeType = 'missing_hours' | 'wrong_hours' | 'missing_entry' | 'wrong_project' | 'overtime_dispute';

export interface DisputeSubmission {
  projectId?: string;
  timeEntryId?: string;
  type: DisputeType;
  /** Any instant of the disputed day in Romania. */
  date: OfficeMoment;
  recordedHours?: number;
  message: string;
  claimedHours?: number;
  claimedProjectId?: string;
  claimedCheckIn?: OfficeMoment;
  claimedCheckOut?: OfficeMoment;
}

/** Both ends are noon UTC of their day. */
export interface LeavePeriod {
  type: string;
  startDate: number;
  endDate: number;
}

export interface LeaveRequestSubmission extends LeavePeriod {
  type: LeaveType;
  notes?: string;
}

export interface LeaveWithdrawalSubmission {
  absenceId: string;
  /** The revision that the worker saw. */
  expectedRevision: number;
}

export interface SubmissionPayloads {
  dispute: DisputeSubmission;
  leave_request: LeaveRequestSubmission;
  leave_withdrawal: LeaveWithdrawalSubmission;
  /** Only earlier versions of the application queued these. */
  material_request: Partial<
    Pick<OfficePayload, 'projectId' | 'materialName' | 'quantity' | 'unit' | 'urgency' | 'notes'>
  >;
}

export type SubmissionType = keyof SubmissionPayloads;

export interface PendingSubmission<Type extends SubmissionType = SubmissionType> {
  /** Also the operation id under which the backend hears of it, at every attempt. */
  id: string;
  type: Type;
  createdAt: OfficeTime;
  payload: SubmissionPayloads[Type];
  /** Items of earlier versions have none, and are never sent. */
  owner?: CompleteSessionOwner;
  /** What a withdrawal is about, to be shown while it waits. */
  leavePeriod?: LeavePeriod;
}

export interface SubmissionDrainResult {
  sent: number;
  /** Of that type, whoever owns them. */
  remaining: number;
}

/** Something is wrong with this one item: it stays queued, and says nothing about the next one. */
export class SubmissionRefusedError extends Error {}

export function itemsOfType<Type extends SubmissionType>(queue: readonly PendingSubmission[], type: Type) {
  return queue.filter((item): item is PendingSubmission<Type> => item.type === type);
}
