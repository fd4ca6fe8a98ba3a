/*
 * Collects a health snapshot of the phone for a command from the office, bound to the sign-in that
 * the command was meant for. The context is captured first and passed back in as `expectedAuth`;
 * the collection then compares it with the expected owner and checks it on both sides of the wait.
 */
import type { MobileAgentScope } from '@/database/mobileAgentV1';
import { diagnosticsUploadService } from '@/services/diagnostics/upload/diagnosticsUploadService';
import { pick } from '@/services/evidence/values';
import { type CompleteSession, captureCompleteSession, isSameSignIn } from '@/store/signedIn';
import { dropUndefined } from '@/utils/plainData';
import { type HealthSnapshotRequest, MobileAgentCommandExecutionError } from '../commandExecution';

/**
 * What may leave the phone: a field of the snapshot that is not named here is left out, even when
 * the office asks for it.
 */
const REPORTED = [
  'capturedAt',
  'appVersion',
  'nativeBuildVersion',
  'runtimeVersion',
  'platform',
  'permissions',
  'servicesEnabled',
  'sync',
  'effectiveState',
  'reasonCodes',
  'batteryLevel',
] as const;

const ownerChanged = (message: string) =>
  new MobileAgentCommandExecutionError('health_snapshot_owner_changed', message, true);

function assertCurrent(owner: CompleteSession): void {
  if (!owner.isCurrent()) throw ownerChanged('Health collection must remain with the original command owner');
}

/** The office is told of the health of the worker whom it asked about, or of nobody's. */
export function captureRelease1HealthSnapshotContext(owner: MobileAgentScope) {
  const signedIn = captureCompleteSession();
  if (!signedIn || !isSameSignIn(signedIn, owner)) {
    throw ownerChanged('The current authenticated owner does not match the original health command');
  }
  return { expectedAuth: signedIn, assertCurrent: () => assertCurrent(signedIn) };
}

/** What the office asked for, or all of it when it named nothing. */
export async function collectRelease1HealthSnapshot(request: HealthSnapshotRequest<CompleteSession>): Promise<object> {
  const { expectedAuth, expectedOwner, requestedFields } = request;
  if (!expectedAuth || !isSameSignIn(expectedAuth, expectedOwner)) {
    throw ownerChanged('Health collection requires the original authenticated command context');
  }
  assertCurrent(expectedAuth);
  const snapshot = await diagnosticsUploadService.getRuntimeHealthSnapshot({}, expectedAuth);
  // The worker may have signed out while the snapshot was read; it is then thrown away.
  assertCurrent(expectedAuth);
  // The time of capture goes along with any choice of fields. Asking for "batteryLevel" and
  // "sessionToken" gives `capturedAt` and `batteryLevel`, as the second name is not in the list.
  const isWanted = (name: string) =>
    requestedFields.length === 0 || name === 'capturedAt' || requestedFields.includes(name);
  return dropUndefined(pick(snapshot, REPORTED.filter(isWanted), (value) => value));
}
