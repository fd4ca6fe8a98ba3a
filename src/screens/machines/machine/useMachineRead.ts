import { useCallback, useEffect, useRef, useState } from 'react';
import { loadMachine, type SiteMachine } from '@/services/fieldWork/machines/siteMachines';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import type { OwnToken } from './useOwnToken';

interface MachineRead {
  state: 'loading' | 'ready' | 'offline' | 'forbidden' | 'error';
  /** The one last read: it still names the people of a waiting command. */
  machine: SiteMachine | null;
}

const FORBIDDEN: MachineRead = { state: 'forbidden', machine: null };

async function readMachine(sessionToken: string, equipmentId: string): Promise<Partial<MachineRead>> {
  if (!(await phoneIsOnline())) return { state: 'offline' };
  try {
    const answer = await loadMachine(sessionToken, equipmentId);
    if (answer.kind !== 'ready') return FORBIDDEN;
    const { machine } = answer;
    return machine.equipmentId === equipmentId ? { state: 'ready', machine } : { state: 'error', machine: null };
  } catch {
    return { state: 'error' };
  }
}

export function useMachineRead(equipmentId: string, sessionToken: string, ownToken: OwnToken) {
  const [read, setRead] = useState<MachineRead>({ state: 'loading', machine: null });
  const reads = useRef(0);
  const reload = useCallback(async () => {
    const turn = ++reads.current;
    const token = ownToken();
    const change = token ? await readMachine(token, equipmentId) : FORBIDDEN;
    if (turn === reads.current && token === ownToken()) setRead((last) => ({ ...last, ...change }));
  }, [equipmentId, ownToken]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer to the token before is dropped
  useEffect(() => void reload(), [reload, sessionToken]);

  return {
    ...read,
    reload,
    retry(): void {
      setRead((last) => ({ ...last, state: 'loading' }));
      void reload();
    },
    forbid: () => setRead(FORBIDDEN),
  };
}
