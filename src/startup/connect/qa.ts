import { undoLeftovers } from '@/services/qa/scenarios';
import { onSessionOwnerChange } from '@/store/authStore';

/** What a scenario left in a process that was killed goes at the latest when its worker comes back. */
export function connectQa(): void {
  onSessionOwnerChange((owner) => {
    if (owner) undoLeftovers().catch(() => undefined);
  });
}
