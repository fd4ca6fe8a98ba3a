/*
 * Defines what is remembered between the steps of a coverage pass and guards its way into and out
 * of storage. A pass goes from 'manifest' through 'counts' and 'finalize' to 'complete', and
 * gathers its proof on the way. Reading checks the form of the members first and then whether they
 * fit the phase, so a text that claims more than it can show is refused. Writing checks the length
 * alone, so a new member needs its rule in the reading part.
 */
import {
  agreeIn,
  demand,
  importHash,
  importInteger,
  importObject,
  isName,
  isPositive,
  type RecoveryScope,
} from '../formats';
import { isProjectCursor } from '../projects/inventory';
import { SCOPE_MEMBERS } from '../scope';

const INVALID = 'recovery_coverage_progress_invalid';
const MAX_LENGTH = 8192;
/**
 * The count of failures stops here when it is stored, and a greater one is refused when it is
 * read.
 */
export const MOST_FAILURES = 1_000_000;

/** What ends a pass. A step that fails in any other way is only tried again. */
export const FINDINGS = ['sources_pending', 'inventory_pending', 'server_data_pending', 'copy_changed'] as const;
export type CoverageReason = (typeof FINDINGS)[number] | 'verification_unavailable';
/**
 * Typed as unknown so that `includes` accepts a value that has not been checked yet.
 */
const REASONS: unknown[] = [...FINDINGS, 'verification_unavailable'];
const PHASES = ['manifest', 'counts', 'finalize', 'complete'] as const;

/** The native core's receipt for a point that the server has verified. */
export interface RecoveryPointReceipt extends RecoveryScope {
  pointId: string;
  inventoryHash: string;
  requestId: string;
  revision: number;
  projectCount: number;
  capturedAt: number;
  verifiedAt: number;
  sourceCut: number;
  newerDataPending: boolean;
}

export interface CoveredPoint {
  pointId: string;
  inventoryHash: string;
  projectCount: number;
  /** When the pass began: what was recorded later is not spoken for. */
  checkedThroughAt: number;
  copyVerifiedAt: number;
}

export interface CoverageProgress {
  version: 1;
  phase: (typeof PHASES)[number];
  databaseEpoch: string;
  startedAt: number;
  afterOrdinal: number;
  /** Null once that side's projects are counted. */
  offlineAfter: string | null;
  /**
   * Moves independently of the other side's cursor: one can be done while the other still has
   * pages.
   */
  nativeAfter: string | null;
  offlineCount: number;
  nativeCount: number;
  nextAt: number;
  failures: number;
  /**
   * When the present run of failures began; absent after a success.
   */
  firstFailureAt?: number;
  reason?: CoverageReason;
  /**
   * The point of the latest page that was well formed, noted before its contents are confirmed. It
   * outlives a restart of the pass, unlike `receipt`, which is set once a page has passed.
   */
  attemptedPointId?: string;
  receipt?: RecoveryPointReceipt;
  nativeEpoch?: string;
  manifestHash?: string;
  lastCovered?: CoveredPoint;
  /** How many changes the worker's streams held when the pass first looked at them. */
  changesSeen?: number;
}

/**
 * Both cursors start with a value, as null would mean that the side is already counted. `nextAt`
 * is 0 so that the first step need not wait.
 */
export function freshProgress(databaseEpoch: string, startedAt: number, lastCovered?: CoveredPoint): CoverageProgress {
  return {
    version: 1,
    phase: 'manifest',
    databaseEpoch,
    startedAt,
    afterOrdinal: 0,
    offlineAfter: '',
    nativeAfter: '',
    offlineCount: 0,
    nativeCount: 0,
    nextAt: 0,
    failures: 0,
    lastCovered,
  };
}

export function coveredPoint(receipt: RecoveryPointReceipt, checkedThroughAt: number): CoveredPoint {
  const { pointId, inventoryHash, projectCount, verifiedAt } = receipt;
  return { pointId, inventoryHash, projectCount, checkedThroughAt, copyVerifiedAt: verifiedAt };
}

export function isPointReceipt(value: unknown, scope: RecoveryScope): value is RecoveryPointReceipt {
  return (
    importObject(value) &&
    agreeIn(value, scope, SCOPE_MEMBERS) &&
    importHash(value.pointId) &&
    importHash(value.inventoryHash) &&
    isName(value.requestId) &&
    isPositive(value.revision) &&
    importInteger(value.projectCount) &&
    isPositive(value.capturedAt) &&
    importInteger(value.verifiedAt) &&
    value.verifiedAt >= value.capturedAt &&
    importInteger(value.sourceCut) &&
    typeof value.newerDataPending === 'boolean'
  );
}

function isCoveredPoint(value: unknown): boolean {
  return (
    importObject(value) &&
    [value.pointId, value.inventoryHash].every(importHash) &&
    [value.projectCount, value.checkedThroughAt, value.copyVerifiedAt].every(importInteger)
  );
}

function hasItsForm(stored: CoverageProgress, scope: RecoveryScope): boolean {
  // Members set to undefined vanish in JSON and come back as absent, which passes here. A stored
  // null does not.
  const optional = (value: unknown, holds: (value: unknown) => boolean) => value === undefined || holds(value);
  const { startedAt, afterOrdinal, offlineCount, nativeCount, nextAt, failures } = stored;
  return (
    stored.version === 1 &&
    PHASES.includes(stored.phase) &&
    isName(stored.databaseEpoch) &&
    [startedAt, afterOrdinal, offlineCount, nativeCount, nextAt, failures].every(importInteger) &&
    failures <= MOST_FAILURES &&
    [stored.offlineAfter, stored.nativeAfter].every((after) => after === null || isProjectCursor(after)) &&
    optional(stored.firstFailureAt, importInteger) &&
    optional(stored.reason, (reason) => REASONS.includes(reason)) &&
    optional(stored.attemptedPointId, importHash) &&
    optional(stored.receipt, (receipt) => isPointReceipt(receipt, scope)) &&
    optional(stored.nativeEpoch, isName) &&
    optional(stored.manifestHash, importHash) &&
    optional(stored.changesSeen, importInteger) &&
    optional(stored.lastCovered, isCoveredPoint)
  );
}

/** Each phase holds the proof of those before it. */
function fitsItsPhase(stored: CoverageProgress): boolean {
  const { phase, receipt, afterOrdinal, offlineCount, nativeCount, manifestHash, lastCovered } = stored;
  // No page has passed yet, so the pass can only stand at its very beginning.
  if (!receipt) return phase === 'manifest' && afterOrdinal === 0;
  const { projectCount } = receipt;
  if (Math.max(afterOrdinal, offlineCount, nativeCount) > projectCount) return false;
  // After the first page its hash must be at hand, since the request for the next page names it.
  if (phase === 'manifest') return afterOrdinal === 0 || manifestHash !== undefined;
  // From here on the whole manifest is read: the position equals the number of projects, and the
  // last page's hash is the one that the point itself names.
  if (!stored.nativeEpoch || afterOrdinal !== projectCount || manifestHash !== receipt.inventoryHash) return false;
  if (phase === 'counts') return true;
  if (stored.offlineAfter !== null || stored.nativeAfter !== null) return false;
  // Both sides must have found exactly the projects of the point. With 7 in the receipt, 7 and 6
  // are refused.
  if (offlineCount !== projectCount || nativeCount !== projectCount) return false;
  const covered = coveredPoint(receipt, stored.startedAt);
  // A finished pass must carry its own covered point, equal in each member, including the start
  // time. One left from an earlier pass has another start and does not fit.
  return phase === 'finalize' || (lastCovered !== undefined && agreeIn(lastCovered, covered, Object.keys(covered)));
}

export function parseProgress(text: string, scope: RecoveryScope): CoverageProgress {
  demand(text.length <= MAX_LENGTH, INVALID);
  // The cast proves nothing; the line after it does. Text that is not JSON fails here with the
  // parser's own error.
  const stored = JSON.parse(text) as CoverageProgress;
  demand(importObject(stored) && hasItsForm(stored, scope) && fitsItsPhase(stored), INVALID);
  return stored;
}

/**
 * Holds to the same limit as reading, so a text that could not be read back is not stored. The
 * length is in UTF-16 units, not bytes.
 */
export function progressText(progress: CoverageProgress): string {
  const text = JSON.stringify(progress);
  demand(text.length <= MAX_LENGTH, INVALID);
  return text;
}
