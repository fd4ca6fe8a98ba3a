import { closeSync, mkdirSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from '@/platform/node/atomicWrite';
import { StorageFaults } from '@/platform/node/storageFaults';

const LEDGER_INDEX = 'databases/offline_v2.db-shm';
const FRAME_HEADER_BYTES = 24;

/** What an application has asked of its phone's storage. */
export interface StorageUse {
  statements: number;
  /** Of the ledger, and only those that have written something. */
  commits: number;
  ledgerBytes: number;
  keyValueReads: number;
  keyValueWrites: number;
}

const NOTHING: StorageUse = { statements: 0, commits: 0, ledgerBytes: 0, keyValueReads: 0, keyValueWrites: 0 };

interface LogPosition {
  commits: number;
  bytes: number;
  /** Another one whenever the log begins anew. */
  salt: number;
}

const NO_LOG: LogPosition = { commits: 0, bytes: 0, salt: 0 };

/** How far the ledger's write-ahead log has come, by the index that SQLite keeps beside it. Null while that is made. */
function readLogPosition(phoneFolder: string): LogPosition | null {
  const header = Buffer.alloc(48);
  try {
    const file = openSync(join(phoneFolder, LEDGER_INDEX), 'r');
    readSync(file, header, 0, header.length, 0);
    closeSync(file);
  } catch {
    return null;
  }
  if (header.readUInt8(12) === 0) return null;
  const bytes = header.readUInt32LE(16) * (header.readUInt16LE(14) + FRAME_HEADER_BYTES);
  return { commits: header.readUInt32LE(8), bytes, salt: header.readUInt32LE(32) };
}

const folderOf = (phoneFolder: string) => join(phoneFolder, 'storageUse');

/**
 * Counts in this process until the answer is called. Each statement also looks at what the one before it has written:
 * those of the ledger follow one another.
 */
export function countStorageUse(phoneFolder: string): () => void {
  const use = { ...NOTHING };
  let position = readLogPosition(phoneFolder) ?? NO_LOG;
  const followLog = () => {
    const next = readLogPosition(phoneFolder);
    if (!next) return;
    // Whoever opens the log of a killed process makes its index anew, which counts the commits from then on.
    use.commits += next.commits - (next.commits >= position.commits ? position.commits : 0);
    use.ledgerBytes += next.bytes - (next.salt === position.salt ? position.bytes : 0);
    position = next;
  };

  mkdirSync(folderOf(phoneFolder), { recursive: true });
  const { strike } = StorageFaults.prototype;
  StorageFaults.prototype.strike = function (store, operation, subject) {
    if (store === 'keyValue') use[operation === 'read' ? 'keyValueReads' : 'keyValueWrites'] += 1;
    if (store === 'databases') {
      use.statements += 1;
      followLog();
    }
    // It may be killed at any moment.
    writeFileAtomically(join(folderOf(phoneFolder), `${process.pid}.json`), JSON.stringify(use));
    return strike.call(this, store, operation, subject);
  };
  return () => {
    StorageFaults.prototype.strike = strike;
  };
}

/** Of all processes that have counted on this phone. */
export function readStorageUse(phoneFolder: string): StorageUse {
  const sum = { ...NOTHING };
  for (const name of readdirSync(folderOf(phoneFolder)).filter((one) => one.endsWith('.json'))) {
    const one: StorageUse = JSON.parse(readFileSync(join(folderOf(phoneFolder), name), 'utf8'));
    for (const kind of Object.keys(sum) as (keyof StorageUse)[]) sum[kind] += one[kind];
  }
  return sum;
}
