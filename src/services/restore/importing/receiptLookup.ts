import { convex } from '@/services/foundation/convex';
import { readRecoveryAssignmentQuery } from '@/services/recovery';
import { agreeIn, demand, type RestoreAuthority } from '@/services/recovery/formats';
import { readRecoveryOwner } from '@/services/recovery/owner';
import type { NativeReceiptIdentity } from '../types';

const OWNER_CHANGED = 'recovery_owner_changed';

export interface ReceiptQuestion {
  operations?: unknown[];
  identityRequests?: NativeReceiptIdentity[];
  includeMaterializationHints?: true;
  includeNativeCheckInContextHints?: true;
}

/** What the server knows of a worker's operations. Only the session that the copy is restored for may ask. */
export async function lookUpExactReceipts(authority: RestoreAuthority, question: ReceiptQuestion): Promise<unknown> {
  const owner = authority.isCurrent() ? readRecoveryOwner() : null;
  demand(owner && agreeIn(owner, authority, ['companyId', 'workerId']), OWNER_CHANGED);
  const watch = convex.watchQuery('attendanceMobileIngest:lookupExactReceipts', {
    sessionToken: owner.sessionToken,
    companyId: authority.companyId,
    operations: [],
    protocolVersion: 2,
    ...question,
  });
  const answer = await readRecoveryAssignmentQuery(watch);
  demand(authority.isCurrent(), OWNER_CHANGED);
  return answer;
}
