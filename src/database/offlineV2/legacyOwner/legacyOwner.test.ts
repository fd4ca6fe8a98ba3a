/*
 * Tests the proof of ownership on a ledger built from the version 10 fixture. One table covers
 * which sign-ins leave an owner record, another which spoiled rows or answers hold the upgrade.
 * The last two tests follow a binding through changes made after its proof, and the default proof
 * through a real local HTTP server. Each test gets a new ledger file and an emptied sign-in.
 */
import { readFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { secureStore } from '#platform/secureStore';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { provenOwner } from '../testing/oldLedgers';
import { captureLegacyOwnerBeforeAuthChange, type LegacyTenantScopeDependencies, prepareLegacyTenantScope } from '.';

const V10 = readFileSync(join(__dirname, '../migrations/fixtures/v10.sql'), 'utf8');
const OWNER_KEY = 'offline_v2_legacy_owner_v1';
let ledger: SqliteConnection;
let opened = 0;

beforeEach(async () => {
  opened += 1;
  ledger = await sqlite.open(`legacy_${opened}.db`);
  // The company columns are added by hand and stay NULL, which gives the blank cells that the
  // proof is about.
  await ledger.exec(`BEGIN; ${V10}; ALTER TABLE sessions ADD COLUMN company_id TEXT;
    ALTER TABLE time_entries_v2 ADD COLUMN company_id TEXT; ALTER TABLE outbox_v2 ADD COLUMN company_id TEXT; COMMIT`);
  await signIn(null);
});
afterEach(() => ledger.close());

async function signIn(values: Record<string, string | null> | null): Promise<void> {
  const stored = { session_token: null, worker_id: null, auth_user: null, session_generation: null, ...values };
  // Keys that a test does not name are deleted, so nothing is left over from the test before. The
  // owner record is among them unless the given values contain it.
  for (const [key, value] of Object.entries({ [OWNER_KEY]: null, ...stored })) {
    await (value === null ? secureStore.deleteItem(key) : secureStore.setItem(key, value));
  }
}

const worker1 = {
  session_token: ' token ',
  worker_id: 'worker_1',
  auth_user: '{"companyId":"company_1","workerId":"worker_1"}',
};

// The last column is the owner record expected afterwards, null for none. In the forgotten count
// the stored generation is missing, but the user record still carries 7. The text 'kept' is no
// valid record, so finding it again shows that an existing one is not rewritten.
test.each<[string, Record<string, string | null>, string | null]>([
  ['a worker of the old time', worker1, '{"version":1,"workerId":"worker_1","companyId":"company_1"}'],
  ['a counted sign-in', { ...worker1, session_generation: '1' }, null],
  [
    'one whose count the phone has forgotten',
    { ...worker1, auth_user: '{"companyId":"company_1","workerId":"worker_1","sessionGeneration":7}' },
    null,
  ],
  ['a demonstration', { ...worker1, session_token: 'demo-1' }, null],
  ['a user record of somebody else', { ...worker1, auth_user: '{"companyId":"c","workerId":"worker_2"}' }, null],
  ['an owner known already', { ...worker1, [OWNER_KEY]: 'kept' }, 'kept'],
])('the owner of old rows is noted once, before the sign-in changes: %s', async (_, stored, record) => {
  await signIn(stored);
  await captureLegacyOwnerBeforeAuthChange();
  expect(await secureStore.getItem(OWNER_KEY)).toBe(record);
});

const current = provenOwner.readCurrent;

// Each case names the expected code, the SQL that spoils the ledger, and the answers that replace
// the proven ones. With an empty SQL text the rows stay sound, so the replaced answer alone has to
// cause the hold.
test.each<[string, string, Partial<LegacyTenantScopeDependencies>]>([
  ['legacy_scope_malformed_company', "UPDATE sessions SET company_id = 'company_1 '", {}],
  ['legacy_scope_owner_unverified', '', { readOwner: async () => null }],
  ['legacy_scope_owner_unverified', '', { readOwner: async () => ({ workerId: 'worker_2', companyId: 'company_1' }) }],
  ['legacy_scope_unavailable', '', { readSessionValidation: () => Promise.reject(new Error('offline')) }],
  [
    'legacy_scope_authority_unverified',
    '',
    { readSessionValidation: async () => ({ valid: true, workerId: 'worker_1' }) },
  ],
  ['legacy_scope_row_owner_unverified', "UPDATE outbox_v2 SET worker_id = 'worker_2' WHERE outbox_id = 'outbox_1'", {}],
  [
    'legacy_scope_row_owner_unverified',
    "UPDATE sessions SET company_id = 'company_2' WHERE session_id = 'session_1'",
    {},
  ],
  ['legacy_scope_row_linkage_unverified', "UPDATE outbox_v2 SET entry_id = 'entry_2' WHERE outbox_id = 'outbox_1'", {}],
  [
    'legacy_scope_payload_unverified',
    `UPDATE outbox_v2 SET payload_json = '{"workerId":"worker_1","projectId":5}'`,
    {},
  ],
])('%s holds the upgrade', async (code, spoil, dependencies) => {
  // Version 11 lies below 20, so the proof is not skipped, and the blank companies keep it from
  // ending early.
  await ledger.exec(spoil);
  await expect(prepareLegacyTenantScope(ledger, 11, { ...provenOwner, ...dependencies })).rejects.toMatchObject({
    ...{ name: 'LegacyTenantScopeHold', code, message: code, retryable: true },
  });
});

test('rows are stamped only while sign-in and ledger are those that were proved', async () => {
  let signedIn = await current();
  // The reader returns whatever the variable holds at that moment, so assigning to it changes the
  // sign-in after the proof.
  const binding = await prepareLegacyTenantScope(ledger, 11, { ...provenOwner, readCurrent: async () => signedIn });
  const companies = () => ledger.all('SELECT DISTINCT company_id FROM outbox_v2');

  signedIn = { ...signedIn!, sessionToken: 'renewed' };
  await expect(binding!.bindBeforeV20()).rejects.toThrow('legacy_scope_auth_changed');
  signedIn = await current();
  await ledger.exec("UPDATE outbox_v2 SET retry_count = 9 WHERE outbox_id = 'outbox_2'");
  await expect(binding!.bindBeforeV20()).rejects.toThrow('legacy_scope_inventory_changed');
  // Both refusals came before the first update, so the column is still blank throughout.
  expect(await companies()).toEqual([{ company_id: null }]);
  // Putting the old value back makes the same binding usable again, because the inventory compares
  // contents and does not track that a write took place.
  await ledger.exec("UPDATE outbox_v2 SET retry_count = 4 WHERE outbox_id = 'outbox_2'");
  await binding!.bindBeforeV20();
  expect(await companies()).toEqual([{ company_id: 'company_1' }]);
  // With every cell filled there is nothing left to prove, so a second preparation gives null.
  expect(await prepareLegacyTenantScope(ledger, 11, provenOwner)).toBeNull();
});

test('the server confirms the stored sign-in', async () => {
  const asked: { url?: string; headers: IncomingHttpHeaders }[] = [];
  // Answers with the proven validation whatever is asked, so the request itself is judged by the
  // recorded URL and headers.
  const server = createServer(async (request, response) => {
    asked.push({ url: request.url, headers: request.headers });
    response.end(JSON.stringify(await provenOwner.readSessionValidation((await current())!)));
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens; the
  // address is therefore set afterwards.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  process.env.EXPO_PUBLIC_CONVEX_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await signIn(worker1);
  // No dependencies are passed, so the default ones run: the stored sign-in is read and the
  // request really goes out. No owner record was stored beforehand.
  expect(await prepareLegacyTenantScope(ledger, 11)).not.toBeNull();
  expect(asked).toMatchObject([
    { url: '/auth/worker/session', headers: { authorization: 'Bearer token', 'x-worker-platform': 'mobile' } },
  ]);
  expect(asked[0]!.headers['x-worker-device-id']).toMatch(/^dev/);
  // Connections kept alive would hold the server open after close, so they are ended first.
  server.closeAllConnections();
  server.close();
});
