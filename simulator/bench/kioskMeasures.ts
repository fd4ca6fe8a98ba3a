/*
 * Counts how many PINs are hashed when a kiosk starts with one new person among 250, by putting a
 * counting wrapper around the shared hash function.
 */
import { crypto } from '#platform/crypto';
import { KioskService } from '@/services/kiosk/kioskService';
import type { Measure } from './compare';

const PEOPLE = Array.from({ length: 250 }, (_, place) => ({
  id: `worker-${place}`,
  name: `Worker ${place}`,
  pin: String(1000 + place),
}));

/** Each takes a cheap phone seconds where it has to do it in JavaScript. */
export async function measureKiosk(): Promise<Measure[]> {
  const { pbkdf2Sha256 } = crypto;
  let hashed = 0;
  crypto.pbkdf2Sha256 = (input) => {
    hashed += 1;
    return pbkdf2Sha256(input);
  };
  const serve = async (people: typeof PEOPLE) => {
    // A new service each time, so what the second knows of the first cannot come from the
    // instance.
    const kiosk = new KioskService();
    await kiosk.setProject('site', 'Site');
    await kiosk.syncWorkersFromServer(people);
  };
  // Everyone but `worker-0` is made known first and the count reset, which leaves one new PIN.
  await serve(PEOPLE.slice(1));
  hashed = 0;
  await serve(PEOPLE);
  crypto.pbkdf2Sha256 = pbkdf2Sha256;
  const name = 'PINs hashed at the start of a kiosk with 250 people';
  return [{ name, referenceName: 'new ones', measured: hashed, reference: 1, unit: '', goal: 1 }];
}
