/*
 * Tables of cases pin down the small rules that the synchronisation decides by: when a queue item
 * is stale, how long a phone waits on top of the base delay, which text stands for an error, and
 * which check-in conflict that text or its code means. The functions are called directly, without
 * engine or backend.
 */
import { isStaleSyncItem, isSyncProtectedTable, SYNC_QUEUE_PENDING_TTL_MS } from '@/utils/syncConstants';
import { extractCheckInConflictInfo, extractSyncErrorMessage } from './syncErrors';
import { deterministicSyncJitterMs } from './syncJitter';

const limit = SYNC_QUEUE_PENDING_TTL_MS;

// The limit itself is not yet stale, one millisecond more is. A failed item and a protected table
// stay at great ages, and an infinite age counts as no age at all.
test.each([
  ['locations', 'synced', limit + 1, true],
  ['locations', 'synced', limit, false],
  ['locations', 'failed', limit + 1, false],
  ['daily_logs', 'synced', Number.MAX_VALUE, false],
  ['Time_Entries', 'receipt_applied', limit + 1, true],
  ['locations', 'synced', Number.POSITIVE_INFINITY, false],
])('a queue item of %s, %s, %d ms old, is stale: %p', (table, status, age, stale) => {
  expect(isStaleSyncItem(table, status, age)).toBe(stale);
});

test('wrong arguments are named', () => {
  expect(() => isSyncProtectedTable(null as never)).toThrow(
    'isSyncProtectedTable: tableName must be a non-null string',
  );
  // Both arguments are wrong here, and the status is the one named.
  expect(() => isStaleSyncItem('t', null as never, 'x' as never)).toThrow(
    'isStaleSyncItem: status must be a non-null string',
  );
  expect(() => isStaleSyncItem('t', 'synced', '5' as never)).toThrow(
    'isStaleSyncItem: ageMs must be a non-null number',
  );
});

// Spaces around the identity do not count, and past some base the extra wait stops growing: both
// give 25635.
test.each([
  ['abc', 30000, 1407],
  [' abc ', 300000, 25635],
  ['abc', 1000000, 25635],
  ['abc', 9, 0],
  ['', 30000, 0],
  [null, 30000, 0],
  ['abc', -1, 0],
  ['abc', Number.POSITIVE_INFINITY, 0],
])('the phone %p waits, for every %d ms, %i ms longer', (identity, base, jitter) => {
  expect(deterministicSyncJitterMs(identity, base)).toBe(jitter);
});

const withData = (message: string, data: unknown) => Object.assign(new Error(message), { data });

// A blank message gives way to the one in the data. A plain object's own message is ignored, and
// an object without a prototype, which String() cannot convert, still gets a text.
test.each([
  [new Error('Network request failed'), 'Network request failed'],
  [withData(' ', { message: 'Refuzat' }), 'Refuzat'],
  [new Error(''), 'Error'],
  ['', ''],
  [{ message: 'unread' }, '[object Object]'],
  [{ data: { message: 'Refuzat' } }, 'Refuzat'],
  [undefined, 'undefined'],
  [Object.create(null), '[object Object]'],
])('the message of %p is %p', (error, message) => {
  expect(extractSyncErrorMessage(error)).toBe(message);
});

// A known code outweighs the text. "toString" would be found by a bare lookup on an object, so
// there the text must decide.
test.each([
  ['Ești deja pontat aici.', 'same_project'],
  ['AI DEJA UN CHECK-IN ACTIV LA ALT PROIECT', 'other_project'],
  ['Worker already checked in today', 'same_project'],
  ['Worker already checked in', undefined],
  [withData('already checked in here', { code: 'checkin_already_active_other_project' }), 'other_project'],
  [withData('already checked in here', { code: 'toString' }), 'same_project'],
  [null, undefined],
])('%p is a conflict with %p', (error, kind) => {
  expect(extractCheckInConflictInfo(error)?.kind).toBe(kind);
});

test('a conflict carries the usable details of the open entry', () => {
  const data = { activeProjectId: ' ', activeProjectName: 'Depou', activeEntryId: 7, activeCheckInTs: 1700000000000 };
  // The blank project id and the numeric entry id are dropped; toEqual treats an undefined field
  // like an absent one.
  expect(extractCheckInConflictInfo(withData('already active on another project', data))).toEqual({
    code: 'checkin_already_active_other_project',
    kind: 'other_project',
    message: 'already active on another project',
    activeProjectName: 'Depou',
    activeCheckInTs: 1700000000000,
  });
});
