/*
 * Checks the queue's pure rules through tables of inputs and expected results: how a refused
 * check-in or check-out is classified, which stored errors count as permanent, when a time entry
 * is valid, and how payloads and row identities are brought to one form. Nothing here calls a
 * server or touches storage. The expected reason codes and error texts are exact strings, so
 * rewording one in the rules has to be matched here.
 */
import { clock } from '#platform/clock';
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { isSyncQueuePermanentFailure } from './deadLetters';
import { attachOperationMetadata, getSyncQueueItemSessionGeneration, identityOf } from './rows';
import { normalizeTimeEntryData, validateTimeEntryData } from './timeEntryPayload';
import { type AttendanceOperation, resolveConflictEvidenceOutcome, resolveSyncConflict } from './withoutCore/conflicts';

/**
 * The message fits none of the text rules, so a case built with this can be decided by the
 * structured code alone.
 */
const coded = (code: string) => Object.assign(new Error('refused'), { data: { code } });

// Several rows guard the order of the rules. "Invalid session token" also contains "invalid" but
// must end as a session error, and "Invalid entry" must be told as a missing entry before the
// general "invalid" rule sees it. The upgrade_required pair shows that the cutover rule covers
// check-ins only: the same code on a check-out falls through to the default retry.
test.each<[AttendanceOperation, unknown, string, string]>([
  ['checkout', new Error('Invalid session token'), 'session_error', 'session_expired'],
  ['checkout', new Error('Prea multe încercări'), 'retry', 'checkout_rate_limited'],
  ['checkin', coded('upgrade_required'), 'retain_for_review', 'checkin_legacy_write_blocked_by_unified_cutover'],
  ['checkout', coded('upgrade_required'), 'retry', 'checkout_retry'],
  ['checkin', 'Ești deja pontat aici', 'retain_for_review', 'checkin_duplicate_server_same_project'],
  [
    'checkin',
    'AI DEJA UN CHECK-IN ACTIV LA ALT PROIECT',
    'retain_for_review',
    'checkin_duplicate_server_foreign_open_entry',
  ],
  ['checkin', 'already checked in', 'retain_for_review', 'checkin_duplicate_server'],
  ['checkin', 'Ora de check-in este prea veche', 'retain_for_review', 'checkin_stale_window'],
  ['checkin', 'Repaus obligatoriu', 'retain_for_review', 'checkin_policy_blocked'],
  ['checkin', 'ArgumentValidationError', 'retain_for_review', 'checkin_invalid_payload'],
  ['checkout', 'Check-out deja efectuat', 'retain_for_review', 'checkout_duplicate_server'],
  ['checkout', 'Invalid entry', 'retain_for_review', 'checkout_entry_not_found'],
  ['checkout', 'value is invalid', 'retain_for_review', 'checkout_invalid_payload'],
  ['checkin', 'network lost', 'retry', 'checkin_retry'],
])('%s refused with %s: %s, %s', (operation, failure, action, reasonCode) => {
  const resolution = resolveSyncConflict(operation, failure);
  expect(resolution).toMatchObject({ operation, action, reasonCode });
  // Of the reason codes in the table, the policy block is the one that counts as ineligible; a
  // retry or a duplicate is a plain failure.
  const isForbidden = reasonCode === 'checkin_policy_blocked';
  expect(resolveConflictEvidenceOutcome(resolution)).toBe(isForbidden ? 'ineligible' : 'failure');
});

// A null error stands for a row that has not failed yet. The validation case contains "not found",
// yet it must not be taken for permanent.
test.each([
  ['SYNC_CONFLICT:x:Already checked out', true],
  ['SYNC_RECEIPT_PERMANENT:legacy_queue_requires_native_receipt', true],
  ['Validation failed: certification path was not found', false],
  ['network lost', false],
  [null, false],
])('%s is permanent: %s', (lastError, isPermanent) => {
  expect(isSyncQueuePermanentFailure(lastError)).toBe(isPermanent);
});

/**
 * The check-out is one millisecond after the check-in, the smallest gap that passes. There is no
 * date, so a create takes it from check_in.
 */
const visit = { worker_id: 'w', project_id: 'p', check_in: 1_700_000_000_000, check_out: 1_700_000_000_001 };

// The same change can pass for one operation and fail for the other: hours_worked as the text "8"
// is refused on an update but not looked at on a create. The future date lies 90,000,000 ms ahead,
// which is 25 hours, one more than allowed.
test.each<['create' | 'update', object, string | null]>([
  ['create', {}, null],
  ['create', { worker_id: '' }, 'Missing or invalid worker_id'],
  ['update', { project_id: 5 }, 'Missing or invalid project_id'],
  ['create', { check_in: 0 }, 'Missing or invalid check_in timestamp'],
  ['update', { check_in: null }, null],
  ['update', { check_out: null }, 'Missing or invalid check_out timestamp'],
  ['update', { check_out: visit.check_in }, 'check_out must be after check_in'],
  ['update', { hours_worked: '8' }, 'hours_worked cannot exceed 24 hours'],
  ['update', { hours_worked: 24.5 }, 'hours_worked cannot exceed 24 hours'],
  ['update', { hours_worked: -1 }, 'hours_worked cannot be negative'],
  ['update', { hours_worked: null }, null],
  ['create', { hours_worked: '8' }, null],
  ['create', { date: clock.now() + 90_000_000 }, 'Date cannot be more than 1 day in the future'],
  ['update', { location: {} }, 'Invalid location type'],
  ['update', { notes: 7 }, 'Invalid notes type'],
])('%s with %j is refused as %s', (operation, change, error) => {
  // The spread makes a fresh entry for each case. Validation may write a date into what it is
  // given, which would otherwise leak into the next case through the shared visit.
  const validation = validateTimeEntryData({ ...visit, ...change }, operation);
  expect(validation).toEqual(error ? { valid: false, error } : { valid: true });
});

test('what several versions wrote gets one form', () => {
  // With both spellings present the snake_case value stays and the camelCase one is left beside
  // it. A check-in in seconds is multiplied by 1000, while a date of 0 is not treated as a time
  // and stays 0.
  expect(normalizeTimeEntryData({ workerId: 'camel', worker_id: 'snake', checkIn: 1_700_000_000, date: 0 })).toEqual({
    workerId: 'camel',
    worker_id: 'snake',
    check_in: 1_700_000_000_000,
    date: 0,
  });
  // The first valid id wins, so a malformed operation_id gives way to the valid operationId, and
  // the camelCase key is dropped from the result.
  const operationId = 'op_checkin_1700000000000_abcdef';
  expect(attachOperationMetadata('create', 'time_entries', { operationId, operation_id: 'broken' })).toEqual({
    operation_id: operationId,
  });
  // Without a usable id a new one is made, with the type sync_push because the table is not
  // time_entries.
  const newId = expect.stringMatching(/^op_sync_push_\d{13}_[a-z0-9]{6,12}$/);
  expect(attachOperationMetadata('create', 'daily_logs', {})).toEqual({ operation_id: newId });
});

test('a row is told by its operation, its table and its record', () => {
  const row = (operation: string, data: object) =>
    ({ operation, table_name: 'time_entries', record_id: 'r', data: JSON.stringify(data) }) as SyncQueueItem;
  // The generation is stored as text with a fraction here and must come out as the whole number 4.
  const checkIn = row('create', { operation_id: 'same', sessionGeneration: '4.7' });
  expect(identityOf(checkIn)).toBe(identityOf(row('create', { operationId: 'same' })));
  expect(identityOf(checkIn)).not.toBe(identityOf(row('update', { operation_id: 'same' })));
  expect(getSyncQueueItemSessionGeneration(checkIn)).toBe(4);
  expect(getSyncQueueItemSessionGeneration(row('create', { session_generation: '' }))).toBeNull();
});
