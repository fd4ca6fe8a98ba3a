/*
 * Checks which project a position belongs to and which site the map then shows. The builders make
 * projects in the two shapes that the code has to read: circles with a nested place, outlines with
 * flat columns and their points as JSON text. Projects are moved due north of one fixed position,
 * so the expected winner of a row follows from the metres written in it.
 */
import type { ProjectRecord } from './attendanceGeofences';
import { derivePontajMapModel, isMapSourceTrusted, nativeGeometryToMapSite } from './mapModel';
import { chooseProjectAt, filterProjectsByNativeSiteCache, getCoords, resolveScopedProjectZone } from './projectPlace';

const HERE = { latitude: 44, longitude: 26 };
/**
 * Turns an arc on a sphere of 6371 km radius into degrees of latitude: 100 m is about 0.0009
 * degrees.
 */
const north = (metres: number) => 44 + (metres / 6_371_000) * (180 / Math.PI);
const circle = (_id: string, metres: number, radius?: number): ProjectRecord => ({
  _id,
  name: _id,
  location: { lat: north(metres), lng: 26, radius },
});
/**
 * Reaches 0.01 degrees from HERE on each side, which is about 1.1 km to the north and to the
 * south.
 */
const SQUARE = [
  { lat: 43.99, lng: 25.99 },
  { lat: 44.01, lng: 25.99 },
  { lat: 44.01, lng: 26.01 },
  { lat: 43.99, lng: 26.01 },
];
/**
 * The metres move only the centre. The outline stays around HERE, so it contains the position even
 * when the centre is 500 m off.
 */
const outlined = (name: string, metres: number, type = 'polygon', polygon = SQUARE): ProjectRecord => ({
  convex_id: name,
  name,
  location_lat: north(metres),
  location_lng: 26,
  location_geofenceType: type,
  location_polygon: JSON.stringify(polygon),
});

// The last two rows fall between both kinds of zone: points under another type are neither outline
// nor circle, and the type "polygon" with two points has no outline to lie in, yet is not measured
// as a circle.
test.each<[string, ProjectRecord[], string | undefined]>([
  ['the nearer of two circles', [circle('far', 90, 100), circle('near', 10, 100)], 'near'],
  ['the earlier of two that are equally near', [circle('one', 50, 100), circle('other', 50, 100)], 'one'],
  ['300 m around a site without a radius', [circle('small', 120, 100), circle('plain', 290)], 'plain'],
  ['the first outline, before every circle', [circle('round', 0, 100), outlined('a', 500), outlined('b', 0)], 'a'],
  ['no outline of another type', [outlined('odd', 0, 'circle')], undefined],
  ['no outline of two points', [outlined('line', 0, 'polygon', SQUARE.slice(2))], undefined],
])('the zone is %s', (_, projects, name) => {
  expect(resolveScopedProjectZone(HERE, projects)?.name).toBe(name);
});

test('a check-in goes to the zone, else to the nearest site within 1500 m', () => {
  // HERE is 60 m from a site of 50 m radius, so outside it, but 900 m from one of 1000 m, so
  // inside: the zone beats the shorter distance.
  expect(chooseProjectAt(HERE, [circle('near', 60, 50), circle('wide', 900, 1000)])?.name).toBe('wide');
  expect(chooseProjectAt(HERE, [{ _id: 'nowhere' }, circle('edge', 1499.9, 50)])?.name).toBe('edge');
  expect(chooseProjectAt(HERE, [circle('beyond', 1500.5, 50)])).toBeNull();
});

test('the native core narrows the projects only when it names some', () => {
  const projects = [circle('house', 0), outlined('school', 0)];
  // Trimmed and cut at the colon, the key becomes "school", which is the convex_id of the second
  // project.
  expect(filterProjectsByNativeSiteCache(projects, [{ runtimeCandidateKey: ' school:worksite' }])).toEqual([
    projects[1],
  ]);
  // A number is not read as a key, so no project is named and the list stays whole.
  expect(filterProjectsByNativeSiteCache(projects, [{ siteId: 7 }])).toEqual(projects);
});

test('directions lead only to a place on earth', () => {
  const at = (location_lat: number, location_lng: number) => getCoords({ location_lat, location_lng });
  expect([at(44, 26), at(0, 0), at(91, 26)]).toEqual([HERE, null, null]);
});

describe('the site on the map', () => {
  const projects = [circle('near', 100), circle('far', 900, 2000)];
  const started = { name: 'as it began', lat: 44, lng: 26, radiusM: 80, polygon: null };
  const visit = (projectId: string, checkInLocation?: typeof HERE) => ({
    isCheckedIn: true,
    activeSession: { projectId, projectName: 'of the visit', checkInLocation },
  });

  // The rows go down the order of precedence: the core's active site, the visited project, the
  // place of check-in under the visit's name, then the nearest. The candidate "far" also beats
  // "near", though that is closer.
  test.each([
    [{ ...visit('far'), nativeActiveSite: started }, 'as it began', 'active'],
    [visit('far'), 'far', 'active'],
    [visit('gone', HERE), 'of the visit', 'active'],
    [visit('gone'), 'near', 'nearest'],
    [{ candidateProject: projects[1] }, 'far', 'candidate'],
    [{ workerLocation: null }, undefined, null],
  ])('%j', (change, name, source) => {
    const idle = { isCheckedIn: false, activeSession: null, nativeActiveSite: null, candidateProject: null };
    // The change is spread last, so a row can also take away the worker's location.
    const model = derivePontajMapModel({ ...idle, projects, workerLocation: HERE, ...change });
    expect([model.site?.name, model.source]).toEqual([name, source]);
  });

  test('an outline of the core is centred on its points, and one with too few is a circle', () => {
    const site = (polygon: typeof SQUARE) =>
      nativeGeometryToMapSite({ finalGeometry: { type: 'polygon', polygon, latitude: 45, longitude: 27, radius: 70 } });
    // The corners average 44 and 26, which replaces the geometry's own 45 and 27, and its radius
    // of 70 gives way to 100. Averages of fractions need closeTo.
    expect(site(SQUARE)).toMatchObject({
      lat: expect.closeTo(44),
      lng: expect.closeTo(26),
      radiusM: 100,
      polygon: SQUARE,
    });
    expect(site(SQUARE.slice(2))).toEqual({ name: null, lat: 45, lng: 27, radiusM: 70, polygon: null });
  });

  test.each([
    [' CASA', 'Casa ', true],
    ['Casa', 'Hala', false],
    ['Casa', null, false],
    [null, null, true],
  ])('the core at %j and the screen at %j agree: %j', (nativeCurrentCandidateName, jsZoneCandidateName, isTrusted) => {
    // The site's name stays "Casa" in every row, so only the two candidates decide: case and outer
    // blanks don't matter, and two missing names agree.
    const names = { nativeSiteName: 'Casa', nativeCurrentCandidateName, jsZoneCandidateName };
    const jsZoneCandidatePresent = jsZoneCandidateName !== null;
    expect(isMapSourceTrusted({ ...names, jsZoneCandidatePresent, nativeAvailable: true })).toBe(isTrusted);
  });
});
