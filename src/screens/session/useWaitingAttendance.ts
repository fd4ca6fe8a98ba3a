import { useCallback, useEffect, useState } from 'react';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { readWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import type { CompleteSessionOwner, WaitingAttendance } from '@/store/authStore';
import { isSignedIn } from '@/store/signedIn';

const NOTHING: WaitingAttendance = { visit: null, isUnsent: false };

/** What of this worker's attendance waits on the phone. It can be sent only while he is signed in. */
export function useWaitingAttendance(owner: CompleteSessionOwner | null, known = NOTHING) {
  const isOnline = usePhoneIsOnline();
  const [waiting, setWaiting] = useState(known);
  const [sending, setSending] = useState<'running' | 'failed' | null>(null);

  /** Answers whether all of it has left the phone. */
  const read = useCallback(async () => {
    const found = owner && (await readWaitingAttendance(owner).catch(() => null));
    // What cannot be read now may have come since.
    setWaiting((last) => found ?? { ...last, isUnsent: last.isUnsent || null });
    return found?.isUnsent === false;
  }, [owner]);
  useEffect(() => offlineSyncService.subscribe(() => void read()), [read]);

  const send = async () => {
    setSending('running');
    await offlineSyncService.startAndForceSync();
    setSending((await read()) ? null : 'failed');
  };
  return { ...waiting, read, canSend: waiting.isUnsent === true && isOnline && isSignedIn(owner), sending, send };
}
