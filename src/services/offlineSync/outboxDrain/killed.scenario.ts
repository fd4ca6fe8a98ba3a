import { phone } from '@simulator/testing/phone';
import { useAuthStore } from '@/store/authStore';
import { OfflineSyncService } from '../offlineSyncService';
import { HOUR, outboxRows, recordVisit } from '../testing/visits';

function startEngine(): OfflineSyncService {
  const engine = new OfflineSyncService();
  const nothing = async () => undefined;
  return Object.assign(engine, {
    updatePendingCounts: nothing,
    notifyOfflineV2NeedsReview: nothing,
    replayOfflineV2DeadLetter: async () => 0,
  });
}

/** Dies right before one of the changes that the sending makes to the ledger. */
export async function sendAndDie(link: string, checkIn: number, changesBefore: number) {
  await useAuthStore.getState().loginWithToken(link);
  const workerId = useAuthStore.getState().workerId!;
  await recordVisit({ workerId, checkIn, checkOut: checkIn + HOUR });
  phone.storage.setFaults([{ store: 'databases', operation: 'write', after: changesBefore, effect: 'die' }]);
  return startEngine().pushOfflineV2Outbox();
}

/** The next start, and the passes after it. */
export async function sendTheRest() {
  await useAuthStore.getState().loadStoredAuth();
  await phone.time.advance(HOUR);
  const engine = startEngine();
  await engine.replayInterruptedOfflineV2Operations('initialize');
  for (let pass = 0; pass < 3; pass += 1) {
    await engine.pushOfflineV2Outbox();
    await phone.time.advance(HOUR);
  }
  return (await outboxRows()).map(({ state }) => state);
}
