/*
 * Turns the native core's two reports, its projection and its queue of unresolved rows, into one
 * form of check-out evidence and one scale of progress. Queue rows first pass a shared filter on
 * state, owner and kind of transition. Accepted evidence is then condensed into a recoverable
 * state or rebuilt as a session. Payloads are read field by field, and one that lacks something
 * essential gives null instead of a half-filled record. Nothing here writes to the ledger or
 * commands the core.
 */
import type { AttendanceCoreUiProjection, NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { NATIVE_ROW_STATES } from '@/services/attendanceCore/states';
import { dropUndefined, finiteOrNull, isRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { getAuthScopeForWorker } from './ledger';

/** How far native transitions have come on their way into the ledger. */
export type NativeMaterializationState = 'clean' | 'pending' | 'stalled' | 'failed_terminal';

/** A native check-out that the ledger does not have yet. */
export interface NativeCheckoutEvidence {
  companyId: string;
  source: 'projection' | 'outbox';
  outboxId: string | null;
  state: 'pending' | 'retrying' | null;
  materializationState: NativeMaterializationState;
  nativeTransitionId: string | null;
  workerId: string;
  projectId: string;
  projectName: string;
  checkInTs: number;
  /**
   * Null only in evidence from the projection; a queue row without a check-out time is rejected.
   */
  checkOutTs: number | null;
  localEntryId: string | null;
  offlineV2SessionId: string | null;
  offlineV2EntryId: string | null;
  updatedAt: number | null;
  /** What turns its times into the server's. The projection does not tell. */
  deviceClockOffsetMs: number | null;
  locationProofState: string | null;
  requiresReview: boolean;
  reviewReason: string | null;
}

export interface RecoverableCheckoutState {
  recoverable: boolean;
  source: NativeCheckoutEvidence['source'] | null;
  transitionId: string | null;
  materializationState: NativeMaterializationState;
}

/**
 * The order is the rule: the combination below returns the first of these that occurs at all.
 */
const MOST_SEVERE_FIRST = ['failed_terminal', 'stalled', 'pending'] as const;

/**
 * Keyed by unknown, so that raw payload values can be looked up unchecked. Values that are not
 * listed, a missing one included, end as 'clean' in the callers.
 */
const STATES = new Map<unknown, NativeMaterializationState>([
  ['pending', 'pending'],
  ['stalled', 'stalled'],
  ['failed_terminal', 'failed_terminal'],
  ['failed', 'failed_terminal'],
]);

export function combineNativeMaterializationStates(
  ...states: NativeMaterializationState[]
): NativeMaterializationState {
  // 'pending' together with 'stalled' gives 'stalled'; no states at all give 'clean'.
  return MOST_SEVERE_FIRST.find((state) => states.includes(state)) ?? 'clean';
}

export function getNativeProjectionMaterializationState(
  projection: AttendanceCoreUiProjection | null,
): NativeMaterializationState {
  // The transition's own state goes before the projection's, and the first string wins even when
  // it is unknown: 'done' on the transition hides 'pending' on the projection and gives 'clean'.
  const told = [projection?.recentTransition?.materializationState, projection?.nativeMaterializationState];
  return STATES.get(told.find((state) => typeof state === 'string')) ?? 'clean';
}

/** A row that waits for its next attempt is still under way. */
function toEvidenceState(state: unknown): NativeMaterializationState {
  return state === 'retrying' ? 'pending' : (STATES.get(state) ?? 'clean');
}

export function getUnresolvedNativeCheckInMaterializationState(
  rows: readonly NativeAttendanceOutboxRow[],
  workerId: string | null,
): NativeMaterializationState {
  const states = recordsOf(rows).map((row) => {
    const transition = readUnresolvedTransition(row, workerId, 'checkin');
    // Rows of other workers or of another kind are neutral, because 'clean' loses against each
    // other state.
    if (!transition) return 'clean';
    const state = toEvidenceState(transition.told);
    // The row is still unresolved, so its check-in cannot count as finished, whatever its payload
    // says. A told state of 'clean' therefore becomes 'pending', while 'stalled' stays.
    return state === 'clean' ? 'pending' : state;
  });
  return combineNativeMaterializationStates(...states);
}

function readUnresolvedTransition(row: NativeAttendanceOutboxRow, workerId: string | null, semantics: string) {
  const { payload } = row;
  if (!isRecord(payload)) return null;
  const owner = trimmedOrNull(payload.workerId);
  // Using find instead of includes returns the known literal, which gives the state its narrow
  // type for the evidence.
  const state = NATIVE_ROW_STATES.waiting.find((known) => known === trimmedOrNull(row.state));
  // A null worker accepts rows of all owners, but a row without an owner is dropped in either
  // case.
  if (!state || !owner || (workerId !== null && owner !== workerId)) return null;
  if (trimmedOrNull(payload.transitionSemantics ?? payload.action) !== semantics) return null;
  const { materializationState } = payload;
  // The payload's own materialization state takes precedence over the row's state, which only
  // fills in when the payload has no string there.
  return {
    payload,
    owner,
    state,
    told: typeof materializationState === 'string' ? materializationState : state,
  } as const;
}

/** The check-out that the core shows as its last transition. Only the signed-in worker's counts. */
export function mapProjectionCheckoutEvidence(
  projection: AttendanceCoreUiProjection | null,
  workerId: string | null,
): NativeCheckoutEvidence | null {
  const transition = projection?.recentTransition;
  const { transitionSemantics, materializationState } = transition ?? {};
  const isUnderWay = materializationState === 'pending' || materializationState === 'stalled';
  if (!isRecord(transition) || transitionSemantics !== 'checkout' || !isUnderWay) return null;

  // A transition without a worker id is taken as the given worker's. A blank id is a string, so it
  // does not fall back and is rejected below.
  const owner = trimmedOrNull(typeof transition.workerId === 'string' ? transition.workerId : workerId);
  const projectId = trimmedOrNull(transition.projectId);
  const checkInTs = finiteOrNull(transition.checkInTs);
  const { companyId } = getAuthScopeForWorker(owner);
  // The company comes from the owner's auth scope alone, so a worker without one there gives no
  // evidence.
  if (!owner || !projectId || checkInTs === null || !companyId) return null;
  return {
    companyId,
    source: 'projection',
    outboxId: null,
    state: null,
    materializationState: toEvidenceState(materializationState),
    nativeTransitionId: trimmedOrNull(transition.nativeTransitionId),
    workerId: owner,
    projectId,
    projectName: typeof transition.projectName === 'string' ? transition.projectName : '',
    checkInTs,
    checkOutTs: finiteOrNull(transition.checkOutTs),
    ...linksIn(transition),
    updatedAt: null,
    deviceClockOffsetMs: null,
    locationProofState: null,
    requiresReview: false,
    reviewReason: null,
  };
}

export function parseOutboxCheckoutEvidence(
  row: NativeAttendanceOutboxRow,
  workerId: string | null,
): NativeCheckoutEvidence | null {
  const transition = readUnresolvedTransition(row, workerId, 'checkout');
  if (!transition) return null;
  const { payload, owner, state, told } = transition;
  // The row's company goes before the payload's, and the auth scope comes last. A row that names
  // its company thus stays usable when the scope has none for its owner.
  const companyId =
    trimmedOrNull(row.companyId) ??
    trimmedOrNull(payload.companyId) ??
    trimmedOrNull(payload.company_id) ??
    getAuthScopeForWorker(owner).companyId;
  const projectId = trimmedOrNull(payload.projectId) ?? trimmedOrNull(payload.siteId);
  const checkInTs = finiteOrNull(payload.checkInTs);
  const checkOutTs = finiteOrNull(payload.checkOutTs);
  // A check-out at the very moment of the check-in passes; one that is a millisecond earlier drops
  // the row.
  if (!companyId || !projectId || checkInTs === null || checkOutTs === null || checkOutTs < checkInTs) return null;
  return {
    companyId,
    source: 'outbox',
    outboxId: trimmedOrNull(row.outboxId),
    state,
    materializationState: toEvidenceState(told),
    nativeTransitionId: trimmedOrNull(payload.nativeTransitionId) ?? trimmedOrNull(payload.operationId),
    workerId: owner,
    projectId,
    projectName: trimmedOrNull(payload.projectName) ?? trimmedOrNull(payload.siteName) ?? '',
    checkInTs,
    checkOutTs,
    ...linksIn(payload),
    updatedAt: finiteOrNull(row.updatedAt),
    deviceClockOffsetMs: finiteOrNull(payload.deviceClockOffsetMs),
    locationProofState: trimmedOrNull(payload.locationProofState),
    requiresReview: payload.requiresReview === true,
    reviewReason: trimmedOrNull(payload.reviewReason),
  };
}

/** The visit that a native check-out or interruption has ended, while the ledger does not know of it. */
export function readEndedVisit(row: NativeAttendanceOutboxRow, workerId: string) {
  // Looser than the check-out parser: it asks for neither a company nor a check-out time, since it
  // only has to identify the visit. An interruption counts as an end too.
  const transition =
    readUnresolvedTransition(row, workerId, 'checkout') ??
    readUnresolvedTransition(row, workerId, 'session_interrupted');
  const projectId = trimmedOrNull(transition?.payload.projectId) ?? trimmedOrNull(transition?.payload.siteId);
  const checkInTime = finiteOrNull(transition?.payload.checkInTs);
  return projectId && checkInTime !== null ? { workerId, projectId, checkInTime } : null;
}

function linksIn(source: { localEntryId?: unknown; offlineV2SessionId?: unknown; offlineV2EntryId?: unknown }) {
  return {
    localEntryId: trimmedOrNull(source.localEntryId),
    offlineV2SessionId: trimmedOrNull(source.offlineV2SessionId),
    offlineV2EntryId: trimmedOrNull(source.offlineV2EntryId),
  };
}

export function getRecoverableCheckoutState(
  projection: NativeCheckoutEvidence | null,
  outbox: readonly NativeCheckoutEvidence[],
): RecoverableCheckoutState {
  // The projection goes first, so it supplies the source and transition id whenever it has
  // evidence, even if a queue row is in a more severe state.
  const all = projection ? [projection, ...outbox] : outbox;
  const [first] = all;
  if (!first) return { recoverable: false, source: null, transitionId: null, materializationState: 'clean' };
  const states = all.map(({ materializationState }) => materializationState);
  return {
    recoverable: true,
    source: first.source,
    transitionId: first.nativeTransitionId,
    materializationState: combineNativeMaterializationStates('pending', ...states),
  };
}

export function buildActiveSessionFromCheckoutEvidence(evidence: NativeCheckoutEvidence): ActiveSession {
  const { workerId, projectId, projectName, checkInTs } = evidence;
  // The day is taken from the check-in, so a shift that runs past midnight belongs to the day it
  // began. Links that are null become undefined and are dropped.
  return dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName,
    checkInTime: checkInTs,
    date: toRomaniaDateKey(checkInTs),
    localEntryId: evidence.localEntryId ?? undefined,
    offlineV2SessionId: evidence.offlineV2SessionId ?? undefined,
    offlineV2EntryId: evidence.offlineV2EntryId ?? undefined,
  });
}
