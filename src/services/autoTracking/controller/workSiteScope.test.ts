import type { AttendanceCoreHealthSnapshot, WorkSite } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { type OfflineProject, offlineDb } from '@/database/asyncStorageDb';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { resolveAssignmentScope } from './assignmentScope';
import { SiteMemory } from './storedSites';
import type { TrackingInputs } from './types';
import { buildWorkSiteScope } from './workSiteScope';

const MINUTE = 60_000;
const CACHE = '@seamless_cached_worksites:company:worker:firm:ana';
const owner = { companyId: 'firm', workerId: 'ana', hasToken: true };
const project = (_id: string): BootstrapProject => ({
  _id,
  companyId: 'firm',
  name: _id,
  location: { lat: 44, lng: 26 },
});
const stored = (id: string, more: Partial<OfflineProject> = {}): OfflineProject => ({
  id,
  convex_id: id,
  company_id: 'firm',
  name: id,
  location_lat: 44,
  location_lng: 26,
  ...more,
});
const snapshot: WorkSite[] = [
  { id: 'house', candidateId: 'house', name: 'house', role: 'worksite', latitude: 44, longitude: 26 },
];

interface Known {
  isAnswered?: boolean;
  isStrict?: boolean;
  projects?: string[];
  siteSnapshot?: WorkSite[];
  nativeHealth?: AttendanceCoreHealthSnapshot;
  workerId?: string;
}

/** What is known of the worker's projects, and the sites that follow from it. */
async function sitesOf(known: Known, memory = new SiteMemory()) {
  const { isAnswered = true, isStrict = false, projects = [], siteSnapshot = [], nativeHealth = null } = known;
  const inputs = {
    owner: { ...owner, workerId: known.workerId ?? 'ana' },
    config: { strictAssignmentScopeForAutoAttendance: isStrict, assignmentScopeCount: projects.length },
    bootstrap: { isBootstrapV2: isAnswered, projects: projects.map(project) },
  } as unknown as TrackingInputs;
  const assignment = resolveAssignmentScope(inputs, {}, 'full_auto');
  const request = { owner: inputs.owner, assignment, siteSnapshot, lifecycle: null, nativeHealth };
  const { sites, ...labels } = await buildWorkSiteScope(request, memory);
  return { ...labels, status: assignment.status, sites: sites.map(({ id }) => id) };
}

const cached = async () => (JSON.parse((await keyValue.getItem(CACHE)) ?? '[]') as WorkSite[]).map(({ id }) => id);

beforeEach(async () => {
  await offlineDb.initialize();
  offlineDb.projectsCache = [];
  await keyValue.multiRemove(await keyValue.getAllKeys());
});
afterEach(() => jest.restoreAllMocks());

test.each<[string, Known, object]>([
  [
    'assigned projects',
    { projects: ['house', 'school'] },
    { sites: ['house', 'school'], scopeSource: 'assigned_projects', scopeTruth: 'hydrated_ready' },
  ],
  [
    'published places and a project beside them',
    { siteSnapshot: snapshot, projects: ['school'] },
    { sites: ['house', 'school'] },
  ],
  [
    'nothing, by the office’s own word',
    { isStrict: true },
    { sites: [], status: 'empty', scopeTruth: 'confirmed_empty', confirmedEmptySource: 'assignment_scope' },
  ],
  [
    'a published place without an assignment',
    { isStrict: true, siteSnapshot: snapshot },
    { sites: ['house'], status: 'empty', scopeSource: 'confirmed_empty', scopeTruth: 'hydrated_ready' },
  ],
  ['nothing yet', { isAnswered: false }, { sites: [], status: 'loading', scopeTruth: 'loading_without_local_scope' }],
  [
    'nothing yet, while the core watches two sites',
    { isAnswered: false, nativeHealth: { worksitesLoaded: { count: 2 } } },
    { scopeTruth: 'mismatch_native_vs_js', scopeSource: 'native_shadow_only', scopeMismatch: true },
  ],
])('watched are the sites of %s', async (_name, known, expected) =>
  expect(await sitesOf(known)).toMatchObject(expected),
);

test('a start without a network goes on with the sites of the last one, and only with the worker’s own', async () => {
  await keyValue.setItem(CACHE, JSON.stringify(snapshot));
  expect(await sitesOf({ isAnswered: false })).toMatchObject({
    sites: ['house'],
    scopeSource: 'cached_worksites',
    scopeTruth: 'loading_with_local_scope',
  });
  expect((await sitesOf({ isAnswered: false, workerId: 'ion' })).sites).toEqual([]);
  await sitesOf({ isStrict: true });
  expect(await cached()).toEqual([]);
});

test('a list that gets lost on the way is bridged for a quarter of an hour', async () => {
  const memory = new SiteMemory();
  offlineDb.projectsCache = [stored('house')];
  await sitesOf({ projects: ['house'] }, memory);
  expect(await cached()).toEqual(['house']);
  offlineDb.projectsCache = [];
  await keyValue.removeItem(CACHE);

  const now = clock.now();
  jest.spyOn(clock, 'now').mockReturnValue(now + 14 * MINUTE);
  expect(await sitesOf({ isAnswered: false }, memory)).toMatchObject({
    sites: ['house'],
    scopeSource: 'preserved_memory',
  });
  expect((await sitesOf({ isAnswered: false, workerId: 'ion' }, memory)).sites).toEqual([]);
  jest.spyOn(clock, 'now').mockReturnValue(now + 16 * MINUTE);
  expect((await sitesOf({ isAnswered: false }, memory)).sites).toEqual([]);
});

describe('the phone’s own list of projects', () => {
  const scope = '@offline_geofenced_scope:ana';

  test('stands in for the assignment, as far as the office has switched it on', async () => {
    offlineDb.projectsCache = [stored('house'), stored('school'), stored('off', { geofence_enabled: 0 })];
    expect(await sitesOf({ isAnswered: false })).toMatchObject({
      sites: ['house', 'school'],
      scopeSource: 'offline_db_company',
    });
    await keyValue.setItem(scope, JSON.stringify([' school ', 7]));
    await keyValue.removeItem(CACHE);
    expect(await sitesOf({ isAnswered: false })).toMatchObject({ sites: ['school'], scopeSource: 'offline_db_scoped' });
    expect(await sitesOf({ projects: ['house'] })).toMatchObject({
      sites: ['house', 'school'],
      scopeSource: 'offline_db_scoped_supplement',
      localGeofencedScopeCount: 1,
    });
  });

  test('tells why there is nothing to watch', async () => {
    offlineDb.projectsCache = [stored('house', { location_lat: null })];
    expect(await sitesOf({})).toMatchObject({
      confirmedEmptySource: 'missing_geometry',
      projectsMissingGeometryCount: 1,
    });
    await keyValue.setItem(scope, '["gone"]');
    expect(await sitesOf({})).toMatchObject({ confirmedEmptySource: 'runtime_sites' });
  });

  test('is read with broken shapes in it', async () => {
    const polygon = [
      { lat: 1, lng: 1 },
      { lat: 1, lng: 2 },
      { lat: 2, lng: 2 },
    ];
    offlineDb.projectsCache = [
      stored('drawn', { location_geofenceType: 'polygon', location_polygon: JSON.stringify(polygon) }),
      stored('broken', { location_polygon: '[', location_wakeCircle: '{"lat":1}' }),
    ];
    await sitesOf({});
    const [drawn, broken] = JSON.parse((await keyValue.getItem(CACHE))!) as WorkSite[];
    expect(drawn).toMatchObject({ polygon, radius: 50 });
    expect(broken).toMatchObject({ radius: 300 });
    expect(broken).not.toHaveProperty('wakeCircle');
  });

  test('keeps nobody from being recorded when it cannot be read', async () => {
    jest.spyOn(offlineDb, 'initialize').mockRejectedValue(new Error('storage'));
    expect((await sitesOf({ projects: ['house'] })).sites).toEqual(['house']);
  });
});
