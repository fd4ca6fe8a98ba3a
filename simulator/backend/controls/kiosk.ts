/*
 * Lists and sets the PIN and card with which a worker is known at the kiosk. Both setters check
 * their input, then share one helper that patches the worker's credentials or creates them on
 * first use, so setting one leaves the other alone.
 */
import { credentialsOf } from '../rules/kiosk';
import type { Tables } from '../schema';
import type { Writer } from '../store';
import type { ControlParts } from './parts';
import { workerOf } from './workerOf';

function change(db: Writer, workerId: string, changes: Partial<Tables['kioskCredentials']>): void {
  const { companyId } = workerOf(db, workerId);
  const known = credentialsOf(db, workerId);
  if (known) db.patch('kioskCredentials', known._id, changes);
  else db.insert('kioskCredentials', { companyId, workerId, ...changes });
}

export function kioskControls({ store }: ControlParts) {
  return {
    listKioskCredentials: () => store.read((db) => db.all('kioskCredentials')).value,
    /** Without a PIN it takes the worker's away. */
    setKioskPin: ({ workerId, pin }: { workerId: string; pin?: string }) =>
      store.transact((db) => {
        // Undefined skips the check because it means removal. An empty text does not, and is
        // refused.
        if (pin !== undefined && !/^\d{4,6}$/.test(pin)) throw new Error('A PIN has 4 to 6 digits');
        change(db, workerId, { pin });
      }),
    /** Without a card it takes the worker's away. */
    setKioskCard: ({ workerId, uid }: { workerId: string; uid?: string }) =>
      store.transact((db) => {
        // Lowered before the checks, so that `04AB12CD` and `04ab12cd` count as the same card.
        const nfcCardUid = uid?.toLowerCase();
        if (nfcCardUid !== undefined) {
          if (!/^([0-9a-f]{2}){4,10}$/.test(nfcCardUid)) throw new Error('A card has 4 to 10 bytes, written in hex');
          const holder = db.first('kioskCredentials', (one) => one.nfcCardUid === nfcCardUid);
          // Giving a worker the card he already has is allowed.
          if (holder && holder.workerId !== workerId) throw new Error('Another worker has this card');
        }
        change(db, workerId, { nfcCardUid });
      }),
  };
}
