/*
 * Runs the mobile agent's bridge against a simulated office backend and phone. A test queues work
 * through the office's controls or records something on the phone, lets a wake or a drain carry it
 * across, and then compares what the two sides hold. The setup empties the agent's tables, the
 * feed and the tray and signs Ion in, so that ids and counts start afresh. Time moves when a test
 * adds to `time.passed`. The last group calls the backend's functions directly, to pin down what
 * it accepts.
 */
import { officeTime } from '@/utils/time';
import '@/services/offlineSync/testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend';
import type { FaultRule } from '@simulator/backend/faults';
import { publishSubject } from '@simulator/backend/rules/agent/subjects';
import { STORAGE_PATHS } from '@simulator/backend/storage';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { files } from '#platform/files';
import { http } from '#platform/http';
import { mobileAgentV1Store } from '@/database/mobileAgentV1';
import { notificationFeed } from '@/services/notifications';
import { clearTray, idsInTray } from '@/services/notifications/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { SyncResult } from '@/services/offlineSync/syncResult';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { BOOTSTRAP_QUERY } from '@/services/workerSession/mobileSessionBootstrap';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { computeMobileFieldActionPayloadHash } from '../fieldActionIdentity';
import { callOf, productionWire } from '../wire/wire';
import * as bridge from '.';

const { ion, andrei } = DEMONSTRATION.workers;
const { aviatiei, titan } = DEMONSTRATION.sites;
const { backend, time } = withSyncEngine();
const office = () => backend().controls;
/**
 * What the backend holds for one worker: commands, messages and field actions. Ion is meant where
 * nobody is named.
 */
const atOffice = (workerId: string = ion) => office().readAgent({ workerId });
const wake = bridge.handleMobileAgentRelease1Wake;
/**
 * Read anew for each call, so `call` speaks for whoever is signed in at that moment, not for
 * whoever was when a helper was made.
 */
const session = async () => (await bridge.getRelease1Session())!;
const call = async (kind: 'mutation' | 'action' | 'query', name: string, args: object) => {
  const ask = callOf(await session(), productionWire[kind]);
  return (await ask(`mobileAgentControlPlane:${name}`, args as never)) as Record<string, never>;
};

async function signIn(workerId: string): Promise<void> {
  const answer = await useAuthStore
    .getState()
    .loginWithToken(office().createSignInLink({ workerId }), { takesOver: true });
  expect(answer).toMatchObject({ success: true });
  // Has to come before the wake: the backend gives no commands to a phone whose capabilities it
  // has not been told.
  await bridge.ensureMobileAgentRelease1Configured().publishCapabilities();
  await wake();
}

beforeAll(() => {
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
});
beforeEach(async () => {
  phone.network.connect();
  // A test that failed half-way may have left its faults behind.
  phone.storage.setFaults([]);
  // Lets media go out; the test about work left on the phone turns it off for a while.
  jest.spyOn(offlineSyncService, 'prepareForMediaUpload').mockResolvedValue(true);
  // Done before the sign-in below, because that wakes the phone, which would run the commands of
  // the test before.
  backend().change((db) => {
    for (const table of ['agentCommands', 'agentFieldActions', 'messages'] as const) {
      for (const { _id } of db.all(table)) db.remove(table, _id);
    }
  });
  await notificationFeed.clearAll();
  await clearTray();
  await signIn(ion);
});

/**
 * Sorted, so that the order in which receipts arrive does not matter.
 */
const receiptsOfEach = () => atOffice().commands.map(({ receipts }) => receipts.map(({ type }) => type).sort());

test('each of the office’s notices shows once when wakes overlap, and a cancelled one never', async () => {
  const { messageId, commandId } = office().sendAgentMessage({ workerId: ion, body: 'Mâine la 7' });
  const send = (command: Parameters<ReturnType<typeof office>['sendAgentCommand']>[0]['command']) =>
    office().sendAgentCommand({ workerId: ion, command });
  send({ commandType: 'present_task_v1', payload: { taskId: 't', title: 'Zid', body: ' Zid ' } });
  send({ commandType: 'present_document_v1', payload: { documentId: 'd', signIntentId: 's', body: 'Fișa' } });
  // Due an hour from now, by the clock that the test moves.
  const later = send({
    commandType: 'present_task_v1',
    payload: { taskId: 'u', body: 'Nu' },
    notBefore: Date.now() + time.passed + 3_600_000,
  });
  // Must not add a fourth row to Ion's feed.
  office().sendAgentMessage({ workerId: andrei, body: 'Nu pentru Ion' });
  // Three wakes at once see the same three due commands, and each notice may still appear once.
  await Promise.all([wake(), wake(), wake()]);
  office().cancelAgentCommand({ workerId: ion, commandId: later });
  // The full hour has to pass: without it the cancelled notice would be missing simply because it
  // was not due.
  time.passed += 3_600_000;
  await wake();

  const feed = await notificationFeed.listNotifications();
  expect(feed.map(({ title, body, route }) => [title, body, route]).sort()).toEqual([
    ['Document de confirmat', 'Fișa', '/documente-teren'],
    ['Lucrare nouă: Zid', 'Vezi detalii.', '/teren-detaliu'],
    ['Mesaj nou', 'Mâine la 7', '/conversatie'],
  ]);
  expect(idsInTray().sort()).toEqual(feed.map(({ id }) => id).sort());
  // Three commands ran to their end. The fourth was stored and put off, and has no "succeeded"
  // after the cancellation.
  expect(receiptsOfEach()).toEqual([...Array(3).fill(['persisted', 'succeeded']), ['deferred', 'persisted']]);

  // Opening a notice is told to the office, where the message becomes "seen".
  await bridge.recordMobileAgentRelease1NotificationOpened({ messageId, commandId });
  await until(() => expect(atOffice().messages).toMatchObject([{ status: 'seen' }]));
  // Signing in again wakes the phone once more, and still the tray holds three notices, not six or
  // none.
  await signIn(ion);
  expect(idsInTray()).toHaveLength(3);
});

test('a notice comes when the office wants it, by a phone whose clock is hours behind', async () => {
  const now = Date.now() + time.passed;
  const command = { commandType: 'present_task_v1', payload: { taskId: 't', body: 'Zid' } } as const;
  office().sendAgentCommand({ workerId: ion, command: { ...command, notBefore: now + 3_600_000 } });
  // The server's time is two hours ahead of the phone's, and the notice is due in one: by the
  // phone's own clock it would have to wait, by the server's it is an hour late.
  serverTimeOffsetService.setServerTime(now + 2 * 3_600_000);
  // Reset even if the wake fails, so that the two hours do not carry over into later tests.
  await wake().finally(() => serverTimeOffsetService.reset());
  expect(idsInTray()).toHaveLength(1);
});

test('a notice that the feed could not store is not reported as shown, and comes later', async () => {
  office().sendAgentMessage({ workerId: ion, body: 'Salut' });
  // Writing the feed's state fails as on a full disk. The command then stays at "persisted" and
  // nothing reaches the tray, as the feed is written before the tray.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: '@notif_state', effect: 'full' }]);
  await wake();
  expect([receiptsOfEach(), idsInTray()]).toEqual([[['persisted']], []]);
  phone.storage.setFaults([]);
  time.passed += 15_000;
  await wake();
  // The same command has run to its end, and its notice is in the tray once.
  expect([receiptsOfEach(), idsInTray().length]).toEqual([[['persisted', 'succeeded']], 1]);
});

test('the office can ask for a refresh and for the phone’s health', async () => {
  const sync = jest.spyOn(offlineSyncService, 'sync').mockResolvedValue({ success: true } as SyncResult);
  // No step answers to "weather": it is passed over, and "tasks" alone leads to the pass.
  office().sendAgentCommand({
    workerId: ion,
    command: { commandType: 'refresh_context_v1', payload: { sections: ['tasks', 'weather'] } },
  });
  // An empty list asks for all that may be reported. In the second, "batteryLevel" is given, while
  // "sessionToken" is not among the reportable fields.
  for (const fields of [[], ['batteryLevel', 'sessionToken']]) {
    const command = { commandType: 'request_health_snapshot_v1', payload: { fields } } as const;
    office().sendAgentCommand({ workerId: ion, command });
  }
  await wake();
  expect(sync).toHaveBeenCalledTimes(1);
  expect(
    atOffice().commands.map(({ receipts }) => receipts.find(({ type }) => type === 'succeeded')?.details),
  ).toMatchObject([
    { result: { dataRefresh: 'completed' } },
    { result: { localStore: { dbSchemaVersion: 6 }, effectiveState: expect.any(String), platform: 'android' } },
    { result: { localStore: {}, capturedAt: expect.any(Number), batteryLevel: 80 } },
  ]);
});

describe('the sites that the office wants brought', () => {
  const refreshed = async () => {
    const command = { commandType: 'refresh_context_v1' as const, payload: { sections: ['sites'] } };
    office().sendAgentCommand({ workerId: ion, command });
    await wake();
    // The first command is the one just sent, because the setup removed those of earlier tests.
    const { receipts } = atOffice().commands[0]!;
    return (receipts.find(({ type }) => type === 'succeeded')!.details as { result: object }).result;
  };

  test('come by themselves, also while a pass is under way', async () => {
    // Holding the lock stands for a pass under way: the site refresh has to manage without it.
    const underWay = offlineSyncService.takeSyncLock()!;
    expect(await refreshed()).toMatchObject({ siteRefresh: 'refreshed' });
    offlineSyncService.releaseSyncLock(underWay);
  });

  // The command succeeds in all three cases, since the refresh answers instead of rejecting; the
  // reason is in its result. A status other than "ok" counts as unavailable, an empty list of
  // projects as empty, and a failing query as failed.
  test.each<[string, FaultRule['fault']]>([
    ['skipped_unavailable', { do: 'answer', body: { status: 'disabled' } }],
    ['skipped_empty', { do: 'answer', body: { status: 'ok', projects: { rows: [] } } }],
    ['failed', { do: 'fail' }],
  ])('or the office reads why not: %s', async (siteRefresh, fault) => {
    office().addFault({ target: BOOTSTRAP_QUERY, fault });
    expect(await refreshed()).toMatchObject({ siteRefresh });
    // Taken away again, so that the next case meets its own fault alone.
    office().liftFault();
  });
});

test('subjects come page by page, can be written about, and are taken away while the worker is signed out', async () => {
  const publish = (subjectId: string, payloads: Record<string, { title: string }>) =>
    backend().change((db) => publishSubject(db, { subjectType: 'task', subjectId, projectId: aviatiei }, payloads, 1));
  // One more than the 50 that a wake applies: the first wake says that there is more, the second
  // brings the last one.
  for (let number = 0; number < 51; number += 1) publish(`t${number}`, { [ion]: { title: 'Zid' } });
  // Meant for Andrei, so it is not counted in Ion's pages.
  publish('foreign', { [andrei]: { title: 'Gard' } });
  expect([await wake(), await wake()]).toMatchObject([
    { details: { pull: { appliedSubjects: 50, subjectHasMore: true } } },
    { details: { pull: { appliedSubjects: 1, subjectHasMore: false } } },
  ]);
  // Ion can write about "t0", which was published to him. "foreign" was not, so the backend
  // refuses that action for good.
  for (const subjectId of ['t0', 'foreign']) {
    const evidence = {
      ...(await bridge.getMobileAgentRelease1VerifiedEvidence()),
      locationState: 'exact' as const,
      latitude: 44.4,
      longitude: 26.1,
      provider: '',
    };
    await bridge.recordMobileAgentRelease1FieldAction({
      actionType: 'conversation_text',
      subject: { subjectType: 'task', subjectId },
      payload: { body: 'Gata' },
      evidence,
    });
  }
  // Actions go out in their own time, so the list is read until both have settled. Sorting puts
  // "dead_letter" before "done".
  await until(async () =>
    expect(
      (await bridge.listMobileAgentRelease1FieldActions('conversation_text'))
        .map((one) => [one.state, one.lastErrorCode])
        .sort(),
    ).toEqual([
      ['dead_letter', 'subject_not_found'],
      ['done', null],
    ]),
  );

  // Published without a payload for anyone, which withdraws it from Ion.
  publish('t0', {});
  await signIn(ion);
  await wake();
  const subjects = await bridge.listMobileAgentRelease1FieldSubjects();
  // Of 51 subjects 50 are listed. The withdrawn one is still found by its id, marked as deleted
  // and at its second revision.
  expect(subjects.filter(({ payload }) => payload.title === 'Zid')).toHaveLength(50);
  expect(await bridge.getMobileAgentRelease1FieldSubject('task', 't0')).toMatchObject({
    deletedAt: 1,
    serverRevision: 2,
  });
});

/**
 * The three bytes are compared with what the backend plays back later, and the ending in capitals
 * has to lead to the type "image/png".
 */
async function photoFile(): Promise<string> {
  const uri = `${files.documentsDirectory()}photo.PNG`;
  await files.writeBytes(uri, new Uint8Array([9, 8, 7]));
  return uri;
}

/**
 * The session is captured when this is called: the photo belongs to whoever is signed in then.
 */
const photo = async () => ({
  worker: captureSession(),
  photoUri: await photoFile(),
  threadId: 'office:primary',
  width: 4,
  height: 3,
  capturedAt: officeTime.told(1_000_000),
});

test('what I leave on the phone is not sent or shown for the next worker, and goes out when I am back', async () => {
  phone.network.disconnect();
  // With the network gone and media not ready, the reply, the daily log and the photo all have to
  // wait on the phone.
  jest.mocked(offlineSyncService.prepareForMediaUpload).mockResolvedValue(false);
  await bridge.recordMobileAgentRelease1WorkerReply({
    clientMessageId: 'mine',
    threadId: 'office:primary',
    body: 'Întârzii',
  });
  const subject = { subjectType: 'site', subjectId: aviatiei } as const;
  await bridge.recordMobileAgentRelease1FieldAction({ actionType: 'daily_log_create', subject, payload: { date: 1 } });
  await bridge.recordMobileAgentRelease1WorkerConversationPhoto({
    ...(await photo()),
    threadId: `local:site:${aviatiei}`,
    subject,
  });
  await wake();
  phone.network.connect();
  jest.mocked(offlineSyncService.prepareForMediaUpload).mockResolvedValue(true);

  // The network is back, so anything of Ion's that could go out under Andrei's session would do so
  // here.
  await signIn(andrei);
  expect(await bridge.listMobileAgentRelease1FieldActions()).toEqual([]);
  // Reading by a worker id other than the signed-in one is refused, not answered with an empty
  // list.
  await expect(
    bridge.readMobileAgentTaskSteps({ companyId: DEMONSTRATION.company, workerId: ion, taskId: 't' }),
  ).rejects.toThrow('task_steps_owner_changed');
  // The backend has nothing from either worker: Ion's work was neither sent nor put under Andrei's
  // name.
  expect([atOffice(), atOffice(andrei)]).toMatchObject(Array(2).fill({ messages: [], fieldActions: [] }));

  // The sign-in wakes the phone, and what Ion left behind goes out under his own session.
  await signIn(ion);
  const { messages, fieldActions } = atOffice();
  expect(fieldActions).toMatchObject([{ status: 'accepted' }]);
  expect(messages).toMatchObject([
    { body: 'Întârzii' },
    { status: 'delivered', attachment: { mimeType: 'image/png' } },
  ]);
  const ask = () => call('action', 'getConversationMediaPlaybackGrantForSession', { messageId: messages[1]!._id });
  expect([...(await http.requestBytes({ method: 'GET', url: String((await ask()).url) })).bytes]).toEqual([9, 8, 7]);
  // The same question for the same message, now under Andrei's session, is refused.
  await signIn(andrei);
  await expect(ask()).rejects.toThrow('media_not_found');
});

test('a photo proof survives a storage that refuses it, and one that only says it has it', async () => {
  const { messageId: replyToMessageId } = office().sendAgentMessage({
    workerId: ion,
    body: 'O poză',
    intent: 'proof_request',
  });
  const { threadId } = atOffice().messages[0]!;
  // Each fault is used up by one upload. The first refuses openly; the second answers as if all
  // were well though nothing was stored, so the phone must not take the answer as proof.
  office().addFault({
    target: STORAGE_PATHS.put,
    times: 1,
    fault: { do: 'answer', status: 403, body: '<Code>AccessDenied</Code>' },
  });
  office().addFault({ target: STORAGE_PATHS.put, times: 1, fault: { do: 'answer', body: '' } });
  const place = { photoLatitude: 44, photoLongitude: 26, photoAccuracyM: 250, locationCapturedAt: 5 };
  const { id } = await bridge.recordMobileAgentRelease1WorkerPhotoProof({
    ...(await photo()),
    threadId,
    replyToMessageId,
    ...place,
  });
  const stored = async () =>
    (await mobileAgentV1Store.listMediaManifests(await session())).find(({ mediaId }) => mediaId === id);
  // Drains before each look, as a single drain need not reach the expected state.
  const drainUntil = (row: object) =>
    until(async () => {
      await bridge.drainMobileAgentRelease1Media();
      expect(await stored()).toMatchObject(row);
    });
  for (const failure of ['media_r2_upload_failed:403:AccessDenied', 'upload_incomplete']) {
    await drainUntil({ state: 'retry_waiting', lastErrorMessage: expect.stringContaining(failure) });
    // Moves the clock on by a minute, so that the photo's next try can follow the failed one.
    time.passed += 60_000;
  }
  // Both faults are spent, so the third upload is stored and the message delivered with its place.
  await drainUntil({ state: 'done' });
  expect(atOffice().messages[1]).toMatchObject({
    status: 'delivered',
    replyToMessageId,
    attachment: { details: { accuracyM: 250 } },
  });
});

test('media that could never be sent is refused at once, and its file stays', async () => {
  const taken = await photo();
  // 120 000 ms older than the photo. The case below that takes the photo 1 ms later makes the gap
  // 120 001 ms, and the evidence is refused.
  const evidence = { capturedAt: taken.capturedAt - 120_000, locationState: 'exact', mockState: 'unknown' } as const;
  const proof = (changes: Partial<bridge.PhotoProofInput>) =>
    bridge.recordMobileAgentRelease1WorkerPhotoProof({ ...taken, replyToMessageId: 'm', evidence, ...changes });
  const voice = (durationMs: number) =>
    bridge.recordMobileAgentRelease1WorkerVoiceNote({ ...taken, recordingUri: taken.photoUri, durationMs });
  // The photo carries Ion's session while Andrei is signed in.
  await signIn(andrei);
  await expect(proof({})).rejects.toThrow('conversation_session_changed');
  await signIn(ion);
  // Captured anew: the session taken at the start ended when Andrei signed in, and the cases below
  // would all fail on that instead of on their own fault.
  taken.worker = captureSession();
  await expect(proof({ replyToMessageId: '' })).rejects.toThrow('photo_proof_request_required');
  await expect(proof({ evidence: null })).rejects.toThrow('photo_proof_metadata_invalid');
  await expect(proof({ capturedAt: officeTime.told(taken.capturedAt + 1) })).rejects.toThrow(
    'photo_proof_evidence_invalid',
  );
  await expect(proof({ threadId: 'local:task:t' })).rejects.toThrow('conversation_media_destination_invalid');
  // One millisecond under a second and one over two minutes are refused for their length. The 1000
  // ms below is refused for lack of room instead.
  await expect(voice(999)).rejects.toThrow('voice_note_duration_invalid');
  await expect(voice(120_001)).rejects.toThrow('voice_note_duration_invalid');
  phone.storage.setFreeBytes(1_000_000);
  await expect(voice(1000)).rejects.toThrow('media_storage_reserve_protected');
  // Put back, as the setup of the next test does not do it.
  phone.storage.setFreeBytes(10_000_000_000);
  // A refusal leaves the worker's recording where it is.
  expect(await files.exists(taken.photoUri)).toBe(true);
});

test('of a team’s replies the newest are listed', async () => {
  phone.network.disconnect();
  // Records 51 replies, "0" to "50", each a millisecond after the one before so that their order
  // is plain. The list holds the newest 50, oldest first, and "0" drops out.
  for (let number = 0; number <= 50; number += 1) {
    time.passed += 1;
    await bridge.recordMobileAgentRelease1TeamReply({
      teamId: 'a',
      membershipRevision: 'a'.repeat(64),
      clientMessageId: `team-${number}`,
      body: `${number}`,
    });
  }
  const bodies = (await bridge.listMobileAgentRelease1TeamReplies('a')).map(({ body }) => body);
  expect([bodies[0], bodies.at(-1)]).toEqual(['1', '50']);
});

describe('the backend', () => {
  test('applies a field action once, and only for its owner, its content and the worker’s own site', async () => {
    const owner = { ...(await session()) };
    // Builds a whole action with a hash over its content. Changing a field afterwards without a
    // new hash is what the last case below relies on.
    const log = async (operationId: string, subjectId: string, notes: string) => {
      const content = {
        actionType: 'daily_log_create',
        subject: { subjectType: 'site', subjectId },
        payload: { date: 1, notes },
        occurredAt: 1,
      } as const;
      return {
        ...owner,
        originSessionGeneration: 1,
        operationId,
        idempotencyKey: operationId,
        ...content,
        payloadHash: await computeMobileFieldActionPayloadHash(content),
      };
    };
    const sound = await log('one', aviatiei, 'a');
    // In the order of the expected receipts: a sound action, the same again, the same id with
    // other notes, a site that is not Ion's, another worker's name, and a changed time under the
    // old hash.
    const actions = [
      sound,
      sound,
      await log('one', aviatiei, 'b'),
      await log('two', titan, 'a'),
      { ...sound, workerId: andrei },
      { ...sound, occurredAt: 2 },
    ];
    const { receipts } = await call('mutation', 'ingestFieldActionsForSession', { actions });
    // Filtered by operation id, so that logs from elsewhere do not count.
    const logs = backend().change((db) =>
      db.all('dailyLogs', ({ operationId }) => ['one', 'two'].includes(operationId)),
    );
    expect(logs).toHaveLength(1);
    expect(receipts).toMatchObject([
      { status: 'accepted', canonicalEntityId: logs[0]!._id },
      { status: 'duplicate', canonicalEntityId: logs[0]!._id },
      ...['idempotency_collision', 'project_forbidden', 'owner_mismatch', 'payload_hash_mismatch'].map(
        (reasonCode) => ({ status: 'rejected', reasonCode }),
      ),
    ]);
  });

  test('keeps nothing of a field action that it refuses half-way', async () => {
    const threads = () => backend().change((db) => db.all('threads'));
    const subject = { subjectType: 'issue', subjectId: 'leak' } as const;
    backend().change((db) => publishSubject(db, subject, { [ion]: {} }, 1));
    // Taken after the subject is published and before the action is recorded, so that a difference
    // could come from the action alone.
    const before = threads();
    // The subject is sound but the message replied to does not exist, so the refusal comes part of
    // the way through. The threads must then be as they were.
    await bridge.recordMobileAgentRelease1FieldAction({
      actionType: 'conversation_text',
      subject,
      payload: { body: 'Da', replyToMessageId: 'none' },
    });
    await until(() => expect(atOffice().fieldActions).toMatchObject([{ reasonCode: 'reply_target_not_found' }]));
    expect(threads()).toEqual(before);
  });

  test('takes a reply once, from the session’s phone, into the worker’s own thread', async () => {
    // The changes are spread last and win over the defaults; `destination: undefined` takes the
    // destination away and leaves the thread id to decide.
    const reply = (changes: object) =>
      call('mutation', 'replyToThreadForSession', {
        destination: 'office',
        clientMessageId: 'r',
        body: 'Da',
        occurredAt: 1,
        ...changes,
      });
    // The same id with the same body gets the same answer twice, which lets a phone repeat a reply
    // whose answer was lost.
    expect(await reply({})).toEqual(await reply({}));
    // The id is taken, and a different body under it is an error, not a correction.
    await expect(reply({ body: 'Nu' })).rejects.toThrow('client_message_id_collision');
    await expect(reply({ deviceId: 'other' })).rejects.toThrow('session_device_mismatch');
    office().sendAgentMessage({ workerId: andrei, body: 'Salut' });
    const { threadId } = atOffice(andrei).messages[0]!;
    // Andrei's thread under Ion's session. The new id "s" is needed: with "r" the refusal could
    // come from the collision.
    await expect(reply({ clientMessageId: 's', destination: undefined, threadId })).rejects.toThrow('thread_not_found');
  });

  test('holds commands back from a phone that has not said it can run them', async () => {
    office().sendAgentMessage({ workerId: ion, body: 'Salut' });
    // Asks the backend directly, since a wake would name the types that the phone really supports.
    const pull = (supportedCommandTypes: string[]) =>
      call('query', 'pullForSession', {
        protocolVersion: 2,
        fieldSubjectProtocolVersion: 1,
        supportedCommandTypes,
        limit: 5,
        subjectLimit: 5,
      });
    // A message is waiting, but the phone names no type it can run: it gets no command and no
    // cursor.
    expect(await pull([])).toMatchObject({
      commands: [],
      nextCursor: null,
      negotiation: { status: 'unsupported_command' },
    });
    // Removes what the sign-in published. Naming the right type in the question is then not
    // enough.
    backend().change((db) => db.all('agentManifests').forEach(({ _id }) => void db.remove('agentManifests', _id)));
    expect(await pull(['present_message_v1'])).toMatchObject({
      commands: [],
      negotiation: { status: 'manifest_required' },
    });
  });
});
