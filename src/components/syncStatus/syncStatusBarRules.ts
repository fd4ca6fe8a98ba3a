import { type OfficeMoment, officeTime } from '@/utils/time';

const DAY_MS = 86_400_000;

export interface SessionExpiryWarningState {
  show: boolean;
  /** The last day. */
  critical: boolean;
  /** 0 when there is no valid session. */
  daysRemaining: number;
}

export function getSessionExpiryWarningState(
  expiresAt: number | null | undefined,
  now: OfficeMoment = officeTime.now(),
  windowDays = 7,
): SessionExpiryWarningState {
  const remaining = expiresAt && Number.isFinite(expiresAt) ? expiresAt - now : 0;
  const daysRemaining = Math.max(0, Math.ceil(remaining / DAY_MS));
  const show = daysRemaining > 0 && daysRemaining <= windowDays;
  return { show, critical: show && daysRemaining === 1, daysRemaining };
}

/** Work that waits on the phone is no news while it can be sent. */
export function shouldShowSyncStatusBar({
  isOnline,
  hasSessionWarning,
}: {
  isOnline?: boolean;
  hasSessionWarning?: boolean;
}): boolean {
  return hasSessionWarning === true || isOnline !== true;
}
