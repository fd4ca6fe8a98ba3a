/*
 * Checks that private content is mounted for a valid session alone, by changing the auth store
 * beneath a rendered boundary. PrivateScreen holds a draft, whose loss shows a remount, and files
 * its check in `checks`, which outlives the screen, so that a test can ask old screens too.
 * beforeEach signs in and renders; each test then changes a few fields.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { useState } from 'react';
import { Text } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import { type AuthFields, useAuthStore } from '@/store/authStore';
import { WorkerHistorySessionBoundary } from './WorkerHistorySessionBoundary';

/**
 * The name has to start with `mock`: Jest moves `jest.mock` above this line and refuses other
 * outside variables in its factory.
 */
const mockRouter = { canGoBack: jest.fn(), back: jest.fn(), replace: jest.fn() };
jest.mock('expo-router', () => ({
  // A getter, since the factory can run while the imports load, before `mockRouter` has its value.
  get router() {
    return mockRouter;
  },
}));

const metrics = { frame: { x: 0, y: 0, width: 360, height: 700 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const user = { id: 'ana', workerId: 'ana', companyId: 'casa', name: 'Ana', email: '', role: 'muncitor' };
/**
 * The top `workerId` is null here, and the session still counts; below, one that differs from the
 * user's does not.
 */
const signedIn: Partial<AuthFields> = {
  isAuthenticated: true,
  isLoading: false,
  needsReLogin: false,
  sessionToken: 'first',
  sessionGeneration: 1,
  workerId: null,
  user,
};
/**
 * `setState` merges, so whatever a test does not name stays as it was.
 */
const change = (session: Partial<AuthFields>) => act(() => useAuthStore.setState(session));

/** The checks of all private screens opened so far. */
const checks = new Set<() => boolean>();

function PrivateScreen() {
  const isCurrent = useWorkerPrivateSessionCurrent();
  // A render that gets the same function again adds nothing to the Set; the first test relies on
  // this when it expects a single check after several renders.
  checks.add(isCurrent);
  const [draft, setDraft] = useState('empty');
  return <Text onPress={() => setDraft('written')}>{`private, ${draft}`}</Text>;
}

beforeAll(() => Ionicons.loadFont());
beforeEach(() => {
  checks.clear();
  change(signedIn);
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <WorkerHistorySessionBoundary title="Documentele mele">
        <PrivateScreen />
      </WorkerHistorySessionBoundary>
    </SafeAreaProvider>,
  );
});

test.each<[string, Partial<AuthFields>]>([
  ['a new sign-in', { sessionGeneration: 2 }],
  ['another worker', { workerId: 'ion', user: { ...user, workerId: 'ion' } }],
])(
  '%s starts the private screen anew, and ends the steps of the old one; a renewed token does not',
  (_what, session) => {
    fireEvent.press(screen.getByText('private, empty'));
    change({ hasTrackingConsent: true, sessionToken: 'renewed' });
    expect(screen.getByText('private, written')).toBeTruthy();
    expect([...checks].map((isCurrent) => isCurrent())).toEqual([true]);
    change(session);
    expect(screen.getByText('private, empty')).toBeTruthy();
    // A Set keeps the order of insertion: the old screen's check first, then the new one's.
    expect([...checks].map((isCurrent) => isCurrent())).toEqual([false, true]);
    screen.unmount();
    expect([...checks].map((isCurrent) => isCurrent())).toEqual([false, false]);
  },
);

test.each<[string, Partial<AuthFields>]>([
  ['signed out', { isAuthenticated: false, sessionToken: null, user: null }],
  ['asked to sign in again', { needsReLogin: true }],
  ['of another identity than the session', { workerId: 'ion' }],
])('a worker who is %s sees the way to sign in and nothing private', (_who, session) => {
  change(session);
  expect(screen.queryByText(/private/)).toBeNull();
  fireEvent.press(screen.getByRole('button', { name: 'Autentificare' }));
  expect(mockRouter.replace).toHaveBeenLastCalledWith('/(auth)/login');
  expect([...checks].some((isCurrent) => isCurrent())).toBe(false);
});

test('while the session is restored, nobody is asked to sign in', () => {
  // The signed-in fields stay in place, yet the private screen must give way.
  change({ isLoading: true });
  expect(screen.getByLabelText('Se verifică accesul…')).toBeTruthy();
  expect(screen.queryByText(/private|Autentificare/)).toBeNull();
});
