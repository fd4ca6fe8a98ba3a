import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import {
  filterAttendanceGeofences,
  hasGeofenceLocation,
  isGeofenceEnabled,
  type ProjectRecord,
  selectScopedAttendanceGeofences,
} from './attendanceGeofences';
import { geofencedScopeKey, OfflineProjects, selectGeofencedProjects } from './offlineProjects';

const place = { lat: 44.4, lng: 26.1 };
const project = (id: string, changes: Partial<BootstrapProject> = {}): BootstrapProject => ({
  _id: id,
  companyId: 'firma',
  name: id,
  geofenceEnabled: true,
  location: place,
  ...changes,
});
beforeAll(async () => {
  jest.spyOn(console, 'log').mockImplementation();
  await offlineDb.initialize();
});
afterAll(() => offlineV2SqliteClient.destroy());

const read = jest.spyOn(offlineDb, 'getProjects');
beforeEach(() => read.mockClear());

/** So many lists have read what the phone keeps, and show it. */
async function haveRead(lists: number): Promise<void> {
  await until(() => expect(read).toHaveBeenCalledTimes(lists));
  await Promise.all(read.mock.results.map(({ value }) => value));
  await new Promise(setImmediate);
}

test.each<[ProjectRecord | null, boolean, boolean]>([
  [null, false, false],
  [{ geofenceEnabled: true, location: place }, true, true],
  [{ geofence_enabled: 1, location_lat: 0, location_lng: 0 }, true, true],
  [{ geofence_enabled: 1, location_lat: 1, location_lng: null }, true, false],
  [{ geofence_enabled: '1' as never, location: { lat: 1 } as never }, false, true],
  [{ geofenceEnabled: false, geofence_enabled: 1 } as ProjectRecord, false, false],
])('a geofence needs its switch and its place (%#)', (record, isEnabled, isLocated) => {
  expect([isGeofenceEnabled(record), hasGeofenceLocation(record)]).toEqual([isEnabled, isLocated]);
  expect(filterAttendanceGeofences([record!])).toHaveLength(isEnabled && isLocated ? 1 : 0);
});

test('without a network, attendance is watched where it last was, with one, where the server says', async () => {
  const key = geofencedScopeKey('ana');
  const kept = new OfflineProjects();
  const stop = kept.show('firma');
  await haveRead(1);
  await kept.keep('firma', [project('a'), project('b'), project('c', { geofenceEnabled: false })], () => true);
  await kept.keepScope(key, [project('a'), project('c')]);

  const restarted = new OfflineProjects();
  const stopRestarted = restarted.show('firma');
  await restarted.readScope(key);
  await haveRead(2);
  const { projects, scopeIds } = restarted.store.getState();
  const idsOf = (records: ProjectRecord[]) => records.map((one) => ('convex_id' in one ? one.convex_id : one.name));
  expect(idsOf(selectGeofencedProjects({ live: null, projects, scopeIds }))).toEqual(['a']);
  expect(selectGeofencedProjects({ live: null, projects, scopeIds: [] })).toEqual([]);
  expect(idsOf(selectGeofencedProjects({ live: null, projects, scopeIds: null }))).toEqual(['a', 'b']);
  expect(idsOf(selectGeofencedProjects({ live: [project('z')], projects, scopeIds }))).toEqual(['z']);
  expect(selectScopedAttendanceGeofences(projects, null)).toEqual([]);

  await kept.keepScope(key, []);
  expect(await keyValue.getItem(key)).toBe('[]');
  stop();
  stopRestarted();
});

test('another company sees nothing of the last one, however late its answers come', async () => {
  const kept = new OfflineProjects();
  const stop = kept.show('firma');
  await kept.keep('firma', [project('a')], () => true);
  await haveRead(1);
  stop();
  const late = kept.keep('firma', [project('a')], () => true);
  const stopOther = kept.show('alta');
  expect(kept.store.getState().projects).toEqual([]);
  await late;
  await haveRead(2);
  expect(kept.store.getState().projects).toEqual([]);
  stopOther();
});

test('storage that fails is no reason to show nothing', async () => {
  jest.spyOn(console, 'error').mockImplementation();
  const kept = new OfflineProjects();
  const stop = kept.show('firma');
  await kept.keep('firma', [project('a')], () => true);
  const shown = kept.store.getState().projects;
  jest.spyOn(offlineDb, 'bulkUpsertProjects').mockRejectedValueOnce(new Error('disk full'));
  await kept.keep('firma', [project('b')], () => true);
  expect(kept.store.getState().projects).toBe(shown);
  await keyValue.setItem('scope', '{');
  await kept.readScope('scope');
  expect(kept.store.getState().scopeIds).toBeNull();
  stop();
});
