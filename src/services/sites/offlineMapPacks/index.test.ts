/*
 * Runs the pack sync against the simulated phone, with the tile service's answer mocked. Before
 * each test the network, battery and service are set to values that permit a download and the
 * packs left by the previous test are deleted, so a test changes only what it is about.
 */
import { phone } from '@simulator/testing/phone';
import { http } from '#platform/http';
import { mapPacks } from '#platform/mapPacks';
import { getOfflinePackSummary, syncOfflinePacks, toOfflineSites } from '.';
import { packMetadata } from './plan';

const siteAt = (_id: string, lat: number, radius = 100) =>
  toOfflineSites([{ _id, location: { lat, lng: 26.1, radius } }]);
const HOUSE = siteAt('house', 44.43);
/**
 * The tiers stand in the order in which a site's packs are created, which the exact array
 * comparisons below rely on.
 */
const keysOf = (siteId: string) => ['region', 'city', 'site'].map((tier) => `${siteId}#${tier}`);
const stored = () => phone.mapPacks.list().map(({ metadata, minZoom, maxZoom }) => [metadata.tier, minZoom, maxZoom]);

function serviceSays(tileJson: object): void {
  const answer = { ok: true, status: 200, url: '', headers: {}, text: JSON.stringify(tileJson) };
  jest.spyOn(http, 'request').mockResolvedValue(answer);
}

beforeEach(async () => {
  jest.restoreAllMocks();
  jest.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('no tile service'));
  serviceSays({ minzoom: 0, maxzoom: 14, bounds: [20, 43, 30, 49] });
  phone.network.set({ isConnected: true, type: 'wifi', isExpensive: false });
  phone.battery.set({ level: 0.8, isPluggedIn: false });
  for (const { id } of await mapPacks.list()) await mapPacks.delete(id);
});

// The last column is the expected reason; undefined means that the sync ran and made all three
// tiers. A cellular link whose cost is unknown is held back as metered.
test.each([
  [{ isConnected: false }, {}, 'offline'],
  [{ type: 'cellular', isExpensive: true }, {}, 'metered'],
  [{ type: 'cellular', isExpensive: undefined }, {}, 'metered'],
  [{ type: 'ethernet' }, {}, undefined],
  [{}, { level: 0.25 }, 'low_battery'],
  [{}, { level: null }, 'low_battery'],
  [{}, { level: 0.3 }, undefined],
  [{}, { level: 0.05, isPluggedIn: true }, undefined],
])('with the network %j and the battery %j it is held back by: %s', async (network, battery, reason) => {
  phone.network.set(network);
  phone.battery.set(battery);
  expect((await syncOfflinePacks(HOUSE)).reason).toBe(reason);
  expect(stored()).toHaveLength(reason ? 0 : 3);
});

test('packs follow the sites, and those of others are left alone and not counted', async () => {
  const pack = { styleUrl: '', bounds: [26, 44, 26, 44] as [number, number, number, number], minZoom: 1, maxZoom: 1 };
  await mapPacks.create({ ...pack, metadata: { namespace: 'other', tier: 'foreign' } });
  // A pack of the right namespace without a tier matches no wanted key, so it is the one deletion
  // expected below.
  await mapPacks.create({ ...pack, metadata: { ...packMetadata('house', ''), tier: undefined } });
  // The second call arrives during the first run and receives the same result object; its empty
  // site list is not used.
  const [first, second] = await Promise.all([syncOfflinePacks(HOUSE), syncOfflinePacks([])]);
  expect(first).toEqual({ created: keysOf('house'), deleted: [expect.any(String)], failed: [] });
  expect(second).toBe(first);
  expect(await syncOfflinePacks(HOUSE)).toEqual({ created: [], deleted: [], failed: [] });
  expect((await getOfflinePackSummary()).count).toBe(3);

  await syncOfflinePacks([]);
  expect(stored()).toEqual([['foreign', 1, 1]]);
});

// With zooms 11 to 13, region shrinks from 10–11 to 11 alone, city fits whole and site, at 14,
// drops out. Once the service cannot be asked, 0 to 14 is assumed, and only the site pack is still
// lacking.
test('only the zooms that the service has are kept; all when it does not say', async () => {
  serviceSays({ minzoom: 11, maxzoom: 13 });
  await syncOfflinePacks(HOUSE);
  expect(stored()).toEqual([
    ['region', 11, 11],
    ['city', 12, 13],
  ]);
  jest.spyOn(http, 'request').mockRejectedValue(new Error('Network request failed'));
  expect((await syncOfflinePacks(HOUSE)).created).toEqual(['house#site']);
});

// 'abroad' lies north of the bounds and never reaches create. 'vast' widens each tier to 42,000 m:
// region uses up three refusals, city takes the other two and succeeds on its third attempt, and
// site needs more tiles than one pack may hold.
test('a site beyond the service, too many tiles and three refusals fail alone', async () => {
  const create = jest.spyOn(mapPacks, 'create');
  for (let refusal = 0; refusal < 5; refusal += 1) create.mockRejectedValueOnce(new Error('busy'));
  const { created, failed } = await syncOfflinePacks([...siteAt('abroad', 52), ...siteAt('vast', 45, 30_000)]);
  expect(created).toEqual(['vast#city']);
  expect(failed).toEqual([...keysOf('abroad'), 'vast#region', 'vast#site']);
});
