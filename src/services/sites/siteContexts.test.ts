import { filterSites, listSiteContexts, type SiteContext } from './siteContexts';
import { siteProgram } from './siteProgram';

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

const projects = [
  site('Șopron', undefined, 'Strada Țării 3'),
  site('mâine', 44.1),
  site('azi', 44.2),
  site('aici', 45),
];
const worker = { session: { projectId: 'aici', checkInTime: 1 }, today: day('azi'), tomorrow: day('mâine') };

test('the own site comes first, then the nearer, and without a position the one that is due sooner', () => {
  const position = { latitude: 44, longitude: 26 };
  expect(names(listSiteContexts(projects, { ...worker, position }))).toEqual(['aici', 'mâine', 'azi', 'Șopron']);
  expect(names(listSiteContexts(projects, { ...worker, position: null }))).toEqual(['aici', 'azi', 'mâine', 'Șopron']);
});

test('the filters and the search narrow the list', () => {
  const sites = listSiteContexts(projects, { ...worker, position: null });
  expect(names(filterSites(sites, 'active', ''))).toEqual(['aici', 'azi']);
  expect(names(filterSites(sites, 'scheduled', ''))).toEqual(['mâine']);
  expect(names(filterSites(sites, 'all', 'tarii sopron'))).toEqual(['Șopron']);
});

test.each([
  [day('casa'), day('casa'), { when: 'Azi', range: '07:00–15:30' }],
  [day('other', 'casa'), { ...day(undefined, ' CASA '), endTime: null }, { when: 'Mâine', range: '07:00' }],
  [{ ...day('casa'), startTime: null }, null, null],
])('a shift belongs to a site by its id, and only without one by its name: %j', (today, tomorrow, program) => {
  expect(siteProgram(site('casa'), today, tomorrow)).toEqual(program);
});
