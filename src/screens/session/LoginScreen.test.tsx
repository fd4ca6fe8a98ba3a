/*
 * Checks when the login screen leads on to the start page and when it stays. Each test writes a
 * session into the shared auth store, renders the screen, then changes the store as a renewal or a
 * login would and watches the mocked router.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react-native';
import { Phone } from '@/components/testing';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { LoginScreen } from './LoginScreen';

const mockReplace = jest.fn();
// The arrow around mockReplace reads it only when a route is replaced, since jest lifts this mock
// above the constants of the file.
jest.mock('expo-router', () => ({
  router: { replace: (route: string) => mockReplace(route) },
  // No navigator runs here, so focus is taken as given: a plain effect that runs again whenever
  // the callback changes.
  useFocusEffect: (effect: () => void) => jest.requireActual('react').useEffect(effect, [effect]),
  useLocalSearchParams: () => ({}),
}));

const ana = {
  isAuthenticated: true,
  isLoading: false,
  needsReLogin: false,
  sessionToken: 'token',
  sessionGeneration: 1,
  workerId: 'ana',
  user: { id: 'ana', workerId: 'ana', companyId: 'firma', name: 'Ana' } as AuthUser,
};
const wayOn = () => screen.queryByTestId('login-continue-btn');

beforeEach(() => mockReplace.mockClear());

test('the form goes as soon as the session of whoever was sent to it is good again', async () => {
  useAuthStore.setState({ ...ana, needsReLogin: true });
  render(<LoginScreen />, { wrapper: Phone });
  expect(screen.getByText('Sesiunea a expirat. Autentifică-te din nou.')).toBeTruthy();
  // Losing needsReLogin has to change the sign-in key from the one noted at mount; that difference
  // is what leads on.
  act(() => useAuthStore.setState({ needsReLogin: false, sessionToken: 'renewed' }));
  await waitFor(() => expect(mockReplace).toHaveBeenCalledWith('/'));
  expect(screen.queryByTestId('login-screen')).toBeNull();
});

test('a dismissed worker reads that his account is off, not that he can sign in again', () => {
  useAuthStore.setState({ ...ana, isAuthenticated: false, user: null, workerId: null, needsReLogin: true });
  useAuthStore.setState({ isDismissed: true });
  render(<LoginScreen />, { wrapper: Phone });
  expect(screen.getByRole('alert')).toHaveTextContent(/^Contul tău e dezactivat\./);
});

test('whoever comes with a session, also at a start, can go on with it or sign in to another account', async () => {
  // Starts with the session still loading, so the sign-in that appears next counts as the one he
  // came with.
  useAuthStore.setState({ ...ana, isAuthenticated: false, isLoading: true, user: null, workerId: null });
  let answer = () => {};
  const login = async () => {
    // Holds the login open until answer() is called, which lets the test look at the busy button
    // in between.
    await new Promise<void>((resolve) => (answer = resolve));
    useAuthStore.setState({ ...ana, sessionGeneration: 2 });
  };
  render(<LoginScreen />, { wrapper: Phone });
  act(() => useAuthStore.setState({ ...ana, login }));
  // A renewed token within the same generation is no new sign-in, so the screen must stay and keep
  // offering the way on.
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  expect(wayOn()).toBeTruthy();
  expect(mockReplace).not.toHaveBeenCalled();

  fireEvent.changeText(screen.getByTestId('email-input'), 'ana@firma.ro');
  fireEvent.changeText(screen.getByTestId('password-input'), 'parola');
  fireEvent.press(screen.getByTestId('login-btn'));
  // While busy the visible label is empty, yet the button keeps its accessible name.
  expect(screen.getByRole('button', { name: 'Conectare', busy: true })).not.toHaveTextContent('Conectare');
  answer();
  await waitFor(() => expect(mockReplace).toHaveBeenCalledWith('/'));
});
