/*
 * Stores kiosk credentials for four workers; Elena gets none, and Mihai has a PIN without a card,
 * so his row is inserted with no nfcCardUid.
 */
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const { ion, andrei, vasile, mihai } = DEMONSTRATION.workers;

const CREDENTIALS = {
  [ion]: { pin: '1234', nfcCardUid: '04a1b2c3d4e580' },
  [andrei]: { pin: '2345', nfcCardUid: '04b7190a6c2f81' },
  [vasile]: { pin: '3456', nfcCardUid: '04c95e33f01a80' },
  [mihai]: { pin: '4567' },
};

export function seedKiosk(db: Writer): void {
  for (const [workerId, credentials] of Object.entries(CREDENTIALS)) {
    db.insert('kioskCredentials', { companyId: DEMONSTRATION.company, workerId, ...credentials });
  }
}
