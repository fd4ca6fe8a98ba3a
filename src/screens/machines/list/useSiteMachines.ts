import { useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { loadMachines, type SiteMachineList } from '@/services/fieldWork/machines/siteMachines';
import { SessionLeft } from '@/services/foundation/callAs';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import type { CapturedSession } from '@/store/signedIn';

type Machines = SiteMachineList | 'loading' | 'offline' | 'forbidden' | 'unavailable';

async function readMachines(session: CapturedSession): Promise<Machines> {
  if (!(await phoneIsOnline())) return 'offline';
  try {
    const answer = await loadMachines(session);
    return answer.kind === 'ready' ? answer : 'forbidden';
  } catch (error) {
    return error instanceof SessionLeft ? 'forbidden' : 'unavailable';
  }
}

export function useSiteMachines(): { machines: Machines; retry(): void } {
  const { session } = useWorkerSession();
  const [read, setRead] = useState<{ session: CapturedSession; machines: Machines } | null>(null);
  const reads = useRef(0);
  const load = useCallback(async () => {
    const turn = ++reads.current;
    const machines = await readMachines(session);
    if (turn === reads.current) setRead({ session, machines });
  }, [session]);
  // Also on the way back from a machine, which the chief may just have changed.
  useFocusEffect(useCallback(() => void load(), [load]));

  return {
    machines: read?.session === session ? read.machines : 'loading',
    retry() {
      setRead(null);
      void load();
    },
  };
}
