/*
 * Gets the worker's session snapshot from the backend in one question with a time limit. The
 * revisions that the phone remembers go out with it, and sections that come back as unchanged are
 * filled from that memory before the result is remembered under the same key. A failure is
 * reported to telemetry and ends in null, or in the answer as it came when it merely could not be
 * completed.
 */
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { askForBootstrap, type MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import {
  bootstrapCacheKey,
  clearBootstrapCache,
  getBootstrapKnownRevisions,
  MOBILE_BOOTSTRAP_PROJECT_LIMIT,
  MOBILE_BOOTSTRAP_RECENT_LIMIT,
  rememberBootstrapSections,
  resolveBootstrapSections,
} from '@/services/workerSession/mobileSessionBootstrapCache';
import type { CapturedSession } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { inferSyncTelemetryErrorCode } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import { messageOf } from '../reporting';
import { withTimeout } from '../timing';

const UNRESOLVED_SECTION = /^bootstrap_(missing|stale)_unchanged_/;

/** The worker's picture of the day; null when the backend did not give one that can be used. Never rejects. */
export async function fetchBootstrap(
  engine: OfflineSyncService,
  session: CapturedSession,
): Promise<MobileSessionBootstrap | null> {
  const [projectLimit, recentEntryLimit] = [MOBILE_BOOTSTRAP_PROJECT_LIMIT, MOBILE_BOOTSTRAP_RECENT_LIMIT];
  const key = bootstrapCacheKey(session, projectLimit, recentEntryLimit);
  const knownRevisions = getBootstrapKnownRevisions(key);
  let answer: MobileSessionBootstrap | null = null;
  try {
    const question = { projectLimit, recentEntryLimit, ...(knownRevisions && { knownRevisions }) };
    const note = (event: string, status: unknown) => void engine.captureAuthTransition(event, { status }, session);
    answer = await withTimeout(askForBootstrap(session, question, note));
    // Asked after the wait, since the worker may have changed meanwhile: an answer to the former
    // session must neither be returned nor remembered.
    if (!isRecord(answer) || !session.isCurrent()) return null;
    const resolved = resolveBootstrapSections(key, answer);
    rememberBootstrapSections(key, resolved);
    return resolved;
  } catch (error) {
    reportFailedQuery(engine, error);
    if (!UNRESOLVED_SECTION.test(messageOf(error))) return null;
    // The answer did arrive, but calls a section unchanged that the phone cannot supply. With the
    // memory cleared the next question carries no revisions, and the sections that did come can
    // still be used.
    clearBootstrapCache(key);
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
