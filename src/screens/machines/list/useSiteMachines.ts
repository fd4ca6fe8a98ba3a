import { useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';
import { loadMachines, type SiteMachineList } from '@/services/fieldWork/machines/siteMachines';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';

type Machines = SiteMachineList | 'loading' | 'offline' | 'forbidden' | 'unavailable';

async function readMachines(sessionToken: string): Promise<Machines> {
  if (!(await phoneIsOnline())) return 'offline';
  try {
    const answer = await loadMachines(sessionToken);
    return answer.kind === 'ready' ? answer : 'forbidden';
  } catch {
    return 'unavailable';
  }
}

export function useSiteMachines(sessionToken: string | null): { machines: Machines; retry(): void } {
  const [read, setRead] = useState<{ sessionToken: string; machines: Machines } | null>(null);
  const reads = useRef(0);
  const load = useCallback(async () => {
    const turn = ++reads.current;
    if (!sessionToken) return;
    const machines = await readMachines(sessionToken);
    if (turn === reads.current) setRead({ sessionToken, machines });
  }, [sessionToken]);
  // Also on the way back from a machine, which the chief may just have changed.
  useFocusEffect(useCallback(() => void load(), [load]));

  const ownMachines = read?.sessionToken === sessionToken ? read.machines : 'loading';
  return {
    machines: sessionToken ? ownMachines : 'forbidden',
    retry() {
      setRead(null);
      void load();
    },
  };
}
