import { useState } from 'react';
import { phoneSettings } from '#platform/phoneSettings';
import { goBack } from '@/components/goBack';
import { leaveKiosk } from '@/services/kiosk/gate';

/**
 * For a manager whose PIN the kiosk does not know: the phone's own lock says that it is she. A phone without one keeps
 * her account closed, and can only sign her out.
 */
export function useExitWithoutPin() {
  const [isAskedToSignOut, setAskedToSignOut] = useState(false);
  const exit = async () => {
    const answer = await phoneSettings.askForLock().catch(() => 'none');
    if (answer === 'opened') await leaveKiosk(goBack);
    else if (answer === 'none') setAskedToSignOut(true);
  };
  return { exit, isAskedToSignOut, closeQuestion: () => setAskedToSignOut(false) };
}
