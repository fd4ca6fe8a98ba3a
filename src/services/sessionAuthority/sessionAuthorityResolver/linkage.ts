import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { findOfflineV2Store } from '@/database/findLedger';
import type { EntryLinkageResolution, OfflineV2Store, ResolvedAttendanceEntry } from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS, isSameArrival } from '@/database/offlineV2/sameVisit';
import { type ActiveSession, RUNTIME_CONTEXT_FIELDS, visitOf } from '@/services/attendanceCore/activeSessionPointer';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { normalizeNativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { withBoundedTimeout } from '@/services/offlineSync/timing';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { type AdoptionOrigin, buildOfflineV2RecoveryIdentity } from '../recoveryIdentity';
import { getAuthScopeForWorker, type OwnerScope } from './ledger';
import { contextOf } from './sessions';

/** What the ledger says of a session that somebody holds. */
export interface MirrorValidationResult {
  validatedSession: ActiveSession | null;
  /** The session points at a visit that is gone or closed. */
  stale: boolean;
  ambiguous: boolean;
  /** The ledger could not be asked: nothing is known for or against the session. */
  unread: boolean;
  /** The server's id of the visit, when the server has it. */
  serverEntryId: string | null;
}

const LONGEST_ADOPTION_MS = 5000;

const UNKNOWN: MirrorValidationResult = {
  validatedSession: null,
  stale: false,
  ambiguous: false,
  unread: false,
  serverEntryId: null,
};

/** Finds the open visit that the session stands for. Without one it stands only where a missing entry is allowed. */
export async function validateMirroredSessionAgainstOfflineV2(
  session: ActiveSession | null,
  { allowMissingEntryAdoption = false } = {},
): Promise<MirrorValidationResult> {
  if (!session || !isOfflineV2Enabled()) return { ...UNKNOWN, validatedSession: session };
  const store = findOfflineV2Store();
  const { companyId } = getAuthScopeForWorker(session.workerId);
  if (!store || !companyId) return { ...UNKNOWN, unread: true };

  const isNamed = Boolean(session.offlineV2EntryId || session.offlineV2SessionId);
  let linkage: EntryLinkageResolution;
  let isLost = false;
  try {
    linkage = await findOpenVisit(store, companyId, session);
    if (linkage.status === 'missing' && isNamed && allowMissingEntryAdoption) {
      isLost = await store.hasLostVisitOf(session.checkInTime);
    }
  } catch {
    return { ...UNKNOWN, unread: true };
  }
  const { status, entry } = linkage;
  if (status === 'ambiguous') return { ...UNKNOWN, ambiguous: true };
  if (status === 'closed' || status === 'interrupted') return { ...UNKNOWN, stale: true };
  if (entry) {
    const { projectId, checkInTs: checkInTime, clockOffsetMs, serverEntryId } = entry;
    const validatedSession = { ...linkedTo(session, entry), projectId, checkInTime, clockOffsetMs };
    return { ...UNKNOWN, validatedSession, serverEntryId };
  }
  return { ...UNKNOWN, validatedSession: allowMissingEntryAdoption ? session : null, stale: isNamed && !isLost };
}

/**
 * Writes a running visit that the ledger lacks into it, as a check-in that the server will hear of. Null when the ledger
 * knows better: the visit is closed, or more than one fits. What cannot be written stays as it is.
 */
export async function adoptSessionIntoOfflineV2(
  session: ActiveSession | null,
  origin: AdoptionOrigin,
): Promise<ActiveSession | null> {
  const store = findOfflineV2Store();
  if (!session || !store) return session;
  const scope = getAuthScopeForWorker(session.workerId);
  if (!scope.companyId) return null;
  const owner = { ...scope, companyId: scope.companyId };
  // The native core's own check-in of this visit may be on its way: one of the two would end as interrupted.
  const adoption = offlineSyncService.runNativeAttendanceMaterializationExclusive(() =>
    adopt(store, owner, session, origin),
  );
  return await withBoundedTimeout(adoption, LONGEST_ADOPTION_MS, 'session_adoption').catch(() => session);
}

async function adopt(
  store: OfflineV2Store,
  { companyId, sessionGeneration }: OwnerScope & { companyId: string },
  session: ActiveSession,
  origin: AdoptionOrigin,
): Promise<ActiveSession | null> {
  const { status, entry } = await findOpenVisit(store, companyId, session);
  if (status !== 'missing') {
    const isOpen = status === 'exact' || status === 'single_compatible';
    return isOpen && entry ? linkedTo(session, entry) : null;
  }
  const nativeCheckIn = await findNativeRow(session, 'checkin');
  if (nativeCheckIn) {
    // Under its own name the check-in is known again when the core offers it, here and on the server.
    const options = offlineSyncService.normalizeMaterializationOptions({ claimOwner: 'session_adoption' });
    const recorded = await offlineSyncService.materializeNativeAttendanceOutboxRow(nativeCheckIn, options);
    return withLinks(session, { entryId: recorded.entryId!, sessionId: recorded.sessionId! });
  }
  const { workerId, projectId, projectName, checkInTime } = session;
  const written = await store.adoptAuthoritativeLocalSession({
    workerId,
    projectId,
    projectName,
    companyId,
    checkInTs: checkInTime,
    dateKey: session.date || toRomaniaDateKey(checkInTime),
    ...buildOfflineV2RecoveryIdentity(visitOf(session), origin),
    sessionGeneration,
    payload: buildOfflineV2RecoveryPayload(session, origin, { companyId, sessionGeneration }),
  });
  return withLinks(session, written);
}

/** The core's record of how the session began or ended, as long as it has not been handed over. */
export async function findNativeRow(
  session: ActiveSession,
  action: 'checkin' | 'checkout',
): Promise<NativeAttendanceOutboxRow | undefined> {
  const rows = await attendanceCoreModule.listUnresolvedAttendanceOutbox(100, session.workerId);
  return rows.find((row) => {
    const { projectId, checkInTs, ...told } = normalizeNativeAttendancePayload(row.payload);
    return told.action === action && isSameArrival({ projectId, checkInTs }, visitOf(session));
  });
}

function withLinks(
  session: ActiveSession,
  { entryId, sessionId }: Pick<ResolvedAttendanceEntry, 'entryId' | 'sessionId'>,
): ActiveSession {
  return { ...session, localEntryId: entryId, offlineV2EntryId: entryId, offlineV2SessionId: sessionId };
}

function findOpenVisit(
  store: OfflineV2Store,
  companyId: string,
  session: ActiveSession,
): Promise<EntryLinkageResolution> {
  return store.resolveEntryLinkage({
    companyId,
    workerId: session.workerId,
    projectId: session.projectId,
    checkInTs: session.checkInTime,
    entryId: session.offlineV2EntryId ?? session.localEntryId,
    sessionId: session.offlineV2SessionId,
    requireOpen: true,
    toleranceMs: CHECKIN_TOLERANCE_MS,
  });
}

function linkedTo(session: ActiveSession, entry: ResolvedAttendanceEntry): ActiveSession {
  return withLinks({ ...session, ...contextOf(entry) }, entry);
}

function buildOfflineV2RecoveryPayload(
  session: ActiveSession,
  origin: AdoptionOrigin,
  { companyId, sessionGeneration }: OwnerScope,
) {
  const { latitude, longitude } = session.checkInLocation ?? {};
  const hasPlace = Number.isFinite(latitude) && Number.isFinite(longitude);
  const clockOffset = session.clockOffsetMs ?? serverTimeOffsetService.currentOffsetMs();
  return {
    companyId,
    company_id: companyId,
    worker_id: session.workerId,
    project_id: session.projectId,
    project_name: session.projectName,
    ...runtimeContextOrNull(session),
    check_in: session.checkInTime,
    ...(clockOffset !== null && { device_clock_offset_ms: clockOffset }),
    location: hasPlace ? `${latitude},${longitude}` : null,
    source: 'mobile',
    sessionGeneration,
    session_generation: sessionGeneration,
    recovery_origin: origin,
    recovery_adopted_at: phoneTime.now(),
  };
}

export function runtimeContextOrNull(session: ActiveSession) {
  const [runtimeCandidateKey, runtimeSiteName, candidateId, candidateRole, automationLifecycleKind, boundaryPhase] =
    RUNTIME_CONTEXT_FIELDS.map((field) => session[field] ?? null);
  return { runtimeCandidateKey, runtimeSiteName, candidateId, candidateRole, automationLifecycleKind, boundaryPhase };
}
