import type {
  AttendanceCoreUiProjection,
  CanonicalSessionReconcileAnswer,
  CanonicalSessionReconcileCommand,
  NativeAdoptionPayload,
  NativeAttendanceOutboxRow,
  NativeProjectionClearRequest,
  NativeProviderState,
} from '#platform/attendanceCore';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { finiteOrNull, isRecord, recordsOf, textOrNull } from '@/utils/plainData';
import { answerWithin } from '@/utils/timeLimit';
import { runtimeContextOrNull } from './linkage';

const MAX_UNRESOLVED_ROWS = 100;
const READ_LIMIT_MS = 5000;

/** Null without a core, and when it does not answer. */
export async function readNativeProjectionSnapshot(): Promise<AttendanceCoreUiProjection | null> {
  if (!isAttendanceCoreNativeAvailable()) return null;
  const projection = await answerWithin(attendanceCoreModule.getUiProjection(), READ_LIMIT_MS).catch(() => null);
  return isRecord(projection) ? projection : null;
}

/** Null when the core's queue cannot be read. */
export async function listUnresolvedNativeAttendanceOutbox(
  workerId: string | null,
): Promise<NativeAttendanceOutboxRow[] | null> {
  if (!isAttendanceCoreNativeAvailable()) return [];
  try {
    return recordsOf(await attendanceCoreModule.listUnresolvedAttendanceOutbox(MAX_UNRESOLVED_ROWS, workerId));
  } catch {
    return null;
  }
}

/** Asks the core to look again for attendance that it has not finished. */
export async function requestNativeStartupRecovery(workerId: string | null): Promise<void> {
  if (!isAttendanceCoreNativeAvailable()) return;
  try {
    await attendanceCoreModule.forceRecoveryScan();
  } catch {
    const metadata = { source: 'session_authority_resolver', workerId };
    await attendanceCoreModule
      .refreshProviderRuntime({ reason: 'startup_materialization_retry', metadata })
      .catch(() => undefined);
  }
}

/**
 * Tells the core what to show. It refuses a command that was built on a view which it no longer has. Null when the call
 * itself failed.
 */
export async function submitNativeReconcile(
  command: CanonicalSessionReconcileCommand['command'],
  session: NativeAdoptionPayload | NativeProjectionClearRequest,
  reason: string,
  projection: AttendanceCoreUiProjection | null,
): Promise<CanonicalSessionReconcileAnswer | null> {
  const shown = projection?.activeSession;
  const identity = [session.workerId, session.projectId, session.localEntryId ?? session.offlineV2EntryId];
  return await attendanceCoreModule
    .reconcileCanonicalSession({
      command,
      session,
      reason,
      idempotencyKey: [command, ...identity, session.checkInTs, reason].map((part) => part ?? '').join('|'),
      preconditions: {
        expectedWorkerContextEpoch: finiteOrNull(projection?.workerContextEpoch),
        expectedProjectionAbsent: !shown,
        expectedProjectionState: shown?.state ?? null,
        expectedProjectionCheckInTs: finiteOrNull(shown?.checkInTs),
      },
    })
    .catch(() => null);
}

/** Makes the core hold this session as the open one. Never rejects. */
export async function submitNativeAdoption(
  session: ActiveSession,
  reason: 'canonical_adopt' | 'identity_backfill',
  projection: AttendanceCoreUiProjection | null,
): Promise<void> {
  const payload = buildNativeAdoptionPayload(session);
  if (reason === 'identity_backfill') payload.preserveExistingState = true;
  const answer = await submitNativeReconcile('adopt', payload, reason, projection);
  if (!answer) await attendanceCoreModule.adoptLocalSession(payload).catch(() => undefined);
}

export function buildNativeAdoptionPayload(session: ActiveSession): NativeAdoptionPayload {
  const { workerId, projectId, projectName, checkInTime } = session;
  return {
    workerId,
    projectId,
    projectName,
    siteId: session.runtimeCandidateKey ?? projectId,
    siteName: session.runtimeSiteName ?? projectName,
    ...runtimeContextOrNull(session),
    checkInTs: checkInTime,
    startedAt: checkInTime,
    dateKey: session.date,
    ...linksOf(session),
  };
}

function linksOf(session: ActiveSession | null) {
  return {
    localEntryId: session?.localEntryId ?? null,
    offlineV2SessionId: session?.offlineV2SessionId ?? null,
    offlineV2EntryId: session?.offlineV2EntryId ?? null,
  };
}

/** Makes the core forget a session that the ledger does not have. Answers its provider's state; never rejects. */
export async function clearStaleNativeProjection(
  reason: string,
  session: ActiveSession | null = null,
): Promise<NativeProviderState | null> {
  return await clearNativeProjectionInternal(reason, session, { allowRecoverableCheckoutClear: false });
}

export async function clearNativeProjectionInternal(
  reason: string,
  session: ActiveSession | null,
  { allowRecoverableCheckoutClear }: { allowRecoverableCheckoutClear: boolean },
): Promise<NativeProviderState | null> {
  if (!isAttendanceCoreNativeAvailable()) return null;
  const request: NativeProjectionClearRequest = {
    reason,
    workerId: session?.workerId ?? null,
    siteId: session?.runtimeCandidateKey ?? session?.projectId ?? null,
    projectId: session?.projectId ?? null,
    checkInTs: session?.checkInTime ?? null,
    ...linksOf(session),
    allowRecoverableCheckoutClear,
  };
  const projection = await readNativeProjectionSnapshot();
  if (isServedInAbsence(session, projection)) return null;
  const reconciled = await submitNativeReconcile('clear', request, reason, projection);
  if (reconciled && reconciled.applied !== true) return null;
  const answer = reconciled ?? (await attendanceCoreModule.clearStaleProjection(request).catch(() => null));
  const state = answer?.providerState;
  return isRecord(state)
    ? { providerRuntime: textOrNull(state.providerRuntime), effectiveState: textOrNull(state.effectiveState) }
    : null;
}

/**
 * Somebody else has the phone and the core has not heard of it yet, or nobody is signed in. What it has noticed of the first
 * worker, a departure that is not decided yet for one, counts again when he is back.
 */
function isServedInAbsence(session: ActiveSession | null, projection: AttendanceCoreUiProjection | null): boolean {
  const { workerId } = resolveCriticalTelemetryContext();
  return session !== null && session.workerId !== workerId && session.workerId === projection?.workerId;
}
