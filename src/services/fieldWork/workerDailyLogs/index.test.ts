/*
 * Checks how the daily log joins entries from the server with those still on the phone, what it
 * says of entries stored by an older version, and how a new entry reaches the queue. The merge
 * cases are pure; the others use the simulated phone's storage or a queue registered at run time.
 * That registration outlasts a test, so the case without a queue has to run first.
 */
import '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { officeTime } from '@/utils/time';
import {
  mergeWorkerDailyLogs,
  type QueuedFieldAction,
  readLegacyJournalRecoveryNotice,
  recordDailyLog,
  registerFieldActionQueue,
  type WorkerDailyLog,
} from './index';

const NINE = officeTime.told(Date.parse('2026-06-15T06:00:00Z'));
const ana = { companyId: 'firma', workerId: 'ana' };

/**
 * The changes replace whole fields: a row that gives its own `subject` loses the default
 * `projectId`.
 */
function queued(operationId: string, changes: Partial<QueuedFieldAction> = {}): QueuedFieldAction {
  return {
    ...ana,
    operationId,
    actionType: 'daily_log_create',
    subject: { projectId: 'bloc' },
    payload: { notes: operationId },
    occurredAt: NINE,
    state: 'pending',
    ...changes,
  };
}

const served = (id: string, changes: Partial<WorkerDailyLog> = {}): WorkerDailyLog => ({
  _id: id,
  projectId: 'bloc',
  date: NINE,
  createdAt: NINE,
  ...changes,
});

// At equal times the served entry comes first; one millisecond more puts the local one ahead. A
// rejected receipt alone leaves an entry waiting, while a permanent failure marks it failed and
// adds the reason.
test.each<[string, Partial<QueuedFieldAction>, string[]]>([
  ['one that waits', {}, ['e1', 'local:op local']],
  ['one that was taken', { serverReceiptStatus: 'duplicate' }, ['e1', 'local:op accepted']],
  ['one for a person', { failureDisposition: 'review_required' }, ['e1', 'local:op review']],
  ['one that was given up', { state: 'dead_letter' }, ['e1', 'local:op failed']],
  ['one that was refused', { failureDisposition: 'permanent' }, ['e1', 'local:op failed Serverul a refuzat-o']],
  ['a refusal that may be mended', { serverReceiptStatus: 'rejected' }, ['e1', 'local:op local']],
  ['a newer one comes first', { occurredAt: NINE + 1 }, ['local:op local', 'e1']],
  ['one that is listed by its operation', { operationId: 'listed' }, ['e1']],
  ['one that is listed by its record', { canonicalEntityId: 'e1' }, ['e1']],
  ['another worker’s', { workerId: 'ion' }, ['e1']],
  ['another site’s', { subject: { subjectId: 'alt' } }, ['e1']],
  ['one without a readable day', { payload: { date: 'luni' } }, ['e1']],
])('of the entries on the phone, %s', (_name, changes, expected) => {
  // "e1" carries the operation "listed", so a local entry is dropped when it has that operation or
  // names "e1" as its record. "e2" belongs to another site and must never appear.
  const merged = mergeWorkerDailyLogs({
    remote: [served('e1', { operationId: 'listed' }), served('e2', { projectId: 'alt' })],
    local: [queued('op', changes)],
    ...ana,
    projectId: 'bloc',
  });
  // A served entry has no sync state and prints as its bare id. Only the first sentence of a
  // refusal is compared.
  expect(
    merged.map(({ _id, syncState, refusal }) => [_id, syncState, refusal?.split('.')[0]].filter(Boolean).join(' ')),
  ).toEqual(expected);
});

// An empty array holds nothing, but JSON that is no array counts as unreadable, as does the very
// long text in the last row although it parses.
test.each([
  [null, 'none'],
  ['[]', 'none'],
  ['[{"id":"1"}]', 'held'],
  ['{"id":"1"}', 'unreadable'],
  ['[', 'unreadable'],
  [`["${'x'.repeat(262_144)}"]`, 'unreadable'],
])('entries of an older version (%#) are %s', async (text, kind) => {
  if (text === null) await keyValue.removeItem('@offline_daily_logs');
  else await keyValue.setItem('@offline_daily_logs', text);
  const read = jest.spyOn(keyValue, 'getItem');
  // Two readers that start together share one read of the storage. The next case still sees its
  // own text, so the answer is not kept for good.
  const notices = await Promise.all([readLegacyJournalRecoveryNotice(), readLegacyJournalRecoveryNotice()]);
  expect(notices).toEqual([{ kind }, { kind }]);
  expect(read).toHaveBeenCalledTimes(1);
  read.mockRestore();
});

describe('the queue of entries', () => {
  const actions: QueuedFieldAction[] = [];
  const queue = {
    listMobileAgentRelease1FieldActions: jest.fn(async () => [...actions]),
    recordMobileAgentRelease1FieldAction: jest.fn(async ({ operationId }: { operationId: string }) => {
      // What was recorded shows up in the next listing, as it would in a real queue.
      actions.push(queued(operationId));
      return { status: 'recorded' };
    }),
    handleMobileAgentRelease1Wake: jest.fn(async () => undefined),
  };

  test('an entry is refused, never lost in silence, while nothing can record it', async () => {
    await expect(recordDailyLog({ projectId: 'bloc' })).rejects.toThrow('daily_log_not_recorded');
    registerFieldActionQueue({
      ...queue,
      // A queue that answers without recording must fail in the same way as having no queue.
      recordMobileAgentRelease1FieldAction: async () => ({ status: 'no_session' }),
    });
    await expect(recordDailyLog({ projectId: 'bloc' })).rejects.toThrow('daily_log_not_recorded');
  });

  test('an entry is recorded once under its id', async () => {
    registerFieldActionQueue(queue);
    const operationId = await recordDailyLog({ projectId: 'bloc', notes: 'turnat placa' });
    expect(operationId).toMatch(/^field_daily_log:[0-9a-z]+:[0-9a-z]{1,10}$/);
    const submission = { operationId, occurredAt: NINE, expectedOwner: ana };
    // Sending again with the same submission gives back the same id. It also serves as the
    // idempotency key, and the submission's own time and owner are passed on unchanged.
    expect(await recordDailyLog({ projectId: 'bloc', submission })).toBe(operationId);
    expect(queue.recordMobileAgentRelease1FieldAction).toHaveBeenLastCalledWith(
      expect.objectContaining({ operationId, idempotencyKey: operationId, occurredAt: NINE, expectedOwner: ana }),
    );
  });
});
