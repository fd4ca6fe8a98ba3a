import { cpSync, openSync, readFileSync, rmSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { phoneProcesses } from '../../../../simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '../../../platform/node/phoneFolder';
import { storageOf } from '../../../platform/node/storageOf';
import { provenOwner, writeLedger } from '../testing/oldLedgers';
import { OfflineV2SqliteClient } from '.';

const scenario = phoneProcesses<typeof import('./open.scenario')>(require.resolve('./open.scenario'));
const fixture = (version: number) => readFileSync(join(__dirname, `../migrations/fixtures/v${version}.sql`), 'utf8');

function clientOf(phone: string): OfflineV2SqliteClient {
  return new OfflineV2SqliteClient({
    storage: () => storageOf(phone),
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
  const client = clientOf(phone);
  const table = await (await client.getDb()).first<{ rootpage: number }>(
    "SELECT rootpage FROM sqlite_master WHERE name = 'policy_violations_v2'",
  );
  await client.destroy();
  const file = openSync(join(phone, 'databases/offline_v2.db'), 'r+');
  writeSync(file, Buffer.alloc(64, 0xa5), 0, 64, (table!.rootpage - 1) * 4096 + 512);
  return phone;
}

const AT_ONCE = 8;

test.each<[string, () => Promise<string>, string[]]>([
  ['a first start', async () => newTemporaryPhoneFolder(), []],
  ['encrypting and upgrading a plaintext ledger of schema 10', phoneWithPlaintextLedger, ['outbox_2', 'outbox_3']],
  ['replacing a damaged ledger', phoneWithDamagedLedger, ['outbox_2', 'outbox_3']],
])(
  '%s survives a kill after every change it makes to the disk',
  async (_, prepare, unsent) => {
    const template = await prepare();
    const copyOfPhone = () => {
      const phone = newTemporaryPhoneFolder();
      cpSync(template, phone, { recursive: true });
      return phone;
    };
    const sound = { integrity: { integrity_check: 'ok' }, version: { value: '31' }, unsent };

    const changes = await scenario.run(copyOfPhone(), 'openAndDieAfter', 0);
    const outcomes: Record<number, unknown> = {};
    let change = 0;
    const killOneAfterTheOther = async () => {
      while (change < changes) {
        change += 1;
        const killedAfter = change;
        const phone = copyOfPhone();
        const killed = await scenario.start(phone, 'openAndDieAfter', [killedAfter]);
        expect(await killed.ended).toBe('SIGKILL');
        outcomes[killedAfter] = await scenario.run(phone, 'openAgain').catch(String);
        const ledger = readFileSync(join(phone, 'databases/offline_v2.db'), 'latin1');
        if (ledger.startsWith('SQLite format 3')) outcomes[killedAfter] = 'not encrypted';
        rmSync(phone, { recursive: true });
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, killOneAfterTheOther));
    expect(changes).toBeGreaterThan(30);
    expect(outcomes).toEqual(Object.fromEntries(Array.from({ length: changes }, (_, index) => [index + 1, sound])));
  },
  300_000,
);
