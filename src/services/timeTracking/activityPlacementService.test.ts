/*
 * Shows that a chosen placement reaches a second service instance through the key-value store, and
 * that a choice beats a read still under way.
 */
import { keyValue } from '#platform/keyValue';
import { ActivityPlacementService } from './activityPlacementService';

test('the worker’s choice is kept for the next start', async () => {
  const service = new ActivityPlacementService();
  expect(await service.getDeclaredPlacement()).toBe('trouser_pocket');
  expect(await service.setDeclaredPlacement(' Hand ')).toBe('hand');

  const restarted = new ActivityPlacementService();
  // The synchronous getter does not load anything, so the new instance answers its default until
  // an awaited call has read 'hand'.
  expect(restarted.getDeclaredPlacementSync()).toBe('trouser_pocket');
  expect(await restarted.getDeclaredPlacement()).toBe('hand');
  expect(await restarted.setDeclaredPlacement('pocket')).toBe('trouser_pocket');
});

test('a choice made while the stored one is read wins', async () => {
  await keyValue.setItem('@activity_declared_placement', 'belt');
  const service = new ActivityPlacementService();
  // Not awaited yet, so 'belt' is still being read when 'other' is chosen.
  const reading = service.getDeclaredPlacement();
  await service.setDeclaredPlacement('other');
  expect(await reading).toBe('other');
});
