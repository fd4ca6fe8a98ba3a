/*
 * Runs the assignment resolver and the site scope builder together and checks which sites come out
 * and how they are labelled. Each test describes what is known through a small record, which is
 * turned into inputs, resolved to an assignment and handed to the builder. Key-value storage and
 * the project cache are real shared state, so calls within one test build on each other: an
 * answered call leaves sites behind that a later unanswered call reads. Both stores are emptied
 * before each test.
 */
import type { AttendanceCoreHealthSnapshot, WorkSite } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { type OfflineProject, offlineDb } from '@/database/asyncStorageDb';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { resolveAssignmentScope } from './assignmentScope';
import type { TrackingInputs } from './types';
import { buildWorkSiteScope } from './workSiteScope';

const SCOPE = '@offline_geofenced_scope:ana';
/**
 * Must be true again before a test ends, since nothing resets it between tests.
 */
let isSignedIn = true;
const owner = {
  companyId: 'firm',
  workerId: 'ana',
  sessionGeneration: 1,
  hasToken: true,
  // Reads the variable at the moment of the call, so a test can sign the worker out although the
  // owner object is copied for each request.
  isCurrent: () => isSignedIn,
};
const project = (_id: string): BootstrapProject => ({
  _id,
  companyId: 'firm',
  name: _id,
  location: { lat: 44, lng: 26 },
});
/**
 * Has coordinates and no geofence_enabled, which counts as switched on because only 0 switches a
 * project off.
 */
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
async function scopeOf(known: Known) {
  const { isAnswered = true, isStrict = false, projects = [], siteSnapshot = [], nativeHealth = null } = known;
  // The scope count follows the listed projects, so a strict case without projects states a count
  // of 0.
  const inputs = {
    owner: { ...owner, workerId: known.workerId ?? 'ana' },
    config: { strictAssignmentScopeForAutoAttendance: isStrict, assignmentScopeCount: projects.length },
    bootstrap: { isBootstrapV2: isAnswered, projects: projects.map(project) },
  } as unknown as TrackingInputs;
  const assignment = resolveAssignmentScope(inputs, {}, 'full_auto');
  const request = { owner: inputs.owner, assignment, siteSnapshot, lifecycle: null, nativeHealth };
  return { ...(await buildWorkSiteScope(request)), status: assignment.status };
}

async function sitesOf(known: Known) {
  const { sites, ...labels } = await scopeOf(known);
  return { ...labels, sites: sites.map(({ id }) => id) };
}

// Initialized first, then emptied. Without clearing the keys, the sites kept by one test would
// turn up as the last answer in the next.
beforeEach(async () => {
  await offlineDb.initialize();
  offlineDb.projectsCache = [];
  await keyValue.multiRemove(await keyValue.getAllKeys());
});
afterEach(() => jest.restoreAllMocks());

// In the case of a published place without an assignment, the empty mark is set first; then the
// one published site turns scopeTruth back to hydrated_ready, while scopeSource stays
// confirmed_empty.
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

test.each<[string, Known]>([
  ['without sites', {}],
  ['that takes him off all of them', { isStrict: true }],
])('until the office answers, the sites of its last answer stand; one %s ends that at once', async (_, answer) => {
  // Located projects in the phone's own scope are only counted, so the first unanswered call still
  // yields no sites.
  offlineDb.projectsCache = [stored('house'), stored('school')];
  await keyValue.setItem(SCOPE, '["house","school"]');
  expect((await sitesOf({ isAnswered: false })).sites).toEqual([]);
  // Answered with a published place and one project; the merged pair, house and yard, is what gets
  // stored.
  await sitesOf({ siteSnapshot: snapshot, projects: ['yard'] });
  expect(await sitesOf({ isAnswered: false })).toMatchObject({
    sites: ['house', 'yard'],
    scopeSource: 'cached_worksites',
    scopeTruth: 'loading_with_local_scope',
  });
  // The storage key contains the workerId, so another worker finds no list.
  expect((await sitesOf({ isAnswered: false, workerId: 'ion' })).sites).toEqual([]);

  // An answer without sites stores null in place of the list, and the next unanswered call has
  // nothing to fall back on.
  expect((await sitesOf(answer)).sites).toEqual([]);
  expect((await sitesOf({ isAnswered: false })).sites).toEqual([]);
});

test('a site that was published since then is watched beside them', async () => {
  await sitesOf({ projects: ['yard'] });
  // Only yard was stored; house comes from the snapshot and leads, because published places are
  // merged first.
  expect((await sitesOf({ isAnswered: false, siteSnapshot: snapshot })).sites).toEqual(['house', 'yard']);
});

test('an answer that comes after he has signed out leaves nothing of him on the phone', async () => {
  isSignedIn = false;
  // The sites are still computed, but isCurrent returns false just before the write, so the list
  // is not stored.
  await sitesOf({ projects: ['yard'] });
  isSignedIn = true;
  expect((await sitesOf({ isAnswered: false })).sites).toEqual([]);
});

test('once the office has told, nothing that the phone has stored is watched beside it', async () => {
  offlineDb.projectsCache = [stored('house'), stored('school')];
  await keyValue.setItem(SCOPE, '["house","school"]');
  expect(await sitesOf({ projects: ['house'] })).toMatchObject({ sites: ['house'], localGeofencedScopeCount: 2 });
});

describe('the phone’s own list of projects', () => {
  test('tells why there is nothing to watch', async () => {
    // One missing coordinate is enough: 0 located and 1 unlocated project give missing_geometry
    // with a count of 1.
    offlineDb.projectsCache = [stored('house', { location_lat: null })];
    expect(await sitesOf({})).toMatchObject({
      confirmedEmptySource: 'missing_geometry',
      projectsMissingGeometryCount: 1,
    });
    // The scope now names an id that no stored project has, so nothing is unlocated and the
    // non-empty scope itself becomes the reason.
    await keyValue.setItem(SCOPE, '["gone"]');
    expect(await sitesOf({})).toMatchObject({ confirmedEmptySource: 'runtime_sites' });
  });

  test('keeps nobody from being recorded when it cannot be read', async () => {
    // Replaced after beforeEach has initialized the database; the rejection is swallowed by the
    // builder, and afterEach restores the method.
    jest.spyOn(offlineDb, 'initialize').mockRejectedValue(new Error('storage'));
    expect((await sitesOf({ projects: ['house'] })).sites).toEqual(['house']);
  });
});
