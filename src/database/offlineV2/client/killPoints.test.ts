/*
 * Checks that the ledger opens soundly, with its unsent work intact, wherever a start is cut off.
 * One test wraps the storage so that the phone's folder is copied after each completed call that
 * may have changed it, then opens every distinct copy with a new client. The other kills a real
 * process at a chosen point and opens the folder it left. Both run for a first start, a plaintext
 * ledger to be encrypted and a damaged ledger to be replaced.
 */
import { createHash } from 'node:crypto';
import { cpSync, existsSync, openSync, readdirSync, readFileSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import type { EncryptedStorageDependencies } from '../../encryptedDatabaseOpener';
import { provenOwner, readUnsentWork, writeLedger } from '../testing/oldLedgers';
import { OfflineV2SqliteClient } from '.';

type KillPoint = Parameters<typeof import('./open.scenario').openAndDie>[0];

const scenario = phoneProcesses<typeof import('./open.scenario')>(require.resolve('./open.scenario'));
const fixture = (version: number) => readFileSync(join(__dirname, `../migrations/fixtures/v${version}.sql`), 'utf8');

function clientOf(storage: EncryptedStorageDependencies): OfflineV2SqliteClient {
  return new OfflineV2SqliteClient({
    storage: () => storage,
    migratePlaintext: true,
    legacyTenantScopeDependencies: provenOwner,
    report: () => undefined,
  });
}

async function phoneWithPlaintextLedger(): Promise<string> {
  const phone = newTemporaryPhoneFolder();
  await writeLedger(storageOf(phone), fixture(10), 'plaintext');
  return phone;
}

/** The damage lies in a table without attendance; the schema can still be read. */
async function phoneWithDamagedLedger(): Promise<string> {
  const phone = newTemporaryPhoneFolder();
  await writeLedger(storageOf(phone), fixture(30));
  const client = clientOf(storageOf(phone));
  const table = await (await client.getDb()).first<{ rootpage: number }>(
    "SELECT rootpage FROM sqlite_master WHERE name = 'policy_violations_v2'",
  );
  // Closed first, so that no connection is open on the file while its bytes are overwritten.
  await client.destroy();
  const file = openSync(join(phone, 'databases/offline_v2.db'), 'r+');
  // Pages count from 1 and are taken as 4096 bytes long. With root page 5 the 64 bytes land at 4 *
  // 4096 + 512 = 16896, inside that page.
  writeSync(file, Buffer.alloc(64, 0xa5), 0, 64, (table!.rootpage - 1) * 4096 + 512);
  return phone;
}

function copyPhone(phone: string): string {
  const copy = newTemporaryPhoneFolder();
  cpSync(phone, copy, { recursive: true });
  // The fence names its ledger by the full path.
  const fence = join(copy, 'databases/offline_v2.db.quarantine.json');
  if (existsSync(fence)) writeFileSync(fence, readFileSync(fence, 'utf8').replaceAll(phone, copy));
  return copy;
}

/** Equal for equal disks. The shared-memory file means nothing to the next process. */
function digestOf(phone: string): string {
  // Names go in beside contents, so a renamed file makes a different disk even when its bytes are
  // the same.
  const digest = createHash('sha256');
  for (const file of readdirSync(phone, { recursive: true, withFileTypes: true })) {
    if (!file.isFile() || file.name.endsWith('-shm')) continue;
    digest.update(file.name).update(readFileSync(join(file.parentPath, file.name)));
  }
  return digest.digest('hex');
}

/**
 * Calls by these names get no copy, since they are taken to leave the disk as it was.
 */
const READS = new Set<string | symbol>(['first', 'all', 'exists', 'size', 'readText', 'readBytes', 'getItem']);

/** Tells after every call that may have changed the phone's disk. A transaction changes it with its commit. */
function watched<Part extends object>(part: Part, changed: () => void): Part {
  // Kept for each wrapped object, so a transaction on one connection does not silence the others.
  let inTransaction = false;
  return new Proxy(part, {
    get(_, name) {
      const member: unknown = Reflect.get(part, name);
      if (typeof member !== 'function') return member;
      return (...args: unknown[]) => {
        if (args[0] === 'BEGIN IMMEDIATE') inTransaction = true;
        // Reset before the call runs, so that the finished `COMMIT` itself is reported.
        if (args[0] === 'COMMIT') inTransaction = false;
        const answer: unknown = member.apply(part, args);
        if (!(answer instanceof Promise) || inTransaction || READS.has(name)) return answer;
        return answer.then((value) => {
          // Runs before the caller gets its answer, so the copy is made before the next step that
          // waits for this one. Connections from `open` are wrapped in turn, or their statements
          // would go unseen.
          changed();
          return name === 'open' ? watched(value, changed) : value;
        });
      };
    },
  });
}

const SOUND = { integrity: { integrity_check: 'ok' }, version: { value: '31' }, isEncrypted: true };

/** What the next start makes of it. */
async function openAgain(phone: string) {
  const client = clientOf(storageOf(phone));
  const db = await client.getDb();
  const found = {
    integrity: await db.first('PRAGMA integrity_check'),
    version: await db.first("SELECT value FROM schema_meta WHERE key = 'schema_version'"),
    unsent: (await readUnsentWork(db)).map((work) => work.outbox_id),
  };
  await client.destroy();
  // A plaintext SQLite file begins with these 15 characters. `latin1` gives one character for each
  // byte, so the slice is exact for encrypted bytes too.
  const start = readFileSync(join(phone, 'databases/offline_v2.db'), 'latin1').slice(0, 15);
  return { ...found, isEncrypted: start !== 'SQLite format 3' };
}

// Each row holds a name, the maker of the phone, the unsent work expected afterwards, and the
// point at which the real process is killed.
describe.each<[string, () => Promise<string>, string[], KillPoint]>([
  ['a first start', async () => newTemporaryPhoneFolder(), [], { store: 'databases', matching: 'COMMIT', after: 9 }],
  [
    'encrypting and upgrading a plaintext ledger of schema 10',
    phoneWithPlaintextLedger,
    ['outbox_2', 'outbox_3'],
    { store: 'files', matching: '.encrypted.pending', after: 3 },
  ],
  [
    'replacing a damaged ledger',
    phoneWithDamagedLedger,
    ['outbox_2', 'outbox_3'],
    { store: 'files', matching: '.quarantine.json', after: 1 },
  ],
])('%s', (_, prepare, unsent, write) => {
  // What a killed process leaves is what lay on the disk at that moment: a copy taken then stands for the kill.
  test('survives a kill after every change it makes to the disk', async () => {
    const phone = await prepare();
    const left = new Map<string, string>();
    const keepCopy = () => {
      const digest = digestOf(phone);
      // Many calls leave the disk as it was; the digest keeps one copy of each state, so each is
      // opened only once.
      if (!left.has(digest)) left.set(digest, copyPhone(phone));
    };
    const { sqlite, fileSystem, secureStore, crypto } = storageOf(phone);
    const client = clientOf({
      sqlite: watched(sqlite, keepCopy),
      fileSystem: watched(fileSystem, keepCopy),
      secureStore: watched(secureStore, keepCopy),
      crypto,
    });
    await client.getDb();
    // Without this the test could pass on nothing: with no copies, the comparison below would set
    // an empty list against an empty list.
    expect(left.size).toBeGreaterThan(25);
    // A copy that fails to open becomes its error text, so the comparison shows it beside the
    // others instead of ending at the first failure.
    const outcomes = await Promise.all([...left.values()].map((copy) => openAgain(copy).catch(String)));
    expect(outcomes).toEqual(outcomes.map(() => ({ ...SOUND, unsent })));
  });

  test('survives the kill of a real process', async () => {
    const phone = await prepare();
    const killed = await scenario.start(phone, 'openAndDie', [write]);
    // Proves that the process died at the kill point; had it finished its opening, the check below
    // would say nothing about a kill.
    await expect(killed.answer).rejects.toThrow('SIGKILL');
    expect(await openAgain(phone)).toEqual({ ...SOUND, unsent });
  });
});
