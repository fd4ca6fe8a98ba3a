import { convex } from '@/services/foundation/convex';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import {
  BOOTSTRAP_QUERY,
  isEndedSessionStatus,
  type MobileSessionBootstrap,
} from '@/services/workerSession/mobileSessionBootstrap';
import {
  bootstrapCacheKey,
  clearBootstrapCache,
  getBootstrapKnownRevisions,
  MOBILE_BOOTSTRAP_PROJECT_LIMIT,
  MOBILE_BOOTSTRAP_RECENT_LIMIT,
  rememberBootstrapSections,
  resolveBootstrapSections,
  type SectionRevisions,
} from '@/services/workerSession/mobileSessionBootstrapCache';
import { askForNewSignIn, useAuthStore } from '@/store/authStore';
import { isRecord } from '@/utils/plainData';
import { inferSyncTelemetryErrorCode } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import { messageOf } from '../reporting';
import { readSessionToken } from '../session';
import { withTimeout } from '../timing';

const UNRESOLVED_SECTION = /^bootstrap_(missing|stale)_unchanged_/;

export function getMobileBootstrapPullCacheKey(
  sessionToken: string,
  projectLimit = MOBILE_BOOTSTRAP_PROJECT_LIMIT,
  recentEntryLimit = MOBILE_BOOTSTRAP_RECENT_LIMIT,
): string {
  return bootstrapCacheKey(sessionToken, useAuthStore.getState(), projectLimit, recentEntryLimit);
}

export function getKnownMobileBootstrapPullRevisions(sessionToken: string): SectionRevisions | undefined {
  return getBootstrapKnownRevisions(getMobileBootstrapPullCacheKey(sessionToken));
}

/** Without a token every scope is forgotten. */
export function clearMobileBootstrapPullCache(sessionToken?: string): void {
  clearBootstrapCache(sessionToken && getMobileBootstrapPullCacheKey(sessionToken));
}

export function resolveMobileBootstrapPullResponse(
  sessionToken: string,
  projectLimit: number,
  recentEntryLimit: number,
  answer: MobileSessionBootstrap,
): MobileSessionBootstrap {
  const key = getMobileBootstrapPullCacheKey(sessionToken, projectLimit, recentEntryLimit);
  const resolved = resolveBootstrapSections(key, answer);
  rememberBootstrapSections(key, resolved);
  return resolved;
}

/** The worker's picture of the day; null when the backend did not give one that can be used. Never rejects. */
export async function fetchBootstrap(
  engine: OfflineSyncService,
  sessionToken: string,
): Promise<MobileSessionBootstrap | null> {
  const limits = { projectLimit: MOBILE_BOOTSTRAP_PROJECT_LIMIT, recentEntryLimit: MOBILE_BOOTSTRAP_RECENT_LIMIT };
  const key = getMobileBootstrapPullCacheKey(sessionToken);
  const knownRevisions = getKnownMobileBootstrapPullRevisions(sessionToken);
  let answer: MobileSessionBootstrap | null = null;
  try {
    const question = { sessionToken, ...limits, ...(knownRevisions && { knownRevisions }) };
    answer = await withTimeout(convex.query<MobileSessionBootstrap | null>(BOOTSTRAP_QUERY, question));
    if (useAuthStore.getState().sessionToken !== sessionToken || getMobileBootstrapPullCacheKey(sessionToken) !== key) {
      throw new Error('bootstrap_auth_changed');
    }
    if (!isRecord(answer)) return null;
    const { projectLimit, recentEntryLimit } = limits;
    return resolveMobileBootstrapPullResponse(sessionToken, projectLimit, recentEntryLimit, answer);
  } catch (error) {
    reportFailedQuery(engine, error);
    if (!UNRESOLVED_SECTION.test(messageOf(error))) return null;
    clearMobileBootstrapPullCache(sessionToken);
    return answer;
  }
}

function reportFailedQuery(engine: OfflineSyncService, error: unknown): void {
  const { workerId, companyId } = engine.resolveCriticalTelemetryContext();
  criticalOperationTelemetryService
    .captureEvent({
      operationType: 'sync',
      mutation: 'offlineSyncService.pullRemoteChanges',
      stage: 'mobile_bootstrap_query_failed',
      outcome: 'failure',
      errorCode: inferSyncTelemetryErrorCode(error),
      workerId,
      companyId,
    })
    .catch(() => undefined);
}

/** When the backend says that the session has ended, it is renewed, or else the worker is asked to sign in again. */
export async function followSessionStatus(
  engine: OfflineSyncService,
  usedToken: string,
  status: string | null,
): Promise<void> {
  if (!isEndedSessionStatus(status)) return;
  clearMobileBootstrapPullCache(usedToken);
  await engine.captureAuthTransition(await settleEndedSession(usedToken), { status });
}

async function settleEndedSession(usedToken: string): Promise<string> {
  const isReplaced = () => ![null, usedToken.trim()].includes(readSessionToken());
  if (isReplaced()) return 'mobile_bootstrap_stale_session_ignored';
  const isRefreshed = await useAuthStore
    .getState()
    .refreshSession()
    .catch(() => false);
  if (isRefreshed || isReplaced()) return 'mobile_bootstrap_session_refresh_recovered';
  // Whoever signed out meanwhile is not asked to sign in again.
  if (readSessionToken() !== null) askForNewSignIn();
  return 'mobile_bootstrap_session_invalid';
}
