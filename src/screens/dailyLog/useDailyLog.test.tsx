/*
 * Renders the hook over three mocked sites and follows which one a new entry is about as the
 * worker taps, changes his workplace and reaches the next day. The steps build on each other: each
 * starts from the choice and the workplace that the step before it left.
 */
import { phone } from '@simulator/testing/phone';
import { act, renderHook } from '@testing-library/react-native';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useDailyLog } from './useDailyLog';

jest.mock('expo-router', () => ({ useIsFocused: () => true }));
jest.mock('@/hooks/useOfflineData/useOfflineDailyLogs', () => ({ useOfflineDailyLogs: () => ({}) }));
// The order matters: bloc is first, so it is the answer when nothing is chosen and he works
// nowhere.
jest.mock('@/hooks/sites/useOwnSites', () => ({
  useOwnSites: () => ({
    sites: ['bloc', 'casa', 'hala'].map((id) => ({ _id: id, name: id })),
    ...{ state: 'ready', server: {} },
  }),
}));
/**
 * Jest lifts the mock factories above the imports and lets them use an outer variable only if its
 * name begins with mock.
 */
let mockWorksAt: string | null | undefined;
jest.mock('@/hooks/useCurrentShiftProjectId', () => ({ useCurrentShiftProjectId: () => mockWorksAt }));

beforeAll(async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
});

test('an entry is about the site that he chose that day, until he comes to work at another one', async () => {
  mockWorksAt = undefined;
  const { result, rerender } = renderHook(useDailyLog);
  const siteAt = async (worksAt: string | null) => {
    mockWorksAt = worksAt;
    await act(async () => rerender({}));
    return result.current.todaysSite;
  };
  const choose = (id: string) => act(async () => result.current.selectLocation(id));
  await choose('casa');
  // He was faster than his phone, which reads only now where he works.
  expect(await siteAt('hala')).toBe('casa');
  await choose('bloc');
  // His workplace is hala already, so the first step changes nothing and bloc stays; the move to
  // casa drops it.
  expect([await siteAt('hala'), await siteAt('casa')]).toEqual(['bloc', 'casa']);
  await choose('hala');
  expect(await siteAt('casa')).toBe('hala');
  // Back there he has chosen none.
  expect([await siteAt('bloc'), await siteAt('casa')]).toEqual(['bloc', 'casa']);
  await choose('hala');
  await act(() => phone.time.advance(24 * 3_600_000));
  // A day later the choice of hala is gone, so his workplace counts, and without a workplace the
  // first site.
  expect([await siteAt('casa'), await siteAt(null)]).toEqual(['casa', 'bloc']);
});
