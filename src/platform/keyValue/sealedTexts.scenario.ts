/*
 * Gives a test the steps it runs in simulated phone processes: storing three texts, sealing them
 * with a death on the way, finishing the sealing, and reading all of them back.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';

const TEXTS = { pay: '4.200 lei', draft: 'Vin mai târziu', archive: 'ț'.repeat(700_000) };
const KEYS = Object.keys(TEXTS);

export async function write() {
  for (const [key, text] of Object.entries(TEXTS)) await keyValue.setItem(key, text);
  return TEXTS;
}

export async function seal(diesAfterWrites: number) {
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', after: diesAfterWrites, effect: 'die' }]);
  await keyValue.sealWhere(() => true);
}

/** As the next start does. */
export async function sealTheRest() {
  await keyValue.sealWhere(() => true);
  // If all was sealed before, the line above writes nothing; removing a key, even an absent one,
  // still starts the tidying of left parts.
  await keyValue.removeItem('whose texts are open');
}

export const read = async () =>
  Object.fromEntries(await Promise.all(KEYS.map(async (key) => [key, await keyValue.getItem(key)])));
