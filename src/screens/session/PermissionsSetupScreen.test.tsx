/*
 * Renders the permissions page for a signed-in worker and checks three things: the warning about
 * an unfinished visit, the reminder planned when the phone is put away, and whether the worker may
 * continue. The permission hook is replaced by an object that each test fills before rendering,
 * while attendance settings, time and evidence are set through spies. The tests then look at what
 * the worker reads or at the notifications the simulated phone has scheduled.
 */
import { HOUR, MORNING, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { act, screen, waitFor } from '@testing-library/react-native';
import { showSignedIn } from '@/components/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import * as evidence from '@/services/evidence/criticalAttendanceEvidence';
import { BOGDAN } from '@/services/notifications/testing';
import { PERMISSION_DESCRIPTIONS } from '@/services/workerSession/permissionState';
import { useAuthStore } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { PermissionsSetupScreen } from './PermissionsSetupScreen';

/**
 * Jest moves `jest.mock` calls to the top of the file and lets their factories use outer variables
 * only if the name starts with "mock". The hook reads the variable when called, so assigning it
 * before rendering is enough.
 */
let mockPhone: object;
jest.mock('@/hooks/usePermissions', () => ({ usePermissions: () => mockPhone }));
jest.mock('expo-router', () => ({ router: { canGoBack: () => false }, Redirect: 'Redirect' }));

// Gives the spied services their own functions back. Values written to `mockPhone` or the auth
// store are not undone by this.
afterEach(() => jest.restoreAllMocks());

const NOON = MORNING + 6 * HOUR;
/**
 * Offsets are hours from noon. (-4, 4) surrounds the mocked time, while (-10, -2) ended two hours
 * before it.
 */
const publishedHours = (from: number, to: number) => ({
  ...workerConfiguration([{ from: NOON + from * HOUR, to: NOON + to * HOUR }]).privacyPolicy,
  ...BOGDAN,
});

test.each([
  ['denied', 1],
  ['granted', 0],
])('with permissions %s a worker on shift reads %i times that his visit is unfinished', async (status, warnings) => {
  // The same evidence is used in both cases, so only the permissions decide whether the banner
  // shows.
  const found = { criticalAttendanceEvidence: true, criticalAttendanceScopeMismatch: false, activeSession: true };
  jest
    .spyOn(evidence, 'resolveCriticalAttendanceEvidence')
    .mockResolvedValue({ ...found, nativeMaterializationState: 'unknown' });
  const permissions = Object.fromEntries(Object.keys(PERMISSION_DESCRIPTIONS).map((key) => [key, status]));
  mockPhone = { permissions, criticalGranted: status === 'granted', isLoading: false, verificationFailed: false };
  await showSignedIn(<PermissionsSetupScreen />);
  await screen.findByRole('button', { name: 'Continuă', disabled: false });
  expect(screen.queryAllByText(/^Pontajul tău nefinalizat/)).toHaveLength(warnings);
});

// The first case gets one reminder; each of the others changes one thing that should bring the
// count to zero.
test.each([
  ['with permissions denied', 'denied', {}, true, 1],
  ['in the evening', 'denied', { privacyPolicy: publishedHours(-10, -2) }, true, 0],
  ['with permissions granted', 'granted', {}, true, 0],
  ['and may be clocked in only by others', 'denied', { mode: 'manual', canSelfClock: false }, true, 0],
  ['and has withdrawn his agreement', 'denied', {}, false, 0],
])(
  'whoever puts the phone away %s has his reminders, until he is back',
  async (_, status, config, agrees, reminders) => {
    const known = { ...pontajModeService.getConfig(), privacyPolicy: publishedHours(-4, 4) };
    // `config` is spread after `known`, so a case may replace the hours or the mode. Hydration
    // comes last and stays resolved in all cases.
    const settings = { ...known, ...config, runtimeConfigHydration: 'resolved' } as const;
    jest.spyOn(pontajModeService, 'getConfig').mockReturnValue(settings as never);
    jest.spyOn(officeTime, 'now').mockReturnValue(NOON as never);
    // Without agreement the second field becomes null, not false.
    useAuthStore.setState({ hasTrackingConsent: agrees, trackingConsentAccepted: agrees || null });
    phone.permissions.set('notifications', 'granted');
    phone.application.setState('active');
    const permissions = Object.fromEntries(Object.keys(PERMISSION_DESCRIPTIONS).map((key) => [key, status]));
    mockPhone = { permissions, criticalGranted: status === 'granted', isLoading: false, verificationFailed: false };
    await showSignedIn(<PermissionsSetupScreen />);
    // A function, because the schedule has to be read afresh before and after the return.
    const planned = () => phone.notifications.state().scheduled.map(({ content }) => content.title);
    await act(async () => phone.application.setState('background'));
    // Comparing whole lists checks count and title together: 0 expects an empty list, 1 expects
    // exactly one entry.
    expect(planned()).toEqual(Array(reminders).fill('Orvanta are nevoie de tine'));
    phone.application.setState('active');
    // The reminder is removed some time after the return to the foreground, so the check is
    // repeated until the list is empty.
    await waitFor(() => expect(planned()).toEqual([]));
  },
);

// Critical permissions are missing in all three cases. By hand, a refused location is an answer
// and opens the way, while an undetermined one does not; in automatic mode a refusal keeps it
// shut.
test.each([
  ['by hand, and has refused everything, goes on', 'manual', 'denied', 1],
  ['by hand is asked first where he is', 'manual', 'undetermined', 0],
  ['automatically needs what he has refused', 'full_auto', 'denied', 0],
] as const)('whoever records %s', async (_, mode, status, ways) => {
  const settings = { ...pontajModeService.getConfig(), mode, canSelfClock: true, runtimeConfigHydration: 'resolved' };
  jest.spyOn(pontajModeService, 'getConfig').mockReturnValue(settings as never);
  useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true });
  const permissions = Object.fromEntries(Object.keys(PERMISSION_DESCRIPTIONS).map((key) => [key, status]));
  mockPhone = { permissions, criticalGranted: false, isLoading: false, verificationFailed: false };
  await showSignedIn(<PermissionsSetupScreen />);
  // Lets pending promises and effects settle, so that a missing button is not counted merely
  // because the page was still loading.
  await act(async () => undefined);
  expect(screen.queryAllByRole('button', { name: 'Continuă' })).toHaveLength(ways);
});
