/*
 * Drives the simulated backend from outside, as phones do, with Convex clients over a socket and
 * plain HTTP requests, while `backend.controls` plays the office and causes faults. Tests share
 * `folder`, `backend`, `now` and `clients`, which are set up before each test and cleared away
 * after it, and time moves only where a test assigns to `now`. For attendance, `operation` or
 * `tellVisit` builds the events, `ingest` sends them as one batch and returns their receipts, and
 * `resolveReview` settles what was left for a person. The outcome is then read back from the
 * office's entries, mostly through `entriesSince` or `paidHours`.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ConvexClient } from 'convex/browser';
import { anyApi } from 'convex/server';
import { ConvexError, v } from 'convex/values';
import { WebSocket } from 'ws';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { action } from './define';
import { type Backend, type BackendOptions, createBackend, DEMONSTRATION } from './index';
import { workerSpokenFor } from './rules/kiosk';
import { changeRequest, createRequest } from './rules/materials/requests';
import { changeTask, createTask } from './rules/tasks/task';

const { company, sites, workers } = DEMONSTRATION;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/**
 * The zero of every "hours since eight" below: -2 is six in the morning and 5.5 is half past one.
 * It is converted from Romanian wall time because the tests run with the time zone UTC, where a
 * plain local date would mean another instant.
 */
const MONDAY_MORNING = romaniaWallTimeToInstant('2026-03-02', 8, 0);

let folder: string;
let backend: Backend;
/**
 * Milliseconds. The backend gets a function that reads this variable, not its value, so an
 * assignment moves the clock of a backend that is already running.
 */
let now: number;
const clients: ConvexClient[] = [];

/**
 * Options are spread last, so a caller can replace the folder or the clock as well as add to them.
 * Whoever calls this a second time within a test must close the running backend first: `backend`
 * is overwritten, and the teardown closes only the one that it then holds.
 */
async function start(options: Partial<BackendOptions> = {}) {
  backend = await createBackend({ folder, clock: { now: () => now }, ...options });
}

beforeEach(async () => {
  now = MONDAY_MORNING;
  // The folder must be there before `start`, which reads the variable when it is called. A new one
  // for each test keeps entries, sessions and receipts of one test out of the next.
  folder = mkdtempSync(join(tmpdir(), 'backend-'));
  await start();
});

afterEach(async () => {
  // Clients go first, because a Convex client whose socket breaks tries to connect again.
  // `splice(0)` empties the shared list while handing it over, so that the next test does not
  // close the same clients once more. The folder is removed last, when the backend that was given
  // it has closed.
  await Promise.all(clients.splice(0).map((client) => client.close()));
  await backend.close();
  rmSync(folder, { recursive: true });
});

/**
 * Each call makes a client with a connection of its own. Node gets its socket from `ws`, whose
 * type differs from the browser's, hence the cast. The client must be put on the list, or the
 * teardown leaves it open.
 */
function connect(): ConvexClient {
  const client = new ConvexClient(backend.address, {
    webSocketConstructor: WebSocket as never,
    unsavedChangesWarning: false,
    logger: false,
  });
  clients.push(client);
  return client;
}

async function http(path: string, init: { method?: string; token?: string; body?: unknown; headers?: object } = {}) {
  const { method = 'POST', token, body, headers } = init;
  // A body goes out only with POST, as `fetch` refuses one with GET; a POST without a body sends
  // `{}`. The caller's headers come last and can replace the content type, which the test of page
  // origins relies on.
  const response = await fetch(`${backend.address}${path}`, {
    method,
    headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }), ...headers },
    body: method === 'POST' ? JSON.stringify(body ?? {}) : undefined,
  });
  const text = await response.text();
  // Only text that begins with a brace is parsed. Anything else, such as an empty answer or an
  // array, is handed on as text.
  return { status: response.status, headers: response.headers, body: text.startsWith('{') ? JSON.parse(text) : text };
}

/**
 * Takes both steps of a real sign-in: the office makes a link, and the login exchanges it for a
 * session token. The default device id counts, since other tests build the same words again to
 * refresh as this phone or to retire it. A further sign-in of the same worker supersedes his
 * earlier session.
 */
async function signIn(workerId: string, deviceId = `phone of ${workerId}`): Promise<string> {
  const token = backend.controls.createSignInLink({ workerId });
  const { body } = await http('/auth/worker/login', { body: { token, deviceInfo: { deviceId } } });
  expect(body).toMatchObject({ success: true, worker: { _id: workerId, companyId: company } });
  return body.sessionToken;
}

/** The answers of a watched query, as they come. */
function watch(client: ConvexClient, name: string, args: object) {
  const answers: unknown[] = [];
  // The checks of those `until` calls that still wait. Each new answer runs them, and a check that
  // succeeds removes itself, which a Set allows while it is being iterated.
  const waiting = new Set<() => void>();
  // "timeEntries:listTodayForSession" becomes `anyApi.timeEntries.listTodayForSession`.
  const [namespace, member] = name.split(':');
  client.onUpdate(anyApi[namespace][member] as never, args as never, (answer) => {
    answers.push(answer);
    for (const check of waiting) check();
  });
  return {
    answers,
    // Looks through the answers from the first one on, not just the latest, so a state that lasted
    // only briefly is not missed. For the same reason a condition that an earlier answer has met
    // resolves at once and proves nothing new. There is no time limit here; an answer that never
    // comes ends with the limit of the test.
    until: (isAwaited: (answer: never) => boolean) =>
      new Promise<void>((resolve) => {
        const check = () => {
          if (!answers.some((answer) => isAwaited(answer as never))) return;
          waiting.delete(check);
          resolve();
        };
        waiting.add(check);
        // Needed for an answer that came before this call: without it the promise would wait for a
        // next one that may never arrive.
        check();
      }),
  };
}

/**
 * Ids and hash follow from the event type alone, so two calls with the same type make the same
 * operation, which is how tests send a repeat. A second, different arrival has to bring its own
 * ids in `changes`, which are spread last. An arrival and a departure share session and segment by
 * default and so belong to one visit. The hash does not follow the payload; a test that wants a
 * mismatch passes another hash.
 */
function operation(eventType: string, workerId: string, payload: Record<string, unknown>, changes: object = {}) {
  return {
    operationId: `op_${eventType}`,
    idempotencyKey: `key_${eventType}`,
    companyId: company,
    workerId,
    projectId: sites.aviatiei,
    eventType,
    mobileSessionId: 'visit_1',
    mobileSegmentId: 'entry_1',
    transitionSeq: 1,
    payloadHash: `fnv1a32:${eventType}`,
    payload,
    ...changes,
  };
}

/**
 * The time is that of the call. Built again after the clock has moved, it has another `check_in`
 * under the same ids.
 */
const checkIn = (workerId: string, changes: object = {}) =>
  operation('checkin_create', workerId, { check_in: now, source: 'manual' }, changes);

/**
 * One call is one batch, and its operations are dealt with in their order. The receipts come back
 * in that order too, so callers pick them by position.
 */
async function ingest(client: ConvexClient, sessionToken: string, ...operations: object[]) {
  const args = { sessionToken, companyId: company, operations };
  const { results } = await client.mutation(anyApi.attendanceMobileIngest.ingestBatch, args);
  return results;
}

const isClosed = ({ operationalState }: { operationalState: string }) => operationalState === 'closed';
/**
 * Leaves out what the demonstration data holds from earlier days. Unlike `paidHours`, it covers
 * every worker and keeps entries that the office has withdrawn.
 */
const entriesSince = (start: number) => backend.controls.listEntries().filter((entry) => entry.checkIn >= start);

test('a watched bootstrap follows a check-in, and names the sections that the phone already holds', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  const args = { sessionToken, recentEntryLimit: 50, projectLimit: 100 };
  const bootstrap = watch(client, 'mobileSessionBootstrap:getMobileSessionBootstrapV2', args);
  // The empty state has to be seen before the arrival is sent. Only then does the later answer
  // show that the subscription followed the change, and not that it began after it.
  await bootstrap.until(({ status, todayEntry }: Record<string, unknown>) => status === 'ok' && todayEntry === null);

  const [receipt] = await ingest(client, sessionToken, checkIn(workers.ion));
  expect(receipt).toMatchObject({ status: 'applied', serverEntryId: expect.any(String) });
  await bootstrap.until(
    ({ todayEntry }: { todayEntry?: { _id: string } }) => todayEntry?._id === receipt.serverEntryId,
  );

  const { sectionRevisions } = bootstrap.answers.at(-1) as { sectionRevisions: Record<string, string> };
  // Known revisions that still match come back as `unchanged`, without their rows. One is made
  // wrong on purpose: the schedule is therefore sent in full, with its 14 days, while the recent
  // entries, whose revision is `todayEntryRev`, are not.
  const again = await client.query(anyApi.mobileSessionBootstrap.getMobileSessionBootstrapV2, {
    ...args,
    knownRevisions: { ...sectionRevisions, scheduleRev: 'older' },
  });
  expect(again.recentEntries).toEqual({ unchanged: true, revision: sectionRevisions.todayEntryRev });
  expect(again.schedule.datedPlan.days).toHaveLength(14);
});

test('what is over leaves the lists that a phone follows all day: closed tasks at once, the rest after two months', async () => {
  const of = { companyId: company, workerId: workers.andrei, projectId: sites.titan };
  // Writes five rows by the backend's own rules: a closed and an open task, a completed and an
  // open request, and an announcement. Each title begins with the season, the closed ones too, so
  // that a row which should have gone would show up in the comparison.
  const add = (title: string) =>
    backend.change((db) => {
      const context = { db, now };
      const items = [{ materialName: title, unit: 'kg', quantityMilli: 1000 }];
      changeTask(context, createTask(context, { ...of, title: `${title}, închisă` }), { status: 'completed' });
      createTask(context, { ...of, title });
      const order = { ...of, urgency: 'normal', createdAt: now, items } as const;
      changeRequest(context, createRequest(context, order), { status: 'completed' });
      createRequest(context, { ...order, items: [{ ...items[0]!, materialName: `${title}, pe drum` }] });
      db.insert('announcements', { companyId: company, title, body: '' });
    });
  add('Iarna');
  // 70 days are more than two months, so of the first season only what is still open remains,
  // while the second season is new when the phone asks. Its completed request is therefore still
  // listed, but its closed task is not.
  now += 70 * 24 * HOUR;
  add('Primăvara');

  const client = connect();
  const session = { sessionToken: await signIn(workers.andrei) };
  const limits = { recentEntryLimit: 5, projectLimit: 5 };
  const { tasks } = await client.query(anyApi.mobileSessionBootstrap.getMobileSessionBootstrapV2, {
    ...session,
    ...limits,
  });
  const requests = await client.query(anyApi.materialRequests.listForSession, session);
  const announcements = await client.query(anyApi.workerAnnouncements.listForSession, session);
  // Drops the rows of the demonstration data and keeps the order, so the comparison below also
  // checks in which order the lists come.
  const seasons = (titles: string[]) => titles.filter((title) => /^(Iarna|Primăvara)/.test(title));
  expect({
    tasks: seasons(tasks.topRows.map(({ title }: { title: string }) => title)),
    requests: seasons(requests.map(({ items }: { items: { materialName: string }[] }) => items[0]!.materialName)),
    announcements: seasons(announcements.map(({ title }: { title: string }) => title)),
  }).toEqual({
    tasks: ['Iarna', 'Primăvara'],
    requests: ['Iarna, pe drum', 'Primăvara', 'Primăvara, pe drum'],
    announcements: ['Primăvara'],
  });
});

test('an answer that is lost after the change, and the repeat of the request, give one entry', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  // A plain `drop` loses the answer after the change has been made. With `times: 1` it strikes the
  // first request only, and the second passes.
  backend.controls.addFault({ target: 'attendanceMobileIngest:ingestBatch', fault: { do: 'drop' }, times: 1 });
  const lost = ingest(client, sessionToken, checkIn(workers.ion));
  const repeated = await ingest(client, sessionToken, checkIn(workers.ion));
  expect(repeated).toEqual([expect.objectContaining({ status: 'duplicate' })]);

  // The client sends what was never answered again when it is back.
  backend.controls.disconnect();
  // The client still holds the first request as unanswered and sends it again over the new
  // connection. It gets the answer it would have had, `applied`, whereas the second call, a new
  // request with the same operation, was told `duplicate`. Either way there is one entry.
  expect(await lost).toEqual([expect.objectContaining({ status: 'applied' })]);
  expect(entriesSince(now)).toHaveLength(1);
});

test('one receipt can be left out of an answer, though its operation was applied', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  const visit = [checkIn(workers.ion), operation('checkout_update', workers.ion, { check_out: now + MINUTE })];
  // `result` counts from zero, so the receipt of the departure is the one left out. The second
  // sending shows that it had been applied nevertheless: both operations are now duplicates.
  const fault = { do: 'omit', result: 1 } as const;
  backend.controls.addFault({ target: 'attendanceMobileIngest:ingestBatch', fault, times: 1 });
  expect(await ingest(client, sessionToken, ...visit)).toMatchObject([{ eventType: 'checkin_create' }]);
  expect(await ingest(client, sessionToken, ...visit)).toMatchObject([
    { status: 'duplicate' },
    { status: 'duplicate' },
  ]);
});

test.each([
  ['ingestBatch', 0, '', 'batch_empty'],
  ['ingestBatch', 26, '', 'batch_too_large'],
  ['lookupExactReceipts', 51, '', 'batch_too_large'],
  ['lookupExactReceipts', 2, 'ă'.repeat(300_000), 'batch_too_large'],
])('%s refuses %i operations that the phone must never send at once', async (name, count, notes, code) => {
  // The last case is refused for its size, not its count: "ă" takes two bytes in UTF-8, so the
  // notes come to 600,000 bytes in each operation and 1.2 million in the two together.
  const operations = Array.from({ length: count }, () => checkIn(workers.ion, { payload: { check_in: now, notes } }));
  const args = { sessionToken: await signIn(workers.ion), companyId: company, operations };
  const target = anyApi.attendanceMobileIngest[name];
  // Receipts are looked up by a query and operations are ingested by a mutation, so the two names
  // need different calls of the client.
  const call = name === 'ingestBatch' ? connect().mutation(target, args) : connect().query(target, args);
  await expect(call).rejects.toMatchObject({ data: { code } });
});

test('what cannot be applied waits for a person, whose decision the phone can read', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  // It needs its own ids. With those of the first arrival it would be taken for a repeat of it,
  // and not for a second arrival while the first visit is open.
  const elsewhere = {
    operationId: 'op_2',
    idempotencyKey: 'key_2',
    mobileSessionId: 'visit_2',
    projectId: sites.titan,
  };
  // The order matters, as each later operation is judged against the visit that the first one
  // opens: the same ids with another hash, an arrival at another site, a departure one minute
  // before the arrival, and an arrival in a colleague's name. The last is rejected for good, since
  // no decision of the office could make it this worker's; the three before it wait.
  const results = await ingest(
    client,
    sessionToken,
    checkIn(workers.ion),
    checkIn(workers.ion, { payloadHash: 'fnv1a32:another' }),
    checkIn(workers.ion, elsewhere),
    operation('checkout_update', workers.ion, { check_out: now - MINUTE }),
    checkIn(workers.andrei),
  );
  expect(results.map(({ status, errorCode }: Record<string, string>) => [status, errorCode])).toEqual([
    ['applied', undefined],
    ['needs_review', 'payload_hash_mismatch'],
    ['needs_review', 'open_entry_conflict'],
    ['needs_review', 'checkout_before_checkin'],
    ['rejected_permanent', 'tenant_scope_mismatch'],
  ]);
  expect(entriesSince(now)).toHaveLength(1);

  const review = backend.controls.listReviews().find(({ errorCode }) => errorCode === 'open_entry_conflict')!;
  backend.controls.resolveReview({ receiptId: review._id, decision: 'adopt_phone' });
  // The status stays `needs_review` after the decision, which stands beside it in
  // `reviewResolutionV1`; a phone has to read both. The second operation differs from the applied
  // arrival only in its operation id, and still counts as not found: the lookup does not fall back
  // on the idempotency key.
  const lookup = await client.query(anyApi.attendanceMobileIngest.lookupExactReceipts, {
    sessionToken,
    companyId: company,
    operations: [checkIn(workers.ion, elsewhere), checkIn(workers.ion, { operationId: 'op_never_sent' })],
    protocolVersion: 2,
  });
  expect(lookup.results).toEqual([
    expect.objectContaining({
      status: 'needs_review',
      receiptId: review._id,
      reviewResolutionV1: expect.objectContaining({
        decision: 'adopt_phone',
        operationApplied: true,
        originalOperationFingerprint: lookup.results[0].operationFingerprint,
      }),
    }),
    expect.objectContaining({ status: 'retry_later', errorCode: 'receipt_not_found' }),
  ]);
  expect(entriesSince(now).map((entry) => entry.projectId)).toContain(sites.titan);
});

/**
 * The default list is read once, before the first decision. Its order is the order of adoption, so
 * a caller can pass a reversed list to try another one.
 */
function adoptAll(waiting = backend.controls.listReviews()): void {
  for (const { _id: receiptId } of waiting) backend.controls.resolveReview({ receiptId, decision: 'adopt_phone' });
}

/** What the office pays of Ion's day, in hours since eight. */
const paidHours = () =>
  backend.controls
    .listEntries({ workerId: workers.ion })
    .filter(({ checkIn, withdrawn }) => checkIn >= MONDAY_MORNING - 3 * HOUR && !withdrawn)
    .map(({ checkIn, checkOut, hoursWorked }) => [
      (checkIn - MONDAY_MORNING) / HOUR,
      checkOut && (checkOut - MONDAY_MORNING) / HOUR,
      hoursWorked,
    ]);

/**
 * The office's own booking: it opens the entry and then sets the end by a correction. `book(0, 8)`
 * gives eight to sixteen o'clock, and `null` leaves the visit open.
 */
function book(from: number, until: number | null, projectId: string = sites.aviatiei): string {
  const checkIn = MONDAY_MORNING + from * HOUR;
  const { _id: entryId } = backend.controls.openEntry({ workerId: workers.ion, projectId, checkIn });
  // Compared with `null`, because an end of 0 is a real one: eight o'clock.
  if (until !== null) backend.controls.correctEntry({ entryId, checkOut: MONDAY_MORNING + until * HOUR });
  return entryId;
}

/** What Ion's own phone, or the manager's at the gate, tells of a visit, in hours since eight. */
function tellVisit(by: 'phone' | 'kiosk', from: number, until: number) {
  const tell = (eventType: string, mark: string, time: object) => {
    const name = `${mark}_${from}`;
    const payload = { ...time, ...(by === 'kiosk' && { fallback_reason_code: mark }) };
    // Session and segment follow from the teller and the hour of arrival, also for the departure,
    // which is what ties the two together. A visit by the phone from 0 is "phone0" and one by the
    // kiosk is "kiosk0", so they stay two visits. Two visits by one teller need different hours of
    // arrival.
    const ids = {
      operationId: name + by,
      idempotencyKey: name + by,
      mobileSessionId: by + from,
      mobileSegmentId: by + from,
    };
    // The worker is the same whoever tells; a kiosk's operations are sent with the session of its
    // keeper.
    return operation(eventType, workers.ion, payload, ids);
  };
  const check_in = MONDAY_MORNING + from * HOUR;
  return [
    tell('checkin_create', 'kiosk_checkin', { check_in }),
    tell('checkout_update', 'kiosk_checkout', { check_in, check_out: MONDAY_MORNING + until * HOUR }),
  ];
}

test.each([
  ['ended', 'kiosk', true],
  ['ended', 'phone', false],
  ['taken back', 'kiosk', false],
  ['taken back', 'phone', true],
] as const)(
  'whoever leaves a visit that the office has %s is asked about once, by the %s first; the other knew of it: %s',
  async (what, first, hasHeard) => {
    // The clock must be past the last departure told below, at 8.1 hours, before anything is sent,
    // so that no event lies in the future.
    now += 10 * HOUR;
    const client = connect();
    const tokens = { phone: await signIn(workers.ion), kiosk: await signIn(workers.elena) };
    const second = first === 'kiosk' ? 'phone' : 'kiosk';
    // The second teller names times six minutes later than the first: the same visit, seen by two
    // devices.
    const [[came, left], [cameAgain, leftAgain]] = [tellVisit(first, 0, 8), tellVisit(second, 0.1, 8.1)];
    const [{ serverEntryId }] = await ingest(client, tokens[first], came!);
    // There are two ways to tie the second teller to the visit. Either its own arrival is sent
    // before the office acts, or it sends none and its departure names the entry by
    // `serverEntryId`. Both departures then contradict what the office did, and still only one
    // question may be left.
    if (!hasHeard) await ingest(client, tokens[second], cameAgain!);
    if (what === 'taken back') backend.controls.withdrawEntry({ entryId: serverEntryId });
    else backend.controls.correctEntry({ entryId: serverEntryId, checkOut: MONDAY_MORNING + 4 * HOUR });
    await ingest(client, tokens[first], left!);
    await ingest(client, tokens[second], hasHeard ? { ...leftAgain!, serverEntryId } : leftAgain!);
    expect(backend.controls.listReviews()).toHaveLength(1);
  },
);

test.each<[string, others: [number, number][], paid: number[][]]>([
  ['lies within it', [[2, 4]], [[0, 8, 8]]],
  [
    'lies within it, twice',
    [
      [2, 4],
      [5, 6],
    ],
    [
      [5, 8, 3],
      [0, 4, 4],
    ],
  ],
  ['tells of the same hours', [[0.1, 8]], [[0, 8, 8]]],
  ['begins before its end', [[6, 10]], [[0, 10, 10]]],
  ['has no hours beside it', [[-1, 9]], [[-1, 9, 10]]],
])('a phone’s visit loses no hour where that of another phone is adopted that %s', async (_, others, paid) => {
  now += 12 * HOUR;
  const client = connect();
  const phone = await signIn(workers.ion);
  const [came, left] = tellVisit('phone', 0, 8);
  // The other visits are told between the arrival and the departure, while the long one is still
  // open. Adopting them must neither cut it short nor add shared hours twice: 0 to 8 with 6 to 10
  // becomes one visit of 10 hours, not 8 + 4 = 12.
  await ingest(client, phone, came!, ...others.flatMap((times) => tellVisit('phone', ...times)), left!);
  adoptAll();
  expect(paidHours()).toEqual(paid);
});

/** He leaves at five hours since eight, and the office has not heard of it. */
async function endMorningByGuess(endedAt: number) {
  now += 12 * HOUR;
  const client = connect();
  const phone = await signIn(workers.ion);
  const [came, left] = tellVisit('phone', 0, 5);
  const [{ serverEntryId: entryId }] = await ingest(client, phone, came!);
  // The office sets an end that differs from the one the phone knows, before the phone tells its
  // own. The departure is returned unsent, so that the caller decides when it arrives.
  backend.controls.correctEntry({ entryId, checkOut: MONDAY_MORNING + endedAt * HOUR });
  return { client, phone, left, entryId };
}

test('whoever comes again twice has all his hours when the end of his second visit is adopted before that of the first', async () => {
  const { client, phone, left } = await endMorningByGuess(9);
  const [cameBack, leftAgain] = tellVisit('phone', 5.5, 8);
  const [, { serverEntryId: entryId }] = await ingest(client, phone, left!, cameBack!);
  backend.controls.correctEntry({ entryId, checkOut: MONDAY_MORNING + 8.5 * HOUR });
  await ingest(client, phone, leftAgain!);
  // Both departures contradict an end set by the office, 5 against 9 and 8 against 8.5, and so
  // wait. Reversed, the second visit is settled while the first still reaches until 9 and covers
  // it. Its hours must survive that: 2.5 and 5 are expected.
  adoptAll(backend.controls.listReviews().reverse());
  expect(paidHours()).toEqual([
    [5.5, 8, 2.5],
    [0, 5, 5],
  ]);
});

/** As a phone without the ledger does it. */
async function checkInDirectly(client: ConvexClient, sessionToken: string, hour: number): Promise<string> {
  // The hour is part of both the session and the operation id, so that two arrivals of one test
  // are not taken for a repeat.
  const place = { workerId: workers.ion, projectId: sites.aviatiei, source: 'mobile', mobileSessionId: `at ${hour}` };
  const checkInTime = MONDAY_MORNING + hour * HOUR;
  const args = { ...place, sessionToken, checkInTime, operationId: `came_${hour}` };
  return (await client.mutation(anyApi.timeEntries.checkIn, args)).entryId;
}

/**
 * Lacks the entry and the session token, which each caller adds.
 */
const leftAtEight = { checkOutTime: MONDAY_MORNING + 8 * HOUR, operationId: 'left' };

test('a phone without the ledger ends no visit of which the kiosk has yet to tell the end', async () => {
  now += 12 * HOUR;
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  // The order of telling is the point: the later visit, from 5.5, is opened first, then the kiosk
  // tells of an arrival at 0. Two visits are open when the direct departure comes, and it may end
  // only the one it names. The kiosk's own departure then still finds its visit and ends it at 5.
  const id = await checkInDirectly(client, sessionToken, 5.5);
  const [came, left] = tellVisit('kiosk', 0, 5);
  const kiosk = await signIn(workers.elena);
  await ingest(client, kiosk, came!);
  await client.mutation(anyApi.timeEntries.checkOut, { ...leftAtEight, id, sessionToken });
  await ingest(client, kiosk, left!);
  expect(paidHours()).toEqual([
    [5.5, 8, 2.5],
    [0, 5, 5],
  ]);
});

test.each<[string, endedAt: number, wasPaid: boolean, paid: [number, number][]]>([
  [
    'ended after he was back',
    7,
    false,
    [
      [7, 8],
      [0, 7],
    ],
  ],
  ['ended after he had left again', 9, false, [[0, 9]]],
  [
    'ended after he was back, and paid',
    7,
    true,
    [
      [7, 8],
      [0, 7],
    ],
  ],
  ['ended when he left, too', 8, false, [[0, 8]]],
])(
  'a phone without the ledger has no hour paid twice of a day that the office has %s',
  async (_, endedAt, wasPaid, paid) => {
    now += 12 * HOUR;
    const client = connect();
    const sessionToken = await signIn(workers.ion);
    const entryId = await checkInDirectly(client, sessionToken, 0);
    backend.controls.correctEntry({ entryId, checkOut: MONDAY_MORNING + endedAt * HOUR });
    // What has been paid already cannot give way, so the later visit has to. The result is the
    // same as without payment, because the earlier entry keeps its hours in either case.
    if (wasPaid) backend.change((db) => db.patch('timeEntries', entryId, { payrollStatus: 'locked_paid' }));
    const id = await checkInDirectly(client, sessionToken, 5.5);
    // He is back at 5.5 and leaves at 8. Where the office ended the first visit at 7, the time
    // from 5.5 to 7 is already in it, and the second counts from 7 to 8, one hour. With an end at
    // 8 or 9 nothing is left of the second visit.
    await client.mutation(anyApi.timeEntries.checkOut, { ...leftAtEight, id, sessionToken });
    expect(paidHours()).toEqual(paid.map(([from, until]) => [from, until, until - from]));
  },
);

test.each<[string, visits: [number, number][], paid: number[][]]>([
  [
    'an hour within the other’s',
    [
      [0, 8],
      [2, 4],
    ],
    [[0, 8, 8]],
  ],
  [
    'the later one first',
    [
      [6, 10],
      [0, 8],
    ],
    [[0, 10, 10]],
  ],
])('no minute is paid twice of which two phones of one worker tell: %s', async (_, visits, paid) => {
  now += 12 * HOUR;
  // Nothing is adopted here: the overlap has to be resolved while the batch is ingested. The
  // visits 6 to 10 and 0 to 8 come to 12 hours as told, but 10 are paid.
  await ingest(connect(), await signIn(workers.ion), ...visits.flatMap((times) => tellVisit('phone', ...times)));
  expect(paidHours()).toEqual(paid);
});

test.each<[string, by: 'phone' | 'kiosk', order: string[]]>([
  ['as he worked', 'phone', ['came', 'came within', 'left within', 'left']],
  ['the longer visit first', 'phone', ['came', 'left', 'left within', 'came within']],
  ['the shorter visit first', 'phone', ['left within', 'came within', 'left', 'came']],
  ['the departures first', 'kiosk', ['left within', 'left', 'came within', 'came']],
])('no order of adoption opens a visit that never ends: %s, the shorter one by the %s', async (_, by, order) => {
  now += 10 * HOUR;
  const client = connect();
  const tokens = { phone: await signIn(workers.ion), kiosk: await signIn(workers.elena) };
  // An open visit at another site is what sends the operations below to review. It is withdrawn
  // before the decisions, so that it has no part in the hours that are compared.
  const before = book(-2, null, sites.titan);
  await ingest(client, tokens.phone, ...tellVisit('phone', 0, 8));
  await ingest(client, tokens[by], ...tellVisit(by, 2, 4));
  backend.controls.withdrawEntry({ entryId: before });
  const waiting = backend.controls.listReviews();
  for (const step of order) {
    // Reviews are listed in the order in which their operations were sent, and the names here
    // stand for those positions. Whatever the order of decisions, 2 to 4 lies within 0 to 8: 8
    // hours are paid, and no visit remains without an end.
    const at = ['came', 'left', 'came within', 'left within'].indexOf(step);
    backend.controls.resolveReview({ receiptId: waiting[at]!._id, decision: 'adopt_phone' });
  }
  expect(paidHours()).toEqual([[0, 8, 8]]);
});

test.each([
  ['first', [0, 1]],
  ['last', [1, 0]],
])('a visit whose arrival is adopted counts, %s, though its departure is refused', async (_, order) => {
  now += 10 * HOUR;
  const client = connect();
  const phone = await signIn(workers.ion);
  const before = book(-2, null, sites.titan);
  await ingest(client, phone, ...tellVisit('phone', 0, 5));
  backend.controls.withdrawEntry({ entryId: before });
  const waiting = backend.controls.listReviews();
  for (const at of order) {
    // Position 0 is the arrival, adopted, and 1 the departure, refused. The visit still ends at 5
    // whichever is decided first, as an adopted arrival without any end would count no hours.
    const decision = at === 0 ? 'adopt_phone' : 'keep_official';
    backend.controls.resolveReview({ receiptId: waiting[at]!._id, decision });
  }
  expect(paidHours()).toEqual([[0, 5, 5]]);
});

test('a visit that has moved to a new phone goes on where the office refuses a departure from the old one', async () => {
  const client = connect();
  const phone = await signIn(workers.ion);
  const [came, left] = tellVisit('phone', 0, 1);
  await ingest(client, phone, came!);
  // The device id has to be the one that `signIn` uses by default; that makes the phone of this
  // session the retired one, and its departure waits for a decision.
  const oldPhone = { workerId: workers.ion, companyId: company, keyId: 'old', publicKeySpki: '', isRetired: true };
  backend.change((db) => db.insert('recoveryInstalls', { ...oldPhone, deviceId: `phone of ${workers.ion}` }));
  now += 2 * HOUR;
  await ingest(client, phone, left!);
  const [review] = backend.controls.listReviews();
  backend.controls.resolveReview({ receiptId: review!._id, decision: 'keep_official' });
  // Refusing the departure must leave the visit active, as the new phone still follows it.
  // Comparing with a list of one also shows that no second entry has appeared.
  expect(entriesSince(MONDAY_MORNING)).toMatchObject([{ operationalState: 'active' }]);
});

test('an adopted visit ends none whose end is not known', async () => {
  now += 10 * HOUR;
  const client = connect();
  const phone = await signIn(workers.ion);
  // Only the arrival is taken; its departure is never sent. The later visit, from 4 to 8, must not
  // be used to guess an end for this one, so it keeps neither an end nor hours.
  const [forgotten] = tellVisit('phone', -2, 0);
  await ingest(client, phone, forgotten!, ...tellVisit('phone', 4, 8));
  adoptAll();
  expect(paidHours()).toContainEqual([-2, undefined, undefined]);
});

test('a phone’s visit stays whole where the office keeps hours that it has withdrawn meanwhile', async () => {
  now += 10 * HOUR;
  const entryId = book(0, 8);
  const came = operation('checkin_create', workers.ion, { check_in: MONDAY_MORNING - 2 * HOUR });
  const left = operation('checkout_update', workers.ion, { check_out: MONDAY_MORNING + 8 * HOUR });
  await ingest(connect(), await signIn(workers.ion), came, left);
  // Withdrawn before the decision, so there are no official hours left that could be kept. The
  // phone's visit then stands in full, from -2 to 8, instead of being cut at the hours of the
  // entry that is gone.
  backend.controls.withdrawEntry({ entryId });
  const [review] = backend.controls.listReviews();
  backend.controls.resolveReview({ receiptId: review!._id, decision: 'keep_official' });
  expect(paidHours()).toEqual([[-2, 8, 10]]);
});

test('a departure that overtakes its arrival ends no other visit of the same session', async () => {
  now += 10 * HOUR;
  const [morning, [came, left]] = [tellVisit('phone', 0, 4), tellVisit('phone', 5, 8)];
  // Moves an operation into the morning's session but leaves its own segment, which is all that
  // now tells the two visits apart.
  const ofMorning = (one: object | undefined) => ({ ...one, mobileSessionId: morning[0]!.mobileSessionId });
  // The afternoon's departure is sent twice, before its arrival and after it. The first time it
  // gets `retry_later` and must not end the morning's visit again. That answer is not kept as a
  // final receipt: the same operation is applied the second time.
  const told = [...morning, ofMorning(left), ofMorning(came), ofMorning(left)];
  const results = await ingest(connect(), await signIn(workers.ion), ...told);
  const statuses = results.map(({ status }: { status: string }) => status);
  expect(statuses).toEqual(['applied', 'applied', 'retry_later', 'applied', 'applied']);
  expect(paidHours()).toEqual([
    [5, 8, 3],
    [0, 4, 4],
  ]);
});

test('who works on after the office has taken back his visit stands in review when he leaves', async () => {
  now += 10 * HOUR;
  const serverEntryId = book(0, 8);
  backend.controls.withdrawEntry({ entryId: serverEntryId });
  // The phone has told of no arrival here, so `serverEntryId` alone ties the departure to the
  // visit that was taken back.
  const left = operation('checkout_update', workers.ion, { check_out: now }, { serverEntryId });
  expect(await ingest(connect(), await signIn(workers.ion), left)).toMatchObject([{ status: 'needs_review' }]);
});

test.each([
  ['kiosk', 'phone'],
  ['phone', 'kiosk'],
] as const)('a visit by the %s that the office has taken back does not return by the %s', async (first, second) => {
  now += 10 * HOUR;
  const client = connect();
  const tokens = { phone: await signIn(workers.ion), kiosk: await signIn(workers.elena) };
  const [[came], again] = [tellVisit(first, 0, 8), tellVisit(second, 0.1, 8)];
  const [{ serverEntryId: entryId }] = await ingest(client, tokens[first], came!);
  backend.controls.withdrawEntry({ entryId });
  // The arrival six minutes later is recognised as the visit that was taken back, so neither of
  // its operations is applied and nothing is paid. Once a person adopts them, the times of the
  // second teller count: 0.1 to 8.
  const results = await ingest(client, tokens[second], ...again);
  expect(results).toMatchObject([{ status: 'needs_review' }, { status: 'needs_review' }]);
  expect(paidHours()).toEqual([]);
  adoptAll();
  expect(paidHours()).toEqual([[0.1, 8, 7.9]]);
});

test.each([
  ['that he came', { requiresReview: true }, {}, undefined],
  ['when he left', {}, { requiresReview: true, health_counters: { lastSeenAt: MONDAY_MORNING + HOUR } }, 1],
])(
  'hours are booked, and paid only once a person has decided, where nothing proves %s',
  async (_, came, left, seen) => {
    const [client, phone] = [connect(), await signIn(workers.ion)];
    const arrival = operation('checkin_create', workers.ion, { check_in: now, ...came });
    now += 8 * HOUR;
    const departure = operation('checkout_update', workers.ion, { check_out: now, ...left });
    // Doubt does not stop the booking: both receipts say `applied` and the 8 hours are counted up
    // to the departure, not up to where he was last seen. It is the payroll status that holds the
    // payment back.
    const results = await ingest(client, phone, arrival, departure);
    expect(results).toMatchObject([{ status: 'applied' }, { status: 'applied' }]);
    // Stays undefined in the first case, where nothing tells when he was last seen.
    const lastSeenAt = seen && MONDAY_MORNING + seen * HOUR;
    const [visit] = entriesSince(MONDAY_MORNING);
    expect([visit!.payrollStatus, visit!.hoursWorked, visit!.lastSeenAt]).toEqual(['blocked_review', 8, lastSeenAt]);
  },
);

test('a break that the office has deducted stays so when it corrects the times', () => {
  now += 10 * HOUR;
  const entryId = book(0, 8);
  backend.controls.deductBreak({ entryId, minutes: 30 });
  // The end moves from 8 to 10, and the half hour goes off the new length: 9.5, not 10.
  backend.controls.correctEntry({ entryId, checkOut: now });
  expect(paidHours()).toEqual([[0, 10, 9.5]]);
});

test('hours that nobody has worked yet are not approved with the arrival that the office corrects', () => {
  const { _id: entryId } = backend.controls.openEntry({ workerId: workers.ion, projectId: sites.titan });
  // The list below is evaluated from left to right, so the arrival is corrected while the visit is
  // open and its end is set afterwards. Only the second correction approves anything.
  const statusAfter = (change: object) => backend.controls.correctEntry({ entryId, ...change }).payrollStatus;
  expect([statusAfter({ checkIn: now - HOUR }), statusAfter({ checkOut: now })]).toEqual(['none', 'approved']);
});

test('a departure that the office adopts moves the arrival that it has booked elsewhere meanwhile', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  const [{ serverEntryId: entryId }] = await ingest(client, sessionToken, checkIn(workers.ion));
  now += 6 * HOUR;
  backend.controls.correctEntry({ entryId, checkOut: now });
  backend.controls.openEntry({ workerId: workers.ion, projectId: sites.titan });
  // The office has ended the first visit at 6 and booked him at the other site, but his phone says
  // that he left at 6.5. Adopting that lengthens the first visit, so the start of the second has
  // to move to 6.5 as well, or half an hour would lie in both.
  now += HOUR / 2;
  await ingest(client, sessionToken, operation('checkout_update', workers.ion, { check_out: now }));
  const [review] = backend.controls.listReviews();
  backend.controls.resolveReview({ receiptId: review!._id, decision: 'adopt_phone' });
  expect(entriesSince(now - 7 * HOUR)).toMatchObject([{ checkIn: now }, { checkOut: now }]);
});

test('a visit that was left to the office without an end does not keep the next one in review', async () => {
  const { _id: serverEntryId } = backend.controls.openEntry({ workerId: workers.ion, projectId: sites.titan });
  // The phone reports that it gave up at 3, while the next visit began at 2. The interruption is
  // no departure, so the time between 2 and 3 must not count as a conflict, and the three
  // operations are applied.
  const interruption = { interruptedAt: now + 3 * HOUR, interruptionReason: 'max_shift_timeout' };
  now += 4 * HOUR;
  const results = await ingest(
    connect(),
    await signIn(workers.ion),
    operation('session_interrupted', workers.ion, interruption, { mobileSessionId: 'forgotten', serverEntryId }),
    operation('checkin_create', workers.ion, { check_in: now - 2 * HOUR }),
    operation('checkout_update', workers.ion, { check_out: now }),
  );
  expect(results.map(({ status }: { status: string }) => status)).toEqual(['applied', 'applied', 'applied']);
});

test('whose phone gave his visit up is paid until it last saw him there, where nobody at the office sets an end', async () => {
  const check_in = now;
  now += 17 * HOUR;
  const lastSeenAt = check_in + 9 * HOUR;
  const givenUp = { interruptedAt: check_in + 16 * HOUR, health_counters: { lastSeenAt } };
  await ingest(
    connect(),
    await signIn(workers.ion),
    operation('checkin_create', workers.ion, { check_in }, { mobileSessionId: 'given up' }),
    operation('session_interrupted', workers.ion, { check_in, ...givenUp }, { mobileSessionId: 'given up' }),
  );
  const [entry] = backend.controls.listEntries({ workerId: workers.ion });
  expect(entry).toMatchObject({ operationalState: 'interrupted', lastSeenAt });
  // A correction that names no end falls back on `lastSeenAt`: 9 hours, though the phone gave up
  // only after 16.
  expect(backend.controls.correctEntry({ entryId: entry!._id })).toMatchObject({
    checkOut: lastSeenAt,
    hoursWorked: 9,
  });
});

test('the office can also keep what it has booked itself', async () => {
  const { _id: entryId } = backend.controls.openEntry({ workerId: workers.ion, projectId: sites.aviatiei });
  now += 8 * HOUR;
  backend.controls.correctEntry({ entryId, checkOut: now });
  // The phone claims -2 to 8 where the office has 0 to 8. Keeping the official record pays 8
  // hours, not 10. The phone's entry is not deleted but withdrawn, closed, and linked to the one
  // that replaced it.
  const cameEarlier = operation('checkin_create', workers.ion, { check_in: now - 10 * HOUR });
  const left = operation('checkout_update', workers.ion, { check_out: now });
  await ingest(connect(), await signIn(workers.ion), cameEarlier, left);
  const [review] = backend.controls.listReviews();
  backend.controls.resolveReview({ receiptId: review!._id, decision: 'keep_official' });
  const [kept, phones] = backend.controls.listEntries({ workerId: workers.ion });
  expect([kept, phones]).toMatchObject([{ hoursWorked: 8 }, { withdrawn: { replacementEntryId: entryId } }]);
  expect(isClosed(phones!)).toBe(true);
});

test('a refusal brings its data, and a backend without the function says so by name', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  const args = { workerId: workers.ion, projectId: sites.aviatiei, source: 'manual', sessionToken };
  const first = await client.mutation(anyApi.timeEntries.checkIn, { ...args, operationId: 'op_1' });
  // Another operation id makes this a new arrival, not a repeat, so it is refused. `catch` turns
  // the error into a value whose data can be examined; the phone needs the id and the start of the
  // active entry from it.
  const error = await client.mutation(anyApi.timeEntries.checkIn, { ...args, operationId: 'op_2' }).catch((e) => e);
  expect(error).toBeInstanceOf(ConvexError);
  expect(error.data).toMatchObject({
    code: 'checkin_already_active_same_project',
    activeEntryId: first.entryId,
    activeCheckInTs: now,
  });

  now += 60 * MINUTE;
  const checkOut = { id: first.entryId, sessionToken, operationId: 'op_3' };
  await client.mutation(anyApi.timeEntries.checkOut, checkOut);
  now += 30 * MINUTE;
  // The same operation, sent half an hour later, must not move the end: one hour stays, not one
  // and a half.
  await client.mutation(anyApi.timeEntries.checkOut, checkOut);
  expect(entriesSince(MONDAY_MORNING)).toEqual([
    expect.objectContaining({ hoursWorked: 1, operationalState: 'closed' }),
  ]);

  // The misspelt argument is intended. Arguments are checked strictly, so an unknown name is an
  // error and is not silently ignored.
  await expect(client.mutation(anyApi.timeEntries.checkIn, { ...args, operationid: 'op_4' })).rejects.toThrow(
    'ArgumentValidationError',
  );
  backend.controls.addFault({ target: 'attendanceMobileIngest:ingestBatch', fault: { do: 'hide' } });
  await expect(ingest(client, sessionToken, checkIn(workers.ion))).rejects.toThrow(
    /attendanceMobileIngest.*Could not find/,
  );
});

test('nobody sees or changes the attendance of another worker', async () => {
  const client = connect();
  const [ion, andrei, elena] = [await signIn(workers.ion), await signIn(workers.andrei), await signIn(workers.elena)];
  const [{ serverEntryId }] = await ingest(client, ion, checkIn(workers.ion));

  const seenBy = async (sessionToken: string) =>
    (await client.query(anyApi.timeEntries.listTodayForSession, { sessionToken })).length;
  // The third session belongs to the worker who also keeps the kiosk, and she sees the entry of
  // others; an ordinary colleague sees none.
  expect([await seenBy(ion), await seenBy(andrei), await seenBy(elena)]).toEqual([1, 0, 1]);
  const statsOfIon = (sessionToken?: string) =>
    client.query(anyApi.secureTimeEntries.getStatsByWorkerId, { workerId: workers.ion, sessionToken });
  expect([await statsOfIon(ion), await statsOfIon(andrei), await statsOfIon()]).toEqual([
    expect.objectContaining({ isCheckedIn: true }),
    null,
    null,
  ]);
  // The refusal has the words for an entry that does not exist, so a colleague does not learn from
  // it that there is one.
  await expect(
    client.mutation(anyApi.timeEntries.checkOut, { id: serverEntryId, sessionToken: andrei, operationId: 'op_x' }),
  ).rejects.toThrow('Entry not found');
  expect(entriesSince(now)[0].checkOut).toBeUndefined();
});

test('a departure that names a colleague’s visit is not taken for his, and waits for a person on its own day', async () => {
  const client = connect();
  const [ion, andrei] = [await signIn(workers.ion), await signIn(workers.andrei)];
  // 22 o'clock of the day before. The office ends that visit at seven, so even its owner's
  // departure at eight contradicts it and waits.
  const yesterday = now - 10 * HOUR;
  const came = operation('checkin_create', workers.andrei, { check_in: yesterday });
  const [{ serverEntryId }] = await ingest(client, andrei, came);
  backend.controls.correctEntry({ entryId: serverEntryId, checkOut: now - HOUR });
  const leaves = (workerId: string, mobileSessionId: string) =>
    operation('checkout_update', workerId, { check_out: now }, { mobileSessionId, serverEntryId });
  expect(await ingest(client, andrei, leaves(workers.andrei, 'visit_1'))).toMatchObject([{ status: 'needs_review' }]);
  expect(await ingest(client, ion, leaves(workers.ion, 'visit_2'))).toMatchObject([{ status: 'needs_review' }]);

  const month = { sessionToken: ion, monthKey: '2026-03' };
  // The disputed departure must appear on the day on which it was made. The colleague's visit
  // began a day earlier in the same month, so a review filed under that visit would show up here
  // as another day.
  const days = await client.query(anyApi.secureTimeEntries.getMyMonthPayrollForSession, month);
  const inReview = days.filter(({ status }: { status: string }) => status === 'needs_review');
  expect(inReview).toMatchObject([{ dayKey: '2026-03-02' }]);
});

test('a kiosk speaks for no worker of another firm, though it names his visit', async () => {
  const [came, left] = tellVisit('kiosk', -1, 0);
  await ingest(connect(), await signIn(workers.elena), came!);
  const speaksFor = (companyId: string) =>
    backend.change((db) => {
      // The site is moved to the firm of the keeper each time, so that in the second call only the
      // worker's own firm differs. The keeper is a changed copy and is not stored. The site stays
      // moved, which is why the true firm is tried first.
      db.patch('projects', sites.titan, { companyId });
      const keeper = { ...db.get('workers', workers.elena)!, companyId };
      return workerSpokenFor(db, keeper, { ...left!, companyId, projectId: sites.titan })?._id;
    });
  expect([speaksFor(company), speaksFor('another firm')]).toEqual([workers.ion, undefined]);
});

test('a session ends for every kind of call at once, and a lost new token locks nobody out', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  const refresh = (token: string, deviceId = `phone of ${workers.ion}`) =>
    http('/auth/worker/refresh', { token, body: { deviceInfo: { deviceId } } });
  expect((await refresh(sessionToken, 'another phone')).body.error).toBe('session_device_mismatch');

  // After this a refresh hands out a new token. Its answer is lost once, so the phone still has
  // only the old token, and that one must work again to fetch the new one.
  backend.controls.rotateToken({ workerId: workers.ion });
  backend.controls.addFault({ target: '/auth/worker/refresh', fault: { do: 'drop' }, times: 1 });
  await expect(refresh(sessionToken)).rejects.toThrow('fetch failed');
  const renewed = (await refresh(sessionToken)).body;
  expect(renewed).toMatchObject({ success: true, sessionToken: expect.not.stringMatching(sessionToken) });

  const bootstrap = watch(client, 'mobileSessionBootstrap:getMobileSessionBootstrapV2', {
    sessionToken: renewed.sessionToken,
    recentEntryLimit: 50,
    projectLimit: 100,
  });
  await bootstrap.until(({ status }: { status: string }) => status === 'ok');
  // Signing in again supersedes the watched session, and the open subscription has to hear of it
  // without asking.
  const newer = await signIn(workers.ion);
  await bootstrap.until(({ status }: { status: string }) => status === 'superseded');
  expect((await refresh(sessionToken)).body.error).toBe('session_superseded');

  backend.controls.revokeSession({ workerId: workers.ion });
  const disputes = client.query(anyApi.disputes.listForSession, { sessionToken: newer });
  // Each kind of call tells of the revoked session in its own form: a query with `invalid_session`
  // and a `sessionCode`, the ingest with `invalid_worker_session`, and the HTTP path with a normal
  // answer that says `valid: false`.
  await expect(disputes).rejects.toMatchObject({ data: { code: 'invalid_session', sessionCode: 'session_revoked' } });
  await expect(ingest(client, newer, checkIn(workers.ion))).rejects.toMatchObject({
    data: { code: 'invalid_worker_session' },
  });
  expect((await http('/auth/worker/session', { method: 'GET', token: newer })).body).toEqual({
    valid: false,
    error: 'session_revoked',
  });
});

test('a link signs in once, an office password leads to one, and guessing is slowed down', async () => {
  const login = (token: string) => http('/auth/worker/login', { body: { token, deviceInfo: {} } });
  const late = backend.controls.createSignInLink({ workerId: workers.ion, livesMs: MINUTE });
  const once = backend.controls.createSignInLink({ workerId: workers.ion });
  // Two minutes are past the life of the first link, which was one minute, but not of the second.
  now += 2 * MINUTE;
  expect((await login(late)).body.error).toBe('token_expired');
  expect((await login(once)).body.success).toBe(true);
  expect((await login(once)).body.error).toBe('token_already_used');

  const link = backend.controls.createSignInLink({ workerId: workers.ion });
  const press = async (deviceId: string) =>
    (await http('/auth/worker/login', { body: { token: link, deviceInfo: { deviceId } } })).body;
  // The login takes effect but its answer is lost. The same device may then use the link again,
  // while another device is told that it is used up.
  backend.controls.addFault({ target: '/auth/worker/login', fault: { do: 'drop' }, times: 1 });
  await expect(press('his phone')).rejects.toThrow('fetch failed');
  expect((await press('another phone')).error).toBe('token_already_used');
  const { sessionToken } = await press('his phone');
  expect((await http('/auth/worker/session', { method: 'GET', token: sessionToken })).body.valid).toBe(true);
  now += 10 * MINUTE;
  expect((await press('his phone')).error).toBe('token_already_used');
  // Goes back to one minute after the login, when a repeat would still be accepted. Only so does
  // the refusal below show that signing out ends the repeat, and not merely that time has passed.
  now -= 9 * MINUTE;
  await http('/auth/worker/logout', { token: sessionToken });
  expect((await press('his phone')).error).toBe('token_already_used');

  const email = 'elena.stanciu@casa-temeinica.example';
  const password = backend.controls.resetOfficePassword({ workerId: workers.elena, email });
  const reviewLogin = (given: string) => http('/auth/worker/review-login', { body: { email, password: given } });
  const { body } = await reviewLogin(password);
  expect((await login(body.token)).body.worker._id).toBe(workers.elena);
  // After five wrong guesses even the right password is turned away.
  for (let attempt = 0; attempt < 5; attempt += 1) expect((await reviewLogin('guess')).body.success).toBe(false);
  expect((await reviewLogin(password)).body.error).toBe('rate_limited');
  expect(JSON.stringify(backend.controls.readJournal())).not.toContain(password);
});

test('the notice is acknowledged with its own text, and consent follows the choice', async () => {
  const token = await signIn(workers.ion);
  const consent = async () => (await http('/consent/worker/check', { token })).body;
  expect(await consent()).toMatchObject({ requiresConsent: true, notice: { state: 'needs_acknowledgment' } });

  const { notice } = (await http('/consent/worker/notice', { token })).body;
  const signature = '<svg xmlns="http://www.w3.org/2000/svg"><path d="M1 1L2 2"/></svg>';
  const acknowledge = (changes: object) =>
    http('/consent/worker/notice/acknowledge', {
      token,
      body: {
        noticeId: notice.noticeId,
        textSha256: notice.textSha256,
        choice: 'personal_phone',
        phoneAccessConsent: true,
        signatureSvg: signature,
        ...changes,
      },
    });
  // The acknowledgment carries the hash of the text that was shown, so that nobody accepts a text
  // other than the one he has read. This attempt comes first, while nothing is acknowledged yet.
  expect((await acknowledge({ textSha256: 'of another text' })).body.error).toBe('notice_text_mismatch');
  expect((await acknowledge({})).body.status).toMatchObject({ state: 'acknowledged', sensingAllowed: true });
  expect(await consent()).toMatchObject({ hasConsent: true, trackingAccepted: true, consentVersion: '1.0' });
  const { acknowledged } = (await http('/consent/worker/notice', { token })).body;
  expect(await (await fetch(acknowledged.signatureUrl)).text()).toBe(signature);

  // Withdrawn through a Convex mutation and read back over HTTP: both ways must reach the same
  // record.
  const withdrawn = await connect().mutation(anyApi.consent.withdrawWorkerTrackingConsent, { sessionToken: token });
  expect(withdrawn).toEqual({ success: true });
  expect(await consent()).toMatchObject({ hasConsent: false, notice: { sensingAllowed: false } });
});

test('the phone may sense during the published shift and a confirmed continuation', async () => {
  const token = await signIn(workers.ion);
  const policy = async () => {
    const { body } = await http('/api/mobile/bootstrap', { method: 'GET', token });
    expect(body).toMatchObject({
      success: true,
      config: { pontajMode: 'full_auto' },
      siteSnapshot: [{ role: 'worksite' }],
    });
    return body.runtimePolicy.privacyPolicy;
  };
  const { intervals, continuationRules, ...published } = await policy();
  expect(published).toMatchObject({
    version: 1,
    purpose: 'attendance_only',
    companyId: company,
    workerId: workers.ion,
  });
  // The interval of today begins an hour before the clock's eight, at seven, and ends 9 hours and
  // 45 minutes after it, at 17:45.
  const today = intervals.find(({ startTsUtc }: { startTsUtc: number }) => startTsUtc === now - 60 * MINUTE);
  expect(today).toMatchObject({ endTsUtc: now + (9 * 60 + 45) * MINUTE, source: 'published_schedule' });
  const rule = continuationRules.find(({ baseIntervalId }: { baseIntervalId: string }) => baseIntervalId === today.id);
  for (const one of continuationRules) expect(one.maxEndTsUtc).toBeLessThanOrEqual(published.validUntil);

  // Takes out the two fields of the rule that are not sent with the confirmation; the rest goes
  // into it unchanged.
  const { baseEndTsUtc, earliestConfirmationTsUtc, ...named } = rule;
  // The confirmation arrives a minute after the shift has ended, but was given a minute before.
  // What counts is when he confirmed, not when the message came through.
  now = baseEndTsUtc + MINUTE;
  const confirmation = {
    ...named,
    sessionToken: token,
    companyId: company,
    workerId: workers.ion,
    confirmedAt: baseEndTsUtc - MINUTE,
    operationId: 'duty-continue:1',
    idempotencyKey: 'duty-continuation:duty-continue:1',
  };
  const client = connect();
  const confirm = (changes: object = {}) =>
    client.mutation(anyApi.workers.confirmDutyContinuation, { ...confirmation, ...changes });
  // One minute beyond the end that the rule allows is too much. As the refusal leaves nothing
  // behind, the correct confirmation with the same operation id is then `accepted` and not a
  // `duplicate`.
  await expect(confirm({ maxEndTsUtc: rule.maxEndTsUtc + MINUTE })).rejects.toThrow('continuation_not_allowed');
  const accepted = await confirm();
  expect(accepted).toMatchObject({
    status: 'accepted',
    grant: { startTsUtc: baseEndTsUtc, endTsUtc: rule.maxEndTsUtc },
  });
  expect(await confirm()).toEqual({ ...accepted, status: 'duplicate' });
  expect((await policy()).intervals).toContainEqual(
    expect.objectContaining({ source: 'authorized_extension', continuationOperationId: 'duty-continue:1' }),
  );

  const day = await http('/api/mobile/config?captureDayKey=2026-03-02', { method: 'GET', token });
  expect(day.body.capturePrivacyPolicy).toMatchObject({ historicalOnly: true, dayKey: '2026-03-02' });
  expect(day.body.capturePrivacyPolicy.intervals).toHaveLength(2);
});

test('the official record is read page by page, and later tells only what changed', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  const read = (page: object) =>
    client.query(anyApi.officialAttendanceChanges.getOfficialAttendanceChangesForSession, {
      sessionToken,
      protocolVersion: 2,
      limit: 4,
      ...page,
    });
  // The first read only opens the record: it returns no rows, just a checkpoint from which the
  // loop goes on.
  let page = await read({ referenceEntryIds: [] });
  expect(page).toMatchObject({ rows: [], complete: false });
  const seen: string[] = [];
  while (!page.complete) {
    page = await read({ checkpoint: page.nextCheckpoint });
    expect(page.rows.length).toBeLessThanOrEqual(4);
    seen.push(...page.rows.map((row: { entryId: string }) => row.entryId));
  }
  const entries = backend.controls.listEntries({ workerId: workers.ion });
  const own = entries.map((entry) => entry._id);
  // Sorted, because the order of the pages is not the point. Equal lists mean that no entry was
  // left out between two pages and none came twice.
  expect([...seen].sort()).toEqual([...own].sort());

  backend.controls.correctEntry({ entryId: own[3], checkOut: entries[3]!.checkOut! + HOUR });
  backend.controls.withdrawEntry({ entryId: own[5], replacementEntryId: own[3] });
  // Reading on from the last checkpoint brings only the two entries touched since. A withdrawn one
  // is told as a `withdrawal` that names its replacement, so that a phone can drop the row it
  // holds.
  const { rows } = await read({ checkpoint: page.nextCheckpoint });
  expect(rows).toEqual([
    expect.objectContaining({ entryId: own[3], kind: 'row' }),
    expect.objectContaining({ entryId: own[5], kind: 'withdrawal', replacementEntryId: own[3] }),
  ]);

  // A divided visit: deciding on one part says nothing new of the other, which phones may read again at any time.
  const divided = { checkInOperationId: 'divided', isDecided: undefined };
  backend.change((db) => [own[0], own[1]].forEach((id) => void db.patch('timeEntries', id!, divided)));
  // Starts the record anew each time, with a page large enough to find the row at once. A read
  // from the old checkpoint would show only changes, and the point is that the row itself stays
  // the same.
  const tellOther = async () => {
    const { nextCheckpoint } = await read({ referenceEntryIds: [] });
    const all = await read({ checkpoint: nextCheckpoint, limit: 50 });
    return all.rows.find(({ entryId }: { entryId: string }) => entryId === own[1]);
  };
  const other = await tellOther();
  backend.controls.judgeEntry({ entryId: own[0]!, verdict: 'approved' });
  expect(await tellOther()).toEqual(other);
});

test('a restart keeps everything, and clients that stayed connected go on', async () => {
  const sessionToken = await signIn(workers.ion);
  const client = connect();
  const [receipt] = await ingest(client, sessionToken, checkIn(workers.ion));
  const today = watch(client, 'timeEntries:listTodayForSession', { sessionToken });
  await today.until((entries: unknown[]) => entries.length === 1);
  const entries = backend.controls.listEntries();

  // The client goes on trying its old address, so the new backend has to listen on the same port.
  const port = Number(new URL(backend.address).port);
  await backend.close();
  await start({ port });
  expect(backend.controls.listEntries()).toEqual(entries);
  // Receipts outlive the restart: the repeat gets the stored one, marked as a duplicate, and no
  // second entry is made.
  const [repeated] = await ingest(client, sessionToken, checkIn(workers.ion));
  expect(repeated).toEqual({ ...receipt, status: 'duplicate' });
  await ingest(client, sessionToken, operation('checkout_update', workers.ion, { check_out: now }));
  await today.until((rows: { checkOut?: number }[]) => rows[0]?.checkOut === now);
});

test('a page of a watched list keeps its end while rows are added', async () => {
  const client = connect();
  const sessionToken = await signIn(workers.ion);
  const write = (workDescription: string) => {
    // Gives each log a time of its own, so that their order, the newest first, is certain.
    now += MINUTE;
    const log = { sessionToken, projectId: sites.aviatiei, date: now, workDescription };
    return client.mutation(anyApi.dailyLogs.create, log);
  };
  for (const description of ['first', 'second', 'third']) await write(description);
  const list = 'dailyLogs:listWorkerContributionsForSession';
  const args = { sessionToken, projectId: sites.aviatiei };
  const newest = watch(client, list, { ...args, paginationOpts: { numItems: 2, cursor: null } });
  await newest.until(({ page }: { page: unknown[] }) => page.length === 2);
  await write('fourth');
  // The page held "third" and "second". It keeps its end after "second" and grows to three with
  // "fourth", instead of pushing "second" out. The next page therefore still begins with "first",
  // and no row is shown twice or skipped.
  await newest.until(({ page }: { page: unknown[] }) => page.length === 3);
  const { continueCursor } = newest.answers.at(-1) as { continueCursor: string };
  const next = watch(client, list, { ...args, paginationOpts: { numItems: 2, cursor: continueCursor } });
  await next.until(({ page }: { page: { workDescription: string }[] }) => page[0]?.workDescription === 'first');
});

test('answers can be held and changed, of functions as of paths', async () => {
  await backend.close();
  const echo = action({ args: { text: v.string() }, run: async (_, { text }) => text });
  await start({ functions: { 'probe:echo': echo } });
  const client = connect();
  const token = await signIn(workers.ion);
  expect(await client.action(anyApi.probe.echo, { text: 'Salut' })).toBe('Salut');

  const id = backend.controls.addFault({ target: 'projects:listForSession', fault: { do: 'hold' } });
  const held = watch(client, 'projects:listForSession', { sessionToken: token });
  // Asked after the held query and on the same connection. Once this one is answered, the other's
  // silence comes from the fault and not from a slow start.
  const others = watch(client, 'disputes:listForSession', { sessionToken: token });
  await others.until(Array.isArray);
  expect(held.answers).toEqual([]);
  backend.controls.liftFault({ id });
  await held.until(({ rows }: { rows: unknown[] }) => rows.length === 1);

  const disabled = { status: 'disabled' };
  backend.controls.addFault({ target: '/api/mobile/bootstrap', fault: { do: 'answer', body: disabled }, times: 1 });
  expect((await http('/api/mobile/bootstrap', { method: 'GET', token })).body).toEqual(disabled);
  expect((await http('/api/mobile/bootstrap', { method: 'GET', token })).body.success).toBe(true);
});

test('only pages of this machine that were named may talk to the backend or steer it', async () => {
  await backend.close();
  const page = 'http://localhost:8081';
  await start({ pageOrigins: [page] });
  const asked = await http('/auth/worker/login', {
    method: 'OPTIONS',
    headers: { Origin: page, 'Access-Control-Request-Headers': 'authorization' },
  });
  expect(asked.status).toBe(204);
  expect(asked.headers.get('access-control-allow-origin')).toBe(page);
  expect(asked.headers.get('access-control-expose-headers')).toBe('Date');
  // The header follows the backend's clock, not the machine's. HTTP dates have whole seconds,
  // which `now` fits here. A page can read the header only because it is exposed above.
  expect(Date.parse(asked.headers.get('date')!)).toBe(now);

  const steer = (headers: object) => http('/control/createSignInLink', { body: { workerId: workers.ion }, headers });
  expect((await steer({ Origin: page })).body.value).toEqual(expect.any(String));
  expect((await steer({ Origin: 'https://elsewhere.example' })).status).toBe(403);
  // Browsers send plain text to another origin without asking beforehand, so steering accepts no
  // such request, even without an `Origin`.
  expect((await steer({ 'Content-Type': 'text/plain' })).status).toBe(405);
  const socketAddress = `${backend.address.replace('http', 'ws')}/api/1.0.0/sync`;
  // Two signs of a foreign page, each tried alone: the origin it comes from, and a host name that
  // is not this machine's.
  const foreign = [{ origin: 'https://elsewhere.example' }, { headers: { Host: 'elsewhere.example' } }];
  for (const options of foreign) {
    const socket = new WebSocket(socketAddress, options);
    // The backend cuts the connection without an answer, which Node reports in these words. The
    // promise never resolves, so a socket that was let in would end the test by its time limit.
    await expect(new Promise((_, reject) => socket.on('error', reject))).rejects.toThrow('socket hang up');
  }
});
