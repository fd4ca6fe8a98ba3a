import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { loadMachines } from '@/services/fieldWork/machines/siteMachines';

/** Read also on the way back from a machine, which the chief may just have changed. */
export function useSiteMachines() {
  const { session } = useWorkerSession();
  return useRead(JSON.stringify(session), () => loadMachines(session), { isPaused: !useIsScreenFocused() });
}
