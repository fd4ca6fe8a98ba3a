/*
 * Reads one machine from the server and keeps the result as a state with the machine beside it.
 * readMachine returns only the fields that change, and the hook lays them over the last read, so a
 * lost connection keeps the machine in view while lost access removes it. A new machine or session
 * starts a new read by itself.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { loadMachine, type SiteMachine } from '@/services/fieldWork/machines/siteMachines';
import { SessionLeft } from '@/services/foundation/callAs';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import type { CapturedSession } from '@/store/signedIn';

interface MachineRead {
  state: 'loading' | 'ready' | 'offline' | 'forbidden' | 'error';
  /** The one last read: it still names the people of a waiting command. */
  machine: SiteMachine | null;
}

const FORBIDDEN: MachineRead = { state: 'forbidden', machine: null };

async function readMachine(session: CapturedSession, equipmentId: string): Promise<Partial<MachineRead>> {
  if (!(await phoneIsOnline())) return { state: 'offline' };
  try {
    const answer = await loadMachine(session, equipmentId);
    if (answer.kind !== 'ready') return FORBIDDEN;
    const { machine } = answer;
    // An answer about another machine is an error and also clears the one held.
    return machine.equipmentId === equipmentId ? { state: 'ready', machine } : { state: 'error', machine: null };
  } catch (error) {
    // Here machine is left out on purpose: the merge then keeps the last one.
    return error instanceof SessionLeft ? FORBIDDEN : { state: 'error' };
  }
}

export function useMachineRead(equipmentId: string, session: CapturedSession) {
  const [read, setRead] = useState<MachineRead>({ state: 'loading', machine: null });
  const reads = useRef(0);
  const reload = useCallback(async () => {
    const turn = ++reads.current;
    const change = await readMachine(session, equipmentId);
    // Reads can overlap. If read 1 ends after read 2 has begun, its turn no longer matches and its
    // answer is dropped.
    if (turn === reads.current) setRead((last) => ({ ...last, ...change }));
  }, [equipmentId, session]);
  useEffect(() => void reload(), [reload]);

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
