/*
 * Plays a worker's day on a simulated phone and checks that the records of its native core rebuild
 * the same ledger elsewhere. Handing over yields the copied records and also lets the application
 * store them in its own ledger. The function rebuild then writes the copies into a fresh ledger,
 * asks the backend's own rule for identity hints, and returns operations and visits for
 * comparison. In the kiosk tests that ledger already holds a visit, which the records must join
 * without opening a second one. A clock error has to be set before the phone moves, because it
 * affects what is recorded from then on.
 */
import '@simulator/testing/coreOnBoard';
import { identityHintOf } from '@simulator/backend/rules/recovery/identityHints';
import type { Reader } from '@simulator/backend/store';
import type { OutboxRow } from '@simulator/phone/attendanceCore/outbox';
import { exportedPayload } from '@simulator/phone/attendanceCore/recovery/ownRows';
import { FAR_AWAY, HOUR, SITE_A, SITE_B, WORKER, workerConfiguration } from '@simulator/testing/attendanceCore';
import { crypto } from '#platform/crypto';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { commitCheckInTx, commitCheckOutTx } from '@/database/offlineV2/store';
import { insertOpenVisit } from '@/database/offlineV2/store/ledgerWrites';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { normalizeAttendanceRuntimeContext } from '@/database/offlineV2/store/runtimeContext';
import { openFreshLedger } from '@/database/offlineV2/testing/freshLedger';
import { capturedReceiptOperation } from '@/services/offlineSync/attendanceReceiptChecks';
import { CAME, createEngine, goTo, withNativeAttendance } from '@/services/offlineSync/nativeRoad/testing';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import type { RestoreScope } from '@/services/recovery/formats';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import type { RestoreRecord } from '../types';
import { materializeCapturedNativeTx } from './capturedRecord';
import { capturedNativeReceiptIdentity, checkedNativeReceiptIdentityHints } from './receiptIdentity';

/**
 * Leaves out the entry and session ids, so that two ledgers which name the same visits differently
 * still compare as equal. The order makes the arrays comparable.
 */
const VISITS = `SELECT project_id, check_in_ts, check_out_ts, hours_worked, operational_state, interrupted_at
  FROM time_entries_v2 ORDER BY check_in_ts`;
const current = withNativeAttendance();
const scope = WORKER as unknown as RestoreScope;

const manual = (action: 'checkin' | 'checkout') =>
  current.phone.module.submitManualFallback!({
    ...WORKER,
    action,
    projectId: SITE_A.id,
    reasonMessage: 'Fără semnal',
  } as never);

/** What the application on the old phone makes of the core's records, and with them the records as they are copied. */
async function handOver(): Promise<StoredRow[]> {
  // Listed before the push, so that the copy shows the rows as they stood before the application
  // took them over.
  const rows = (await current.phone.module.listUnresolvedAttendanceOutbox(100, null)) as OutboxRow[];
  await createEngine().pushAttendanceCoreOutbox();
  return rows.map((row) => ({
    outbox_id: row.outboxId,
    company_id: WORKER.companyId,
    worker_id: WORKER.workerId,
    project_id: String(row.payload.projectId),
    operation_id: row.operationId,
    payload_json: exportedPayload(row),
    state: 'pending',
    created_at: row.createdAt,
  }));
}

/**
 * Uses the same conversion that rebuild applies to its own rows, so a difference between the two
 * lists comes from what was stored.
 */
async function sentOperations() {
  const ledger = await offlineV2SqliteClient.getDb();
  const rows = await ledger.all<StoredRow>('SELECT * FROM outbox_v2');
  return rows.map((row) => capturedReceiptOperation(row, WORKER));
}

/**
 * He stays until the given moment and is far away for the hour after it, which lets the core
 * record a departure. With a right clock, CAME + 4 * HOUR gives a check-out at exactly that time.
 */
const workOn = (site: typeof SITE_A, until: number) => {
  goTo(current.phone, site, until);
  goTo(current.phone, FAR_AWAY, until + HOUR);
};

/**
 * The keys serve as test titles, and each life returns its records in the order of their takeover.
 * Rebuilding follows that order, as an end needs its visit in the ledger.
 */
const LIVES: Record<string, () => Promise<StoredRow[]>> = {
  async 'two automatic visits, taken over together'() {
    workOn(SITE_A, CAME + 3 * HOUR);
    workOn(SITE_B, CAME + 6 * HOUR);
    return handOver();
  },
  async 'a visit whose check-in was taken over before its check-out'() {
    goTo(current.phone, SITE_A, CAME + HOUR);
    const checkIn = await handOver();
    workOn(SITE_A, CAME + 3 * HOUR);
    return [...checkIn, ...(await handOver())];
  },
  async 'a visit by hand, with a reason, on a phone whose clock is wrong'() {
    current.phone.wallError = 3 * HOUR;
    current.phone.learnServerTime();
    await manual('checkin');
    // The extra 1234 milliseconds make the stay 25,201,234 ms, so the hours worked are a fraction
    // and a rebuild that rounds them would be noticed.
    current.phone.pass(7 * HOUR + 1234);
    await manual('checkout');
    return handOver();
  },
  async 'a shift that was cut, and the one after it, on a clock that is behind'() {
    current.phone.wallError = -2 * HOUR;
    current.phone.learnServerTime();
    const hours = [{ from: current.phone.now, to: current.phone.now + 60 * HOUR }];
    await current.phone.module.configure(workerConfiguration(hours), [SITE_A, SITE_B]);
    goTo(current.phone, SITE_A, CAME + HOUR);
    const begun = await handOver();
    // Seventeen hours after CAME is past the sixteen at which a later test expects a visit to be
    // interrupted, so the next takeover carries the interruption.
    current.phone.passUntil(CAME + 17 * HOUR);
    const cut = await handOver();
    workOn(SITE_B, CAME + 26 * HOUR);
    // The interruption stands ahead of the second check-in, which can name it as a dependency and
    // is deferred while it is not in the ledger.
    return [...begun, ...cut, ...(await handOver())];
  },
};

/** Builds a new ledger from the records, beside a server that has received these operations. */
async function rebuild(
  records: StoredRow[],
  received: AttendanceReceiptOperation[],
  atKiosk: {
    /**
     * Arrival of the kiosk's visit in the new ledger. Its hours count from here, not from the
     * moment when the core noticed him.
     */
    cameAt: number;
    /**
     * When set, the visit is closed before the records come, so they meet one that is over.
     */
    endedByHandAt?: number;
    /**
     * Both ids matter where the result is compared with operations that were sent, because those
     * carry the ids of the old ledger. Elsewhere the defaults do.
     */
    entryId?: string;
    sessionId?: string;
    /** Of the clock by which the phone had recorded a visit of the day before. */
    offsetBefore?: number;
  } | null = null,
) {
  const receipts = received.map((operation) => ({ workerId: WORKER.workerId, operation }));
  // Gives the same receipts whatever is asked. An empty list stands for a server that knows none
  // of the operations.
  const server = { all: () => receipts } as unknown as Reader;
  // A record that was sent needs both extras: without its materialization data, or for a check-in
  // without the context fields, it is refused.
  const wanted = { includeMaterializationHints: true, includeNativeCheckInContextHints: true };
  const ledger = await openFreshLedger();
  if (atKiosk) {
    const { cameAt, endedByHandAt, entryId = 'entry', sessionId = 'session', offsetBefore } = atKiosk;
    const ids = { entryId, sessionId, serverEntryId: 'kiosk' };
    const visit = { ...WORKER, ...ids, projectId: SITE_A.id, projectName: 'A', checkInTs: cameAt };
    const names = { dateKey: toRomaniaDateKey(cameAt), operationId: 'kiosk', idempotencyKey: 'kiosk' };
    // A closed visit of four hours on the day before, whose payload carries the offset. It goes in
    // first, so the kiosk's visit is the open one when the records arrive.
    if (offsetBefore !== undefined) {
      const [cameBefore, leftBefore] = [CAME - 24 * HOUR, CAME - 20 * HOUR];
      const before = {
        ...visit,
        entryId: 'before',
        sessionId: 'before',
        payload: { device_clock_offset_ms: offsetBefore },
      };
      const arrival = { ...before, ...names, checkInTs: cameBefore, operationId: 'in', idempotencyKey: 'in' };
      await commitCheckInTx(ledger, arrival, { ...before, outboxId: 'in' }, cameBefore);
      const end = { checkOutTs: leftBefore, hoursWorked: 4, operationId: 'out', idempotencyKey: 'out' };
      await commitCheckOutTx(ledger, { ...before, ...end }, 'out', leftBefore);
    }
    await insertOpenVisit(
      ledger,
      { ...visit, ...names, runtimeContext: normalizeAttendanceRuntimeContext(null) },
      CAME,
    );
    if (endedByHandAt) {
      // From one hour before CAME to three hours after it, this gives 4 hours.
      const end = { checkOutTs: endedByHandAt, hoursWorked: (endedByHandAt - cameAt) / HOUR, payload: {} };
      await commitCheckOutTx(ledger, { ...visit, ...end, operationId: 'hand', idempotencyKey: 'hand' }, 'hand', CAME);
    }
  }
  const operations: AttendanceReceiptOperation[] = [];
  for (const row of records) {
    const identity = capturedNativeReceiptIdentity(row, scope);
    // The round trip through JSON gives the hint the shape of an answer from the network: fields
    // that are undefined disappear.
    const identityHints = [JSON.parse(JSON.stringify(identityHintOf(server, WORKER.workerId, identity, wanted)))];
    const [hint] = checkedNativeReceiptIdentityHints([identity], { identityHints });
    const record = { row } as RestoreRecord;
    // The present time is CAME for every record. Later records still get later commit times,
    // because commitTime steps past the newest row of the outbox.
    const fact = await materializeCapturedNativeTx(ledger, scope, record, hint!, crypto.sha256, CAME);
    // Null means that the ledger gained nothing, so there is no outbox row to compare.
    if (!fact) continue;
    const stored = await ledger.first<StoredRow>('SELECT * FROM outbox_v2 WHERE outbox_id = ?', [fact.outboxId]);
    operations.push(capturedReceiptOperation(stored!, WORKER));
  }
  const visits = await ledger.all(VISITS);
  await ledger.close();
  return { operations, visits };
}

test.each(Object.entries(LIVES))('%s: rebuilt exactly as the old phone sent it', async (_, live) => {
  current.phone.passUntil(CAME);
  const records = await live();
  const sent = await sentOperations();
  // Keeps the comparison below from passing on two empty lists.
  expect(sent.length).toBeGreaterThan(1);
  expect((await rebuild(records, sent)).operations).toEqual(sent);

  // Without a trace on the server the ids of the old ledger mean nothing, and the visits are the same.
  const ledger = await offlineV2SqliteClient.getDb();
  expect((await rebuild(records, [])).visits).toEqual(await ledger.all(VISITS));
});

test('a visit that the core gave up tells the office until when he was seen there', async () => {
  current.phone.passUntil(CAME);
  await LIVES['a shift that was cut, and the one after it, on a clock that is behind']!();
  const interruption = (await sentOperations()).find(({ eventType }) => eventType === 'session_interrupted')!;
  expect(interruption.payload).toMatchObject({ health_counters: { lastSeenAt: expect.any(Number) } });
});

// The first number is the clock's error when he arrives, the second the hours after CAME at which
// he leaves. With null he stays until the core interrupts the visit.
test.each([
  { hours: 2, leaves: 4 },
  { hours: -2, leaves: 4 },
  { hours: -2, leaves: 0.5 },
  { hours: -2, leaves: null },
])(
  'whom the kiosk had checked in has one visit, though the clock was $hours hours off when the core noticed him (leaves: $leaves)',
  async ({ hours, leaves }) => {
    const { phone } = current;
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
    phone.wallError = hours * HOUR;
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + HOUR / 4);
    // Set right before he leaves, so arrival and departure are recorded by clocks that differ by
    // the whole error.
    phone.wallError = 0;
    if (leaves) workOn(SITE_A, CAME + leaves * HOUR);
    else goTo(phone, SITE_A, CAME + 20 * HOUR);
    const checkIn = CAME - HOUR;
    const records = await handOver();
    // The new phone's clock is wrong, too, which says nothing of the old one's.
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(3 * HOUR);
    const { visits } = await rebuild(records, [], { cameAt: checkIn });
    // Hours run from the kiosk, one hour before CAME: leaving after 4 gives 5, leaving after 0.5
    // gives 1.5. Without a departure the visit is interrupted 16 hours after CAME, although he
    // stays for 20.
    const end = leaves
      ? { operational_state: 'closed', check_out_ts: CAME + leaves * HOUR, hours_worked: leaves + 1 }
      : { operational_state: 'interrupted', interrupted_at: CAME + 16 * HOUR };
    expect(visits).toMatchObject([{ check_in_ts: checkIn, ...end }]);
  },
);

test.each([0, 2, -2])(
  'whose departure from a visit by the kiosk was taken over before his arrival has one visit (clock: %i hours off)',
  async (hours) => {
    const { phone } = current;
    phone.wallError = hours * HOUR;
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + HOUR);
    phone.wallError = 0;
    workOn(SITE_A, CAME + 4 * HOUR);
    const [arrival, departure] = await handOver();
    // In reverse order the departure closes the kiosk's visit, and the arrival then has nothing to
    // add. A second visit would fail the match, since the arrays must be equally long. The 5 hours
    // are one before CAME and four after it.
    const { visits } = await rebuild([departure!, arrival!], [], { cameAt: CAME - HOUR });
    expect(visits).toMatchObject([{ operational_state: 'closed', hours_worked: 5 }]);
  },
);

test('what the core told of a visit by the kiosk that the worker had ended by hand changes nothing', async () => {
  current.phone.passUntil(CAME);
  workOn(SITE_A, CAME + 4 * HOUR);
  const atKiosk = { cameAt: CAME - HOUR, endedByHandAt: CAME + 3 * HOUR };
  const { visits } = await rebuild(await handOver(), [], atKiosk);
  // The end by hand made it 4 hours. The core's departure, an hour later, would have made it 5.
  expect(visits).toMatchObject([{ operational_state: 'closed', hours_worked: 4 }]);
});

test('a departure from a visit by the kiosk is rebuilt as it was sent, though each phone measures its clock anew', async () => {
  const { phone } = current;
  // The offset is 12 while the old phone works and 17 during the rebuild. Equal operations prove
  // that the new measurement does not get into what is rebuilt.
  const measure = jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(12);
  const checkInTs = CAME - HOUR;
  const visit = { ...WORKER, projectId: SITE_A.id, projectName: 'A', serverEntryId: 'kiosk', checkInTs };
  const ids = await offlineV2Store.mirrorServerCheckIn({ ...visit, dateKey: toRomaniaDateKey(checkInTs) });
  phone.wallError = 2 * HOUR;
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + HOUR);
  phone.wallError = 0;
  workOn(SITE_A, CAME + 4 * HOUR);
  const records = await handOver();
  const sent = await sentOperations();
  // A single operation, because the check-in was mirrored from the server and the core's arrival
  // sent none of its own.
  expect(sent).toMatchObject([{ eventType: 'checkout_update' }]);
  measure.mockReturnValue(17);
  expect((await rebuild(records, sent, { cameAt: checkInTs, ...ids })).operations).toEqual(sent);
});

test.each([
  { hours: 2, noticedAfter: 1 },
  { hours: -2, noticedAfter: 1 },
  { hours: 2, noticedAfter: 4, offsetBefore: -2 * HOUR },
  { hours: 2, noticedAfter: 4, offsetBefore: 0, isRightAtKiosk: true },
])(
  'a visit by the kiosk keeps its hours on a phone whose clock was wrong: %j',
  async ({ hours, noticedAfter, offsetBefore, isRightAtKiosk = false }) => {
    const { phone } = current;
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
    phone.wallError = hours * HOUR;
    phone.passUntil(CAME);
    workOn(SITE_A, CAME + 4 * HOUR);
    // The kiosk's time is put on the phone's wrong clock unless it is marked as right. With 2
    // hours fast and noticed after 1, he came at CAME + 1 hour by that clock; with 2 hours fast,
    // noticed after 4 and a right time, at CAME - 4 hours.
    const cameAt = CAME + ((isRightAtKiosk ? 0 : hours) - noticedAfter) * HOUR;
    const { visits } = await rebuild(await handOver(), [], { cameAt, offsetBefore });
    // The last by check-in, as the visit of the day before can stand ahead of it. Noticed after 1
    // hour gives 5 hours worked, after 4 gives 8.
    expect(visits.at(-1)).toMatchObject({ operational_state: 'closed', hours_worked: noticedAfter + 4 });
  },
);
