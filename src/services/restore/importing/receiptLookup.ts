import { readRecoveryQueryAs } from '@/services/recovery';
import { demand, type RestoreAuthority } from '@/services/recovery/formats';
import { captureSession } from '@/store/signedIn';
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
  demand(authority.isCurrent(), OWNER_CHANGED);
  const answer = await readRecoveryQueryAs(captureSession(), 'attendanceMobileIngest:lookupExactReceipts', {
    companyId: authority.companyId,
    operations: [],
    protocolVersion: 2,
    ...question,
  });
  demand(authority.isCurrent(), OWNER_CHANGED);
  return answer;
}
