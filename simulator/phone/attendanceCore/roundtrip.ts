/*
 * Judges one sighting at a time: without a session it watches the start sites for an arrival, and
 * with one it looks for the moment to check out. That is either a lasting departure after the
 * scheduled end or an arrival at an end site. Progress lives in the returned presence, which the
 * caller must pass in again with the next sighting.
 */
import type { AttendanceAutomationLifecycle } from '@/platform/attendanceCore/attendanceCore.types';
import type { Site } from './configuration';
import {
  absenceBeforeCheckout,
  type Decision,
  hasArrived,
  NOTHING_NOTICED,
  nextArrival,
  nextDeparture,
  type OpenPlace,
  type Presence,
  type PresenceRules,
  placementAtAny,
  type Sighting,
  watchForArrival,
} from './presence';

const START_ROLES = ['boundary_start', 'parking_anchor'];
const END_ROLES = ['boundary_end', 'parking_anchor'];

/**
 * Keys take precedence over roles. A missing or empty list falls back to the roles, but keys that
 * match no site give an empty result.
 */
function sitesNamed(sites: Site[], keys: unknown, roles: string[]): Site[] {
  return Array.isArray(keys) && keys.length > 0
    ? sites.filter((site) => keys.includes(site.key))
    : sites.filter((site) => roles.includes(site.role));
}

/** Attendance from the zone where the working day starts to the zone where it ends; the way between them counts. */
export function watchRoundtrip(
  presence: Presence,
  session: OpenPlace | null,
  sighting: Sighting,
  rules: PresenceRules,
  lifecycle: AttendanceAutomationLifecycle,
): { presence: Presence; decisions: Decision[] } {
  const { timing, sites } = rules;
  const starts = sitesNamed(sites, lifecycle.startRuntimeCandidateKeys, START_ROLES);
  if (!session) return watchForArrival(presence, sighting, starts, rules);

  const atStart = placementAtAny(starts, sighting);
  const lastInsideAt = atStart === 'inside' ? sighting.at : presence.lastInsideAt;
  // Stays true once a sighting was outside the start sites. A parking_anchor can be both start and
  // end, so without this the worker could be checked out where his day has just begun.
  const hasTravelled = presence.hasTravelled || atStart === 'outside';

  const noticed = { ...presence, lastInsideAt, hasTravelled };
  // The checkout carries the time at which the departure or arrival began, while finished carries
  // the later sighting that settled it.
  const checkedOut = (at: number, lastSeenAt: number | null): { presence: Presence; decisions: Decision[] } => ({
    presence: { ...NOTHING_NOTICED, finished: { projectId: session.projectId, at: sighting.at } },
    decisions: [{ kind: 'checkout', at, lastInsideAt: lastSeenAt, reason: 'boundary_end' }],
  });

  const scheduleEnd = lifecycle.windowEndTsUtc;
  if (lifecycle.samePlaceCloseStrategy === 'departure_after_schedule_end' && typeof scheduleEnd === 'number') {
    const departure = nextDeparture(presence, atStart, sighting.at);
    // With a schedule end of 17:00, a departure that began at 16:50 does not qualify; one that
    // began at 17:10 does, once it has enough sightings and has lasted long enough.
    const isLast =
      departure !== null &&
      departure.since >= scheduleEnd &&
      departure.sightings >= timing.outsideConsecutiveThreshold &&
      sighting.at - departure.since >= absenceBeforeCheckout(rules);
    return isLast
      ? checkedOut(departure.since, departure.lastInsideAt)
      : { presence: { ...noticed, departure }, decisions: [] };
  }

  const ends = sitesNamed(sites, lifecycle.endRuntimeCandidateKeys, END_ROLES);
  const arrival = hasTravelled ? nextArrival(presence.arrival, ends, sighting, rules) : null;
  return hasArrived(arrival, sighting, timing)
    ? checkedOut(arrival.since, arrival.since)
    : { presence: { ...noticed, arrival }, decisions: [] };
}
