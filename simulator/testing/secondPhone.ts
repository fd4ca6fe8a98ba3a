import { createRequire } from 'node:module';
import { join } from 'node:path';
import { phoneFolder } from '@/platform/node/phoneFolder';

/**
 * A second phone on the same held time: loads this process's scenario once more, for a storage folder of its own. Both end
 * with the process, and each finds what it had stored.
 */
export function loadForSecondPhone<Scenario extends object>(name: string): Scenario {
  const folder = join(phoneFolder(), name);
  const load = createRequire(process.argv[1]!);
  const program = load.resolve(process.argv[1]!);
  delete load.cache[program];
  // Read once by each of them.
  process.env.ORVANTA_PHONE_DIR = folder;
  return load(program);
}
