/*
 * Runs a short polling loop that moves native attendance records into the local ledger and tells
 * whether the newest open visit changed meanwhile. That visit is reduced to a fingerprint, taken
 * before the loop and compared after each pass; the first difference ends the loop. The
 * fingerprint function is exported, so that a caller can check whether its own session is the
 * stalled one.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { sleep } from '@/utils/timeLimit';
import { listOfflineV2OpenEntries } from './ledger';
import { requestNativeStartupRecovery } from './nativeCommands';
import { mapOfflineV2EntryToActiveSession } from './sessions';

const MAX_PASSES = 3;
const MAX_ROWS = 25;
const PAUSE_MS = 250;

export interface StartupMaterializationOutcome {
  /** Names the open visit that did not move in all passes: an ongoing shift, or one whose end does not come through. */
  stalledFingerprint: string | null;
  recoveryRequested: boolean;
}

/** Lets what the native core has recorded reach the ledger, before anybody judges by it. */
export async function materializeNativeOutboxIfNeeded(workerId: string | null): Promise<StartupMaterializationOutcome> {
  const outcome: StartupMaterializationOutcome = { stalledFingerprint: null, recoveryRequested: false };
  if (!isOfflineV2Enabled()) return outcome;
  const before = await readNewestFingerprint(workerId);
  for (let pass = 1; ; pass += 1) {
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(MAX_ROWS).catch(() => undefined);
    // With no open visit beforehand there is no change to wait for, so one pass is enough.
    if (!before || (await readNewestFingerprint(workerId)) !== before) return outcome;
    // Tested before the pause: three passes contain two pauses, 500 ms in all, and one recovery
    // request after the first.
    if (pass === MAX_PASSES) return { ...outcome, stalledFingerprint: before };
    if (!outcome.recoveryRequested) {
      await requestNativeStartupRecovery(workerId);
      outcome.recoveryRequested = true;
    }
    await sleep(PAUSE_MS);
  }
}

async function readNewestFingerprint(workerId: string | null): Promise<string | null> {
  // An unreadable ledger counts as an empty one here, so a read that fails during the loop ends it
  // without a stall.
  const [newest] = (await listOfflineV2OpenEntries(workerId)) ?? [];
  return newest ? fingerprintOf(mapOfflineV2EntryToActiveSession(newest)) : null;
}

export function fingerprintOf(session: ActiveSession): string {
  const { workerId, projectId, localEntryId, checkInTime } = session;
  const sessionId = session.offlineV2SessionId ?? localEntryId;
  return [workerId, projectId, sessionId, session.offlineV2EntryId ?? localEntryId, checkInTime].join('|');
}
