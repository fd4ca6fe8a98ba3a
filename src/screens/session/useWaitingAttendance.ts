import { useCallback, useEffect, useState } from 'react';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { listWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import { type CompleteSessionOwner, isSameOwner, type WaitingAttendance } from '@/store/authStore';
import { isSignedIn } from '@/store/signedIn';

type Found = Pick<WaitingAttendance, 'visit' | 'isUnsent'>;

const NOTHING: Found = { visit: null, isUnsent: false };

/** What of this worker's attendance waits on the phone. It can be sent only while he is signed in. */
export function useWaitingAttendance(owner: CompleteSessionOwner) {
  const isOnline = usePhoneIsOnline();
  const [found, setFound] = useState<Found | null>(null);
  const [sending, setSending] = useState<'running' | 'failed' | null>(null);

  /** Answers whether all of it has left the phone. */
  const read = useCallback(async () => {
    const waiting = await listWaitingAttendance().catch(() => null);
    const his = waiting && (waiting.find((one) => isSameOwner(one, owner)) ?? NOTHING);
    setFound((known) => his ?? known ?? NOTHING);
    return his?.isUnsent === false;
  }, [owner]);
  useEffect(() => {
    void read();
    return offlineSyncService.subscribe(() => void read());
  }, [read]);

  const send = async () => {
    setSending('running');
    await offlineSyncService.forceSync();
    setSending((await read()) ? null : 'failed');
  };
  return { ...(found ?? NOTHING), isKnown: found !== null, canSend: isOnline && isSignedIn(owner), sending, send };
}
