/*
 * Turns the stored snapshot text into the session to show while the ledger is switched off. The
 * text is parsed as unknown data and must pass checks on status, worker, project and age before a
 * session is built from it. Missing optional details are then derived from the check-in time or
 * dropped.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { attempt } from '@/utils/attempt';
import { dropUndefined, isRecord, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { isForgotten } from '../../forgottenVisit';
import { givenTexts, isLatitude, isLongitude, localEntryIdOf } from '../snapshot';
import { peekSnapshotText } from '../snapshotStorage';

/**
 * Both coordinates must be valid or neither is kept: 91 with 26 gives undefined, and dropUndefined
 * then removes the field.
 */
function toLocation(storedLatitude: unknown, storedLongitude: unknown): ActiveSession['checkInLocation'] {
  const [latitude, longitude] = [Number(storedLatitude), Number(storedLongitude)];
  return isLatitude(latitude) && isLongitude(longitude) ? { latitude, longitude } : undefined;
}

/** The visit that a phone without the ledger has stored, to be shown before a service takes it up. Never rejects. */
export async function loadLocalFallbackSession(workerId: string | null | undefined): Promise<ActiveSession | null> {
  if (!workerId || attempt(isOfflineV2Enabled)) return null;
  const text = await peekSnapshotText().catch(() => null);
  const stored: unknown = attempt(() => JSON.parse(text ?? ''));
  if (!isRecord(stored) || stored.status !== 'active' || stored.workerId !== workerId) return null;

  const projectId = trimmedOrNull(stored.projectId);
  const checkInTime = Number(stored.checkInTime);
  const now = phoneTime.now();
  // Written as a negated <= so that NaN, from a check-in time that is no number, is refused along
  // with a future one. The awaited age check runs last, on a time known to be usable.
  if (!projectId || !(checkInTime <= now) || (await isForgotten({ checkInTime }, now))) return null;
  const { projectName = '', localEntryId, offlineV2SessionId, offlineV2EntryId } = givenTexts(stored);
  return dropUndefined({
    workerId,
    projectId,
    projectName,
    checkInTime,
    checkInLocation: toLocation(stored.lastLatitude, stored.lastLongitude),
    date: trimmedOrNull(stored.date) ?? toRomaniaDateKey(checkInTime),
    localEntryId: localEntryId ?? localEntryIdOf(checkInTime),
    offlineV2SessionId,
    offlineV2EntryId,
  });
}
