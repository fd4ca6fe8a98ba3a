import { singleFlight } from '@/utils/async';
import { timers } from '@/utils/time';
import { getNativeAttendanceOutboxRows } from './nativeRoad';
import type { OfflineSyncService } from './offlineSyncService';

const LOOK_EVERY_MS = 2000;
const MOST_ROWS = 25;

/** The core wakes nobody for a new row while its last background run, which may be this pass, is not over. */
function watchCore(onNewRow: () => void): () => void {
  const seen = new Set<string>();
  const look = singleFlight(async () => {
    const known = seen.size;
    for (const { outboxId } of await getNativeAttendanceOutboxRows(MOST_ROWS)) seen.add(outboxId);
    if (seen.size > known) onNewRow();
  });
  const timer = timers.setInterval(() => look().catch(() => undefined), LOOK_EVERY_MS);
  return () => timers.clearInterval(timer);
}

/**
 * A pass holds the lock while it waits for its evidence, and the sync that a check-out asks for meanwhile is refused.
 * So the pass sends such attendance itself, beside the evidence and one sending at a time, and ends after both.
 */
export async function lettingAttendanceBy(
  engine: OfflineSyncService,
  sendEvidence: () => Promise<void>,
  sendAttendance: () => Promise<void>,
): Promise<void> {
  const pass = engine.syncPassNumber;
  let sending = Promise.resolve();
  let isQueued = false;
  const ask = () => {
    if (isQueued) return;
    isQueued = true;
    sending = sending.then(() => {
      isQueued = false;
      return pass === engine.syncPassNumber ? sendAttendance() : undefined;
    });
    // A failure is the pass's, which hears of it when the evidence is over.
    sending.catch(() => undefined);
  };
  engine.sendLateAttendance = ask;
  const stopWatching = watchCore(() => engine.sendLateAttendance?.());
  try {
    await sendEvidence();
  } finally {
    stopWatching();
    if (engine.sendLateAttendance === ask) engine.sendLateAttendance = null;
  }
  await sending;
}
