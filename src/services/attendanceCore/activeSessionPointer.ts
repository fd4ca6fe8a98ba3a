import { isOfflineV2Enabled } from '@/config/featureFlags';
import { withStorage } from '@/database/limitedStorage';
import type { AttendanceRuntimeContext } from '@/database/offlineV2';
import type { VisitRecord } from '@/database/offlineV2/sameVisit';
import { attempt } from '@/utils/attempt';
import {
  dropUndefined,
  finiteOrNull,
  isRecord,
  numberOrNull,
  type PlainRecord,
  trimmedOrNull,
} from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { asClockStandsNow } from '@/utils/time';
import { inSeveralPlaces, type PointerPlace } from './withoutLedger/pointerPlaces';

export const ACTIVE_SESSION_STORAGE_KEY = '@time_tracking_active_session';

/** The worker's one open visit, as screens and services hold it. */
export interface ActiveSession extends Partial<Record<keyof AttendanceRuntimeContext, string>> {
  workerId: string;
  projectId: string;
  projectName: string;
  checkInTime: number;
  /** How far the office's time was ahead of that; absent where nobody knows. */
  clockOffsetMs?: number;
  checkInLocation?: { latitude: number; longitude: number };
  /** Romania day, "YYYY-MM-DD". */
  date: string;
  /** Of the sign-in under which the application itself recorded the check-in. */
  sessionGeneration?: number;
  localEntryId?: string;
  offlineV2SessionId?: string;
  offlineV2EntryId?: string;
  declaredPlacement?: string;
}

/** The visit that the session stands for. */
export function visitOf(
  session: Pick<ActiveSession, 'workerId' | 'projectId' | 'checkInTime'> & Partial<ActiveSession>,
): VisitRecord {
  const { workerId, projectId, checkInTime, offlineV2EntryId, localEntryId, offlineV2SessionId } = session;
  const entryId = offlineV2EntryId ?? localEntryId;
  return { workerId, projectId, checkInTs: checkInTime, entryId, sessionId: offlineV2SessionId };
}

/** When a visit began, by the phone's clock as it stands now: for how long it has lasted. */
export function cameAtOf({ checkInTime, clockOffsetMs }: Pick<ActiveSession, 'checkInTime' | 'clockOffsetMs'>): number {
  return asClockStandsNow(checkInTime, clockOffsetMs);
}

/** A mirror only repeats an open visit of the attendance ledger; a legacy pointer stands on its own. */
export type ActiveSessionPointerKind = 'legacy' | 'offline_v2_mirror';

export type StoredActiveSession<Session extends ActiveSession = ActiveSession> = Session & {
  pointerSourceKind: ActiveSessionPointerKind;
};

export interface ParsedActiveSession {
  session: ActiveSession | null;
  pointerKind: ActiveSessionPointerKind | null;
}

/** Earlier builds filed some rows under the core's own name. It is nobody's id. */
export const PLACEHOLDER_WORKER_ID = 'native_attendance_core';

export const RUNTIME_CONTEXT_FIELDS = [
  'runtimeCandidateKey',
  'runtimeSiteName',
  'candidateId',
  'candidateRole',
  'automationLifecycleKind',
  'boundaryPhase',
] as const satisfies readonly (keyof AttendanceRuntimeContext)[];

const OPTIONAL_TEXTS = [
  ...RUNTIME_CONTEXT_FIELDS,
  'localEntryId',
  'offlineV2SessionId',
  'offlineV2EntryId',
  'declaredPlacement',
] as const satisfies readonly (keyof ActiveSession)[];

export function buildStoredActiveSessionPayload<Session extends ActiveSession>(
  session: Session,
): StoredActiveSession<Session> {
  return { ...session, pointerSourceKind: kindByLinks(session) };
}

/** Whatever is wrong with the stored text, the answer is that there is no pointer. */
export function parseStoredActiveSession(text: string | null | undefined): ParsedActiveSession {
  const stored: unknown = text ? attempt(() => JSON.parse(text)) : null;
  const session = isRecord(stored) ? toActiveSession(stored) : null;
  return { session, pointerKind: session && inferActiveSessionPointerKind(stored) };
}

export function inferActiveSessionPointerKind(value: unknown): ActiveSessionPointerKind {
  if (!isRecord(value)) return 'legacy';
  const kind = trimmedOrNull(value.pointerSourceKind);
  return kind === 'offline_v2_mirror' || kind === 'legacy' ? kind : kindByLinks(value);
}

export function isOfflineV2MirroredActiveSession(value: unknown): boolean {
  return inferActiveSessionPointerKind(value) === 'offline_v2_mirror';
}

function kindByLinks(session: { offlineV2SessionId?: unknown; offlineV2EntryId?: unknown }): ActiveSessionPointerKind {
  const isLinked = trimmedOrNull(session.offlineV2SessionId) ?? trimmedOrNull(session.offlineV2EntryId);
  return isLinked ? 'offline_v2_mirror' : 'legacy';
}

function toActiveSession(stored: PlainRecord): ActiveSession | null {
  const workerId = trimmedOrNull(stored.workerId);
  const projectId = trimmedOrNull(stored.projectId);
  const checkInTime = numberOrNull(stored.checkInTime);
  if (workerId === null || projectId === null || checkInTime === null) return null;
  const texts = OPTIONAL_TEXTS.map((field) => [field, trimmedOrNull(stored[field]) ?? undefined]);
  return dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName: typeof stored.projectName === 'string' ? stored.projectName : '',
    checkInTime,
    clockOffsetMs: finiteOrNull(stored.clockOffsetMs) ?? undefined,
    checkInLocation: toLocation(stored.checkInLocation),
    date: trimmedOrNull(stored.date) ? (stored.date as string) : toRomaniaDateKey(checkInTime),
    sessionGeneration: finiteOrNull(stored.sessionGeneration) ?? undefined,
    ...Object.fromEntries(texts),
  });
}

function toLocation(value: unknown): ActiveSession['checkInLocation'] {
  if (!isRecord(value)) return undefined;
  const { latitude, longitude } = value;
  return typeof latitude === 'number' && typeof longitude === 'number' ? { latitude, longitude } : undefined;
}

/** Neither a start nor a check-in waits for a silent store longer than this. */
const LIMIT_MS = 10_000;

export function readStoredPointer(): Promise<string | null> {
  return withStorage(LIMIT_MS, (storage) => storage.getItem(ACTIVE_SESSION_STORAGE_KEY));
}

const place: PointerPlace = {
  read: readStoredPointer,
  write: (text) => withStorage(LIMIT_MS, (storage) => storage.setItem(ACTIVE_SESSION_STORAGE_KEY, text)),
  remove: () => withStorage(LIMIT_MS, (storage) => storage.multiRemove([ACTIVE_SESSION_STORAGE_KEY])),
};
const places = inSeveralPlaces(ACTIVE_SESSION_STORAGE_KEY, place);
const placeOfPhone = () => (isOfflineV2Enabled() ? place : places);

/**
 * The one place where the pointer is kept: whoever reads it sees what the last writer left. It only repeats what the
 * session authority has found or the time tracking service holds, so nobody else writes it, and the linter holds that.
 */
export const activeSessionPointer = {
  async read(): Promise<ParsedActiveSession> {
    return parseStoredActiveSession(await placeOfPhone().read());
  },
  write: (session: ActiveSession | StoredActiveSession): Promise<void> => placeOfPhone().write(JSON.stringify(session)),
  remove: (): Promise<void> => placeOfPhone().remove(),
};
