/*
 * Follows the kiosk's return through the screens of its manager's account. A fake router writes
 * each move into one list, and the test sets the current route by hand. The steps build on each
 * other: the kiosk is noted as open, strayed from several times, and then left.
 */
import { act, render, screen, waitFor } from '@testing-library/react-native';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { isKioskOpen, noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { KioskReturn } from './KioskReturn';

jest.mock('./StartupBrandScreen', () => ({ StartupBrandScreen: () => null }));

/**
 * Emptied by splice(0) at each check, so that every expectation sees just the moves since the one
 * before.
 */
const steps: string[] = [];
/**
 * canGoBack answers true, so the branch for a kiosk opened directly by a link stays out of this
 * test.
 */
const mockRouter = {
  canDismiss: () => true,
  canGoBack: () => true,
  dismissAll: () => steps.push('empty the stack'),
  replace: (route: string) => steps.push(`open ${route}`),
  push: (route: string) => steps.push(`open ${route} above it`),
};
let mockSegments: string[] = [];
// Jest lifts this call above the constants. The getter and the function read them when they are
// used, by which time they are set, and the "mock" prefix is what Jest demands of such names.
jest.mock('expo-router', () => ({
  get router() {
    return mockRouter;
  },
  useSegments: () => mockSegments,
}));

/**
 * The segments are a plain variable that React does not watch, so a new route shows up through a
 * render.
 */
const go = (...segments: string[]) => {
  mockSegments = segments;
  screen.rerender(<KioskReturn />);
};

async function stayAt(segment: string): Promise<void> {
  go(segment);
  // The component has asked before, and has its answer first.
  await act(async () => void (await isKioskOpen()));
  expect(steps).toEqual([]);
}

test('from its manager’s account everything leads back to an open kiosk, until he has left it', async () => {
  await sessionStoreStarted();
  const manager = { id: 'elena', workerId: 'elena', companyId: 'firma' } as AuthUser;
  useAuthStore.setState({ isAuthenticated: true, user: manager, workerId: 'elena' });
  await noteKioskOpened();
  render(<KioskReturn />);
  go('(tabs)');
  await waitFor(() => expect(steps.splice(0)).toEqual(['open /kiosk above it']));
  go('kiosk');
  // Also what leads on by itself: a colleague's sign-in, or the manager's own choice.
  for (const astray of ['ore', 'magic-link', 'tracking-consent']) {
    // Each name differs from the one before, which makes the effect run again although the kiosk
    // has been astray all along.
    go(astray);
    await waitFor(() => expect(steps.splice(0)).toEqual(['empty the stack', 'open /']));
  }
  // What the kiosk itself opens stays.
  for (const shown of ['kiosk', 'attendance-review']) await stayAt(shown);

  // With the kiosk left, the tabs, which led back to it at the start, have to stay open.
  await act(noteKioskLeft);
  await stayAt('(tabs)');
});
