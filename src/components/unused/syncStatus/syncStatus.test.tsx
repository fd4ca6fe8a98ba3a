/*
 * Checks the texts of the bar and the banner as pure functions first, then both components against
 * the real offline service and auth store. The tables feed one status to both functions, which
 * shows where the two differ. The component tests change the service's shared status object and
 * notify its listeners. What one test leaves there is still in place for the next, so their order
 * matters.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';
import { offlineSyncService, type SyncStatus } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';
import { SyncStatusBanner, SyncStatusBar } from '.';
import { sanitizeErrorMessage, syncBannerState } from './bannerState';
import { syncBarState } from './barState';

// Jest lifts this above the imports, so the bar gets the fake router when it loads.
jest.mock('expo-router', () => ({ router: { push: jest.fn() } }));

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const NOW = 1_780_000_000_000;

/**
 * Joins what the two functions read, so that one object can be handed to both.
 */
type Status = Parameters<typeof syncBannerState>[0] & Parameters<typeof syncBarState>[0];
/**
 * The quiet starting point: unchanged, it gives no bar and a green banner. Each row below
 * overrides only the fields it is about.
 */
const WELL: Status = {
  isOnline: true,
  failedCount: 0,
  pendingCount: 0,
  activitySamplesPending: 0,
  lastSyncAt: new Date(NOW),
  offlineV2NeedsReviewCount: 0,
};

beforeAll(() => Ionicons.loadFont());
// Holds the clock at NOW, so ages and remaining times come out exact although neither function is
// handed a time.
beforeEach(() => jest.useFakeTimers({ now: NOW }));
afterEach(() => jest.useRealTimers());

// Bar and banner are written as tone and text in one string, and null stands for no bar. The rows
// with a review fix the order inside the bar: a session that ends within 12 hours comes before the
// review, while one with 3 days left comes after it.
test.each<[Partial<Status>, expiresIn: number | null, bar: string | null, banner: string]>([
  [{}, null, null, 'green Sincronizat'],
  [{ failedCount: 3 }, null, null, 'red 3 erori de sincronizare'],
  [{ pendingCount: 1, activitySamplesPending: 2 }, null, null, 'amber Se sincronizează 3 elemente...'],
  [{ lastSyncAt: new Date(NOW - 1.5 * HOUR) }, null, null, 'amber Ultima sincronizare: acum 1 oră'],
  [{ lastSyncAt: new Date(NOW - 49 * HOUR) }, null, null, 'red Ultima sincronizare: acum 2 zile'],
  [{ isOnline: false }, null, 'ink Fără internet', 'ink Fără internet — pontajul tău e salvat pe telefon'],
  [
    { isOnline: false },
    36 * HOUR,
    'amber Sesiunea expira in 2 zile. Conecteaza-te la internet',
    'amber Sesiunea expiră în 2 zile - conectați-vă la internet',
  ],
  [
    { isOnline: false },
    12 * HOUR,
    'red Sesiunea expira in 1 zi. Conecteaza-te la internet',
    'red Conectează-te la internet ca să te reconectezi',
  ],
  [{}, 3 * DAY, 'amber Sesiunea expira in 3 zile', 'green Sincronizat'],
  [{ offlineV2NeedsReviewCount: 1 }, 12 * HOUR, 'red Te deconectezi azi — reconectează-te acum', 'green Sincronizat'],
  [{ offlineV2NeedsReviewCount: 1 }, 3 * DAY, 'amber Pontaj necesită verificare', 'green Sincronizat'],
  [
    { isOnline: false, offlineV2NeedsReviewCount: 2 },
    null,
    'amber 2 pontaje necesită verificare',
    'ink Fără internet — pontajul tău e salvat pe telefon',
  ],
])('with %j, and a session that ends in %p ms', (change, expiresIn, bar, banner) => {
  // Null stays null and means an unknown end; a number becomes a moment that many milliseconds
  // after NOW.
  const expiresAt = expiresIn && NOW + expiresIn;
  const status = { ...WELL, ...change };
  const shown = syncBarState(status, expiresAt);
  expect(shown && `${shown.tone} ${shown.text}`).toBe(bar);
  const { tone, message } = syncBannerState(status, expiresAt);
  expect(`${tone} ${message}`).toBe(banner);
});

// The fourth message is short and starts with a capital, so it would be kept as it is if the
// server check didn't come first. The last one has 55 characters and a small first letter, which
// puts it over the limit of 50.
test.each([
  ['', null],
  ['Request timeout', 'Problemă de conexiune'],
  ['Convex: timeout', 'Nu ne putem conecta — încearcă din nou'],
  ['Sună la 0722123456', 'Nu ne putem conecta — încearcă din nou'],
  ['Șantierul este închis', 'Șantierul este închis'],
  ['nu merge', 'nu merge'],
  ['the local queue refused an operation of this worker now', 'Nu am putut trimite datele'],
])('the failure "%s" reads "%s"', (message, shown) => {
  expect(sanitizeErrorMessage(message)).toBe(shown);
});

/**
 * Writes into the live status object and then notifies, inside act so that mounted components have
 * rendered the change before the next line.
 */
const announce = (change: Partial<SyncStatus>) =>
  act(() => {
    Object.assign(offlineSyncService.status, change);
    offlineSyncService.notifyListeners();
  });

test('the bar renews a session that ends today, lists what failed, and says that it covers the screen', async () => {
  const refreshSession = jest.fn(async () => false);
  act(() => useAuthStore.setState({ sessionExpiresAt: NOW + HOUR, refreshSession }));
  const failed = { id: 'f1', table: 'time_entries', operation: 'insert', error: 'Refuzat', retries: 2, data: {} };
  // The first read brings one item and later ones reject. The second press on the details only
  // closes the panel, so the rejection meets the third press.
  jest.spyOn(offlineSyncService, 'getFailedItems').mockResolvedValueOnce([failed]).mockRejectedValue(new Error());

  announce({ isOnline: true, failedCount: 1 });
  render(<SyncStatusBar />);
  // An hour before the end the session state is critical, and its id is what the slot reports.
  expect(routeVisibilityService.getSnapshot()).toMatchObject({ bannerId: 'sync_status_session_expiry_critical' });
  fireEvent.press(screen.getByText('Apasă pentru reînnoire'));
  expect(refreshSession).toHaveBeenCalledTimes(1);

  const details = () => fireEvent.press(screen.getByText('Detalii'));
  // Awaiting act lets the promise of the read settle, so the panel is there when the texts are
  // looked up.
  await act(details);
  for (const text of ['time_entries', 'Protejat', 'Refuzat', 'Reîncercări: 2'])
    expect(screen.getByText(text)).toBeTruthy();
  await act(details);
  expect(screen.queryByTestId('sync-status-details')).toBeNull();
  await act(details);
  expect(screen.getByText('Nicio eroare de afișat')).toBeTruthy();

  // The failed count is still 1 and the session still critical: only the hint goes, because
  // nothing can be pressed during a sync.
  announce({ isSyncing: true });
  expect(screen.queryByText('Apasă pentru reînnoire')).toBeNull();
  // With internet, no session end and no reviews there is no state left. The component is still
  // mounted, so the last check shows that the slot is freed by the null id and not by unmounting.
  act(() => useAuthStore.setState({ sessionExpiresAt: null }));
  expect(screen.queryByTestId('sync-status-bar')).toBeNull();
  expect(routeVisibilityService.getSnapshot()).toMatchObject({ bannerId: null });
});

test('the banner sends again what failed, or else what waits', async () => {
  const retry = jest.spyOn(offlineSyncService, 'retryFailed').mockResolvedValue(undefined as never);
  const force = jest.spyOn(offlineSyncService, 'forceSync').mockResolvedValue(undefined as never);
  const onRetrySuccess = jest.fn();
  // Has to reset isSyncing, which the test before left on: a syncing banner is disabled and shows
  // no retry line.
  announce({ isOnline: true, isSyncing: false, failedCount: 2, lastError: 'fetch failed' });
  render(<SyncStatusBanner onRetrySuccess={onRetrySuccess} />);
  expect(screen.getByText('Problemă de conexiune')).toBeTruthy();
  await act(() => fireEvent.press(screen.getByText('Reîncearcă →')));
  // One retry, no forced sync and one callback. After the second press below only the middle
  // number rises, since a forced sync doesn't report back.
  expect([retry, force, onRetrySuccess].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 1]);

  announce({ failedCount: 0, pendingCount: 1 });
  await act(() => fireEvent.press(screen.getByRole('button')));
  expect([retry, force, onRetrySuccess].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 1]);
  // The last error is still set, yet the card goes: whether the banner is calm doesn't depend on
  // it.
  announce({ pendingCount: 0 });
  expect(screen.queryByRole('button')).toBeNull();
});
