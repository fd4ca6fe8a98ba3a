/*
 * Checks when the location button of the map placeholder can be pressed, and where it leads. Each
 * test renders `MapHero` from a partial state cast to the full type, so a field that this path
 * newly reads must be added here by hand.
 */
import { screen as shown } from '@testing-library/react-native';
import { router } from 'expo-router';
import { press, showSignedIn } from '@/components/testing';
import type { PontajScreenState } from '../state/usePontajScreen';
import { MapHero } from './MapHero';

jest.mock('expo-router', () => ({ router: { push: jest.fn() } }));

test('nobody is sent to the settings while his state is still being read', async () => {
  const view = { placeholderKind: 'permission', position: null, pause: null };
  await showSignedIn(
    <MapHero screen={{ view, mode: 'manual', isCheckedIn: false, canStart: false } as PontajScreenState} />,
  );
  expect(shown.getByRole('button', { name: 'Activează locația' })).toBeDisabled();
});

test('whoever is at work by hand can follow the advice to allow his location', async () => {
  // No `mode` is needed here, because `MapHero` leaves out the mode chip for a checked-in worker.
  const view = { placeholderKind: 'permission', position: null, pause: null };
  await showSignedIn(<MapHero screen={{ view, isCheckedIn: true, canStart: false } as PontajScreenState} />);
  expect(shown.getByRole('button', { name: 'Activează locația' })).toBeEnabled();
  await press('Activează locația');
  expect(router.push).toHaveBeenCalledWith('/permissions-setup');
});
