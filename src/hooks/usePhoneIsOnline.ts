import { useEffect, useState } from 'react';
import { network } from '#platform/network';
import { saysOffline } from '@/services/foundation/phoneOnline';

/** False only while the phone says that it is offline. `useIsOnline` is stricter: it wants to know that it is not. */
export function usePhoneIsOnline(): boolean {
  const [isOnline, setOnline] = useState(true);
  useEffect(() => network.subscribe((state) => setOnline(!saysOffline(state))), []);
  return isOnline;
}
