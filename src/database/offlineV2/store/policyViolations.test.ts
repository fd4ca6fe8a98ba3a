/*
 * Checks against a test store which alerts are kept, that repeats add no rows, and that a failing
 * batch leaves no trace in the journal.
 */
import { OWNER, openTestStore } from './testing';

const ALERT = { type: 'late', severity: 'warning', title: ' Late ', message: 'Too late', blockCheckIn: 'true' };
const BATCH = { ...OWNER, operationId: 'op', source: 'server_checkin_alert', alerts: [ALERT] };

test('an alert of an operation is kept once', async () => {
  const { store, journalStages } = await openTestStore();
  // Of these four, the one with an empty title and the null are dropped, which leaves two.
  const alerts = [ALERT, { ...ALERT, title: '' }, { ...ALERT, message: 'Much too late', blockCheckIn: true }, null];
  expect(await store.persistPolicyViolations({ ...BATCH, alerts })).toEqual({ inserted: 2 });
  // The repeat inserts nothing yet is journaled, hence the two stages expected below.
  expect(await store.persistPolicyViolations(BATCH)).toEqual({ inserted: 0 });
  expect(await store.listPolicyViolationsForWorker('company', 'worker')).toMatchObject([
    { title: 'Late', isBlocking: 0 },
    { message: 'Much too late', isBlocking: 1 },
  ]);
  expect(await journalStages()).toEqual(['policy_violation_persisted', 'policy_violation_persisted']);
});

test('a batch is kept whole or not at all', async () => {
  const { store, journalStages } = await openTestStore();
  expect(await store.persistPolicyViolations({ ...BATCH, workerId: '' })).toEqual({ inserted: 0 });
  await expect(store.persistPolicyViolations({ ...BATCH, source: undefined as never })).rejects.toThrow('NOT NULL');
  expect(await journalStages()).toEqual([]);
});
