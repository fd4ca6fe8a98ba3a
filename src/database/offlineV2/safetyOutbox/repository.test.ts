/*
 * Runs the outbox repository against a fresh ledger for each test and follows reports from storing
 * through claims, retries and blocks to the receipt. Times are passed in as offsets from a fixed
 * `NOW`, so that lease and retry limits can be hit to the millisecond. `FIRST` and `SECOND` stand
 * for two runtimes that compete for the same worker's rows.
 */
import { officeTime } from '@/utils/time';
import '@simulator/testing/phone';
import { openFreshLedger } from '../testing/freshLedger';
import type { SafetyReportInput } from './report';
import { SafetyIncidentOutboxRepository } from './repository';
import { receiptFor } from './testing';

const OWNER = ['firm', 'ion'] as const;
const [FIRST, SECOND] = ['runtime-1', 'runtime-2'];
const NOW = 1_800_000_000_000;

/**
 * All four identities are derived from the name, so reports with different names share none unless
 * `changes` makes them overlap.
 */
const fall = (name: string, changes: Partial<SafetyReportInput> = {}): SafetyReportInput => ({
  companyId: 'firm',
  workerId: 'ion',
  outboxId: `the-row:${name}`,
  operationId: `operation:${name}`,
  idempotencyKey: `the-key:${name}`,
  localAlertId: `the-alert:${name}`,
  occurredAt: officeTime.told(NOW),
  createdAt: NOW,
  type: 'fall_detected',
  ...changes,
});

let outbox: SafetyIncidentOutboxRepository;
const rowOf = (name: string) => outbox.getByOperationId(...OWNER, `operation:${name}`);

beforeEach(async () => {
  outbox = new SafetyIncidentOutboxRepository(await openFreshLedger());
});

test('a report is stored once, in its canonical form, and nothing else takes its identities', async () => {
  const report = fall('a', { workerId: ' ion ', projectId: 'site', location: { lng: 2, lat: 1 } });
  const { row } = await outbox.enqueueReport(report);
  // The location was given with `lng` first and the worker with spaces around it; the stored text
  // has sorted members and the trimmed worker. `accelerometerData` was not given and does not
  // appear.
  expect(row.payloadJson).toBe(
    `{"location":{"lat":1,"lng":2},"projectId":"site","type":"fall_detected","v2":{"idempotencyKey":"the-key:a","localAlertId":"the-alert:a","occurredAt":${NOW},"operationId":"operation:a","operationKind":"report","wireVersion":"safety_incident_v2"},"workerId":"ion"}`,
  );
  expect(await outbox.enqueueReport(report)).toEqual({ inserted: false, row });
  // This report has the same identities but neither project nor location, so its payload differs
  // from the stored one.
  await expect(outbox.enqueueReport(fall('a'))).rejects.toThrow('safety_incident_identity_collision');
  await outbox.enqueueReport(fall('b'));
  // The operation id leads to row a and the alert id to row b. Two matches cannot be one report,
  // which is a different error from a changed payload.
  const ofBoth = fall('a', { localAlertId: 'the-alert:b' });
  await expect(outbox.enqueueReport(ofBoth)).rejects.toThrow('safety_incident_identity_integrity_conflict');
  // Two rows are stored, but a limit of 0 is raised to 1.
  expect(await outbox.listAllForWorker(...OWNER, 0)).toHaveLength(1);
});

test.each([
  [{ companyId: ' ' }, 'safety_company_id_required'],
  [{ outboxId: 'seven77' }, 'safety_outbox_id_invalid'],
  [{ localAlertId: 'the alert' }, 'safety_local_alert_id_invalid'],
  [{ occurredAt: officeTime.told(1.5) }, 'safety_occurred_at_invalid'],
])('a report with %j is refused', (changes, code) =>
  expect(outbox.enqueueReport(fall('a', changes))).rejects.toThrow(code),
);

test('a new report goes before an older retry, and a retry waits for its time', async () => {
  await outbox.enqueueReport(fall('old'));
  await outbox.claimNextDue(...OWNER, FIRST, NOW);
  await outbox.markRetrying('the-row:old', FIRST, 'code', 'why', NOW + 10, NOW);
  expect(await outbox.claimNextDue(...OWNER, FIRST, NOW + 9)).toBeNull();
  expect(await outbox.getNextWakeAt(...OWNER)).toBe(NOW + 10);
  await outbox.enqueueReport(fall('new', { createdAt: NOW + 5 }));
  // Both are due at `NOW + 10`, and the old one was created 5 ms earlier. The new one still goes
  // first, because retries are sorted behind.
  expect(await outbox.claimNextDue(...OWNER, FIRST, NOW + 10)).toMatchObject({ outboxId: 'the-row:new' });
  expect(await outbox.claimNextDue(...OWNER, FIRST, NOW + 10)).toMatchObject({ retryCount: 1 });
});

test('a claim is taken over when its lease ends, by its own worker only, and its holder can change nothing after', async () => {
  const { row } = await outbox.enqueueReport(fall('a'));
  // The lease of 1 ms is raised to the least of 5,000 ms, so the claim still holds at `NOW +
  // 4_999` and ends at `NOW + 5_000`.
  await outbox.claimNextDue(...OWNER, FIRST, NOW, 1);
  expect(await outbox.claimNextDue(...OWNER, SECOND, NOW + 4_999)).toBeNull();
  expect(await outbox.claimNextDue('firm', 'mihai', SECOND, NOW + 5_000)).toBeNull();
  const claimed = await outbox.claimNextDue(...OWNER, SECOND, NOW + 5_000);
  // A takeover records the expired lease but does not count as a retry; the count rises in
  // `markRetrying`.
  expect(claimed).toMatchObject({ claimOwner: SECOND, lastErrorCode: 'processing_lease_expired', retryCount: 0 });

  // The first runtime no longer holds the claim, so these three match no row and pass silently.
  // `markAccepted` throws instead, since its caller must not believe that the receipt was stored.
  await outbox.markRetrying(row.outboxId, FIRST, 'code', 'why', NOW);
  await outbox.markNeedsReview(row.outboxId, FIRST, 'code', 'why');
  await outbox.markBlockedAuth(row.outboxId, FIRST, 'why');
  await expect(outbox.markAccepted(row.outboxId, FIRST, receiptFor(row))).rejects.toThrow('receipt_claim_lost');
  expect(await rowOf('a')).toEqual(claimed);

  // The second claim began at exactly `NOW + 5_000`, and the limit is inclusive. Its lease is
  // still running, which this call does not consider.
  await outbox.recoverStuckProcessing(NOW + 5_000);
  expect(await rowOf('a')).toMatchObject({ state: 'retrying', claimOwner: null });
});

test('a report that is blocked for its session wakes nobody until it is released', async () => {
  await outbox.enqueueReport(fall('a'));
  await outbox.claimNextDue(...OWNER, FIRST, NOW);
  await outbox.markBlockedAuth('the-row:a', FIRST, 'why', NOW);
  expect(await rowOf('a')).toMatchObject({ state: 'blocked_auth', lastErrorCode: 'blocked_auth', retryCount: 0 });
  expect(await outbox.getNextWakeAt(...OWNER)).toBeNull();
  await outbox.releaseBlockedAuth(...OWNER, NOW);
  expect(await outbox.getNextWakeAt(...OWNER)).toBe(NOW);
});

test('no report waits for a time that only a wrong clock knew, whether it was being sent or was to be tried again', async () => {
  const tomorrow = NOW + 86_400_000;
  await outbox.enqueueReport(fall('a'));
  await outbox.claimNextDue(...OWNER, FIRST, tomorrow);
  // The lease runs until a minute after `tomorrow`, so at `NOW` it has not ended. The row can be
  // taken because it was written at a time that is still ahead.
  expect(await outbox.claimNextDue(...OWNER, SECOND, NOW)).toMatchObject({ claimOwner: SECOND });
  await outbox.markRetrying('the-row:a', SECOND, 'code', 'why', tomorrow + 10, tomorrow);
  expect(await outbox.claimNextDue(...OWNER, SECOND, NOW)).toMatchObject({ retryCount: 1 });
});

test('only the receipt of exactly this report ends it', async () => {
  const { row } = await outbox.enqueueReport(fall('a'));
  await outbox.claimNextDue(...OWNER, FIRST, NOW);
  const accept = (changes: object) => outbox.markAccepted(row.outboxId, FIRST, { ...receiptFor(row), ...changes });
  // Each change breaks one rule on its own. With `replayed: true`, for example, the disposition no
  // longer fits the flag, and the hash fails for its capital letters.
  for (const changes of [
    { replayed: true },
    { replayed: undefined },
    { acceptedAt: '5' },
    { semanticHash: `sha256:${'A'.repeat(64)}` },
    { reportedOccurredAt: NOW + 1 },
    { operationId: 'operation:b' },
    { episodeId: ' ' },
  ]) {
    await expect(accept(changes)).rejects.toThrow('safety_incident_receipt_mismatch');
  }
  await accept({});
  // The same receipt again is accepted without effect, although the claim is gone by now.
  await accept({});
  await expect(accept({ receiptId: 'another' })).rejects.toThrow('safety_incident_receipt_collision');
  expect(await rowOf('a')).toMatchObject({ state: 'accepted', canonicalIncidentId: 'incident', acceptedAt: 5 });
  expect(await outbox.getNextWakeAt(...OWNER)).toBeNull();
});
