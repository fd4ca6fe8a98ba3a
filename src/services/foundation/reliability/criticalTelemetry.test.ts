/*
 * Exercises the telemetry service through its public methods and compares what it answers with
 * what lies in the key-value store. Events and transition evidence are two lists under two keys,
 * and both are removed before each test. Each test makes its own service, so it begins with
 * nothing in memory and reads the store anew. Failing reads and writes are produced by spies,
 * which are restored after every test even if it fails halfway.
 */
import { keyValue } from '#platform/keyValue';
import { CriticalOperationTelemetryService } from './criticalTelemetry';

const EVENTS_KEY = '@critical_operation_telemetry_events';
const EVIDENCE_KEY = '@transition_evidence_v1';

/**
 * An absent key gives null rather than a parse error.
 */
const stored = async (key: string) => JSON.parse((await keyValue.getItem(key)) ?? 'null');

beforeEach(() => keyValue.multiRemove([EVENTS_KEY, EVIDENCE_KEY]));
afterEach(() => jest.restoreAllMocks());

test('an event is normalised, carries its build and phone, and survives a restart', async () => {
  // "broken" does not have the form of an operation id, so a new one is made from the type. A
  // timestamp of 0 checks that it is not mistaken for a missing one.
  const event = await new CriticalOperationTelemetryService().captureEvent({
    operationId: 'broken',
    operationType: 'Tracking Health!',
    mutation: ' time entries.check In ',
    stage: 'Pushed -- late',
    outcome: 'info',
    workerId: ' w1 ',
    companyId: '  ',
    metadata: { appVersion: 'mine', dropped: undefined },
    timestamp: 0,
  });
  // The 13 digits in the id are a clock time and do not come from the event's own timestamp. The
  // caller's appVersion wins over the one that the service adds.
  expect(event).toMatchObject({
    operationId: expect.stringMatching(/^op_tracking_health_\d{13}_/),
    operationType: 'tracking_health',
    mutation: 'time_entries.check_In',
    stage: 'pushed_late',
    workerId: 'w1',
    companyId: undefined,
    metadata: { appVersion: 'mine', appState: expect.any(String), buildFingerprint: expect.stringContaining(':') },
    timestamp: 0,
    synced: 0,
  });

  // A second instance shares nothing with the first but the store, as after a restart. The JSON
  // round trip in the expectation removes the undefined fields, which the store cannot hold
  // either.
  const afterRestart = new CriticalOperationTelemetryService();
  await afterRestart.initialize();
  expect(afterRestart.getRecentEvents()).toEqual([JSON.parse(JSON.stringify(event))]);
});

test('the newest event comes first, also of one millisecond', async () => {
  const service = new CriticalOperationTelemetryService();
  // Three events share time 5, and among them the one captured last must lead. "late" is captured
  // third but has the earlier time 4, so it would come fourth and the limit of 3 leaves it out.
  for (const [stage, timestamp] of Object.entries({ sent: 5, failed: 5, late: 4, repeated: 5 })) {
    await service.captureEvent({ stage, timestamp, outcome: 'info' });
  }
  expect(service.getRecentEvents(3).map(({ stage }) => stage)).toEqual(['repeated', 'failed', 'sent']);
});

test('what a full disk did not take is stored with whatever comes next', async () => {
  const service = new CriticalOperationTelemetryService();
  await service.initialize();
  // setList is the call by which the service writes its lists. While it fails, the evidence is
  // held in memory only, and the capture still resolves.
  const write = jest.spyOn(keyValue, 'setList').mockRejectedValue(new Error('ENOSPC'));
  await service.captureTransitionEvidence({ operationId: 'arrival' } as never);
  write.mockRestore();
  // Captures an event, not evidence, and yet its write must bring the waiting evidence along.
  await service.captureEvent({ operationId: 'o', operationType: 'sync', stage: 'sent', outcome: 'info' } as never);
  expect(await stored(EVIDENCE_KEY)).toHaveLength(1);
});

test('what the orchestrator reports becomes an event of its owner and project', async () => {
  const service = new CriticalOperationTelemetryService();
  const report = (type: string, stage: 'fallback' | 'failed') =>
    service.captureReliabilityEvent({
      event: {
        operationId: 'op_x_1718000000000_abc12345',
        type,
        stage,
        attempt: 1,
        timestamp: 5,
        metadata: { projectId: ' p1 ' },
      },
      workerId: 'w1',
    });
  // "location_fix" has no backend function of its own and gets the "mobile." prefix, while
  // "checkin" below is mapped to a known one. The project is found in the event's metadata and
  // trimmed.
  expect(await report('location_fix', 'fallback')).toMatchObject({
    operationId: 'op_x_1718000000000_abc12345',
    mutation: 'mobile.location_fix',
    outcome: 'info',
    projectId: 'p1',
    workerId: 'w1',
  });
  expect(await report('checkin', 'failed')).toMatchObject({ mutation: 'timeEntries.checkIn', outcome: 'failure' });
});

test('a full journal drops what was uploaded before anything that was not', async () => {
  // Number 700 is the only uploaded event, far from the front, so a journal that simply dropped
  // its oldest would lose e0 instead.
  const event = (index: number) => ({
    id: `e${index}`,
    operationId: 'o',
    timestamp: index,
    synced: index === 700 ? 1 : 0,
  });
  await keyValue.setItem(EVENTS_KEY, JSON.stringify(Array.from({ length: 750 }, (_, index) => event(index))));
  const service = new CriticalOperationTelemetryService();

  // The 751st event pushes out e700. All that remain are waiting for upload, and e0 is still
  // first.
  await service.captureEvent({ outcome: 'info' });
  expect(service.getStats()).toEqual({ total: 750, unsynced: 750 });
  expect((await stored(EVENTS_KEY))[0].id).toBe('e0');

  // Now nothing uploaded is left to drop, so the oldest event, e0, has to go.
  await service.captureEvent({ outcome: 'info' });
  expect(service.getStats().total).toBe(750);
  expect((await stored(EVENTS_KEY))[0].id).toBe('e1');

  expect(
    service
      .getUnsyncedEvents(0)
      .map(({ id }) => id)
      .slice(0, 2),
  ).toEqual(['e1', 'e2']);
  // A limit of 0 falls back to 100, and one of 1000 is cut to 500, although 750 events are
  // waiting.
  expect([service.getUnsyncedEvents(0).length, service.getUnsyncedEvents(1000).length]).toEqual([100, 500]);
});

test('uploaded events are marked, and only a change is written', async () => {
  const service = new CriticalOperationTelemetryService();
  // Both captures begin before either has finished, and neither may overwrite the other in the
  // store.
  const [first] = await Promise.all([
    service.captureEvent({ outcome: 'info' }),
    service.captureEvent({ outcome: 'info' }),
  ]);
  await service.markSynced([first.id]);
  expect((await stored(EVENTS_KEY)).map((event: { synced: number }) => event.synced)).toEqual([1, 0]);

  // This spy only watches; the writes still go through. An id that is marked already, an unknown
  // one and no list at all change nothing, so no write may follow.
  const write = jest.spyOn(keyValue, 'setList');
  await service.markSynced([first.id, 'unknown']);
  await service.markSynced(undefined);
  expect(write).not.toHaveBeenCalled();

  await service.captureEvent({ outcome: 'info' });
  await service.captureTransitionEvidence({ operationId: 'arrival' } as never);
  // Each capture writes its own list alone, as nothing of the other has changed.
  expect(write.mock.calls.map(([key]) => key)).toEqual([EVENTS_KEY, EVIDENCE_KEY]);
});

test('a timeline keeps the newest events of an operation, oldest first', async () => {
  const service = new CriticalOperationTelemetryService();
  // Has the form of an operation id and is therefore kept, which joins the five events into one
  // operation.
  const operationId = 'op_checkout_1718000000000_abc12345';
  const steps = ['A', 'B', undefined, 'B', 'C'];
  for (const [index, fallbackStep] of steps.entries()) {
    await service.captureEvent({
      operationId,
      operationType: 'checkout',
      outcome: 'info',
      fallbackStep,
      timestamp: index + 1,
    });
  }
  await service.captureEvent({ operationType: 'checkin', outcome: 'info', timestamp: 9 });
  // The limit of 4 cuts the event at time 1 and step A with it. The single checkin at time 9 is
  // newer than any checkout event, so its operation leads.
  const timelines = service.getRecentOperationTimelines({ perOperationLimit: 4 });
  expect(timelines.map((timeline) => timeline.operationType)).toEqual(['checkin', 'checkout']);
  expect(timelines[1]).toMatchObject({ operationId, startedAt: 2, endedAt: 5, fallbackChain: ['B', 'C'] });
  expect(timelines[1]!.stages.map((stage) => stage.timestamp)).toEqual([2, 3, 4, 5]);
});

test('a failed read never leads to a write over what is stored', async () => {
  await keyValue.setItem(EVENTS_KEY, JSON.stringify([{ id: 'old', timestamp: 1, synced: 0 }]));
  const service = new CriticalOperationTelemetryService();
  // The capture still answers with an event while the store cannot be read, but it must not write,
  // since it does not know what it would replace.
  const read = jest.spyOn(keyValue, 'getItem').mockRejectedValue(new Error('busy'));
  const missed = await service.captureEvent({ outcome: 'info' });
  read.mockRestore();
  expect(await stored(EVENTS_KEY)).toHaveLength(1);

  // Once reading works, the stored event comes first, then the missed one, then this one.
  const next = await service.captureEvent({ outcome: 'info' });
  expect((await stored(EVENTS_KEY)).map((event: { id: string }) => event.id)).toEqual(['old', missed.id, next.id]);
});

test('reports of one transition that overlap end in one record', async () => {
  const service = new CriticalOperationTelemetryService();
  const operationId = 'op_checkin_1718000000000_abc12345';
  // The first two reports agree in operation and transition type and become one record; the third
  // differs in type and gets its own.
  const report = { transitionType: 'checkin', operationId, outcome: 'success' } as const;
  const [first] = await Promise.all([
    service.captureTransitionEvidence({ ...report, workerId: 'w1', syncTruthState: 'local_only' }),
    service.captureTransitionEvidence({ ...report, syncTruthState: 'server_visible', serverTruthTs: 12.5 }),
    service.captureTransitionEvidence({ ...report, transitionType: 'checkout' }),
  ]);
  expect(first.device_id).toMatch(/^dev/);
  const records = service.listTransitionEvidenceByOperationId(` ${operationId} `);
  // The worker from the first report stays, though the second names none, while the later sync
  // state replaces "local_only". The server time of 12.5 is rounded to 13. The blanks around the
  // id in the query are ignored.
  expect(records).toMatchObject([
    { transition_type: 'checkin', worker_id: 'w1', sync_truth_state: 'server_visible', server_truth_ts: 13 },
    { transition_type: 'checkout' },
  ]);
  expect(await stored(EVIDENCE_KEY)).toEqual(records);
  expect(service.listTransitionEvidenceByOperationId('')).toEqual([]);
});

test('damaged storage counts as empty', async () => {
  // Valid JSON, but no list.
  await keyValue.setItem(EVENTS_KEY, '{"not":"a list"}');
  // Breaks off in the middle, so it cannot be parsed at all, and the complete record at its start
  // is not recovered.
  await keyValue.setItem(EVIDENCE_KEY, '[{"transition_type":"checkin"},null,3');
  const service = new CriticalOperationTelemetryService();
  await service.initialize();
  expect([service.getRecentEvents(), service.getRecentTransitionEvidence()]).toEqual([[], []]);
});
