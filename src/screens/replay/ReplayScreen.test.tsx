/*
 * Checks the replay screen through a mounted session and a stubbed sample database, then the pure
 * rules by themselves. The screen tests hold back or reject reads to fix the order in which
 * answers arrive. The last test follows a handful of samples through grouping, the activity bar
 * and the projection.
 */
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { type LocationSample, offlineDb } from '@/database/asyncStorageDb';
import { useAuthStore } from '@/store/authStore';
import { ReplayScreen } from './ReplayScreen';
import { barOf, groupIntoDays, projectTrail } from './replayRules';

jest.mock('expo-router', () => ({ router: {} }));

/**
 * The time is also the id, so samples of one test need different times. The cast lets a test leave
 * out the fields it does not care about.
 */
const sample = (time: string, fields: Partial<LocationSample> = {}) =>
  ({ id: time, timestamp: Date.parse(time), ...fields }) as LocationSample;
/**
 * Builds on the signed-in user, so showSignedIn has to come first. It gives the manager role along
 * with the worker.
 */
const handTo = (workerId: string) =>
  act(async () =>
    useAuthStore.setState({ workerId, user: { ...useAuthStore.getState().user!, role: 'manager', workerId } }),
  );

test('only managers see recordings, and the next one never the last one’s, however late they are read', async () => {
  // Each read stays pending until the test answers it under its worker's name, which is how a late
  // answer is staged.
  const answers = new Map<string | undefined, (samples: LocationSample[]) => void>();
  jest.spyOn(offlineDb, 'initialize').mockResolvedValue();
  jest
    .spyOn(offlineDb, 'getLocationSamplesByDateRange')
    .mockImplementation((_from, _to, workerId) => new Promise((answer) => answers.set(workerId, answer)));
  const answer = (workerId: string, samples: LocationSample[]) => act(async () => answers.get(workerId)!(samples));
  // This activity has no look of its own, so the detail has to show its raw name.
  const day = [sample('2026-06-10T08:00Z', { activity_type: 'stairs_up' })];
  await showSignedIn(<ReplayScreen />);
  expect(screen.getByText('Ecran intern')).toBeTruthy();

  await handTo('elena');
  await answer('elena', day);
  await press(/10 iunie/);
  expect(screen.getByText('stairs_up')).toBeTruthy();

  // Two reads are now open. The later worker is answered first, with nothing, and the day of the
  // earlier one arrives after it and must not appear.
  await handTo('maria');
  await handTo('ana');
  await answer('ana', []);
  await answer('maria', day);
  expect(screen.getByText('Nu există înregistrări')).toBeTruthy();
});

test('recordings that cannot be read are not called none, and are read again at a press', async () => {
  jest.spyOn(offlineDb, 'initialize').mockResolvedValue();
  const read = jest.spyOn(offlineDb, 'getLocationSamplesByDateRange').mockRejectedValueOnce(new Error('full'));
  await showSignedIn(<ReplayScreen />);
  await handTo('elena');
  expect(screen.getByText('Înregistrările nu pot fi citite acum.')).toBeTruthy();
  expect(screen.queryByText('Nu există înregistrări')).toBeNull();

  // Has to be queued before the press: the rejection was for one call, and a spy with nothing
  // queued calls the real method.
  read.mockResolvedValueOnce([]);
  await press('Încearcă din nou');
  expect(screen.getByText('Nu există înregistrări')).toBeTruthy();
});

test('days are those of Romania, with the last sample’s steps and no distance across a missing position', () => {
  const at = (latitude: number) => ({ latitude, longitude: 26, cumulative_steps: 40 });
  // Romania is three hours ahead of UTC in June, so 20:30Z is still 23:30 on the 10th, while
  // 21:30Z is 00:30 on the 11th.
  const days = groupIntoDays([
    sample('2026-06-10T18:00Z', at(44)),
    sample('2026-06-10T19:00Z'),
    sample('2026-06-10T20:00Z', at(44.01)),
    sample('2026-06-10T20:30Z', at(44.011)),
    sample('2026-06-10T21:30Z'),
  ]);
  // From 18:00 to 20:30 is 150 minutes. The 0.001 degrees between the last two positions are about
  // 111 metres, while the larger step across the sample without a position adds nothing.
  expect(days).toMatchObject([
    { date: '2026-06-11', stats: { duration: 0, totalSteps: 0 } },
    { date: '2026-06-10', stats: { duration: 150, totalSteps: 40, totalDistance: 111 } },
  ]);
  expect(barOf(days[1]!)).toEqual([{ activity: 'unknown', percent: 100 }]);
  // All longitudes are equal, so x stays at the margin of 20. The latitudes span 0.011 degrees
  // over 180 units: the middle one is 0.001 from the north, which gives 20 + 16.4, rounded to 36.
  expect(projectTrail(days[1]!.samples, 300).map(({ x, y }) => [x, Math.round(y)])).toEqual([
    [20, 200],
    [20, 36],
    [20, 20],
  ]);
});
