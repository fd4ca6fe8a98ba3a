import { useEffect } from 'react';
import { type AppStateName, appState } from '#platform/appState';
import { forgetIssues, remindOfIssues } from '@/services/autoTracking/trackingHealthReminderService/notices';
import { createChain } from '@/utils/async';

const inTurn = createChain();

/** Before he has been on the tabs nothing else runs that would tell him that his phone does not record him. */
export function useSetupReminder(isUnfinished: boolean): void {
  useEffect(() => {
    if (!isUnfinished) return;
    const follow = (state: AppStateName) => {
      inTurn(state === 'active' ? forgetIssues : remindOfIssues).catch((error) =>
        console.warn('[Permissions] The reminder could not be changed:', error),
      );
    };
    follow(appState.current());
    return appState.subscribe(follow);
  }, [isUnfinished]);
}
