/*
 * Reads the machines and the waiting commands for the signed-in session, both paused while the
 * screen is out of focus.
 */
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { siteMachinePendingCommands } from '@/services/fieldWork/machines/pendingCommands';
import { loadMachines } from '@/services/fieldWork/machines/siteMachines';
import { isCompleteOwner } from '@/store/authStore';

/** Read also on the way back from a machine, which the chief may just have changed. */
export function useSiteMachines() {
  const { session } = useWorkerSession();
  // The serialized session is the key of both reads, so they are tied to its content and not to
  // the object's identity.
  const key = JSON.stringify(session);
  const isPaused = !useIsScreenFocused();
  const machines = useRead(key, () => loadMachines(session), { isPaused });
  // Without a complete owner the store is not asked and the list is simply empty.
  const waiting = useRead(key, async () => (isCompleteOwner(session) ? siteMachinePendingCommands.list(session) : []), {
    isPaused,
  });
  return { machines, waiting: waiting.answer };
}
