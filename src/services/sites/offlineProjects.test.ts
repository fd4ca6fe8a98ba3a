/*
 * Tests how the projects sent by the server are kept, shown and chosen for watching attendance,
 * using the real offline database. The keep helper plays the part of a server answer, and an
 * OfflineProjects instance shows what was kept for one company until its stop function is called.
 * Changes reach the store asynchronously, hence the waiting with until. The database is shared by
 * the tests, so rows of earlier ones may still be there.
 */
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { replaceOfflineSyncPartners } from '@/services/offlineSync/partners';
import { toStoredProject } from '@/services/offlineSync/pull/projects';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import {
  filterAttendanceGeofences,
  hasGeofenceLocation,
  isGeofenceEnabled,
  type ProjectRecord,
  selectScopedAttendanceGeofences,
} from './attendanceGeofences';
import { geofencedScopeKey, keepOfficeSites, OfflineProjects, selectGeofencedProjects } from './offlineProjects';
import { readSiteNames } from './siteNames';

const place = { lat: 44.4, lng: 26.1 };
/**
 * The name repeats the id unless changed, which lets idsOf identify server rows by name.
 */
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
  replaceOfflineSyncPartners({ offlineDb });
  await offlineDb.initialize();
});
afterAll(() => offlineV2SqliteClient.destroy());

const ana = { companyId: 'firma', workerId: 'ana' };
/**
 * Delivers the complete list of projects for ana: with authoritativeForPrune set, a project
 * missing from the rows is one she no longer has, and calling it without rows takes away all of
 * them.
 */
const keep = (...rows: BootstrapProject[]) =>
  keepOfficeSites({ status: 'ok', projects: { rows, authoritativeForPrune: true } }, ana);

// The columns are record, switch on, place known. Stored coordinates count only as a pair, and 0
// is a valid one, whereas a single coordinate in the server's location is enough. A flag of '1' is
// not on, and the server's false outweighs a stored 1.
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

/**
 * Stored projects carry convex_id, server rows do not.
 */
const idsOf = (records: ProjectRecord[]) => records.map((one) => ('convex_id' in one ? one.convex_id : one.name));

// Only 'a' has its geofence on and belongs to 'firma'. A live list replaces the kept one entirely,
// so 'z' is watched alone.
test('without a network, attendance is watched where it last was, with one, where the server says', async () => {
  const kept = new OfflineProjects();
  const stop = kept.show('firma', geofencedScopeKey('ana'));
  const watched = (live: BootstrapProject[] | null = null) =>
    idsOf(selectGeofencedProjects({ live, ...kept.store.getState() }));
  await keep(project('a'), project('c', { geofenceEnabled: false }), project('d', { companyId: 'alta' }));
  await until(() => expect(watched()).toEqual(['a']));
  expect(watched([project('z')])).toEqual(['z']);

  // Nowhere any more, as the office says itself.
  await keep();
  // An empty scope is an answer, namely nowhere; null would mean that no scope is known.
  await until(() => expect(kept.store.getState()).toEqual({ projects: [], scopeIds: [] }));
  stop();
});

// The second delivery no longer contains 'bloc', yet its name can still be read. Names are kept
// per worker, so 'dan' gets none of them.
test('a site keeps its name for whoever has been moved away from it, and tells nobody else', async () => {
  await keep(project('bloc', { name: 'Bloc Aviației' }));
  await keep(project('vila', { name: 'Vila' }));
  expect(await readSiteNames(ana)).toMatchObject({ bloc: 'Bloc Aviației', vila: 'Vila' });
  expect(await readSiteNames({ ...ana, workerId: 'dan' })).toEqual({});
});

// With a null scope selectGeofencedProjects falls back to the geofence switch, while the scoped
// selection on its own returns nothing.
test('a phone that knows of no scope watches wherever a project has its geofence on', async () => {
  const projects = [project('a'), project('b', { geofenceEnabled: false })].map(toStoredProject);
  expect(idsOf(selectGeofencedProjects({ live: null, projects, scopeIds: null }))).toEqual(['a']);
  expect(selectScopedAttendanceGeofences(projects, null)).toEqual([]);
});

test('another company sees nothing of the last one, however late its answers come', async () => {
  const kept = new OfflineProjects();
  const stop = kept.show('firma', null);
  await keep(project('a'));
  await until(() => expect(kept.store.getState().projects).toHaveLength(1));
  stop();
  const stopOther = kept.show('alta', null);
  // Checked without waiting: the former company's projects must be gone as soon as show returns.
  expect(kept.store.getState().projects).toEqual([]);
  // This project belongs to 'firma' and arrives while 'alta' is shown, so the list has to stay
  // empty.
  await keep(project('b'));
  expect(kept.store.getState().projects).toEqual([]);
  stopOther();
});

test('a phone that can store nothing shows the sites that came', async () => {
  const kept = new OfflineProjects();
  const stop = kept.show('firma', null);
  // Read-only just for the one delivery; 'nou' must therefore reach the store without having been
  // written to the database.
  offlineDb.readOnlyMode = true;
  await keep(project('nou'));
  offlineDb.readOnlyMode = false;
  await until(() => expect(idsOf(kept.store.getState().projects)).toEqual(['nou']));
  stop();
});

test('storage that fails is no reason to show nothing', async () => {
  jest.spyOn(console, 'error').mockImplementation();
  await keep(project('a'));
  const kept = new OfflineProjects();
  // Broken JSON under the scope key: the scope counts as unknown, and the projects are shown all
  // the same.
  await keyValue.setItem('scope', '{');
  const stop = kept.show('firma', 'scope');
  await until(() => expect(kept.store.getState().projects).toHaveLength(1));
  const shown = kept.store.getState();
  expect(shown.scopeIds).toBeNull();
  jest.spyOn(offlineDb, 'bulkUpsertProjects').mockRejectedValueOnce(new Error('disk full'));
  await expect(keep(project('b'))).rejects.toThrow('disk full');
  // The same object as before, so the failed write has not touched the state; the error itself
  // goes to whoever delivered the projects.
  expect(kept.store.getState()).toBe(shown);
  stop();
});
