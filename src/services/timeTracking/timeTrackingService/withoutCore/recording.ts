import { crypto } from '#platform/crypto';
import type { FallbackStepId } from '@/services/foundation/reliability/retryPolicies';
import { getSessionVersionGateMessage, useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import type { ActivitySummary } from '../partners';
import type { ActiveSession, CheckOutResult, GeoPoint, TimeEntry } from '../types';

/** How a check-in came about, under the names of the stored entry. */
export interface CheckInEvidence {
  source: string;
  policy_flag: string | null;
  policy_behavior: string | null;
  supervisor_review_required: boolean;
  manual_override: boolean;
  manual_photo_uri: string | null;
  gps_accuracy_at_checkin: number | null;
  missing_gps: boolean;
  location_unavailable_reason: string | null;
}

export interface NewCheckIn {
  localEntryId: string;
  companyId: string;
  workerId: string;
  projectId: string;
  checkInTs: number;
  /** Romania day, "YYYY-MM-DD". */
  dateKey: string;
  location: string | null;
  idempotencyKey: string;
  evidence: CheckInEvidence;
}

/** What a check-out adds to the visit. */
export interface Ending {
  companyId: string;
  checkOutTime: number;
  hoursWorked: number;
  location: GeoPoint | null;
  notes: string | null;
  activitySummary: ActivitySummary | null;
  leavesEndToOffice?: boolean;
}

export interface Recorded {
  fallbackStep: FallbackStepId;
  needsReview: boolean;
  fallbackReason?: string;
  operationId: string;
  /** By the visit's clock, or of a check-out that an earlier attempt had recorded already. */
  checkOutTime?: number;
}

/** With the entry where the visit is kept all the same. */
export type Refusal = Omit<CheckOutResult, 'success'> & { error: string };

/** Refusals that check-ins and check-outs share. The attendance screen recognises some of these words. */
export const FOREIGN_SESSION =
  'Sesiunea de autentificare nu corespunde pontajului local. Reîncarcă pontajul sau autentifică-te din nou.';
export const MISSING_COMPANY = 'Pontajul nu a fost salvat: firma sesiunii autentificate lipsește.';

/** What the worker is told while his version of the application may not record attendance any more. */
export function versionRefusal(): string | null {
  const { upgradeRequired, minimumVersion, upgradeMessage: message } = attempt(() => useAuthStore.getState()) ?? {};
  return upgradeRequired ? getSessionVersionGateMessage({ upgradeRequired, minimumVersion, message }) : null;
}

export function createIdempotencyKey(action: 'checkin' | 'checkout', workerId: string, at: number): string {
  return `${action}_${workerId}_${at}_${crypto.random().toString(36).slice(2, 10)}`;
}

/** The visit as screens show it. With its end, the place is that of the departure. */
export function toEntry(session: ActiveSession, ending?: Ending): TimeEntry {
  const { workerId, projectId, projectName, date, checkInTime, checkInLocation } = session;
  const { checkOutTime, hoursWorked = 0, location = checkInLocation, notes } = ending ?? {};
  return {
    id: entryIdOf(session),
    workerId,
    projectId,
    projectName,
    date,
    checkIn: new Date(checkInTime).toISOString(),
    ...(checkOutTime && { checkOut: new Date(checkOutTime).toISOString() }),
    hoursWorked,
    status: 'pending',
    ...(location && { location }),
    ...(notes && { notes }),
    isDirty: true,
  };
}

export function entryIdOf({ localEntryId, checkInTime }: ActiveSession): string {
  return localEntryId ?? `local-${checkInTime}`;
}
