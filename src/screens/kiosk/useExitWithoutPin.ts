import { useState } from 'react';
import { phoneSettings } from '#platform/phoneSettings';
import { goBack } from '@/components/goBack';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { leaveKiosk } from '@/services/kiosk/gate';
import { kioskService } from '@/services/kiosk/kioskService';

export const leaveForAccount = () =>
  leaveKiosk(
    goBack,
    kioskService.getActiveSessions().map(({ workerName }) => workerName),
  );

/**
 * For a manager whose PIN cannot be had: the phone's own lock says that it is she. Where the kiosk knows no PIN of hers
 * either, a phone without a lock keeps her account closed, and can only sign her out.
 */
export function useExitWithoutPin() {
  const [isAskedToSignOut, setAskedToSignOut] = useState(false);
  const { run } = useOneAtATime();
  const exitByLock = async () => {
    // A question that failed says nothing of the lock.
    const answer = await run(() => phoneSettings.askForLock().catch(() => 'refused'));
    if (answer === 'opened') await leaveForAccount();
    return answer;
  };
  const exit = async () => {
    if ((await exitByLock()) === 'none') setAskedToSignOut(true);
  };
  return { exit, exitByLock, isAskedToSignOut, closeQuestion: () => setAskedToSignOut(false) };
}
