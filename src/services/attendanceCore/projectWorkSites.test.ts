/*
 * Checks which projects admit a worker to automatic check-in, and which of those become work sites
 * with which radius. Each case starts from one bare project at latitude 0, longitude 0 and
 * overrides only the fields that it is about.
 */
import {
  buildWorkSitesFromProjects,
  countProjectsMissingGeometry,
  includeProjectForAutoCheckIn,
  type ProjectWithLocation,
} from './projectWorkSites';

const square = [0, 1, 2, 3].map((lat) => ({ lat, lng: lat % 2 }));
const project = (fields: Partial<ProjectWithLocation> = {}): ProjectWithLocation => ({
  _id: 'p1',
  name: 'Bloc',
  location: { lat: 0, lng: 0 },
  ...fields,
});

it.each<[string, Partial<ProjectWithLocation>, boolean]>([
  ['without a setting', {}, true],
  ['without a geofence', { geofenceEnabled: false }, false],
  ['for all, whatever the geofence', { geofenceEnabled: false, autoCheckInMode: 'all' }, true],
  ['for nobody', { autoCheckInMode: 'none' }, false],
  ['for this worker', { autoCheckInMode: 'specific', allowedWorkerIds: ['ana'] }, true],
  ['for others', { autoCheckInMode: 'specific', allowedWorkerIds: ['ion'] }, false],
])('admits a project %s', (_case, fields, isAdmitted) => {
  expect(includeProjectForAutoCheckIn(project(fields), 'ana')).toBe(isAdmitted);
});

it('makes sites of the admitted projects that have a place', () => {
  const projects = [
    project(),
    project({ _id: 'p2', location: { lat: 44, lng: 26, polygon: square } }),
    project({ _id: 'p3', location: { lat: 44 } }),
    project({ _id: 'p4', autoCheckInMode: 'none', location: null }),
  ];
  // Only p3 counts: it has a latitude but no longitude. p4 has no place either, but its mode
  // admits nobody, so nothing is missing there. p1 at 0, 0 does have a place.
  expect(countProjectsMissingGeometry(projects, 'ana')).toBe(1);
  const sites = buildWorkSitesFromProjects(projects, 'ana');
  expect(sites.map(({ runtimeCandidateKey, radius }) => [runtimeCandidateKey, radius])).toEqual([
    ['p1:worksite', 300],
    ['p2:worksite', 50],
  ]);
});
