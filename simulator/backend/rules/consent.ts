/*
 * Stores a worker's consent state, overwriting the row that `consentOf` finds or inserting the
 * first one, so a later state replaces the earlier.
 */
import type { Tables } from '../schema';
import type { Writer } from '../store';
import { consentOf } from './notice';
import type { SignedIn } from './sessions';

export function recordConsent(
  db: Writer,
  { worker, company }: SignedIn,
  state: Tables['consents']['state'],
  now: number,
  policyDocHash?: string,
): void {
  const fields = { companyId: company._id, workerId: worker._id, state, policyDocHash, recordedAt: now };
  const current = consentOf(db, worker._id);
  if (current) db.patch('consents', current._id, fields);
  else db.insert('consents', fields);
}
