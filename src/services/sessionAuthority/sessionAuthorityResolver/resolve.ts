/*
 * Settles which open visit counts for a worker when the ledger, the stored pointer, the native
 * core and the server may each name one. Native records and pending check-outs are brought in
 * first, and only then is the ledger listed. Pointer and projection are validated against it, and
 * the first source that holds yields a candidate; the server is considered last. Conflicts gather
 * in one set that the steps share. Throughout, a failed read is kept apart from an empty result,
 * because only an empty one permits writing a visit or calling the core's view stale.
 */
import type { OpenCanonicalSession } from '@/database/offlineV2';
import { isSameVisit } from '@/database/offlineV2/sameVisit';
import { type ActiveSession, visitOf } from '@/services/attendanceCore/activeSessionPointer';
import { trimmedOrNull } from '@/utils/plainData';
import { recoverPendingNativeCheckout } from './checkoutRecovery';
import { listOfflineV2OpenEntries, purgeSyntheticOfflineV2Entries } from './ledger';
import {
  adoptSessionIntoOfflineV2,
  type MirrorValidationResult,
  validateMirroredSessionAgainstOfflineV2,
} from './linkage';
import { fingerprintOf, materializeNativeOutboxIfNeeded } from './materialization';
import { keepWhileUnread } from './mirrors';
import { listUnresolvedNativeAttendanceOutbox, readNativeProjectionSnapshot } from './nativeCommands';
import {
  combineNativeMaterializationStates,
  getNativeProjectionMaterializationState,
  getUnresolvedNativeCheckInMaterializationState,
  type NativeCheckoutEvidence,
  type NativeMaterializationState,
} from './nativeEvidence';
import { readPointer } from './pointer';
import { bootstrapCanonicalFromServer, shouldBlockServerBootstrap } from './serverBootstrap';
import {
  mapNativeProjectionToActiveSession,
  mapOfflineV2EntryToActiveSession,
  mapServerEntryToActiveSession,
  type ServerOpenEntry,
  sessionsMatch,
} from './sessions';

export type SessionAuthoritySource = 'offline_v2' | 'native_projection' | 'server_bootstrap' | 'none';

export type SessionAuthorityConflict =
  | 'multiple_local_open_entries'
  | 'ambiguous_local_linkage'
  | 'startup_materialization_stalled'
  | 'native_materialization_incomplete'
  | 'external_server_conflict'
  | 'stale_native_projection';

export type ServerBootstrapDecision =
  | 'not_applicable'
  | 'skipped_existing_local'
  | 'disabled'
  | 'filled_empty_local'
  | 'unavailable'
  | 'blocked_recent_local_conflict';

export interface SessionAuthorityOptions {
  workerId?: string | null;
  /** Let what the native core has recorded reach the ledger first. */
  materializeNativeOutbox?: boolean;
  includeNativeProjection?: boolean;
  /** Close a visit whose native check-out is pending; otherwise it is only reported. */
  allowDirectNativeCheckoutRecovery?: boolean;
  /**
   * Handed on to the check-out recovery as the owner of its claim; null when the caller names
   * none.
   */
  nativeCheckoutClaimOwner?: string | null;
  serverEntry?: ServerOpenEntry | null;
  /** Take the server's open visit over when nothing local stands. */
  bootstrapFromServer?: boolean;
}

export interface SessionAuthorityResolution {
  canonicalSession: ActiveSession | null;
  source: SessionAuthoritySource;
  conflicts: SessionAuthorityConflict[];
  /**
   * Set only when the server's differing visit belongs to the same worker as the phone's.
   */
  degradedState: 'same_worker_dual_device_conflict' | null;
  nativeProjectionSession: ActiveSession | null;
  /** The native core shows something else than the ledger: it is to be cleared, or told anew. */
  staleNativeProjection: boolean;
  bootstrappedFromServer: boolean;
  bootstrapDecision: ServerBootstrapDecision;
  /**
   * Null also when the takeover was blocked: that reports a server conflict as well, but without a
   * visit on the phone to relate it to.
   */
  serverConflictRelation: 'other_project' | 'same_project' | null;
  serverConflictProjectId: string | null;
  serverConflictProjectName: string | null;
  nativeMaterializationState: NativeMaterializationState;
  recoverableNativeCheckout: boolean;
  recoverableCheckoutSource: NativeCheckoutEvidence['source'] | null;
  recoverableCheckoutTransitionId: string | null;
}

interface Candidate {
  session: ActiveSession;
  source: SessionAuthoritySource;
  /**
   * The server's id of this visit where known; it lets the comparison at the end recognise the
   * visit although its times differ.
   */
  serverEntryId: string | null;
}

type Conflicts = Set<SessionAuthorityConflict>;

/**
 * Names the worker's one open visit. The ledger decides; the pointer counts as a key to it, the native core's session
 * is written into it, and the server's visit comes last. What could not be read is neither dropped nor replaced.
 */
export async function resolve(options: SessionAuthorityOptions = {}): Promise<SessionAuthorityResolution> {
  const workerId = trimmedOrNull(options.workerId);
  const conflicts: Conflicts = new Set();
  // Comes before the first reading of the ledger, so that no later step takes a purged entry for a
  // visit.
  await purgeSyntheticOfflineV2Entries();
  const { stalledFingerprint } =
    options.materializeNativeOutbox === false
      ? { stalledFingerprint: null }
      : await materializeNativeOutboxIfNeeded(workerId);

  // The flags count as on unless they are exactly false, so a call without options runs all steps.
  const includesNative = options.includeNativeProjection !== false;
  const projection = includesNative ? await readNativeProjectionSnapshot() : null;
  // An empty queue and an unreadable one differ: null stops the direct completion of a check-out
  // below, while an empty list leaves it to the option.
  const queue = includesNative ? await listUnresolvedNativeAttendanceOutbox(workerId) : [];
  const rows = queue ?? [];
  const checkout = await recoverPendingNativeCheckout({
    projection,
    rows,
    workerId,
    claimOwner: options.nativeCheckoutClaimOwner ?? null,
    // Only its row tells whether the core doubts a check-out.
    allowDirectCompletion: queue !== null && options.allowDirectNativeCheckoutRecovery !== false,
  });
  // The worst of three reports wins: the projection, the check-out evidence and the check-ins that
  // still wait in the queue.
  const materializationState = combineNativeMaterializationStates(
    getNativeProjectionMaterializationState(projection),
    checkout.materializationState,
    getUnresolvedNativeCheckInMaterializationState(rows, workerId),
  );

  // Listed after the check-out recovery, which may just have closed a visit; a list taken earlier
  // could name that visit as open.
  const openEntries = await listOfflineV2OpenEntries(workerId);
  if (openEntries && openEntries.length > 1) conflicts.add('multiple_local_open_entries');
  const pointer = await consultPointer(workerId, conflicts);
  // The pointer yields a candidate only when the ledger lists no visit or cannot be listed.
  const local = candidateFromLedger(openEntries) ?? candidateFromPointer(pointer, openEntries !== null);
  const native = await consultProjection(mapNativeProjectionToActiveSession(projection), workerId, conflicts);
  // Another visit may be open in a ledger that could not be listed: nothing is written into it.
  const adopted = local || !openEntries ? null : await adoptProjection(native, conflicts);
  const candidate = local ?? adopted;

  // A pointer or projection that the ledger validates as this same visit lifts the suspicion of a
  // stall.
  const isConfirmedElsewhere = [pointer?.validation, native.validation].some(
    (validation) => !validation?.stale && sessionsMatch(validation?.validatedSession, candidate?.session),
  );
  // The stall was measured before the recovery, so it counts only if the candidate is still that
  // visit. Without a stall the fingerprint is null and matches nothing.
  if (candidate && fingerprintOf(candidate.session) === stalledFingerprint && !isConfirmedElsewhere) {
    conflicts.add('startup_materialization_stalled');
  }
  if (materializationState !== 'clean') conflicts.add('native_materialization_incomplete');

  const server = await consultServer(options, workerId, candidate, openEntries !== null, conflicts);
  const canonicalSession = server.canonical?.session ?? null;

  // An adopted session is preferred in the form in which the adoption returned it, rather than as
  // the core showed it.
  const nativeProjectionSession = adopted?.session ?? native.session;
  // One failed read among the ledger list, the pointer's check and the projection's check is
  // enough to withhold judgement.
  const isUnread = !openEntries || pointer?.validation.unread || native.validation?.unread;
  const isContradicted =
    native.validation?.stale ||
    (nativeProjectionSession !== null && !sessionsMatch(nativeProjectionSession, canonicalSession));
  // Another worker's session is stale even while the ledger is unread, because comparing the
  // worker ids settles that without it.
  const staleNativeProjection = native.isForeign || (!isUnread && isContradicted);

  // With an unread ledger the phone's visit may be incomplete, so a difference from the server
  // proves nothing yet.
  const disagreement = isUnread ? null : findServerDisagreement(options.serverEntry, server.canonical);
  if (disagreement) conflicts.add('external_server_conflict');
  if (staleNativeProjection) conflicts.add('stale_native_projection');

  return {
    canonicalSession,
    source: server.canonical?.source ?? 'none',
    conflicts: [...conflicts],
    degradedState: disagreement?.isSameWorker ? 'same_worker_dual_device_conflict' : null,
    nativeProjectionSession,
    staleNativeProjection,
    bootstrappedFromServer: server.decision === 'filled_empty_local',
    bootstrapDecision: server.decision,
    serverConflictRelation: disagreement?.relation ?? null,
    serverConflictProjectId: disagreement?.projectId ?? null,
    serverConflictProjectName: disagreement?.projectName ?? null,
    nativeMaterializationState: conflicts.has('startup_materialization_stalled') ? 'stalled' : materializationState,
    recoverableNativeCheckout: checkout.recoverable,
    recoverableCheckoutSource: checkout.source,
    recoverableCheckoutTransitionId: checkout.transitionId,
  };
}

function candidateFromLedger(openEntries: OpenCanonicalSession[] | null): Candidate | null {
  // Takes the first row as the newest and so depends on the order of the list. Further open rows
  // only show up as a conflict.
  const [newest] = openEntries ?? [];
  if (!newest) return null;
  const { serverEntryId } = newest;
  return { session: mapOfflineV2EntryToActiveSession(newest), source: 'offline_v2', serverEntryId };
}

interface ConsultedPointer {
  session: ActiveSession;
  validation: MirrorValidationResult;
}

async function consultPointer(workerId: string | null, conflicts: Conflicts): Promise<ConsultedPointer | null> {
  // Without a worker no pointer is read, and none is removed either.
  const pointer = workerId ? await readPointer(workerId) : null;
  if (!pointer) return null;
  const { session } = pointer;
  const validation = await validateMirroredSessionAgainstOfflineV2(session);
  // An ambiguous pointer is kept, and so is one that could not be checked. Only a readable ledger
  // without a matching visit lets it be forgotten.
  if (validation.ambiguous) conflicts.add('ambiguous_local_linkage');
  else if (!validation.validatedSession && !validation.unread) await pointer.forget();
  return { session, validation };
}

function candidateFromPointer(pointer: ConsultedPointer | null, isLedgerListed: boolean): Candidate | null {
  if (!pointer) return null;
  const { validatedSession, serverEntryId } = pointer.validation;
  // If the ledger was listed, only a validated session counts. If it was not, the pointer's own
  // session may stand in while its check is unread too.
  const session = validatedSession ?? (isLedgerListed ? null : keepWhileUnread(pointer.session, pointer.validation));
  // The source is the ledger even here, since the pointer is only a way to find the visit there.
  return session && { session, source: 'offline_v2', serverEntryId };
}

interface ConsultedProjection {
  session: ActiveSession | null;
  /** The core shows another worker's session. */
  isForeign: boolean;
  validation: MirrorValidationResult | null;
}

async function consultProjection(
  session: ActiveSession | null,
  workerId: string | null,
  conflicts: Conflicts,
): Promise<ConsultedProjection> {
  if (!session) return { session, isForeign: false, validation: null };
  // A foreign session is not validated at all, so it cannot be adopted. Without a given worker no
  // session is foreign.
  if (workerId && session.workerId !== workerId) return { session, isForeign: true, validation: null };
  const validation = await validateMirroredSessionAgainstOfflineV2(session, { allowMissingEntryAdoption: true });
  if (validation.ambiguous) conflicts.add('ambiguous_local_linkage');
  return { session, isForeign: false, validation };
}

async function adoptProjection({ validation }: ConsultedProjection, conflicts: Conflicts): Promise<Candidate | null> {
  // Writes only what validation has accepted and not called stale. When the adoption returns
  // nothing, the link is reported as ambiguous and no candidate arises.
  if (!validation?.validatedSession || validation.stale) return null;
  const session = await adoptSessionIntoOfflineV2(validation.validatedSession, 'native_projection');
  if (!session) conflicts.add('ambiguous_local_linkage');
  return session && { session, source: 'native_projection', serverEntryId: validation.serverEntryId };
}

interface ConsultedServer {
  canonical: Candidate | null;
  decision: ServerBootstrapDecision;
}

async function consultServer(
  { serverEntry, bootstrapFromServer = true }: SessionAuthorityOptions,
  workerId: string | null,
  candidate: Candidate | null,
  isLedgerListed: boolean,
  conflicts: Conflicts,
): Promise<ConsultedServer> {
  // The order of these exits fixes the reported decision: without a server entry it is
  // 'not_applicable' even if a local candidate exists.
  if (!serverEntry) return { canonical: candidate, decision: 'not_applicable' };
  if (candidate) return { canonical: candidate, decision: 'skipped_existing_local' };
  if (!bootstrapFromServer) return { canonical: null, decision: 'disabled' };

  const serverSession = mapServerEntryToActiveSession(serverEntry);
  // Null means that the question has no answer, because the ledger was not listed or the check
  // failed. It must not pass for false, or a server visit could be written beside an unseen local
  // one.
  const isBlocked = isLedgerListed ? await shouldBlockServerBootstrap(workerId, serverSession).catch(() => null) : null;
  if (isBlocked === null) return { canonical: null, decision: 'unavailable' };
  if (isBlocked) {
    conflicts.add('external_server_conflict');
    return { canonical: null, decision: 'blocked_recent_local_conflict' };
  }
  // Reached only with a listed ledger, no local candidate and an explicit false from the check. A
  // null result is reported as 'unavailable', like an unanswered check.
  const session = await bootstrapCanonicalFromServer(serverEntry);
  if (!session) return { canonical: null, decision: 'unavailable' };
  const serverEntryId = trimmedOrNull(serverEntry._id);
  return { canonical: { session, source: 'server_bootstrap', serverEntryId }, decision: 'filled_empty_local' };
}

/** The server's open visit, where it is another one than the phone's. */
function findServerDisagreement(serverEntry: ServerOpenEntry | null | undefined, canonical: Candidate | null) {
  const server = mapServerEntryToActiveSession(serverEntry);
  // A visit just taken over from the server cannot disagree with it, and without a visit on the
  // phone there is nothing to compare.
  if (!server || !canonical || canonical.source === 'server_bootstrap') return null;
  // The mapped server entry carries its id as the local entry id; it is renamed here to be
  // compared with the candidate's server id.
  const { projectId, projectName, workerId, checkInTime: checkInTs, localEntryId: serverEntryId } = server;
  const { session } = canonical;
  // The server sets a check-in time right that a wrong clock gave: the id tells that it is the same visit.
  const served = { workerId, projectId, checkInTs, serverEntryId };
  if (isSameVisit(served, { ...visitOf(session), serverEntryId: canonical.serverEntryId })) return null;
  // Two different visits can share a project, for instance a morning and an afternoon shift at one
  // site; the relation is then 'same_project' and still a conflict.
  return {
    isSameWorker: workerId === session.workerId,
    relation: projectId === session.projectId ? ('same_project' as const) : ('other_project' as const),
    projectId,
    projectName: projectName || null,
  };
}
