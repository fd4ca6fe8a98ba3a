import { phone } from '@simulator/testing/phone';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { copyEverything, exportedRows, recordVisits, type Session, signIn } from './onPhone';

/** Records so many more visits, none of them sent, and has everything copied. Answers the ledger's rows. */
export async function workAndCopy(session: Session, visits: number, faults: StorageFault[] = []) {
  signIn(session);
  await recordVisits(visits, session.workerId);
  phone.storage.setFaults(faults);
  await copyEverything();
  return exportedRows(session.workerId);
}
