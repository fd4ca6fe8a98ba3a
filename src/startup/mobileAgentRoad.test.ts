import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import { STORAGE_PATHS } from '@simulator/backend/storage';
import { readAgentOutboxes } from '@simulator/panel/agentOutboxes';
import type { PhoneControl } from '@simulator/phone';
import { createPhoneServer, type PhoneServer } from '@simulator/phone/server';
import { until } from '@simulator/testing/until';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { BACKEND_PORT } from '@/services/offlineSync/testing/backendAddress';

const MINUTE = 60_000;
const { ion: workerId } = DEMONSTRATION.workers;

let folder: string;
let server: PhoneServer;
let phone: PhoneControl;
let backend: Backend;

jest.setTimeout(120_000);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'agent-road-'));
  server = await createPhoneServer({
    folder: join(folder, 'phone'),
    headlessApplication: './src/startup/mobileAgentRoad.scenario',
  });
  phone = server.phone.control;
  backend = await createBackend({ folder: join(folder, 'backend'), clock: phone.time, port: BACKEND_PORT });
  phone.permissions.set('notifications', 'granted');
  await inOneProcess('SignIn', { link: backend.controls.createSignInLink({ workerId }) });
});
afterEach(async () => {
  await server.close();
  await backend.close();
  rmSync(folder, { recursive: true });
});

async function inOneProcess(task: string, data: Record<string, unknown> = {}): Promise<void> {
  await phone.application.wake(task, data);
  await phone.application.kill();
}

const push = () => inOneProcess('ATTENDANCE_WAKE_BACKGROUND_TASK', { data: { type: 'mobile_command_available' } });
const atOffice = () => backend.controls.readAgent({ workerId });

async function dyingAt(fault: Omit<StorageFault, 'effect'>, run: () => Promise<unknown>): Promise<void> {
  phone.storage.setFaults([{ ...fault, effect: 'die' }]);
  await expect(run()).rejects.toThrow();
  phone.storage.setFaults([]);
  await phone.time.advance(6 * MINUTE);
}

test('a message that a push brings to a closed application shows once, wherever the process dies', async () => {
  backend.controls.sendAgentMessage({ workerId, body: 'Mâine la 7', push: false });
  await dyingAt({ store: 'databases', operation: 'write', matching: 'worker_inbox_v1' }, push);
  await dyingAt({ store: 'keyValue', operation: 'write', matching: '@notif_state', after: 1 }, push);
  await push();
  expect(phone.notifications.state().shown.map(({ content }) => content.body)).toEqual(['Mâine la 7']);
  expect(atOffice().commands).toMatchObject([{ receipts: [{ type: 'persisted' }, { type: 'succeeded' }] }]);
});

test('what was written offline arrives once and with its own time, from a background run a day later', async () => {
  phone.network.disconnect();
  const texts = ['unu', 'doi', 'trei'];
  await inOneProcess('Write', { projectId: DEMONSTRATION.sites.aviatiei, texts });
  const writtenBy = phone.time.now();
  // Without its core the phone sleeps through these hours.
  phone.attendanceCore.setInstalled(false);
  await phone.time.advance(24 * 60 * MINUTE);
  phone.attendanceCore.setInstalled(true);
  await inOneProcess('AttendanceCoreSyncTask');
  phone.network.connect();
  await dyingAt({ store: 'databases', operation: 'write', matching: 'UPDATE worker_reply_outbox_v1', after: 3 }, () =>
    inOneProcess('AttendanceCoreSyncTask'),
  );
  await inOneProcess('AttendanceCoreSyncTask');

  const { messages } = atOffice();
  const logs = backend.change((db) => db.all('dailyLogs', (log) => log.workDescription === 'Cofraj'));
  expect([messages.map(({ body }) => body), logs.length]).toEqual([texts, 1]);
  expect([...messages, ...logs].filter(({ createdAt }) => createdAt > writtenBy)).toEqual([]);
  expect(await readAgentOutboxes(join(folder, 'phone'))).toMatchObject([
    { state: 'done', count: 3 },
    { state: 'done', count: 1 },
  ]);
});

test('a voice note waits sealed, and arrives once and whole, wherever the process dies', async () => {
  const words = 'these are the sounds of a recording';
  phone.network.disconnect();
  await inOneProcess('Speak', { words });
  const stored = readdirSync(join(folder, 'phone'), { withFileTypes: true, recursive: true }).filter((entry) =>
    entry.isFile(),
  );
  expect(stored.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes(words))).toEqual([]);
  phone.network.connect();

  const open = () => phone.application.wake('StayOpen', {});
  await dyingAt({ store: 'files', operation: 'read', matching: '.encrypted' }, open);

  backend.controls.addFault({ target: STORAGE_PATHS.put, times: 1, fault: { do: 'drop', lost: 'request' } });
  open().catch(() => undefined);
  await until(() => expect(backend.controls.listFaults()).toEqual([]));
  await phone.application.kill();
  await phone.time.advance(6 * MINUTE);

  await dyingAt({ store: 'databases', operation: 'write', matching: 'server_receipt_id' }, open);
  expect(atOffice().messages).toMatchObject([{ status: 'delivered' }]);

  open().catch(() => undefined);
  await until(async () =>
    expect(await readAgentOutboxes(join(folder, 'phone'))).toMatchObject([{ state: 'done', count: 1 }]),
  );
  const arrived = atOffice().messages.map(({ attachment }) =>
    backend.storage.read(attachment!.objectKey)?.bytes.toString(),
  );
  expect(arrived).toEqual([words]);
});
