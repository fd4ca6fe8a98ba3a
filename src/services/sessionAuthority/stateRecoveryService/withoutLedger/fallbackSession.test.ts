/*
 * Checks which stored visits loadLocalFallbackSession hands back and how it fills their gaps. The
 * load helper sets the ledger switch, writes one record to key-value storage and reads it back for
 * worker 'ion', so a test states only what differs from a good visit.
 */
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { loadLocalFallbackSession } from './fallbackSession';

jest.mock('@/config/featureFlags', () => ({
  ...jest.requireActual('@/config/featureFlags'),
  isOfflineV2Enabled: jest.fn(),
}));

/**
 * Counts back from the current time; a negative number gives a moment ahead, so hoursAgo(-1) is
 * one hour in the future.
 */
const hoursAgo = (hours: number) => Math.round(clock.now() - hours * 3_600_000);
const checkInTime = hoursAgo(15);

async function load(changes: object, hasLedger = false) {
  jest.mocked(isOfflineV2Enabled).mockReturnValue(hasLedger);
  const record = { status: 'active', workerId: 'ion', projectId: 'bloc', checkInTime, ...changes };
  await keyValue.setItem('@active_work_session', JSON.stringify(record));
  return loadLocalFallbackSession('ion');
}

test('what a stored visit lacks is made up for, and a place that is none is left out', async () => {
  expect(await load({ lastLatitude: 91, lastLongitude: 26 })).toEqual({
    workerId: 'ion',
    projectId: 'bloc',
    projectName: '',
    checkInTime,
    date: toRomaniaDateKey(checkInTime),
    localEntryId: `local-${checkInTime}`,
  });
});

// Each row spoils one condition of a visit that would otherwise be shown; 16.02 hours is 72
// seconds past the sixteen.
test.each([
  ['beside the ledger', {}, true],
  ['of another worker', { workerId: 'andrei' }, false],
  ['that has ended', { status: 'completed' }, false],
  ['older than sixteen hours', { checkInTime: hoursAgo(16.02) }, false],
  ['from the future', { checkInTime: hoursAgo(-1) }, false],
])('a stored visit %s is not shown', async (_, changes, hasLedger) => {
  expect(await load(changes, hasLedger)).toBeNull();
});
