/*
 * Checks how a worker's sites are ordered, filtered and given their hours. Sites and shifts are
 * built with as little as a case needs, and the moments are fixed UTC instants read as Romanian
 * time. The shared worker is checked in at one site, expected at a second today and at a third
 * tomorrow, so each sorting rule has a site of its own to show.
 */
import { filterSites, listSiteContexts, type SiteContext } from './siteContexts';
import { isShiftOver, shiftsOfToday, siteProgram } from './siteProgram';

/**
 * Without a latitude there is no location at all, so the site has no distance.
 */
const site = (_id: string, lat?: number, address = '') => ({
  _id,
  companyId: 'firma-1',
  name: _id,
  address,
  ...(lat && { location: { lat, lng: 26 } }),
});
const day = (projectId: string | undefined, siteName: string | null = null) => ({
  projectId,
  siteName,
  startTime: '07:00',
  endTime: '15:30',
});
const names = (sites: SiteContext[]) => sites.map(({ project }) => project.name);

/**
 * "aici" is last in the list and the farthest from latitude 44, about 111 km, so only the visit
 * can bring it to the front.
 */
const projects = [
  site('Șopron', undefined, 'Strada Țării 3'),
  site('mâine', 44.1),
  site('azi', 44.2),
  site('aici', 45),
];
const worker = { visit: { projectId: 'aici', since: 1 }, today: [day('azi')], tomorrow: [day('mâine')] };

test('the own site comes first, then the nearer, and without a position the one that is due sooner', () => {
  const position = { latitude: 44, longitude: 26 };
  // "mâine" is about 11 km away and "azi" about 22 km, so distance outweighs the earlier shift;
  // without a position the order of these two turns round.
  expect(names(listSiteContexts(projects, { ...worker, position }))).toEqual(['aici', 'mâine', 'azi', 'Șopron']);
  expect(names(listSiteContexts(projects, { ...worker, position: null }))).toEqual(['aici', 'azi', 'mâine', 'Șopron']);
});

test('the filters and the search narrow the list', () => {
  const sites = listSiteContexts(projects, { ...worker, position: null });
  expect(names(filterSites(sites, 'active', ''))).toEqual(['aici', 'azi']);
  expect(names(filterSites(sites, 'scheduled', ''))).toEqual(['mâine']);
  // The words are typed without diacritics, and one is found in the address, the other in the
  // name.
  expect(names(filterSites(sites, 'all', 'tarii sopron'))).toEqual(['Șopron']);
});

// In the second row today's shift has the right name but another id, so it doesn't count, and
// tomorrow's matches by name. Its missing end leaves the start alone. A shift without a start is
// passed over.
test.each([
  [day('casa'), day('casa'), { when: 'Azi', range: '07:00–15:30' }],
  [day('other', 'casa'), { ...day(undefined, ' CASA '), endTime: null }, { when: 'Mâine', range: '07:00' }],
  [{ ...day('casa'), startTime: null }, null, null],
])('a shift belongs to a site by its id, and only without one by its name: %j', (today, tomorrow, program) => {
  expect(siteProgram(site('casa'), today ? [today] : [], tomorrow ? [tomorrow] : [])).toEqual(program);
});

// 13:00 UTC is 16:00 in the Romanian summer. The shift from 22:00 ends the next morning, and hours
// written as "7" and "8" are not readable, so neither is over.
test.each([
  ['07:00', '15:30', true],
  ['13:00', '17:00', false],
  ['22:00', '06:00', false],
  ['7', '8', false],
  ['07:00', null, false],
])('at four in the afternoon a shift from %s to %s is over: %s', (startTime, endTime, isOver) => {
  const shift = { projectId: 'casa', siteName: null, startTime, endTime };
  expect(isShiftOver(shift, '2026-06-16', Date.parse('2026-06-16T13:00Z'))).toBe(isOver);
});

test('who changes sites at noon reads his hours at both', () => {
  const now = Date.parse('2026-06-16T06:00Z');
  const dayKey = '2026-06-16';
  const shift = (projectId: string, startTime: string, endTime: string) => ({
    ...{ projectId, startTime, endTime },
    ...{ assignmentId: projectId, projectName: projectId },
  });
  const shifts = [shift('casa', '07:30', '12:00'), shift('școala', '13:00', '16:30')];
  const days = [{ dayKey, status: 'scheduled', shifts }];
  const datedPlan = { version: 1, coverage: 'complete', fromDayKey: dayKey, throughDayKey: dayKey, days };
  const today = shiftsOfToday({ datedPlan }, now);
  // 16 June 2026 is a Tuesday, day 2 when Sunday is 0, so the weekly form applies once the dated
  // plan is null.
  const weekly = { ...{ projectId: 'casa', fixedDays: [2] }, ...{ fixedStartTime: '08:00', fixedEndTime: '16:00' } };
  expect(['casa', 'școala'].map((id) => siteProgram(site(id), today, [])?.range)).toEqual([
    '07:30–12:00',
    '13:00–16:30',
  ]);
  expect(shiftsOfToday({ ...weekly, datedPlan: null }, now)).toMatchObject([{ startTime: '08:00' }]);
});
