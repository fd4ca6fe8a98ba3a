/*
 * Checks the one pending hand-off that the module holds: beginning, replacing and clearing it, and
 * what the listeners are told meanwhile. A table then compares open routes with the target they
 * should have reached.
 */
import {
  beginStartupHandoff,
  clearStartupHandoff,
  doesRouteTrailSatisfyStartupHandoff,
  getPendingStartupHandoff,
  type StartupTargetKind,
  subscribeStartupHandoff,
} from './startupHandoff';

// The pending hand-off is module state and would otherwise reach the next test.
afterEach(clearStartupHandoff);

test('one hand-off is pending at a time, and every change of it is told', () => {
  const told: (string | null)[] = [];
  // Subscribed first, so the second listener hears anything at all just because a failing one does
  // not stop the round.
  const stopThrowing = subscribeStartupHandoff(() => {
    throw new Error('a listener that fails');
  });
  const stop = subscribeStartupHandoff((pending) => told.push(pending?.targetRoute ?? null));

  const details = { reason: 'signed_out' };
  const first = beginStartupHandoff({ targetRoute: '/(auth)/login', details });
  // The details are copied when the hand-off begins, so this change must not show in it.
  details.reason = 'changed later';
  expect(first).toMatchObject({ targetKind: 'auth_login', details: { reason: 'signed_out' } });
  expect(first.id).toMatch(/^\d+-[a-z0-9]{1,6}$/);

  const second = beginStartupHandoff({ targetRoute: '/(tabs)' });
  expect(second.id).not.toBe(first.id);
  expect(getPendingStartupHandoff()).toBe(second);
  // The target is checked before anything changes: the pending hand-off stays, and no listener
  // hears of the attempt.
  expect(() => beginStartupHandoff({ targetRoute: '/ore' as never })).toThrow(
    'Unsupported startup handoff target: /ore',
  );
  expect(getPendingStartupHandoff()).toBe(second);

  clearStartupHandoff();
  // Clearing twice is told twice, hence the two nulls at the end. The hand-off begun after stop()
  // is missing from the list.
  clearStartupHandoff();
  stop();
  stopThrowing();
  beginStartupHandoff({ targetRoute: '/magic-link' });
  expect(told).toEqual(['/(auth)/login', '/(tabs)', null, null]);
});

// For tabs the first two routes decide, so a deeper one still counts. For the other targets the
// whole trail must be equal, so '__root>(auth)>login>more' has not reached the login.
test.each<[string, StartupTargetKind, boolean]>([
  ['__root>(tabs)>pontaj', 'tabs', true],
  ['__root>(tabs)', 'tabs', true],
  ['__root', 'tabs', false],
  ['__root>(auth)>login', 'auth_login', true],
  ['__root>(auth)>login>more', 'auth_login', false],
  ['__root>permissions-setup', 'permissions_setup', true],
  ['__root>tracking-consent', 'tracking_consent', true],
  ['__root>magic-link', 'tracking_consent', false],
  ['__root>magic-link', 'magic_link', true],
  ['__root>(tabs)', 'unknown' as never, false],
])('%s reaches %s: %s', (trail, targetKind, isReached) => {
  expect(doesRouteTrailSatisfyStartupHandoff(trail.split('>'), { targetKind })).toBe(isReached);
});
