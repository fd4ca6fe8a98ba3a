/*
 * Checks that the idempotency key sent with a review carries the decision, followed by two short
 * base-36 parts, and that the intent id is that key with ":intent" added.
 */
import { singleCalls } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { reviewTask } from './reviewQueue';

test.each(['approved', 'rework_requested'] as const)('the key of a decision names it: %s', async (decision) => {
  const send = jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null as never);
  const session = { token: () => 'token' } as CapturedSession;
  const row = { taskId: 'zid', title: 'Zid', photoUrls: [], requiresPhoto: false, mutationToken: 'seen' };
  await reviewTask(session, row, decision, 'Bine.');
  const { idempotencyKey, intentId } = send.mock.lastCall![1] as Record<string, string>;
  expect(idempotencyKey).toMatch(new RegExp(`^phone-review-${decision}:[0-9a-z]+:[0-9a-z]{1,10}$`));
  expect(intentId).toBe(`${idempotencyKey}:intent`);
});
