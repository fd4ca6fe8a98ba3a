import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import {
  type ActiveSession,
  activeSessionPointer,
  buildStoredActiveSessionPayload,
  PLACEHOLDER_WORKER_ID,
} from '@/services/attendanceCore/activeSessionPointer';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { isWaitOver, startWait, type Wait } from '@/utils/time';
import { getAuthScopeForWorker } from './ledger';
import {
  adoptSessionIntoOfflineV2,
  type MirrorValidationResult,
  validateMirroredSessionAgainstOfflineV2,
} from './linkage';
import {
  listUnresolvedNativeAttendanceOutbox,
  readNativeProjectionSnapshot,
  submitNativeAdoption,
} from './nativeCommands';
import { readEndedVisit } from './nativeEvidence';
import { mapNativeProjectionToActiveSession, sessionsMatch } from './sessions';

const LINKS = ['localEntryId', 'offlineV2SessionId', 'offlineV2EntryId'] as const satisfies (keyof ActiveSession)[];
const ADOPT_AGAIN_AFTER_MS = 120_000;
const MAX_REMEMBERED_ADOPTIONS = 64;

const adoptions = new Map<string, Wait>();

/** The signed-in worker's session while the ledger does not answer: a busy database ends nobody's shift. */
export function keepWhileUnread(session: ActiveSession, { unread }: MirrorValidationResult): ActiveSession | null {
  return unread && getAuthScopeForWorker(session.workerId).companyId ? session : null;
}

/** The session as the ledger has it, or null when the ledger has no such open visit. */
export async function prepareSessionForMirrors(session: ActiveSession | null): Promise<ActiveSession | null> {
  const workerId = trimmedOrNull(session?.workerId);
  if (!session || !workerId || workerId === PLACEHOLDER_WORKER_ID) return null;
  const validation = await validateMirroredSessionAgainstOfflineV2(session);
  return validation.validatedSession ?? keepWhileUnread(session, validation);
}

/**
 * Leaves the pointer and the native core with the session that the caller holds, as far as the ledger confirms it or
 * takes it in. Also writes the ledger's ids into the given session.
 */
export async function syncLocalMirrors(
  session: ActiveSession | null,
  { adoptNativeProjection = true } = {},
): Promise<void> {
  const validation = await validateMirroredSessionAgainstOfflineV2(session);
  const { validatedSession, stale, ambiguous, unread } = validation;
  let target = validatedSession;
  if (session && !target && !stale && !ambiguous) {
    target = unread ? keepWhileUnread(session, validation) : await adoptSessionIntoOfflineV2(session, 'async_storage');
  }
  if (session && target) {
    for (const link of LINKS) session[link] = target[link];
  }

  if (target) await activeSessionPointer.write(buildStoredActiveSessionPayload(target));
  else await activeSessionPointer.remove();

  const mayCommandCore = adoptNativeProjection && !unread && isMobileNativeAttendanceAuthorityActive();
  if (target && mayCommandCore) await mirrorToNativeCore(target);
}

async function mirrorToNativeCore(target: ActiveSession): Promise<void> {
  const projection = await readNativeProjectionSnapshot();
  if (shouldPreserveNativeProjection(projection, target)) {
    if (nativeProjectionNeedsIdentityBackfill(projection, target)) {
      await submitNativeAdoption(target, 'identity_backfill', projection);
    }
    return;
  }
  if (await mayHaveEndedInCore(target)) return;
  const { workerId, projectId, localEntryId, offlineV2EntryId, checkInTime } = target;
  const key = [workerId, projectId, localEntryId, offlineV2EntryId, checkInTime].join('|');
  if (!isWaitOver(adoptions.get(key))) return;
  if (adoptions.size > MAX_REMEMBERED_ADOPTIONS) adoptions.clear();
  adoptions.set(key, startWait(ADOPT_AGAIN_AFTER_MS));
  await submitNativeAdoption(target, 'canonical_adopt', projection);
}

/** The ledger has yet to take the end in. To have the core adopt the visit now would open it again. */
async function mayHaveEndedInCore(target: ActiveSession): Promise<boolean> {
  const rows = await listUnresolvedNativeAttendanceOutbox(target.workerId);
  return rows === null || rows.some((row) => sessionsMatch(readEndedVisit(row, target.workerId), target));
}

/** Whether the core holds this very session already, or is in the middle of changing it. */
export function shouldPreserveNativeProjection(
  projection: AttendanceCoreUiProjection | null,
  target: ActiveSession,
): boolean {
  const shown = projection?.activeSession;
  if (!isRecord(shown) || !sessionsMatch(mapNativeProjectionToActiveSession(projection), target)) return false;
  const state = textOr(shown.state, projection?.state);
  const materialization = textOr(shown.materializationState, projection?.nativeMaterializationState);
  const isTransient =
    state === 'pending_exit' ||
    shown.triggerReason === 'reentry_cancel' ||
    materialization === 'pending' ||
    materialization === 'stalled';
  const hasFittingLinks = LINKS.every((link) => {
    if (!target[link]) return true;
    return typeof shown[link] === 'string' ? shown[link] === target[link] : isTransient;
  });
  return hasFittingLinks && Boolean(state);
}

export function nativeProjectionNeedsIdentityBackfill(
  projection: AttendanceCoreUiProjection | null,
  target: ActiveSession,
): boolean {
  const shown = projection?.activeSession;
  return isRecord(shown) && LINKS.some((link) => target[link] && typeof shown[link] !== 'string');
}

function textOr(first: unknown, second: unknown): unknown {
  return typeof first === 'string' ? first : second;
}
