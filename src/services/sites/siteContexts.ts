/*
 * Joins each project with what it means to the worker now: its distance, his visit and his next
 * shift there. listSiteContexts builds and sorts the entries, and filterSites then narrows them
 * without changing that order. Everything is worked out from the arguments, so a new position or
 * visit needs a new call.
 */
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { haversineDistance } from '@/utils/geoUtils';
import type { ResolvedScheduleDay } from '@/utils/workerSchedule';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import { type Coordinates, getCoords } from './projectPlace';
import { type SiteProgram, siteProgram } from './siteProgram';

/** What a site means for the worker at the moment. */
export interface SiteContext {
  project: BootstrapProject;
  coords: Coordinates | null;
  /**
   * Null when either the worker's position or the site's place is unknown.
   */
  distanceM: number | null;
  /** The worker is checked in there. */
  isHere: boolean;
  /**
   * Also null while he is there, if the visit has no start.
   */
  checkInTime: number | null;
  program: SiteProgram | null;
}

export type SiteFilter = 'all' | 'active' | 'scheduled';

/**
 * 0 for today, 1 for tomorrow and 2 for no shift.
 */
const programRank = ({ program }: SiteContext) => (program ? ['Azi', 'Mâine'].indexOf(program.when) : 2);

function compareSites(one: SiteContext, other: SiteContext): number {
  // An unknown distance counts as infinite, so it sorts behind each known one.
  const [near, far] = [one, other].map(({ distanceM }) => distanceM ?? Number.POSITIVE_INFINITY) as [number, number];
  // Two unknown distances give Infinity - Infinity, which is NaN and falsy, so the comparison
  // moves on to the shifts just as it does for equal distances.
  return Number(other.isHere) - Number(one.isHere) || near - far || programRank(one) - programRank(other);
}

/** Where the worker is checked in, then the nearest, then where he is expected. */
export function listSiteContexts(
  projects: readonly BootstrapProject[],
  worker: {
    position: Coordinates | null;
    /** By the phone's clock as it stands now; null where he forgot to leave. */
    visit: { projectId: string; since: number | null } | null;
    today: readonly ResolvedScheduleDay[];
    tomorrow: readonly ResolvedScheduleDay[];
  },
): SiteContext[] {
  const { position, visit, today, tomorrow } = worker;
  // map makes a new array, so sorting leaves the caller's list as it was; full ties keep its
  // order.
  return projects
    .map((project) => {
      const coords = getCoords(project);
      const isHere = visit?.projectId === project._id;
      return {
        project,
        coords,
        distanceM: position && coords && haversineDistance(position, coords),
        isHere,
        checkInTime: isHere ? visit.since : null,
        program: siteProgram(project, today, tomorrow),
      };
    })
    .sort(compareSites);
}

const FILTERS: Record<SiteFilter, (site: SiteContext) => boolean> = {
  all: () => true,
  active: ({ isHere, program }) => isHere || program?.when === 'Azi',
  // siteProgram prefers today, so a site with shifts on both days is found under "active" and not
  // here.
  scheduled: ({ program }) => program?.when === 'Mâine',
};

export function filterSites(sites: readonly SiteContext[], filter: SiteFilter, search: string): SiteContext[] {
  return sites.filter(
    (site) => FILTERS[filter](site) && matchesWorkerSearch(search, [site.project.name, site.project.address]),
  );
}
