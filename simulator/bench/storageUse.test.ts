/*
 * Checks that the counts of three killed processes, which write to one ledger in turn, add up
 * without a commit or a byte being counted twice.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { phoneProcesses } from '../testing/phoneProcess';
import { readStorageUse } from './storageUse';

/**
 * SQLite's write-ahead log opens with a header of this size, which belongs to no commit.
 */
const LOG_HEADER_BYTES = 32;

test('what killed processes have written one after the other is counted once', async () => {
  const scenario = phoneProcesses<typeof import('./storageUse.scenario')>(require.resolve('./storageUse.scenario'));
  const folder = newTemporaryPhoneFolder();
  for (const times of [3, 1, 5]) await scenario.run(folder, 'write', times);
  const written = statSync(join(folder, 'databases/offline_v2.db-wal')).size - LOG_HEADER_BYTES;
  // 3 + 1 + 5 tables, each created in a commit of its own, make the 9.
  expect(readStorageUse(folder)).toMatchObject({ commits: 9, ledgerBytes: written });
});
