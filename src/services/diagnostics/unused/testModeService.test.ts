/*
 * Checks the test mode service against the simulated phone: that the build decides whether events
 * play, how a conflict changes the stored queue, and how the log is limited, copied and saved.
 * Each test creates its own service, but the key-value store outlives an instance, so the queue is
 * removed before each test.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { TestModeService } from './testModeService';

const QUEUE_KEY = '@test_mode/offline_queue';
const itemOf = (version: unknown) => ({ id: `v${version}`, operation: 'update', data: {}, timestamp: 1, version });

// Development is the default for the tests; the first one switches to production before it creates
// its service.
beforeEach(async () => {
  phone.device.set({ environmentName: 'development' });
  await keyValue.removeItem(QUEUE_KEY);
});

test('a build for workers simulates nothing', async () => {
  phone.device.set({ environmentName: 'production' });
  const service = new TestModeService();
  const answers = [await service.simulateGeofenceEntry(), await service.simulateConflictServerNewer({}, {}, 1)];
  expect(answers).toEqual(['Not available in production', 'Not available in production']);
  expect(service.getActions()).toEqual([]);
  expect(await keyValue.getItem(QUEUE_KEY)).toBeNull();
});

test('the newer side wins, and the queue keeps what is at least as new', async () => {
  // The base version 3 makes the new item version 4. Item 3 is older and goes, item 5 stays, and
  // the last two are no valid items: one has its version as text, the other is null.
  await keyValue.setItem(QUEUE_KEY, JSON.stringify([itemOf(3), itemOf(5), itemOf('6'), null]));
  const service = new TestModeService();
  const answer = await service.simulateConflictServerNewer({ a: 1, b: 1 }, { b: 2 }, 3);
  expect(answer).toMatchObject({ winner: 'server', mergedData: { a: 1, b: 2 } });
  // The queued data is the winner's own, without a from the merge.
  expect(await service.getQueue()).toEqual([itemOf(5), expect.objectContaining({ data: { b: 2 }, version: 4 })]);

  await keyValue.setItem(QUEUE_KEY, '{broken');
  // Unreadable text counts as an empty queue, and without a base version the new item gets 1 + 1 =
  // 2.
  expect(await service.simulateConflictLocalNewer({ b: 1 }, { b: 2 })).toMatchObject({
    mergedData: { b: 1 },
    queue: [{ data: { b: 1 }, version: 2 }],
  });
});

test('the log keeps the newest 50, is told as a copy, and goes with a reset', async () => {
  const service = new TestModeService();
  const told: number[] = [];
  // splice empties the log that the listener receives. The service can still reach 50 entries
  // because that log is a copy.
  service.subscribe((state) => told.push(state.actionsLog.splice(0).length));
  for (let count = 0; count < 51; count += 1) service.logAction('tap', count);
  // The results run from 0 to 50, which makes 51 entries. The oldest, 0, drops out and 50 stands
  // first.
  expect(service.getActionsByType('tap').map(({ result }) => result)).toEqual(
    Array.from({ length: 50 }, (_, index) => 50 - index),
  );
  await service.persist();
  const next = new TestModeService();
  await next.init();
  expect(next.getActions()).toHaveLength(50);
  await service.reset();
  expect(told.at(-1)).toBe(0);
  await next.init();
  expect(next.getState()).toEqual({ isEnabled: false, actionsLog: [] });
});
