/*
 * Settles whether a close that the native projection still shows as under way is kept or cleared,
 * and tells the bridge. The guard in the projection is matched against the native outbox rows and
 * the recent transition. The outbox id found on that way helps to form the claim key, under which
 * the local claim and completion row are then looked up. All findings go into one flat evidence
 * record, and an ordered table of rules turns it into a resolution and a reason. Nothing is kept
 * between calls.
 */
import type { AttendanceCoreUiProjection, NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import type { OfflineV2Store } from '@/database/offlineV2';
import { CLAIM_STATES, OUTBOX_STATES } from '@/database/offlineV2/schema/states';
import type { NativeCheckoutClaimRow, OutboxRowV2 } from '@/database/offlineV2/types';
import { finiteOrNull, isRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { isWaitOver, phoneTime } from '@/utils/time';
import { defaultCheckoutOperationId, deriveNativeCheckoutClaimKey } from './checkoutCompletion';
import type { AttendanceCoreModule } from './module';

type CloseGuardStore = Pick<OfflineV2Store, 'getNativeCheckoutClaim' | 'getOutboxByOperationId'>;

export interface NativeCloseGuardRequest {
  bridge: Partial<Pick<AttendanceCoreModule, 'resolveCloseGuard'>> | null;
  offlineV2Store: CloseGuardStore | null;
  companyId: string | null;
  projection: AttendanceCoreUiProjection | null;
  unresolvedNativeOutboxRows?: NativeAttendanceOutboxRow[];
  /** The native check-out that the caller has at hand. */
  nativeTransitionId?: string | null;
  /**
   * Used for the claim key when no matching row supplies an outbox id. It does not count as
   * evidence by itself.
   */
  nativeOutboxId?: string | null;
  siteId?: string | null;
  /** First part of every reason. */
  reasonBase: string;
  logger?(resolution: Record<string, unknown>): Promise<void> | void;
}

export interface NativeCloseGuardResolution {
  /**
   * False when the bridge lacks the method or no guard could be read; the other fields are then
   * null and nothing was sent or logged.
   */
  attempted: boolean;
  resolution: 'retain' | 'clear' | null;
  claimKey: string | null;
  reason: string | null;
}

/**
 * Ten minutes. The expiry check waits one millisecond longer, so a guard aged exactly 600,000 ms
 * has not yet expired.
 */
const TIME_TO_LIVE_MS = 600_000;

/**
 * Without a transition id the guard can be matched by site and time alone, which is weaker proof.
 */
interface Guard {
  siteId: string;
  startedAt: number;
  transitionId: string | null;
}

/**
 * hasExactOutbox needs a guard with a transition id and hasSameSite one without, so the two
 * exclude each other. A null state means that no record was found or that its lookup failed.
 */
interface Evidence {
  hasExactOutbox: boolean;
  hasSameSite: boolean;
  hasProjection: boolean;
  isExpired: boolean;
  claimState: string | null;
  isClaimActive: boolean;
  rowState: string | null;
  isRowLive: boolean;
}

interface Rule {
  holds(evidence: Evidence): boolean;
  reason: string | ((evidence: Evidence) => string);
  resolution: 'retain' | 'clear';
}

/** The first rule that holds decides: what proves unfinished work outweighs what proves that it ended. */
const RULES: readonly Rule[] = [
  {
    // Stands first so that age outweighs a mere projection: a guard backed by nothing but a
    // matching recent transition is retained after 5 minutes and cleared after 11. Native rows, an
    // open claim or a live completion row still keep an old guard.
    holds: (is) => is.isExpired && !is.hasExactOutbox && !is.hasSameSite && !is.isClaimActive && !is.isRowLive,
    reason: 'close_guard_ttl_expired',
    resolution: 'clear',
  },
  { holds: (is) => is.hasExactOutbox, reason: 'native_exact_outbox', resolution: 'retain' },
  { holds: (is) => is.isClaimActive, reason: (is) => `claim_${is.claimState}`, resolution: 'retain' },
  { holds: (is) => is.hasSameSite, reason: 'native_same_site_fallback', resolution: 'retain' },
  { holds: (is) => is.claimState !== null, reason: (is) => `claim_${is.claimState}`, resolution: 'clear' },
  { holds: (is) => is.isRowLive, reason: (is) => `completion_outbox_${is.rowState}`, resolution: 'retain' },
  { holds: (is) => is.rowState !== null, reason: (is) => `completion_outbox_${is.rowState}`, resolution: 'clear' },
  { holds: (is) => is.hasProjection, reason: 'native_exact_projection', resolution: 'retain' },
  { holds: () => true, reason: 'no_evidence', resolution: 'clear' },
];

/** Tells the native core whether the close that it shows as under way is still backed by unfinished work. */
export async function reconcileNativeCloseGuard(request: NativeCloseGuardRequest): Promise<NativeCloseGuardResolution> {
  const { bridge, projection } = request;
  const guard = readGuard(projection);
  if (!bridge?.resolveCloseGuard || !guard) {
    return { attempted: false, resolution: null, claimKey: null, reason: null };
  }

  const native = findNativeEvidence(guard, request);
  const claimKey = deriveNativeCheckoutClaimKey(guard.transitionId, native.outboxId);
  const { claim, row } = await readLocalRecords(request, claimKey);
  // A phone clock that was set back would give a negative age, which is reported as 0.
  const ageMs = Math.max(0, phoneTime.now() - guard.startedAt);
  const evidence: Evidence = {
    hasExactOutbox: native.hasExactOutbox,
    hasSameSite: native.hasSameSite,
    hasProjection: native.hasProjection,
    isExpired: isWaitOver({ since: guard.startedAt, lengthMs: TIME_TO_LIVE_MS + 1 }),
    claimState: claim?.claimState ?? null,
    isClaimActive: CLAIM_STATES.open.includes(claim?.claimState ?? ''),
    rowState: row?.state ?? null,
    isRowLive: row !== null && OUTBOX_STATES.active.includes(row.state),
  };
  // The last rule holds for any evidence, so a rule is found each time.
  const rule = RULES.find(({ holds }) => holds(evidence))!;
  const suffix = typeof rule.reason === 'string' ? rule.reason : rule.reason(evidence);
  const { resolution } = rule;
  const reason = `${request.reasonBase}:${suffix}`;

  // Awaited before the log is written: when the bridge rejects, the caller gets the error and no
  // resolution is logged.
  await bridge.resolveCloseGuard({
    transitionId: guard.transitionId,
    siteId: guard.siteId,
    resolution,
    reason,
    claimKey,
    closeGuardAgeMs: ageMs,
    closeGuardTtlMs: TIME_TO_LIVE_MS,
  });
  await request.logger?.({
    action: 'resolve_native_close_guard',
    resolution,
    reason,
    claimKey,
    closeGuardSiteId: guard.siteId,
    closeGuardTransitionId: guard.transitionId,
    exactNativeEvidence: evidence.hasExactOutbox || evidence.hasProjection,
    sameSiteFallbackEvidence: evidence.hasSameSite,
    closeGuardAgeMs: ageMs,
    closeGuardTtlMs: TIME_TO_LIVE_MS,
    closeGuardExpired: evidence.isExpired,
    claimState: evidence.claimState,
    completionOutboxState: evidence.rowState,
  });
  return { attempted: true, resolution, claimKey, reason };
}

function readGuard(projection: AttendanceCoreUiProjection | null): Guard | null {
  const guard = projection?.closeGuard;
  if (!isRecord(guard)) return null;
  const siteId = trimmedOrNull(guard.siteId);
  const startedAt = finiteOrNull(guard.startedAt);
  if (siteId === null || startedAt === null) return null;
  return { siteId, startedAt, transitionId: trimmedOrNull(guard.transitionId) };
}

/** What the native side still shows of the close, and the outbox row that it may be known by. */
function findNativeEvidence(guard: Guard, request: NativeCloseGuardRequest) {
  const rows = recordsOf(request.unresolvedNativeOutboxRows).map(toCandidate);
  const callersOutboxId = trimmedOrNull(request.nativeOutboxId);
  const hasProjection = isCheckoutOf(guard, request.projection);

  // A guard with a transition id is matched by that id alone. Rows of the same site are not
  // considered, as they may belong to another check-out.
  if (guard.transitionId !== null) {
    const exact = rows.find(({ transitionId }) => transitionId === guard.transitionId);
    const isCallers = trimmedOrNull(request.nativeTransitionId) === guard.transitionId;
    return {
      hasExactOutbox: exact !== undefined || isCallers,
      hasSameSite: false,
      hasProjection,
      outboxId: exact?.outboxId ?? callersOutboxId,
    };
  }
  // A row created before the guard began belongs to an earlier close, and one without a time
  // cannot be placed, so both are left out.
  const sameSite = rows.filter(
    ({ siteId, createdAt }) => siteId === guard.siteId && createdAt !== null && createdAt >= guard.startedAt,
  );
  // Two rows of one site may be two closes: neither proves this one.
  const onlyOne = sameSite.length === 1 ? sameSite[0] : undefined;
  // A matching projection takes precedence over the site fallback, yet the id of the single row
  // still goes into the claim key.
  return {
    hasExactOutbox: false,
    hasSameSite: onlyOne !== undefined && !hasProjection,
    hasProjection,
    outboxId: onlyOne?.outboxId ?? callersOutboxId,
  };
}

function toCandidate({ outboxId, createdAt, payload }: NativeAttendanceOutboxRow) {
  const { siteId, projectId, nativeTransitionId, operationId } = isRecord(payload) ? payload : {};
  return {
    siteId: trimmedOrNull(siteId) ?? trimmedOrNull(projectId),
    transitionId: trimmedOrNull(nativeTransitionId) ?? trimmedOrNull(operationId),
    outboxId: trimmedOrNull(outboxId),
    createdAt: finiteOrNull(createdAt),
  };
}

function isCheckoutOf(guard: Guard, projection: AttendanceCoreUiProjection | null): boolean {
  const transition = projection?.recentTransition;
  if (transition?.transitionSemantics !== 'checkout') return false;
  return guard.transitionId === null
    ? transition.siteId === guard.siteId
    : (transition.nativeTransitionId ?? transition.operationId) === guard.transitionId;
}

async function readLocalRecords(
  { offlineV2Store: store, companyId }: NativeCloseGuardRequest,
  claimKey: string | null,
): Promise<{ claim: NativeCheckoutClaimRow | null; row: OutboxRowV2 | null }> {
  if (!store || !companyId || !claimKey) return { claim: null, row: null };
  // Each lookup catches its own failure, so one failed read counts as a missing record and does
  // not discard the other result.
  const [claim, row] = await Promise.all([
    store.getNativeCheckoutClaim(companyId, claimKey).catch(() => null),
    store.getOutboxByOperationId(companyId, defaultCheckoutOperationId(claimKey)).catch(() => null),
  ]);
  return { claim, row };
}
