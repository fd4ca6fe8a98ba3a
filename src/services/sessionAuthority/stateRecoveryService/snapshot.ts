import {
  type ActiveSession,
  PLACEHOLDER_WORKER_ID,
  RUNTIME_CONTEXT_FIELDS,
} from '@/services/attendanceCore/activeSessionPointer';
import { isRecord, numberOrNull, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';

const OPTIONAL_TEXTS = [
  'projectName',
  'localEntryId',
  'offlineV2SessionId',
  'offlineV2EntryId',
  ...RUNTIME_CONTEXT_FIELDS,
] as const;

const STATUSES = ['active', 'completed', 'recovered'] as const;

/** The open work session as it is stored, so that a killed process can take it up again. Times are epoch milliseconds. */
export interface ActiveWorkSession extends Partial<Record<(typeof OPTIONAL_TEXTS)[number], string>> {
  workerId: string;
  projectId: string;
  /** Romania day of the check-in, "YYYY-MM-DD". */
  date: string;
  checkInTime: number;
  clockOffsetMs?: number;
  /** The last moment at which the session was known to be alive. */
  lastKnownTime: number;
  /** Degrees; 0 when unknown. */
  lastLatitude: number;
  lastLongitude: number;
  cumulativeSteps: number;
  status: (typeof STATUSES)[number];
}

export type SessionTexts = Pick<ActiveWorkSession, (typeof OPTIONAL_TEXTS)[number]>;

/** The texts that are given; the others do not appear, and so replace nothing. */
export function givenTexts(source: object): SessionTexts {
  const fields = source as PlainRecord;
  const given = OPTIONAL_TEXTS.filter((field) => typeof fields[field] === 'string' && fields[field] !== '');
  return Object.fromEntries(given.map((field) => [field, fields[field]]));
}

export function isLatitude(value: unknown): value is number {
  return typeof value === 'number' && Math.abs(value) <= 90;
}

export function isLongitude(value: unknown): value is number {
  return typeof value === 'number' && Math.abs(value) <= 180;
}

function lastPosition(
  latitude: unknown,
  longitude: unknown,
): Pick<ActiveWorkSession, 'lastLatitude' | 'lastLongitude'> {
  return {
    lastLatitude: isLatitude(latitude) ? latitude : 0,
    lastLongitude: isLongitude(longitude) ? longitude : 0,
  };
}

export function isRealWorker(workerId: unknown, currentWorker: string | null): boolean {
  const worker = trimmedOrNull(workerId);
  return worker !== null && worker !== PLACEHOLDER_WORKER_ID && (currentWorker === null || worker === currentWorker);
}

/** Null for anything that is no whole snapshot of this worker. */
export function parseSnapshot(text: string, currentWorker: string | null): ActiveWorkSession | null {
  const stored: unknown = JSON.parse(text);
  if (!isRecord(stored) || !isRealWorker(stored.workerId, currentWorker)) return null;
  const [workerId, projectId, date] = [stored.workerId, stored.projectId, stored.date].map(trimmedOrNull);
  const [checkInTime, lastKnownTime] = [stored.checkInTime, stored.lastKnownTime].map(numberOrNull);
  const status = STATUSES.find((known) => known === stored.status);
  if (!workerId || !projectId || !date || checkInTime === null || lastKnownTime === null || !status) return null;
  const [latitude, longitude] = [numberOrNull(stored.lastLatitude), numberOrNull(stored.lastLongitude)];
  return {
    ...givenTexts(stored),
    workerId,
    projectId,
    date,
    checkInTime,
    clockOffsetMs: numberOrNull(stored.clockOffsetMs) ?? undefined,
    lastKnownTime,
    ...lastPosition(latitude, longitude),
    cumulativeSteps: numberOrNull(stored.cumulativeSteps) ?? 0,
    status,
  };
}

export function localEntryIdOf(checkInTime: number): string {
  return `local-${Math.round(checkInTime)}`;
}

/** A session that another record of the phone knows; nothing is known of it since its check-in. */
export function fromActiveSession(session: ActiveSession): ActiveWorkSession {
  const { workerId, projectId, checkInTime, clockOffsetMs, checkInLocation } = session;
  return {
    localEntryId: localEntryIdOf(checkInTime),
    ...givenTexts(session),
    workerId,
    projectId,
    date: session.date || toRomaniaDateKey(checkInTime),
    checkInTime,
    clockOffsetMs,
    lastKnownTime: checkInTime,
    ...lastPosition(checkInLocation?.latitude, checkInLocation?.longitude),
    cumulativeSteps: 0,
    status: 'active',
  };
}
