/*
 * Checks how the places of a working day are made ready: an outline is normalized, published
 * places become work sites, other known projects are merged in, and the day's lifecycle is fitted
 * to the result. The helpers build plain data with short ids, so an expected value shows which
 * input it came from. The sites made by place carry no runtime candidate key, so a key such as
 * yard:parking_anchor has to be derived from id and role.
 */
import type { WorkSite } from '#platform/attendanceCore';
import type { AutomationLifecycle } from '@/services/attendanceMode/pontajConfigBuilder';
import {
  buildWorkSitesFromRuntimeSiteSnapshot,
  hasWorksiteCoverage,
  mergeRuntimeAndSupplementalWorkSites,
  normalizeAutomationLifecycleWithSites,
  normalizePolygon,
} from '.';

const ring = (...points: [lat: number, lng: number][]) => points.map(([lat, lng]) => ({ lat, lng }));
/**
 * Starts at the lowest latitude, at the western one of two such points, and runs
 * counter-clockwise. That is the form in which untangle returns a ring, so it can serve as the
 * expected result.
 */
const SQUARE = ring([0, 0], [0, 1], [1, 1], [1, 0]);

// Points are compared in order, so the start and the winding of a ring count as well as its shape.
// In the bow tie the edge from 0,0 to 1,1 crosses the one from 0,1 to 1,0. Seen from the mean
// 0.5,0.5 its points lie at -135, 45, -45 and 135 degrees, and sorting by that gives SQUARE. A
// closing point adds an edge of no length: its turns are 0, no product falls below 0, and the ring
// stays as given.
test.each([
  ['a bow tie is laid out from its southernmost point', ring([0, 0], [1, 1], [0, 1], [1, 0]), SQUARE],
  ['a ring in any winding stays', [...SQUARE].reverse(), [...SQUARE].reverse()],
  ['a closing point stays', [...SQUARE, SQUARE[0]!], [...SQUARE, SQUARE[0]!]],
  [
    'edges that lie on one another do not cross',
    ring([0, 0], [0, 2], [0, 1], [1, 1]),
    ring([0, 0], [0, 2], [0, 1], [1, 1]),
  ],
  ['impossible points are left out', [...SQUARE, ...ring([91, 0], [0, 181]), { lat: '1', lng: 1 }], SQUARE],
  ['two points are no outline', SQUARE.slice(2), undefined],
  ['nor is a text', 'ring', undefined],
])('outlines: %s', (_name, given, expected) => expect(normalizePolygon(given)).toEqual(expected));

const place = (id: string, more: Partial<WorkSite> = {}): WorkSite => ({
  id,
  candidateId: id,
  name: id,
  latitude: 44,
  longitude: 26,
  ...more,
});
const idsOf = (sites: WorkSite[]) => sites.map(({ id }) => id);

test('a published place is taken when it can be found on a map, with what the server left out', () => {
  const usable = { candidateId: 'gate', name: 'Gate', latitude: 1, longitude: 2, radiusMeters: 40 };
  // The first three entries drop out: a latitude given as text, a missing name, no entry at all.
  // The last two share a candidateId and both stay, told apart by their role.
  const sites = buildWorkSitesFromRuntimeSiteSnapshot([
    { ...usable, latitude: '1' },
    { ...usable, name: undefined },
    null,
    { ...usable, role: 'parking_anchor', runtimeCandidateKey: ' ' },
    usable,
  ]);
  // With no project named, the id and name of the candidate stand in for it, and radiusMeters
  // comes out as radius.
  const common = { id: 'gate', candidateName: 'Gate', targetProjectId: 'gate', targetProjectName: 'Gate', radius: 40 };
  expect(sites).toEqual([
    expect.objectContaining({ ...common, role: 'parking_anchor', runtimeCandidateKey: 'gate:parking_anchor' }),
    expect.objectContaining({ ...common, role: 'worksite', runtimeCandidateKey: 'gate:worksite' }),
  ]);
  expect(buildWorkSitesFromRuntimeSiteSnapshot({})).toEqual([]);
});

describe('what else is known of the projects', () => {
  // Its id differs from its project, so the supplemental place with the id house can only be
  // matched through targetProjectId.
  const house = place('candidate-house', { role: 'worksite', targetProjectId: 'house' });
  const merge = (supplementalProjectSites: WorkSite[], targetProjectId?: string, runtimeSiteSnapshot = [house]) =>
    mergeRuntimeAndSupplementalWorkSites({
      runtimeSiteSnapshot,
      supplementalProjectSites,
      automationLifecycle: { targetProjectId },
    });

  test('fills the gaps, within the project that the day is for', () => {
    // The published house already covers its project, so only the school is added. With house as
    // the target the school is left out, too, while a blank target counts as none. With nothing
    // published, both are kept whatever the target.
    const others = [place('house', { role: 'worksite' }), place('school', { role: 'worksite' })];
    expect(idsOf(merge(others))).toEqual(['candidate-house', 'school']);
    expect(idsOf(merge(others, 'house'))).toEqual(['candidate-house']);
    expect(idsOf(merge(others, ' '))).toEqual(['candidate-house', 'school']);
    expect(merge(others, 'house', [])).toEqual(others);
  });

  test('says more exactly where a published place lies, but not what it is', () => {
    const drawn = place('house', {
      role: 'worksite',
      latitude: 45,
      radius: 70,
      geofenceType: 'polygon',
      polygon: SQUARE,
    });
    expect(merge([drawn])).toEqual([
      expect.objectContaining({ id: 'candidate-house', latitude: 45, radius: 70, polygon: SQUARE }),
    ]);
    // Without a polygon the other position is not taken over, although geofenceType still says
    // polygon.
    expect(merge([{ ...drawn, polygon: undefined }])[0]).toMatchObject({ latitude: 44 });
  });

  test('counts as coverage only where work is done', () => {
    expect(hasWorksiteCoverage([place('a', { role: 'boundary_start' }), place('b')])).toBe(false);
    expect(hasWorksiteCoverage([house])).toBe(true);
  });
});

describe('the course of a day', () => {
  const lifecycle = {
    kind: 'site_exit_grace',
    blockedReasonCodes: ['runtime_authority_not_unified'],
    startRuntimeCandidateKeys: [],
    endRuntimeCandidateKeys: [],
    worksiteRuntimeCandidateKeys: ['old:worksite'],
  } as unknown as AutomationLifecycle;
  const roundTrip = { topology: 'parking_roundtrip', boundaryTargetProjectId: 'house' };
  const sites = [place('house', { role: 'worksite' }), place('yard', { role: 'parking_anchor' })];
  const normalise = (change: Partial<AutomationLifecycle> = {}, workSites = sites) =>
    normalizeAutomationLifecycleWithSites({
      automationLifecycle: { ...lifecycle, ...change },
      runtimePolicyMetadata: roundTrip,
      workSites,
    });

  test('becomes a round trip once its yard and its site are known', () => {
    // The one yard serves as start and end, and the worksite key is made anew from the sites, so
    // old:worksite is gone.
    expect(normalise()).toMatchObject({
      kind: 'boundary_roundtrip',
      blockedReasonCodes: [],
      startRuntimeCandidateKeys: ['yard:parking_anchor'],
      endRuntimeCandidateKeys: ['yard:parking_anchor'],
      worksiteRuntimeCandidateKeys: ['house:worksite'],
      targetProjectId: 'house',
      travelBehavior: 'keep_open',
    });
    // Any other blocking reason keeps the kind as it was, even with yard and site both known.
    expect(normalise({ blockedReasonCodes: ['no_contract'] })).toMatchObject({
      kind: 'site_exit_grace',
      blockedReasonCodes: ['no_contract'],
    });
  });

  test('stays as it was compiled when it names as many places as there are', () => {
    // One worksite key meets one site, so old:worksite stays although no given site has that id.
    const compiled = normalise({}, sites.slice(0, 1));
    expect(compiled).toEqual({ ...lifecycle, runtimeAuthority: 'unified', blockedReasonCodes: [] });
    expect(normalizeAutomationLifecycleWithSites({ workSites: sites })).toBeNull();
  });
});
