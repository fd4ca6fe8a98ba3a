import type { SyncStatusView } from '@/hooks/useSyncStatus';
import { copy } from '@/i18n';
import type { ToneName } from '@/theme/ink';
import type { IconName } from '../../Icon';
import { getSessionExpiryWarningState, shouldShowSyncStatusBar } from '../../syncStatus/syncStatusBarRules';

export interface SyncBarState {
  /** Also what the bar is called while it covers part of a screen. */
  id: string;
  tone: ToneName;
  icon: IconName;
  text: string;
  /** What a press does, and says that it does; only while there is internet and nothing is being sent. */
  press?: { hint: string; action: 'refreshSession' | 'openReview' };
}

/** What the worker has to know at the top of a screen; null while all is well. */
export function syncBarState(
  { isOnline, offlineV2NeedsReviewCount }: Pick<SyncStatusView, 'isOnline' | 'offlineV2NeedsReviewCount'>,
  sessionExpiresAt: number | null,
): SyncBarState | null {
  const { show, critical, daysRemaining: count } = getSessionExpiryWarningState(sessionExpiresAt);
  const reviews = Math.max(0, offlineV2NeedsReviewCount ?? 0);
  if (reviews === 0 && !shouldShowSyncStatusBar({ isOnline, hasSessionWarning: show })) return null;

  const days = count === 1 ? copy('{{count}} zi', { count }) : copy('{{count}} zile', { count });
  const offlineText = copy('Sesiunea expira in {{days}}. Conecteaza-te la internet', { days });
  const renew = { hint: copy('Apasă pentru reînnoire'), action: 'refreshSession' } as const;
  if (critical) {
    return {
      id: 'sync_status_session_expiry_critical',
      tone: 'red',
      icon: 'alert-circle',
      text: isOnline ? copy('Te deconectezi azi — reconectează-te acum') : offlineText,
      press: renew,
    };
  }
  if (reviews > 0) {
    return {
      id: 'sync_status_attendance_review',
      tone: 'amber',
      icon: 'alert-circle',
      text:
        reviews === 1
          ? copy('Pontaj necesită verificare')
          : copy('{{count}} pontaje necesită verificare', { count: reviews }),
      press: { hint: copy('Apasă pentru verificare'), action: 'openReview' },
    };
  }
  if (show) {
    return {
      id: 'sync_status_session_expiry_warning',
      tone: 'amber',
      icon: 'alert-circle',
      text: isOnline ? copy('Sesiunea expira in {{days}}', { days }) : offlineText,
      press: renew,
    };
  }
  return { id: 'sync_status_offline', tone: 'ink', icon: 'cloud-offline-outline', text: copy('Fără internet') };
}
