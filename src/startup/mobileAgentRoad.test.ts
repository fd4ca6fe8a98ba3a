/*
 * Follows messages, reports, voice notes and attendance between a simulated phone and a simulated
 * office while processes die, the network is gone or the server fails. Each test wakes tasks of
 * the scenario, usually in a process that is killed right afterwards, so only what was stored can
 * reach the next one. The backend takes its clock from the phone, and advancing the phone's time
 * moves both. Results are read at the office through `backend.controls` and on the phone from its
 * outboxes and ledger. Phone, backend and folder are made anew for every test, with the worker
 * already signed in.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import { takeWorkerStep } from '@simulator/backend/rules/tasks/workerSteps';
import { STORAGE_PATHS } from '@simulator/backend/storage';
import { readAgentOutboxes } from '@simulator/panel/agentOutboxes';
import { readLedger } from '@simulator/panel/ledger';
import type { PhoneControl } from '@simulator/phone';
import { createPhoneServer, type PhoneServer } from '@simulator/phone/server';
import { until } from '@simulator/testing/until';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { BACKEND_PORT } from '@/services/offlineSync/testing/backendAddress';

const MINUTE = 60_000;
const INGEST = 'attendanceMobileIngest:ingestBatch';
const { ion: workerId } = DEMONSTRATION.workers;

let folder: string;
let server: PhoneServer;
let phone: PhoneControl;
let backend: Backend;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'agent-road-'));
  // Comes before the backend, which needs this phone's clock.
  server = await createPhoneServer({
    folder: join(folder, 'phone'),
    headlessApplication: './src/startup/mobileAgentRoad.scenario',
  });
  phone = server.phone.control;
  backend = await createBackend({ folder: join(folder, 'backend'), clock: phone.time, port: BACKEND_PORT });
  // Takes out the messages of the demonstration data, so that the tests can compare the whole list
  // with their own.
  backend.change((db) => {
    for (const { _id } of db.all('messages')) db.remove('messages', _id);
  });
  phone.permissions.set('notifications', 'granted');
  // The process is killed after signing in, so each test starts with a closed application and a
  // stored session.
  await inOneProcess('SignIn', { link: backend.controls.createSignInLink({ workerId }) });
});
afterEach(async () => {
  await server.close();
  await backend.close();
  // Only after both servers have closed, as they work in this folder.
  rmSync(folder, { recursive: true });
});

/**
 * What the task leaves only in memory is lost with the kill. If the task fails, its error goes to
 * the test and the kill is not reached.
 */
async function inOneProcess(task: string, data: Record<string, unknown> = {}): Promise<unknown> {
  const answer = await phone.application.wake(task, data);
  await phone.application.kill();
  return answer;
}

/**
 * Task and data in one tuple, so that it can be spread both into `inOneProcess` and behind the
 * fault of `dyingAt`.
 */
const PUSH = ['ATTENDANCE_WAKE_BACKGROUND_TASK', { data: { type: 'mobile_command_available' } }] as const;
const push = () => inOneProcess(...PUSH);
const inBackground = () => inOneProcess('AttendanceCoreSyncTask');
/** A run may last only so long: on a slow machine it leaves the rest to the next. */
const inBackgroundUntil = (check: () => unknown) =>
  until(async () => {
    // Each round moves the clock on before its run, so that rows waiting for a next try can fall
    // due. `check` throws as long as the result is not there yet.
    await phone.time.advance(6 * MINUTE);
    await inBackground();
    await check();
  });
const atOffice = () => backend.controls.readAgent({ workerId });
const ledger = () => readLedger(join(folder, 'phone'));
/**
 * Meant for tests in which every message is a voice note: a message without an attachment throws
 * here. A recording that is missing from the storage gives undefined.
 */
const recordingsAtOffice = () =>
  atOffice().messages.map(({ attachment }) => backend.storage.read(attachment!.objectKey)?.bytes.toString());

/**
 * Searches the raw bytes of every file of the phone, databases included, so an empty answer means
 * that the words lie nowhere in plain form.
 */
const filesHolding = (words: string) =>
  readdirSync(join(folder, 'phone'), { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => readFileSync(path).includes(words));

function checkIn(): Promise<unknown> {
  const { _id: projectId, location } = backend.controls
    .listProjects()
    .find(({ _id }) => _id === DEMONSTRATION.sites.aviatiei)!;
  // Puts the phone at the site's own coordinates, with leave to read them, before the check-in
  // asks for the position.
  phone.permissions.set('locationForeground', 'granted');
  phone.position.place({ latitude: location.lat, longitude: location.lng });
  return inOneProcess('CheckIn', { projectId });
}

/**
 * Runs a task in a process that dies at the storage operation the fault describes. The error of
 * the broken wake is expected and dropped, and the faults are cleared once the process is gone, or
 * the next one would die as well. The clock then moves on six minutes before the next attempt.
 */
async function dyingAt(fault: Omit<StorageFault, 'effect'>, task: string, data = {}): Promise<void> {
  phone.storage.setFaults([{ ...fault, effect: 'die' }]);
  await phone.application.wake(task, data).catch(() => undefined);
  await until(() => expect(phone.application.isRunning()).toBe(false));
  phone.storage.setFaults([]);
  await phone.time.advance(6 * MINUTE);
}

test('a message that a push brings to a closed application shows once, wherever the process dies', async () => {
  // Without a push of its own, so that the test decides when the application wakes and where it
  // dies.
  backend.controls.sendAgentMessage({ workerId, body: 'Mâine la 7', push: false });
  // The first process dies as it writes to the inbox, the second at a later point, as it writes
  // the state of notifications. The third runs undisturbed and must neither lose the message nor
  // show it again.
  await dyingAt({ store: 'databases', operation: 'write', matching: 'worker_inbox_v1' }, ...PUSH);
  await dyingAt({ store: 'keyValue', operation: 'write', matching: '@notif_state', after: 1 }, ...PUSH);
  await push();
  expect(phone.notifications.state().shown.map(({ content }) => content.body)).toEqual(['Mâine la 7']);
  // The arrays have to match in length, so a receipt sent twice would fail as surely as one that
  // is missing.
  expect(atOffice().commands).toMatchObject([{ receipts: [{ type: 'persisted' }, { type: 'succeeded' }] }]);
});

test('the sites that the office asks for by a push come to a closed phone', async () => {
  const command = { commandType: 'refresh_context_v1' as const, payload: { sections: ['sites'] } };
  backend.controls.sendAgentCommand({ workerId, command });
  await push();
  const { receipts } = atOffice().commands[0]!;
  // Without a `succeeded` receipt the value is undefined, which fails the match as well.
  expect(receipts.find(({ type }) => type === 'succeeded')?.details).toMatchObject({
    result: { siteRefresh: 'refreshed' },
  });
});

test('what was written offline arrives once and with its own time, from a background run a day later', async () => {
  phone.network.disconnect();
  const texts = ['unu', 'doi', 'trei'];
  await inOneProcess('Write', { projectId: DEMONSTRATION.sites.aviatiei, texts });
  // Taken after the last text is written: whatever was stamped on arrival, a day later, would lie
  // beyond it.
  const writtenBy = phone.time.now();
  // Without its core the phone sleeps through these hours.
  phone.attendanceCore.setInstalled(false);
  await phone.time.advance(24 * 60 * MINUTE);
  phone.attendanceCore.setInstalled(true);
  // Still without network: this run can deliver nothing and must leave the rows for later ones.
  await inBackground();
  phone.network.connect();
  // Dies while it updates the outbox of replies, when the office may already have a message that
  // the phone has not yet marked as sent. Sending it again must not make a second one.
  await dyingAt(
    { store: 'databases', operation: 'write', matching: 'UPDATE worker_reply_outbox_v1', after: 3 },
    'AttendanceCoreSyncTask',
  );
  // Three replies in one outbox and one daily log in the other.
  await inBackgroundUntil(async () =>
    expect(await readAgentOutboxes(join(folder, 'phone'))).toMatchObject([
      { state: 'done', count: 3 },
      { state: 'done', count: 1 },
    ]),
  );

  const { messages } = atOffice();
  const logs = backend.change((db) => db.all('dailyLogs', (log) => log.workDescription === 'Cofraj'));
  expect([messages.map(({ body }) => body), logs.length]).toEqual([texts, 1]);
  expect([...messages, ...logs].filter(({ createdAt }) => createdAt > writtenBy)).toEqual([]);
});

test('what was written through five hours of server errors arrives afterwards, but for what always fails', async () => {
  phone.attendanceCore.setInstalled(false);
  // Gives full names such as `mobileAgentControlPlane:replyToThreadForSession`.
  const targets = ['replyToThread', 'ingestFieldActions', 'ingestReceipts', 'ingestMobileEvents'].map(
    (name) => `mobileAgentControlPlane:${name}ForSession`,
  );
  // Without `times` the faults stay until they are lifted, through all the runs below.
  for (const target of targets) backend.controls.addFault({ target, fault: { do: 'fail' } });
  await inOneProcess('Write', { projectId: DEMONSTRATION.sites.aviatiei, texts: ['unu', 'stricat', 'doi', 'trei'] });
  // Ten rounds of 30 minutes make the five hours.
  for (let tries = 0; tries < 10; tries += 1) {
    await phone.time.advance(30 * MINUTE);
    await inBackground();
  }
  backend.controls.liftFault();
  // From here on only the reply that mentions "stricat" still fails; the other calls go through.
  backend.controls.addFault({ target: targets[0]!, mentioning: 'stricat', fault: { do: 'fail' } });
  await inBackgroundUntil(async () =>
    expect(await readAgentOutboxes(join(folder, 'phone'))).toMatchObject([
      { state: 'done', count: 3 },
      { state: 'retry_waiting', count: 1 },
      { state: 'done', count: 1 },
    ]),
  );
  // "doi" and "trei" were written after the failing text and arrive all the same: one bad row does
  // not hold up those behind it.
  expect(atOffice().messages.map(({ body }) => body)).toEqual(['unu', 'doi', 'trei']);
});

// With the request lost the office knows nothing and the report must be sent again. With the
// answer lost the office has it already, and sending it again must not count twice.
test.each(['request', 'answer'] as const)(
  'the report of a task counts once when the application ends while the %s is lost',
  async (lost) => {
    const taskId = backend.controls.createTask({ workerId, projectId: DEMONSTRATION.sites.aviatiei, title: 'Zid' });
    // Starts the task directly at the office, so that the history already holds `started` when the
    // report comes.
    backend.change((db) => {
      const worker = db.get('workers', workerId)!;
      takeWorkerStep({ db, now: phone.time.now(), worker }, { taskId, step: 'started' }, 'online');
    });
    backend.controls.addFault({ target: 'tasks:completeTaskForSession', times: 1, fault: { do: 'drop', lost } });
    phone.application.wake('ReportTask', { taskId }).catch(() => undefined);
    // The fault works once and then leaves the list, so an empty list shows that the report has
    // met it. Only then is the process killed.
    await until(() => expect(backend.controls.listFaults()).toEqual([]));
    await phone.application.kill();
    await inBackgroundUntil(() =>
      expect(backend.controls.listTasks({ workerId }).find(({ _id }) => _id === taskId)).toMatchObject({
        history: ['started', 'completion_submitted'],
        report: { workMinutes: 450, note: 'Gata' },
      }),
    );
  },
);

test('a voice note waits sealed, and arrives once and whole, wherever the process dies', async () => {
  const words = 'these are the sounds of a recording';
  phone.network.disconnect();
  await inOneProcess('Speak', { words });
  // Even before anything is sent, the words must not be readable in any file of the phone.
  expect(filesHolding(words)).toEqual([]);
  phone.network.connect();

  // `StayOpen` gives no answer while its process lives, so callers do not await this.
  const open = () => phone.application.wake('StayOpen', {});
  // Dies while the sealed note is read, before anything has been uploaded.
  await dyingAt({ store: 'files', operation: 'read', matching: 'mobile-agent-media-v1' }, 'StayOpen');

  // The upload itself is lost on its way, and the process is killed once the fault has been used
  // up.
  backend.controls.addFault({ target: STORAGE_PATHS.put, times: 1, fault: { do: 'drop', lost: 'request' } });
  open().catch(() => undefined);
  await until(() => expect(backend.controls.listFaults()).toEqual([]));
  await phone.application.kill();
  await phone.time.advance(6 * MINUTE);

  // Dies as the office's receipt is being stored: the office has the note, the phone does not know
  // it yet. The last process has to end the row without a second message.
  await dyingAt({ store: 'databases', operation: 'write', matching: 'server_receipt_id' }, 'StayOpen');
  expect(atOffice().messages).toMatchObject([{ status: 'delivered' }]);

  open().catch(() => undefined);
  await until(async () =>
    expect(await readAgentOutboxes(join(folder, 'phone'))).toMatchObject([{ state: 'done', count: 1 }]),
  );
  expect(recordingsAtOffice()).toEqual([words]);
});

test('a voice note that the storage refuses is sent again by the application that only stays open', async () => {
  await inOneProcess('Speak', { words: 'Am venit' });
  backend.controls.addFault({ target: STORAGE_PATHS.put, times: 1, fault: { do: 'hide' } });
  phone.application.wake('StayOpen', {}).catch(() => undefined);
  const untilItIs = (state: string) =>
    until(async () => expect(await readAgentOutboxes(join(folder, 'phone'))).toMatchObject([{ state, count: 1 }]));
  // The refused upload must first be seen waiting, or the later `done` could come from a first try
  // that succeeded.
  await untilItIs('retry_waiting');
  // No kill and no new wake in between: the process that stays open has to try again by itself.
  await phone.time.advance(10 * MINUTE);
  await untilItIs('done');
  expect(recordingsAtOffice()).toEqual(['Am venit']);
});

// The three deaths lie in the order of the work: sealing the recording, entering it in the outbox,
// removing the plain file. In the last one `after: 1` lets the first write to `recording.m4a`
// pass, by which `Speak` itself creates it.
test.each<[string, Omit<StorageFault, 'effect'>]>([
  ['before it is sealed', { store: 'files', operation: 'write', matching: 'mobile-agent-media-v1' }],
  ['between seal and row', { store: 'databases', operation: 'write', matching: 'INTO media_manifest_outbox_v1' }],
  ['before its plain file is removed', { store: 'files', operation: 'write', matching: 'recording.m4a', after: 1 }],
])('a voice note whose process dies %s is sealed by the next one, and arrives once', async (_, fault) => {
  const words = 'these are the sounds of a recording';
  phone.network.disconnect();
  await dyingAt(fault, 'Speak', { words });
  // Runs while the phone is still offline, so the sealing must need no server.
  await push();
  expect(filesHolding(words)).toEqual([]);
  phone.network.connect();
  await inBackgroundUntil(() => expect(recordingsAtOffice()).toEqual([words]));
});

test('a voice note does not leave before the check-out, also while that waits for its next try', async () => {
  await checkIn();
  // Sends the check-in first, so that only the check-out is left to wait later.
  await inBackground();
  phone.network.disconnect();
  await phone.time.advance(2 * MINUTE);
  await inOneProcess('CheckOut');
  await inOneProcess('Speak', { words: 'Am plecat' });
  // Only attendance fails. The network is back and the way for messages is open, so a note that
  // stays behind does so because of the check-out.
  backend.controls.addFault({ target: INGEST, fault: { do: 'fail' } });
  phone.network.connect();
  // On a slow machine the first run may end before it has taken the check-out over from the core.
  await until(async () => {
    await inBackground();
    // Sorted, because the order of the two rows does not matter: the check-in is done and the
    // check-out waits for its next try.
    expect((await ledger()).outbox.map(({ state }) => state).sort()).toEqual(['done', 'retrying']);
  });
  expect(atOffice().messages).toEqual([]);

  backend.controls.liftFault();
  await inBackgroundUntil(() => expect(recordingsAtOffice()).toEqual(['Am plecat']));
  expect((await ledger()).outbox).toMatchObject([{ state: 'done' }, { state: 'done' }]);
});

test('with little storage left a voice note waits for room, also through a kill, and attendance is recorded and sent', async () => {
  phone.storage.setFreeBytes(5_000_000);
  // `Speak` answers with the text of the refusal instead of failing, so it can be compared here.
  expect(await inOneProcess('Speak', { words: 'Am venit' })).toContain('media_storage_reserve_protected');
  await checkIn();
  // The same shortage that stops the note must not stop the check-in from being stored and sent.
  await inBackgroundUntil(async () =>
    expect((await ledger()).outbox).toMatchObject([{ event_type: 'checkin_create', state: 'done' }]),
  );
  expect(atOffice().messages).toEqual([]);
  phone.storage.setFreeBytes(10_000_000_000);
  // The process that took the recording is long gone, so a later one has to find and send it.
  await inBackgroundUntil(() => expect(recordingsAtOffice()).toEqual(['Am venit']));
});
