import { useState } from 'react';
import { phoneSettings } from '#platform/phoneSettings';
import { goBack } from '@/components/goBack';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { leaveKiosk } from '@/services/kiosk/gate';

/**
 * For a manager whose PIN the kiosk does not know: the phone's own lock says that it is she. A phone without one keeps
 * her account closed, and can only sign her out.
 */
export function useExitWithoutPin() {
  const [isAskedToSignOut, setAskedToSignOut] = useState(false);
  const { run } = useOneAtATime();
  const exit = async () => {
    const answer = await run(() => phoneSettings.askForLock().catch(() => 'none'));
    if (answer === 'opened') await leaveKiosk(goBack);
    else if (answer === 'none') setAskedToSignOut(true);
  };
  return { exit, isAskedToSignOut, closeQuestion: () => setAskedToSignOut(false) };
}
