import { act, screen, waitFor } from '@testing-library/react-native';
import { router, useLocalSearchParams } from 'expo-router';
import { Text } from 'react-native';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { automationSimulationService } from '@/services/qa/automation';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { AutomationActionRouteScreen } from './AutomationActionRouteScreen';
import { AutomationSimulationBanner } from './AutomationSimulationBanner';
import { AutomationStatusScreen } from './AutomationStatusScreen';
import { buildAutomationDeepLink } from './automationLink';

jest.mock('expo-router', () => ({ router: { replace: jest.fn() }, useLocalSearchParams: jest.fn() }));

const HARNESS = 'EXPO_PUBLIC_AUTOMATION_HARNESS';
const PRESET = 'PREFIELD-ENTRY-BASE';
const openedWith = (params: object) => jest.mocked(useLocalSearchParams).mockReturnValue(params as never);
const become = (role: string) =>
  act(() => useAuthStore.setState(({ user }) => ({ user: { ...user, role } as AuthState['user'] })));
const moved = () => jest.mocked(router.replace).mock.calls.map(([route]) => route);

beforeEach(async () => {
  process.env[HARNESS] = 'on';
  await automationSimulationService.reset();
  jest.mocked(router.replace).mockClear();
});
afterAll(() => delete process.env[HARNESS]);

test('a link is put together again from what the route was given', () => {
  const params = { action: ['run', 'x'], preset: ['A B', 'C'], runId: ' ', note: 'a&b' };
  expect(buildAutomationDeepLink(params.action, params)).toBe('kestrane://automation/run?preset=A+B&note=a%26b');
  expect([buildAutomationDeepLink('a/b', {}), buildAutomationDeepLink(' ', params)]).toEqual([
    'kestrane://automation/a%2Fb',
    null,
  ]);
});

test('a link starts a run only once somebody of the technical team has opened it', async () => {
  openedWith({ action: 'run', preset: PRESET, runId: 'abc' });
  await showSignedIn(<AutomationActionRouteScreen />);
  expect(screen.getByText('Ecran intern')).toBeTruthy();
  expect((await automationSimulationService.getSnapshot()).activeRun).toBeNull();

  become('manager');
  await waitFor(() => expect(moved()).toEqual(['/automation-status?runId=abc']));
  expect((await automationSimulationService.getSnapshot()).activeRun?.runId).toBe('abc');
});

test.each([
  ['without a preset', { action: 'run', runId: 'abc' }, '/automation-status?runId=abc'],
  ['without an action', {}, '/automation-status'],
])('a link %s changes nothing and leads to the status', async (_, params, route) => {
  openedWith(params);
  await showSignedIn(<AutomationActionRouteScreen />);
  become('admin');
  await waitFor(() => expect(moved()).toEqual([route]));
  expect((await automationSimulationService.getSnapshot()).activeRun).toBeNull();
});

test('a run is marked above every screen until the status screen ends it', async () => {
  openedWith({ runId: 'abc' });
  await automationSimulationService.activatePreset(PRESET, 'abc');
  await showSignedIn(
    <AutomationSimulationBanner>
      <Text>page</Text>
      <AutomationStatusScreen />
    </AutomationSimulationBanner>,
  );
  become('manager');
  const value = async (id: string) => (await screen.findByTestId(`automation-simulation-${id}`)).props.children;
  await waitFor(async () => expect(await value('expected-surface')).toBe('pontaj'));
  expect([await value('preset'), await value('run'), await value('capabilities')]).toEqual([
    PRESET,
    'abc',
    'location, dwell, status',
  ]);

  await press('Reset preset');
  await waitUntilGone(() => screen.queryAllByTestId('automation-simulation-banner'));
  expect(await value('run-id')).toBe('none');
  expect(screen.getByText('page')).toBeTruthy();
});
