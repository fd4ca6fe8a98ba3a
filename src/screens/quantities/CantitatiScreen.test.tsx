import { act, configure, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { convex } from '@/services/foundation/convex';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { CantitatiScreen } from './CantitatiScreen';

jest.mock('expo-router', () => ({ router: { canGoBack: () => true, back: jest.fn() } }));
configure({ asyncUtilTimeout: 10_000 });

const SITES = ['Bloc', 'Școală'].map((name) => ({ _id: name, name, status: 'in_executie' }));
const RECORDED = { _id: '1', lineCode: '01', quantityDeltaMilli: 3000, dayKey: '2026-06-01', recordedByName: 'Dan' };
/** The questions for a site wait until the test lets them go. */
const gates = new Map(SITES.map(({ name }) => [name, gate()]));

function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { open, opened, isAsked: false };
}

async function answer(name: string, site: string) {
  if (!name.endsWith('listFieldLinesForSession')) return { page: [RECORDED] };
  gates.get(site)!.isAsked = true;
  await gates.get(site)!.opened;
  const line = { lineCode: '01', description: `Zid la ${site}`, chapterName: '', unit: 'mc', unitMultiplier: 1 };
  return { kind: 'ready', versionLabel: site, lines: [line] };
}

const become = (owner: typeof BOGDAN, role: string) =>
  act(async () => {
    signInAs(owner);
    useAuthStore.setState(({ user }) => ({ user: { ...user, role } as AuthState['user'] }));
  });

beforeEach(() => {
  jest.spyOn(convex, 'mutation').mockReturnValue(new Promise(() => undefined));
  jest.spyOn(convex, 'query').mockImplementation((name, args) => answer(name, String(args?.projectId)) as never);
  const bootstrap = { status: 'ok', projects: { rows: SITES } };
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    onUpdate: () => () => undefined,
    localQueryResult: () => bootstrap as never,
  });
});

test('lines are those of the chosen site, whichever answer comes last, and of the chief who is signed in', async () => {
  await showSignedIn(<CantitatiScreen />);
  screen.getByText('Cantitățile din deviz le trece șeful de șantier.');
  await become(BOGDAN, 'sef_santier');
  await waitFor(() => expect(gates.get('Bloc')!.isAsked).toBe(true));
  fireEvent.press(screen.getByRole('radio', { name: 'Șantierul Școală' }));
  await act(async () => gates.get('Școală')!.open());
  await screen.findByRole('button', { name: '01 Zid la Școală' });
  await act(async () => gates.get('Bloc')!.open());
  await press('01 Zid la Școală');
  expect(screen.queryByText('Zid la Bloc')).toBeNull();

  await become(CARMEN, 'sef_santier');
  expect(screen.queryByText('Zid la Școală')).toBeNull();
  await screen.findByText('01 · 3 mc · 01.06 · Dan');
});
