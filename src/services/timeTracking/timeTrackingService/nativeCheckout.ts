/*
 * Settles the session held in the service after a native check-out has been reported. The request
 * and the held session are merged into one attempted visit, the resolver supplies the session it
 * considers current, and a ledger lookup supplies the entry for the attempted visit. Those three
 * results pick an outcome, which decides whether the held session is replaced or dropped and what
 * the mirrors and the authority snapshot are told. The lookup and matching helpers leave the
 * service untouched; its state changes during the detailed reconciliation.
 */
import type { NativeProviderState } from '#platform/attendanceCore';
import { findOfflineV2Store } from '@/database/findLedger';
import type { OpenCanonicalSession } from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS, isSameVisit } from '@/database/offlineV2/sameVisit';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { visitOf } from '@/services/attendanceCore/activeSessionPointer';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import type { SessionAuthorityResolution } from '@/services/sessionAuthority/sessionAuthorityResolver';
import {
  contextOf,
  mapOfflineV2EntryToActiveSession,
} from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { dropUndefined, finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { holdSession, resolveSession } from './heldSession';
import type { TimeTrackingService } from './index';
import type { MirrorOptions } from './mirrors';
import { resolveAuthenticatedWorkerId } from './owner';
import type { ActiveSession, NativeCheckoutReconciliation, NativeCheckoutRequest } from './types';

/** True when the held session was let go and nothing of a native check-out still waits. */
export async function reconcileAfterNativeAuthorityCheckout(
  service: TimeTrackingService,
  request: NativeCheckoutRequest = {},
): Promise<boolean> {
  return (await service.reconcileAfterNativeAuthorityCheckoutDetailed(request)).cleared;
}

/**
 * Brings the held session in line with a check-out that the native core decided, or may have decided. Only the ledger
 * says whether the visit is over; nothing is checked out here.
 */
export async function reconcileAfterNativeAuthorityCheckoutDetailed(
  service: TimeTrackingService,
  request: NativeCheckoutRequest = {},
): Promise<NativeCheckoutReconciliation> {
  // Copied before the first await, so later fallbacks still describe the session held when the
  // call came in, even if resolving replaces it.
  const held = service.activeSession && { ...service.activeSession };
  const entryId =
    trimmedOrNull(request.offlineV2EntryId) ??
    trimmedOrNull(request.localEntryId) ??
    held?.offlineV2EntryId ??
    held?.localEntryId ??
    null;
  const attempted = buildAttemptedNativeCheckoutSession(request, held);
  // Must finish before the ledger lookup below: it is asked to materialize the native outbox, and
  // the entry has to be read after that work, not before.
  const resolution = await resolveSession(service, {
    workerId:
      attempted?.workerId ?? trimmedOrNull(request.workerId) ?? held?.workerId ?? resolveAuthenticatedWorkerId(),
    materializeNativeOutbox: true,
    bootstrapFromServer: false,
  });
  service.recordAuthorityResolution(resolution);
  const canonical = resolution.canonicalSession && { ...resolution.canonicalSession };
  const entry = await findAttemptedOfflineV2Entry(attempted, entryId);
  // A project id alone counts as context even though it cannot form an attempted visit; a worker
  // id or a check-in time alone does not.
  const hasContext = Boolean(attempted || entryId || trimmedOrNull(request.projectId) || held);
  const outcome = decideOutcome(attempted, canonical, entry, hasContext);

  // Never null in the branch that uses it: a stale callback requires a canonical session, and a
  // still open outcome requires that or an active entry.
  const stillOpen = canonical ?? (entry && toSession(entry, attempted));
  let nativeProviderState: NativeProviderState | null = null;
  if (outcome === 'stale_callback_ignored' || outcome === 'canonical_session_still_open') {
    holdSession(service, stillOpen);
    await service.syncCanonicalSessionMirrors(stillOpen);
    // Reads the service again after the sync, so the snapshot names the ledger as source only if
    // the session held by now carries an entry id.
    if (outcome === 'canonical_session_still_open' && service.activeSession?.offlineV2EntryId) {
      service.setAuthoritySnapshot({ ...resolution, source: 'offline_v2' });
    }
  } else {
    // Nothing was held, and what a reload has found in the meantime stays.
    if (outcome === 'checkout_committed' || !canonical) holdSession(service, null);
    if (outcome === 'checkout_committed') {
      const shown = resolution.nativeProjectionSession ?? attempted ?? held;
      nativeProviderState = await service.syncCanonicalSessionMirrors(null, clearOptions(resolution, request, shown));
    }
    service.setAuthoritySnapshot({ ...resolution, source: 'none' });
  }
  service.notifyListeners();

  const isLetGo = outcome === 'checkout_committed' || outcome === 'no_session_context';
  // A committed check-out can still report cleared as false: with a recoverable native check-out
  // left, the session is let go but the caller learns that something is waiting.
  return {
    cleared: isLetGo && !resolution.recoverableNativeCheckout,
    outcome,
    canonicalSession: isLetGo ? null : service.activeSession,
    attemptedSession: attempted,
    nativeProviderState,
  };
}

function toSession(entry: OpenCanonicalSession, attempted: ActiveSession | null): ActiveSession {
  // Uses || so that an empty project name in the entry also falls back to the attempted visit's
  // name.
  const projectName = entry.projectName || attempted?.projectName || '';
  return mapOfflineV2EntryToActiveSession({ ...entry, projectName });
}

/**
 * The first matching rule wins. Example: a request with only a project id, nothing held and a
 * canonical session open gives no attempted visit and no entry, so the last line answers still
 * open; without the canonical session the same request ends as committed.
 */
function decideOutcome(
  attempted: ActiveSession | null,
  canonical: ActiveSession | null,
  entry: OpenCanonicalSession | null,
  hasContext: boolean,
): NativeCheckoutReconciliation['outcome'] {
  const isSame = attemptedSessionMatchesCanonical(attempted, canonical);
  if (canonical && attempted && !isSame) return 'stale_callback_ignored';
  // An entry that was found but is no longer active falls through to committed, even while the
  // resolver still offers a matching canonical session.
  if (entry && isAttendanceOperationallyActive(entry.checkOutTs, entry.operationalState)) {
    return 'canonical_session_still_open';
  }
  if (!hasContext) return 'no_session_context';
  // Who only named a site has not shown that the open visit is over.
  return canonical && !entry ? 'canonical_session_still_open' : 'checkout_committed';
}

/** The core goes on showing a check-out that the ledger has not taken in. */
function clearOptions(
  { nativeMaterializationState, recoverableNativeCheckout }: SessionAuthorityResolution,
  { nativeProjectionCleared }: NativeCheckoutRequest,
  clearNativeProjectionSession: ActiveSession | null,
): MirrorOptions {
  // With empty options the mirrors are still synced to no session, but no clearing of the native
  // projection is requested.
  if (nativeMaterializationState !== 'clean' || recoverableNativeCheckout) return {};
  return {
    clearNativeProjectionReason: nativeProjectionCleared
      ? 'native_authority_projection_cleared'
      : 'native_authority_checkout_reconciled',
    clearNativeProjectionSession,
  };
}

/** The visit that the check-out was about: what the request leaves out is taken from the held session. */
export function buildAttemptedNativeCheckoutSession(
  request: NativeCheckoutRequest,
  held: ActiveSession | null,
): ActiveSession | null {
  const workerId = trimmedOrNull(request.workerId) ?? held?.workerId;
  const projectId = trimmedOrNull(request.projectId) ?? held?.projectId;
  // A missing time becomes NaN, which Math.trunc passes on for the next line to reject; 1500.9
  // becomes 1500, and a held time of 0 is kept because ?? skips only null and undefined.
  const checkInTime = Math.trunc(finiteOrNull(request.checkInTime) ?? held?.checkInTime ?? Number.NaN);
  if (!workerId || !projectId || Number.isNaN(checkInTime)) return null;
  // The three ids follow the context spread, so an id from the request wins over a key of the same
  // name in the held context.
  return dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName: held?.projectName ?? '',
    checkInTime,
    date: held?.date ?? toRomaniaDateKey(checkInTime),
    ...(held && contextOf(held)),
    localEntryId: trimmedOrNull(request.localEntryId) ?? held?.localEntryId,
    offlineV2SessionId: held?.offlineV2SessionId,
    offlineV2EntryId: trimmedOrNull(request.offlineV2EntryId) ?? held?.offlineV2EntryId,
  });
}

/** A request may name another site beside the held visit's id. */
export function attemptedSessionMatchesCanonical(
  attempted: ActiveSession | null,
  canonical: ActiveSession | null,
): boolean {
  if (!attempted || !canonical) return false;
  // The attempted session id is copied from the held session, never from the request, so it says
  // nothing about which visit was meant. The project check covers the mixed case: a request for
  // site B while a visit on site A is held yields B with A's entry id, which must not match A.
  const { sessionId: _, ...visit } = visitOf(attempted);
  return attempted.projectId === canonical.projectId && isSameVisit(visit, visitOf(canonical));
}

/** Null also when the ledger could not be asked. */
export async function findAttemptedOfflineV2Entry(
  attempted: ActiveSession | null,
  entryId: string | null,
): Promise<OpenCanonicalSession | null> {
  const store = findOfflineV2Store();
  const { companyId } = resolveCriticalTelemetryContext();
  if (!store || !companyId) return null;
  try {
    // Awaited inside the try so that a rejected read ends in the catch instead of reaching the
    // caller.
    if (!attempted) return entryId ? await store.getEntryForCheckout(companyId, entryId) : null;
    // Closed entries are wanted too, since a closed one is what lets the outcome become committed
    // while a matching canonical session is still reported.
    const { status, entry } = await store.resolveEntryLinkage({
      companyId,
      workerId: attempted.workerId,
      projectId: attempted.projectId,
      checkInTs: attempted.checkInTime,
      entryId: entryId ?? attempted.offlineV2EntryId ?? attempted.localEntryId,
      sessionId: attempted.offlineV2SessionId ?? null,
      requireOpen: false,
      toleranceMs: CHECKIN_TOLERANCE_MS,
    });
    // An entry returned with any other status is discarded, so an uncertain link never counts as
    // proof that the visit ended.
    return status === 'exact' || status === 'single_compatible' || status === 'closed' ? entry : null;
  } catch {
    // A failed read looks like no entry found, and a matching canonical session then stays held.
    return null;
  }
}
