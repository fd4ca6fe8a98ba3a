import type { Site, Timing } from './configuration';
import { metresOutside, type Spot } from './geometry';
import type { SensingWindow } from './sensingPermission';

/** "unclear" at the edge: such a fix neither confirms nor refutes anything. */
export type Placement = 'inside' | 'outside' | 'unclear';

export interface Sighting extends Spot {
  at: number;
  accuracy: number;
  isMocked?: boolean;
}

export interface Arrival {
  site: Site;
  since: number;
  lastSeenAt: number;
}

export interface Departure {
  since: number;
  lastAwayAt: number;
  sightings: number;
  /** When the worker was last seen at the place that they seem to have left. */
  lastInsideAt: number | null;
}

/** What the core has noticed and not yet decided. */
export interface Presence {
  arrival: Arrival | null;
  departure: Departure | null;
  lastInsideAt: number | null;
  /** On a round trip: the worker has left the place where the day began. */
  hasTravelled: boolean;
  /** Where no session begins by itself until the worker was seen elsewhere or a duty has begun there since. */
  finished: { projectId: string; at: number } | null;
}

/** The open session, as far as its place matters. */
export interface OpenPlace {
  projectId: string;
  /** Where it began; still watched when the site is no longer assigned. */
  site: Site | null;
  /** Only somebody who was there can leave. */
  wasSeenThere: boolean;
}

export type Decision =
  | { kind: 'seen_there' }
  | { kind: 'checkout'; at: number; lastInsideAt: number | null; reason: string }
  | { kind: 'checkin'; at: number; site: Site };

export interface PresenceRules {
  timing: Timing;
  /** A shorter absence from the same site is a break. */
  breakGraceMs: number;
  sites: Site[];
  /** In whose hours a session may begin now. */
  openDuties: Pick<SensingWindow, 'projectId' | 'startTsUtc' | 'source'>[];
  /** Since when the core has been allowed to look without a pause. */
  watchingSince: number;
}

export const NOTHING_NOTICED: Presence = {
  arrival: null,
  departure: null,
  lastInsideAt: null,
  hasTravelled: false,
  finished: null,
};

/** Arriving takes the fix itself, leaving its whole circle of doubt: whoever works at the edge stays checked in. */
export function placementAt(site: Site, sighting: Sighting): Placement {
  const outside = metresOutside(site, sighting);
  if (outside <= 0) return 'inside';
  return outside > sighting.accuracy ? 'outside' : 'unclear';
}

export function placementAtAny(sites: Site[], sighting: Sighting): Placement {
  const placements = sites.map((site) => placementAt(site, sighting));
  if (placements.includes('inside')) return 'inside';
  return placements.length > 0 && placements.every((placement) => placement === 'outside') ? 'outside' : 'unclear';
}

export function worksitesOf(projectId: string, sites: Site[]): Site[] {
  return sites.filter((site) => site.role === 'worksite' && site.projectId === projectId);
}

/** The site the worker stands in; where several overlap, the one whose middle is nearest by its size. */
export function siteAround(sites: Site[], sighting: Sighting): Site | null {
  const around = sites
    .filter((site) => placementAt(site, sighting) === 'inside')
    .sort((a, b) => metresOutside(a, sighting) - metresOutside(b, sighting) || a.priority - b.priority);
  return around[0] ?? null;
}

/**
 * An arrival goes on until the worker is clearly elsewhere, so that overlapping sites do not take turns.
 * It never reaches back over hours in which nobody was allowed to look.
 */
export function nextArrival(
  held: Arrival | null,
  candidates: Site[],
  sighting: Sighting,
  { watchingSince }: PresenceRules,
): Arrival | null {
  const goesOn =
    held &&
    held.lastSeenAt >= watchingSince &&
    candidates.some((site) => site.key === held.site.key) &&
    placementAt(held.site, sighting) !== 'outside';
  if (goesOn) return { ...held, lastSeenAt: sighting.at };
  const site = siteAround(candidates, sighting);
  return site && { site, since: sighting.at, lastSeenAt: sighting.at };
}

function mayBeginAt(sites: Site[], { openDuties }: PresenceRules): Site[] {
  return sites.filter((site) => openDuties.some(({ projectId }) => projectId === site.projectId));
}

export function hasArrived(arrival: Arrival | null, sighting: Sighting, timing: Timing): arrival is Arrival {
  return (
    arrival !== null &&
    sighting.at - arrival.since >= timing.checkInDwellMs &&
    placementAt(arrival.site, sighting) === 'inside'
  );
}

export function nextDeparture(presence: Presence, placement: Placement, at: number): Departure | null {
  const { departure, lastInsideAt } = presence;
  if (placement === 'inside') return null;
  if (placement === 'unclear') return departure;
  return departure
    ? { ...departure, lastAwayAt: at, sightings: departure.sightings + 1 }
    : { since: at, lastAwayAt: at, sightings: 1, lastInsideAt };
}

/** The worker is away from his site for certain, though perhaps only for lunch. */
export function certainDeparture({ departure }: Presence, { outsideConsecutiveThreshold }: Timing): Departure | null {
  return departure && departure.sightings >= outsideConsecutiveThreshold ? departure : null;
}

/** How long the worker must be away before the absence counts as the end of the session. */
export function absenceBeforeCheckout({ timing, breakGraceMs }: PresenceRules): number {
  return Math.max(timing.outsideMinDurationMs + timing.postCheckoutConfirmationMs, breakGraceMs);
}

function placementAtWork({ projectId, site }: OpenPlace, sighting: Sighting, sites: Site[]): Placement {
  const places = worksitesOf(projectId, sites);
  return placementAtAny(places.length > 0 || !site ? places : [site], sighting);
}

/** On a round trip the worker is at work wherever he is. */
export const isUnderWay = (session: { automationLifecycleKind: string }) =>
  session.automationLifecycleKind === 'boundary_roundtrip';

export function mayBeAtWork(
  session: OpenPlace & { automationLifecycleKind: string },
  sighting: Sighting,
  sites: Site[],
): boolean {
  return isUnderWay(session) || placementAtWork(session, sighting, sites) !== 'outside';
}

/**
 * Attendance at work sites: a session begins where the worker stays and ends when they stay away.
 * Both are booked at the moment at which they were first seen there, not when the core became sure.
 */
export function watchWorksites(
  presence: Presence,
  session: OpenPlace | null,
  sighting: Sighting,
  rules: PresenceRules,
): { presence: Presence; decisions: Decision[] } {
  const { timing, sites } = rules;
  const worksites = sites.filter((site) => site.role === 'worksite');
  if (!session) return watchForArrival(presence, sighting, worksites, rules);

  const placement = placementAtWork(session, sighting, sites);
  const seenThere: Decision[] = placement === 'inside' && !session.wasSeenThere ? [{ kind: 'seen_there' }] : [];
  const departure = session.wasSeenThere ? nextDeparture(presence, placement, sighting.at) : null;
  const elsewhere = mayBeginAt(worksites, rules).filter((site) => site.projectId !== session.projectId);
  const arrival = departure ? nextArrival(presence.arrival, elsewhere, sighting, rules) : null;
  const noticed: Presence = {
    ...presence,
    arrival,
    departure,
    lastInsideAt: placement === 'inside' ? sighting.at : presence.lastInsideAt,
  };
  if (!departure || !certainDeparture(noticed, timing)) {
    return { presence: noticed, decisions: seenThere };
  }

  const awayFor = sighting.at - departure.since;
  const checkout = { kind: 'checkout', at: departure.since, lastInsideAt: departure.lastInsideAt } as const;
  const switchAfter = Math.max(timing.siteSwitchCooldownMs, timing.outsideMinDurationMs);
  if (hasArrived(arrival, sighting, timing) && awayFor >= switchAfter) {
    return {
      presence: { ...NOTHING_NOTICED, lastInsideAt: sighting.at },
      decisions: [
        { ...checkout, reason: 'site_switch' },
        { kind: 'checkin', at: arrival.since, site: arrival.site },
      ],
    };
  }
  if (awayFor >= absenceBeforeCheckout(rules)) {
    return { presence: { ...NOTHING_NOTICED, arrival }, decisions: [{ ...checkout, reason: 'site_exit' }] };
  }
  return { presence: noticed, decisions: seenThere };
}

export function watchForArrival(
  presence: Presence,
  sighting: Sighting,
  candidates: Site[],
  rules: PresenceRules,
): { presence: Presence; decisions: Decision[] } {
  const finished = isStillFinished(presence, sighting, candidates, rules) ? presence.finished : null;
  const open = mayBeginAt(candidates, rules).filter((site) => site.projectId !== finished?.projectId);
  const arrival = nextArrival(presence.arrival, open, sighting, rules);
  if (hasArrived(arrival, sighting, rules.timing)) {
    return {
      presence: { ...NOTHING_NOTICED, lastInsideAt: sighting.at },
      decisions: [{ kind: 'checkin', at: arrival.since, site: arrival.site }],
    };
  }
  return { presence: { ...NOTHING_NOTICED, arrival, finished }, decisions: [] };
}

function isStillFinished(
  { finished }: Presence,
  sighting: Sighting,
  candidates: Site[],
  { openDuties }: PresenceRules,
): boolean {
  if (!finished) return false;
  const isThere = ({ projectId }: { projectId: string }) => projectId === finished.projectId;
  const places = candidates.filter(isThere);
  const hasLeft = places.length === 0 || placementAtAny(places, sighting) === 'outside';
  // Confirmed further hours belong to the duty of the visit that is over.
  const begun = openDuties.filter((duty) => isThere(duty) && duty.source === 'published_schedule');
  return !hasLeft && !begun.some(({ startTsUtc }) => startTsUtc > finished.at);
}
