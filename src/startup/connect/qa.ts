import { registerOfflineSyncPartners } from '@/services/offlineSync/partners';
import { undoLeftovers } from '@/services/qa/scenarios';
import { onSessionOwnerChange } from '@/store/authStore';

/** What a scenario left in a process that was killed goes before attendance is sent, and when its worker comes back. */
export function connectQa(): void {
  registerOfflineSyncPartners({ removeInventedVisits: undoLeftovers });
  onSessionOwnerChange((owner) => {
    if (owner) undoLeftovers().catch(() => undefined);
  });
}
