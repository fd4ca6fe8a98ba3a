import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { crypto } from '../crypto/crypto.node';
import { createSecureStore } from '../secureStore/secureStore.node';
import { createSqliteEngine } from '../sqlite/sqlite.node';
import { createFileStore } from './fileStore';
import { ownStorageFaults } from './storageFaults';

/** The storage of a phone other than this process's own, to prepare it or to look into it. */
export function storageOf(phoneFolder: string, faults = ownStorageFaults) {
  const part = (name: string) => () => {
    const folder = join(phoneFolder, name);
    mkdirSync(folder, { recursive: true });
    return folder;
  };
  return {
    sqlite: createSqliteEngine(part('databases'), faults),
    fileSystem: createFileStore(part('documents'), faults),
    secureStore: createSecureStore(part('secure'), faults),
    crypto,
  };
}
