import type { MobileAgentScope } from '@/database/mobileAgentV1';
import { captureDiagnosticsAuth, isCurrentOwner } from '@/services/evidence/ownerScope';
import { MobileAgentCommandExecutionError } from '../commandExecution';
import { isSameSignIn } from '../owners';

const ownerChanged = (message: string) =>
  new MobileAgentCommandExecutionError('health_snapshot_owner_changed', message, true);

/** The office is told of the health of the worker whom it asked about, or of nobody's. */
export function captureRelease1HealthSnapshotContext(owner: MobileAgentScope) {
  const signedIn = captureDiagnosticsAuth();
  if (!signedIn || !isSameSignIn(signedIn, owner)) {
    throw ownerChanged('The current authenticated owner does not match the original health command');
  }
  const expectedAuth = Object.freeze({ ...signedIn });
  return {
    expectedAuth,
    assertCurrent() {
      if (!isCurrentOwner(expectedAuth))
        throw ownerChanged('Health collection must remain with the original command owner');
    },
  };
}
