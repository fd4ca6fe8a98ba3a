/*
 * Pins down the three decisions made about a work site: which key names it, which radius applies,
 * and which of several sites starts a scheduled shift. The tables give the fields that matter and
 * the expected result, while the shared builder fills in the rest. No test changes a site, so the
 * cases can run in any order.
 */
import {
  compareAssignedPriority,
  resolveScheduledCheckInSite,
  resolveWorkSiteEffectiveRadius,
  resolveWorkSiteRuntimeCandidateKey,
  type WorkSite,
} from './workSites';

/**
 * The base site has no role, radius, candidate or project, so a case's own fields alone decide its
 * result.
 */
const site = (fields: Partial<WorkSite>): WorkSite => ({
  id: 's1',
  name: 'Bloc',
  latitude: 44,
  longitude: 26,
  ...fields,
});

// The last two columns are the key without and with a default role. They differ only for a site
// that has neither a usable key nor a role: 's1' becomes 's1:worksite'.
it.each<[string, Partial<WorkSite>, string | null, string | null]>([
  ['its own key, as it is', { runtimeCandidateKey: ' k:worksite ' }, ' k:worksite ', ' k:worksite '],
  [
    'candidate and role when its key is blank',
    { runtimeCandidateKey: ' ', candidateId: 'c1', role: 'boundary_end' },
    'c1:boundary_end',
    'c1:boundary_end',
  ],
  ['its id when it has no role', {}, 's1', 's1:worksite'],
  ['nothing when it has no id', { id: '' }, null, null],
])('keys a site by %s', (_case, fields, plain, withDefaultRole) => {
  expect(resolveWorkSiteRuntimeCandidateKey(site(fields))).toBe(plain);
  expect(resolveWorkSiteRuntimeCandidateKey(site(fields), { defaultRole: 'worksite' })).toBe(withDefaultRole);
});

const corner = { lat: 44, lng: 26 };

// The first number allows either sign of a polygon, the second requires both. Two corners with
// type 'polygon' therefore give 50, then 300.
it.each<[string, Partial<WorkSite>, number, number]>([
  ['its own, also 0', { radius: 0, geofenceType: 'polygon' }, 0, 0],
  ['the circle’s', {}, 300, 300],
  ['a polygon’s', { geofenceType: 'polygon', polygon: [corner, corner, corner] }, 50, 50],
  ['either when two corners are no polygon', { geofenceType: 'polygon', polygon: [corner, corner] }, 50, 300],
])('gives a site a radius: %s', (_case, fields, radius, strictRadius) => {
  const radii = { defaultRadiusM: 300, polygonFallbackRadiusM: 50 };
  expect(resolveWorkSiteEffectiveRadius(site(fields), radii)).toBe(radius);
  expect(resolveWorkSiteEffectiveRadius(site(fields), { ...radii, requirePolygonCoordinates: true })).toBe(
    strictRadius,
  );
});

describe('the site where a scheduled shift begins', () => {
  // Less suitable sites stand first, so list order can't produce the expected answers. 'start-2'
  // precedes 'start-1', which wins by its priority alone.
  const sites = [
    site({ id: 'other' }),
    site({ id: 'end', targetProjectId: 'p1', role: 'boundary_end' }),
    site({ id: 'parking', targetProjectId: 'p1', role: 'parking_anchor' }),
    site({ id: 'start-2', targetProjectId: 'p1', role: 'boundary_start' }),
    site({ id: 'start-1', targetProjectId: 'p1', role: 'boundary_start', assignedPriority: 1 }),
    site({ id: 'p1', role: 'worksite' }),
  ];

  // The blank and the 7 among the start keys are ignored, which leaves the role order to decide.
  it.each<[string, string, string, unknown[], string | undefined]>([
    ['the zone where the journey starts', ' p1 ', 'boundary_roundtrip', [], 'start-1'],
    ['the project’s own site', 'p1', 'site_exit_grace', [' ', 7], 'p1'],
    ['the one that the server names', 'p1', 'site_exit_grace', ['parking:parking_anchor'], 'parking'],
    ['none without a project', ' ', 'site_exit_grace', [], undefined],
    ['none for an unknown project', 'p9', 'site_exit_grace', [], undefined],
  ])('is %s', (_case, projectId, kind, startRuntimeCandidateKeys, expected) => {
    const found = resolveScheduledCheckInSite({
      projectId,
      sites,
      automationLifecycle: { kind, startRuntimeCandidateKeys },
    });
    expect(found?.id).toBe(expected);
  });

  it('follows the assigned order, sites without a place in it last', () => {
    // A missing priority counts as the largest safe integer, so 0 minus it is negative and two
    // missing ones cancel out.
    expect(compareAssignedPriority(site({ assignedPriority: 0 }), site({}))).toBeLessThan(0);
    expect(compareAssignedPriority(site({}), site({}))).toBe(0);
  });
});
