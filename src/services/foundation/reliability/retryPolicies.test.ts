/*
 * Checks which policy and flow a type resolves to, and the exact message for each kind of unsound
 * flow.
 */
import { getFallbackGraph, getRetryPolicy, validateFallbackFlow } from './retryPolicies';

test('types without a policy of their own take the default one and the sync flow', () => {
  const usual = { maxAttempts: 3, baseDelayMs: 750, maxDelayMs: 10000, jitterMs: 250 };
  // "constructor" is inherited by every plain object, so it would find a function if the lookup
  // did not ask for own keys.
  expect([undefined, 'tracking_health', 'constructor'].map(getRetryPolicy)).toEqual([usual, usual, usual]);
  expect(getRetryPolicy('checkout').maxAttempts).toBe(5);
  expect(getFallbackGraph('location_fix')[0]!.actionKey).toBe('foreground_sync');
});

/**
 * The key defaults to the id, so steps differ unless a case repeats a key on purpose.
 */
const step = (id: string, actionKey = id) => ({ id, actionKey });

test.each([
  [[], 'Fallback flow "demo" is empty.'],
  [['A', 'B', 'C', 'D', 'E'].map((id) => step(id)), 'Fallback flow "demo" exceeds max depth 4.'],
  [[step('A'), step('C')], 'Fallback flow "demo" has invalid step order at index 1: expected B, got C.'],
  [[step('A'), step('B', 'x'), step('C', 'x')], 'Fallback flow "demo" contains duplicate actionKey x.'],
])('an unsound flow is refused: %#', (steps, message) => {
  expect(() => validateFallbackFlow('demo', steps)).toThrow(message);
});
