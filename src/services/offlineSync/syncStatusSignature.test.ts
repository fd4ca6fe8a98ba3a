/*
 * Changes one field of a common status at a time and checks whether the render signature tells the
 * two apart.
 */
import { buildSyncStatusRenderSignature, didSyncStatusRenderStateChange } from './syncStatusSignature';

const budget = { sampledAt: 1, oldestPendingAgeMs: 1, gpsArchivePendingPoints: 1, warningCodes: ['b', 'a'] };
const status = { isOnline: true, pendingCount: 2, offlineCapacityBudget: budget as never };

// The invisible changes are a field without a reading, another order of the same codes, and NaN,
// which reads as 0 just like the absent count. An absent budget reads as null, which differs from
// a budget of zeros.
test.each<[string, object, boolean]>([
  [
    'a new recount of the same backlog',
    { offlineCapacityBudget: { ...budget, sampledAt: 2, warningCodes: ['a', 'b'] } },
    false,
  ],
  ['what other workers left on the phone', { foreignWorkerPreservedRowsCount: 3 }, false],
  ['a count that is no number', { failedCount: Number.NaN }, false],
  ['a deeper backlog', { offlineCapacityBudget: { ...budget, outboxDepth: 1 } }, true],
  ['another reason for the heartbeat', { heartbeatReason: 'moving' }, true],
  ['one more record that waits', { pendingCount: 3 }, true],
  ['a backlog that is no longer known', { offlineCapacityBudget: undefined }, true],
])('%s', (_change, changed, isVisible) => {
  expect(didSyncStatusRenderStateChange(status, { ...status, ...changed })).toBe(isVisible);
});

test('no status at all', () => {
  expect(buildSyncStatusRenderSignature(null)).toBe('null');
  expect(didSyncStatusRenderStateChange(null, undefined)).toBe(false);
});
