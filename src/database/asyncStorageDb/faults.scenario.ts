import '../../../simulator/testing/buildSettings';
import { phone } from '../../../simulator/testing/phone';
import { mark } from '../../../simulator/testing/scenario';
import { fillTables, startDatabase, WRITES, type WriteName } from './testing';

for (const method of ['log', 'warn', 'error'] as const) console[method] = () => undefined;

export const prepare = fillTables;

/** One operation after the other, on a phone whose process dies at the planned write. */
export async function writeAll(writesBeforeDeath: number): Promise<void> {
  const db = await startDatabase();
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', after: writesBeforeDeath, effect: 'die' }]);
  for (const name of Object.keys(WRITES) as WriteName[]) {
    await WRITES[name].run(db);
    await mark(name);
  }
}
