/*
 * Turns a project, the opener's context and the active shift into the texts and values that the
 * site sheet shows. Missing names and addresses get a substitute text, while missing coordinates,
 * distance and program come out as null for the sheet to leave out.
 */
import { copy } from '@/i18n/copy';
import { type Coordinates, siteOfProject } from '@/services/sites/projectPlace';
import type { SiteContext } from '@/services/sites/siteContexts';
import type { ActiveSession } from '@/services/timeTracking/timeTrackingService/types';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { formatTenths } from '@/utils/formatters';
import { trimmedOrNull } from '@/utils/plainData';
import { formatWorkerTime } from '@/utils/workerDate';

export type ProjectSiteContext = Partial<Omit<SiteContext, 'project'>>;

/**
 * Metres are rounded to tens: 944 gives "940 m" and 945 gives "950 m". From 950 on it is
 * kilometres, so 996 does not turn into "1000 m".
 */
export function formatDistance(metres: number, locale: string): string {
  if (metres < 950) return `${Math.round(metres / 10) * 10} m`;
  return `${formatTenths(metres / 1000, locale)} km`;
}

/**
 * Without a check-in time the sentence simply leaves the time out.
 */
function describePresence(isHere: boolean, since: number | null | undefined): string {
  if (!isHere) return copy('Nu ești pontat aici acum');
  return since ? copy('Ești pontat aici din {{time}}', { time: formatWorkerTime(since) }) : copy('Ești pontat aici');
}

/** What the opener has worked out counts first. */
export function deriveSiteFacts(project: BootstrapProject, context: ProjectSiteContext, session: ActiveSession | null) {
  const site = siteOfProject(project);
  const coords: Coordinates | null = context.coords ?? (site && { latitude: site.lat, longitude: site.lng });
  // Only null or undefined falls through to the shift, so a false from the opener stands even if
  // the shift is at this project.
  const isHere = context.isHere ?? session?.projectId === project._id;
  return {
    title: trimmedOrNull(project.name) ?? copy('Locație'),
    address: trimmedOrNull(project.address) ?? copy('Adresă neînregistrată'),
    coords,
    distanceM: context.distanceM ?? null,
    program: context.program ?? null,
    isHere,
    presence: describePresence(isHere, context.checkInTime ?? session?.checkInTime),
  };
}
