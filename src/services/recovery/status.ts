/*
 * Reads how the recovery copy stands and reduces that to one kind with two times. The reading half
 * asks the native core, then the local coverage, then the native core again, and answers a reading
 * or an obstacle. The deriving half does no reads: it passes an obstacle on with null times, or
 * weighs the archive's last complete point against the coverage at a given moment.
 */
import type { RecoveryInstallPointStatus } from '@/services/attendanceCore/recoveryInstallPointStatus';
import { type OfficeMoment, officeTime } from '@/utils/time';
import type { RecoveryLocalCoverageReport } from './coverage';
import { agreeIn, type RecoveryScope } from './formats';
import { type IsCurrent, SCOPE_MEMBERS, type WorkerScope } from './scope';

type Obstacle = 'unsupported' | 'authorization_required' | 'not_configured' | 'unavailable';
type Archive = RecoveryInstallPointStatus & { owner: RecoveryScope };

interface Reading {
  kind: 'ready';
  archive: RecoveryInstallPointStatus;
  coverage: RecoveryLocalCoverageReport | null;
  localReadFailed: boolean;
}

export type RecoveryStatusResult = Reading | { kind: Obstacle };

export interface RecoveryStatus {
  kind: Obstacle | 'attention' | 'read_error' | 'not_started' | 'pending' | 'checking' | 'verified';
  copyVerifiedAt: number | null;
  localCheckedThroughAt: number | null;
}

/** What the native core knows of the copy, and how far this phone's rows were found in it. Never fails. */
export async function readAttendanceRecoveryStatus(input: {
  owner: WorkerScope;
  isCurrent: IsCurrent;
  readNative(): Promise<RecoveryInstallPointStatus | null>;
  readLocal(scope: RecoveryScope): Promise<RecoveryLocalCoverageReport>;
}): Promise<RecoveryStatusResult> {
  const { owner, isCurrent } = input;
  async function readArchive(): Promise<Archive | Obstacle> {
    if (!isCurrent()) return 'authorization_required';
    const archive = await input.readNative();
    // The session may end during the native read, so it is checked again before the answer is
    // used.
    if (!isCurrent() || archive?.status === 'authorization_required') return 'authorization_required';
    if (archive?.status === 'disabled') return 'not_configured';
    // Here null and undefined differ: a lastComplete of null passes as a copy with no complete
    // point yet, while undefined, or no archive, counts as unsupported.
    if (!archive?.owner || archive.lastComplete === undefined) return 'unsupported';
    return agreeIn(archive.owner, owner, ['companyId', 'workerId']) ? (archive as Archive) : 'authorization_required';
  }

  try {
    const first = await readArchive();
    if (typeof first === 'string') return { kind: first };
    // A rejected local read becomes null, so the archive can still be reported, with
    // localReadFailed set.
    const coverage = await input.readLocal(first.owner).catch(() => null);
    // The native state can move on during the local read, so the later reading is the one
    // returned, and only if its scope still agrees with the one that the coverage was read for.
    const archive = await readArchive();
    if (typeof archive === 'string') return { kind: archive };
    if (!agreeIn(archive.owner, first.owner, SCOPE_MEMBERS)) return { kind: 'authorization_required' };
    return { kind: 'ready', archive, coverage, localReadFailed: coverage === null };
  } catch {
    return { kind: isCurrent() ? 'unavailable' : 'authorization_required' };
  }
}

export function deriveRecoveryStatus(
  result: RecoveryStatusResult,
  now: OfficeMoment = officeTime.now(),
): RecoveryStatus {
  if (result.kind !== 'ready') return { kind: result.kind, copyVerifiedAt: null, localCheckedThroughAt: null };
  const point = result.archive.lastComplete;
  const covered = result.coverage?.lastCovered;
  // A verification time ahead of now is dropped: with now at 1000 and verifiedAt at 1200 this is
  // null, and a coverage that names 1200 then fails the match below.
  const copyVerifiedAt = point && point.verifiedAt <= now ? point.verifiedAt : null;
  const isMatch =
    point &&
    covered &&
    agreeIn(covered, point, ['pointId', 'inventoryHash']) &&
    covered.copyVerifiedAt === copyVerifiedAt &&
    covered.checkedThroughAt <= now;
  const localCheckedThroughAt = isMatch ? covered.checkedThroughAt : null;
  return { kind: kindOf(result, Boolean(isMatch)), copyVerifiedAt, localCheckedThroughAt };
}

function kindOf({ archive, coverage, localReadFailed }: Reading, isMatch: boolean): RecoveryStatus['kind'] {
  // A stalled check counts only if it was trying the point that is now the last complete one.
  const isCheckStuck = coverage?.noProgress && coverage.attemptedPointId === archive.lastComplete?.pointId;
  // The order of these cases is the priority: a stall hides a failed local read, and that hides
  // the progress kinds.
  if (archive.noProgress || isCheckStuck) return 'attention';
  if (localReadFailed) return 'read_error';
  if (!archive.lastComplete && archive.status === 'not_started') return 'not_started';
  if (archive.newerDataPending || archive.status === 'partial' || coverage?.status === 'pending') return 'pending';
  return archive.status === 'complete' && coverage?.status === 'covered_as_of' && isMatch ? 'verified' : 'checking';
}
