import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { type Read, useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { loadMachines } from '@/services/fieldWork/machines/siteMachines';
import { SessionLeft } from '@/services/foundation/callAs';

export type SiteMachines = Awaited<ReturnType<typeof loadMachines>>;

/** Read also on the way back from a machine, which the chief may just have changed. */
export function useSiteMachines(): Read<SiteMachines> {
  const { session } = useWorkerSession();
  const read = () =>
    loadMachines(session).catch((error): SiteMachines => {
      if (error instanceof SessionLeft) return { kind: 'forbidden' };
      throw error;
    });
  return useRead(JSON.stringify(session), read, { isPaused: !useIsScreenFocused() });
}
