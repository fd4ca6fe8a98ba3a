/*
 * Gathers two health accounts for one signed-in worker: what the native core exports about itself,
 * and what the offline outbox counts. Both readers check the owner before and after their awaits,
 * so an account that straddles a change of sign-in rejects rather than being reported. The native
 * export then has to prove whose capture it is, is cut down to the members it vouches for, and is
 * sanitized last. A source that fails or contradicts itself yields null.
 */
import type { NativeCaptureScope } from '#platform/attendanceCore';
import { findOfflineV2Store } from '@/database/findLedger';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { MAX_RETRIES } from '@/services/offlineSync/outboxDrain/failureRoutes';
import type { CompleteSession } from '@/store/signedIn';
import { copyPlainRecord, isRecord, type PlainRecord } from '@/utils/plainData';
import { answerWithin } from '@/utils/timeLimit';
import { asRecord, isWhole } from '../values';
import { isTextList, isUsableHealth, sanitizeHealth } from './health';
import { HEALTH_MEMBERS, PROJECTION_MEMBERS, REQUIRED_HEALTH_MEMBERS } from './members';

/** A core that has fallen silent must not keep the office from hearing so. */
const NATIVE_LIMIT_MS = 5000;

export function assertStillSignedIn(session: CompleteSession): void {
  if (!session.isCurrent()) throw new Error('runtime_health_auth_scope_changed');
}

export interface OwnedNativeDiagnostics {
  scope: CompleteSession;
  health: PlainRecord;
  projection: PlainRecord;
}

export interface OwnedOutboxHealth {
  activeCount: number;
  highRetryCount: number;
  /** The phone has tried as often, and tries no more. */
  hasGivenUp: boolean;
}

/**
 * The generation must be a whole number as well as equal, so an owner whose own generation is null
 * matches no capture.
 */
function isCapturedFor(owner: CompleteSession, captured: unknown): captured is NativeCaptureScope {
  return (
    isRecord(captured) &&
    captured.version === 1 &&
    captured.status === 'consistent' &&
    captured.companyId === owner.companyId &&
    captured.workerId === owner.workerId &&
    isWhole(captured.sessionGeneration) &&
    captured.sessionGeneration === owner.sessionGeneration &&
    isWhole(captured.workerContextEpoch, 1) &&
    isWhole(captured.configRevision, 1) &&
    isTextList(captured.qualifiedHealthFields) &&
    isTextList(captured.qualifiedProjectionFields)
  );
}

/**
 * Sorting makes the order of the names irrelevant: ["b","a"] and ["a","b"] give the same text. The
 * spread copies each list first, because sort would otherwise reorder the capture itself.
 */
function contextOf(captured: NativeCaptureScope): string {
  const lists = [captured.qualifiedHealthFields, captured.qualifiedProjectionFields].map((names) => [...names].sort());
  return JSON.stringify([captured.workerContextEpoch, captured.configRevision, lists]);
}

/**
 * A member survives when it is allowed here, vouched for by the capture, and the record's own.
 * With allowed [a, b, c], qualified [b, c, d] and a record holding a and b, just b is copied.
 */
function copyQualified(source: unknown, allowed: readonly string[], qualified: readonly string[]): PlainRecord {
  const record = asRecord(source) ?? {};
  const names = allowed.filter((name) => qualified.includes(name) && Object.hasOwn(record, name));
  return copyPlainRecord(Object.fromEntries(names.map((name) => [name, record[name]]))) ?? {};
}

/** What the core says of itself, as far as that is provably this owner's; else null. Rejects when the owner changes. */
export async function readOwnedNativeDiagnostics(scope: CompleteSession): Promise<OwnedNativeDiagnostics | null> {
  assertStillSignedIn(scope);
  // A rejected export becomes null and fails the scope check below. The owner is checked again
  // first, so a change of sign-in during the wait throws instead of passing for a silent core.
  const exported = await answerWithin(attendanceCoreModule.exportDiagnostics(), NATIVE_LIMIT_MS).catch(() => null);
  assertStillSignedIn(scope);

  const captured = exported?.captureScope;
  const ofHealth = asRecord(exported?.health)?.captureScope;
  if (!isCapturedFor(scope, captured) || !isCapturedFor(scope, ofHealth)) return null;
  // Health carries a capture scope of its own. Both may belong to this owner and still differ in
  // epoch, revision or qualified names, and then the two halves do not describe one capture.
  if (contextOf(captured) !== contextOf(ofHealth)) return null;
  const health = copyQualified(exported?.health, HEALTH_MEMBERS, captured.qualifiedHealthFields);
  const projection = copyQualified(exported?.projection, PROJECTION_MEMBERS, captured.qualifiedProjectionFields);
  // The required names are looked up in the filtered copy, so one that is present but not
  // qualified counts as missing. The same holds for the projection's epoch.
  const isUsable =
    REQUIRED_HEALTH_MEMBERS.every((name) => name in health) &&
    isUsableHealth(health) &&
    projection.workerContextEpoch === captured.workerContextEpoch;
  return isUsable ? { scope, health: sanitizeHealth(health), projection } : null;
}

/** Null without a ledger, or when it cannot be read. Rejects when the owner changes. */
export async function readOwnedOutboxHealth(scope: CompleteSession): Promise<OwnedOutboxHealth | null> {
  assertStillSignedIn(scope);
  const { companyId, workerId } = scope;
  const store = findOfflineV2Store();
  // The two reads stand or fall together: if either rejects, both results are dropped. Health is
  // then undefined, its counts are not whole numbers, and the answer is null, just as without a
  // store.
  const [health, givenUp = []] = await Promise.all([
    store?.getOutboxHealthForWorker(companyId, workerId),
    store?.listDeadLetterOutbox(undefined, { companyId, workerId, requeueSafeOnly: true }),
  ]).catch(() => []);
  assertStillSignedIn(scope);
  const { activeCount, highRetryCount } = health ?? {};
  const hasGivenUp = givenUp.some(({ retryCount }) => retryCount >= MAX_RETRIES);
  return isWhole(activeCount) && isWhole(highRetryCount) ? { activeCount, highRetryCount, hasGivenUp } : null;
}
