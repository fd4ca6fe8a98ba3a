/*
 * Simulates check-ins, switches and check-outs along a route of timed points. One function
 * generates a regular route from site to site; the run sorts the points by time, lets the ranking
 * choose a site for each and walks a small state machine over the choices. That machine holds the
 * active site, a candidate gathering dwell, the count of outside points in a row and the time of
 * the last transition. Each point leaves one step, each decision worth noting an event, and both
 * are hashed so that runs can be compared.
 */
import { rankSiteCandidates, type SiteCandidate } from './siteRanking';
import { hashText } from './textHash';

export interface SyntheticRouteOptions {
  siteCount: number;
  startTimestamp: number;
  tickSeconds?: number;
  stableMinutesPerSite?: number;
  transitionSeconds?: number;
}

export interface RouteReplayPoint {
  timestamp: number;
  candidates: SiteCandidate[];
  headingDeg: number | null;
}

export interface RouteSimulationOptions {
  dwellMsRequired?: number;
  switchCooldownMs?: number;
  outsideHysteresisSamples?: number;
  tieThreshold?: number;
}

type RouteStepReason =
  | 'stay_active'
  | 'cooldown_suppressed'
  | 'switch_candidate_started'
  | 'switch_dwell_pending'
  | 'switch'
  | 'candidate_started'
  | 'candidate_dwell_pending'
  | 'checkin'
  | 'outside'
  | 'checkout';

/**
 * The state as it stands after the point was handled: a check-out step shows no active site but
 * still the streak that caused it.
 */
export interface RouteSimulationStep {
  timestamp: number;
  selectedSiteId: string | null;
  activeSiteId: string | null;
  candidateSiteId: string | null;
  outsideStreak: number;
  reason: RouteStepReason;
}

/**
 * A switch carries a null siteId and names both ends in fromSiteId and toSiteId; a check-in or
 * check-out has siteId alone.
 */
export interface RouteSimulationEvent {
  timestamp: number;
  type: 'checkin' | 'switch' | 'checkout' | 'suppressed_driveby';
  siteId: string | null;
  fromSiteId?: string;
  toSiteId?: string;
  reason: string;
}

/**
 * Enough by itself to pass the default three outside points, so a generated route ends with a
 * check-out.
 */
const POINTS_AFTER_LAST_SITE = 4;
const PREVIOUS_SITE_FADES_MS = 30_000;

const circle = (siteId: string) => ({
  siteId,
  siteName: siteId,
  effectiveRadiusMeters: 120,
  insideGeometry: 'circle' as const,
});

/** One site after the other, with some travel in between. */
export function buildSyntheticRouteReplay(options: SyntheticRouteOptions): RouteReplayPoint[] {
  const tickSeconds = Math.max(5, options.tickSeconds ?? 15);
  // With the defaults, 180 s at 15 s a tick make 12 points per site.
  const pointsPerSite = Math.ceil((Math.max(1, options.stableMinutesPerSite ?? 3) * 60) / tickSeconds);
  // The defaults give 2 points, fewer than the 3 that end a visit, so the next site comes as a
  // switch. A tick of 5 s gives 6 points, and the same trip becomes a check-out and a new
  // check-in.
  const pointsPerTransition = Math.ceil(Math.max(10, options.transitionSeconds ?? 30) / tickSeconds);
  const points: RouteReplayPoint[] = [];
  const add = (candidates: SiteCandidate[]) => {
    // The time follows from the number of points so far, which keeps the spacing even across sites
    // and travel.
    const timestamp = options.startTimestamp + points.length * tickSeconds * 1000;
    points.push({ timestamp, candidates, headingDeg: 90 });
  };
  const addOutside = (count: number) => {
    for (let point = 0; point < count; point += 1) add([]);
  };

  let previousSiteId: string | null = null;
  for (let site = 1; site <= options.siteCount; site += 1) {
    const siteId = `site_${String(site).padStart(2, '0')}`;
    for (let point = 0; point < pointsPerSite; point += 1) {
      const dwellMs = point * tickSeconds * 1000;
      const here = { ...circle(siteId), distanceMeters: 18, dwellMs, isPreviousSite: false, headingDeltaDeg: 8 };
      // Null at the first site. Later the site just left remains as a rival, farther away and with
      // its dwell 30 s behind: at 60 s here it shows 30 s.
      const before = previousSiteId && {
        ...circle(previousSiteId),
        distanceMeters: 55,
        dwellMs: Math.max(0, dwellMs - PREVIOUS_SITE_FADES_MS),
        isPreviousSite: true,
        headingDeltaDeg: 120,
      };
      add(before ? [here, before] : [here]);
    }
    addOutside(pointsPerTransition);
    previousSiteId = siteId;
  }
  addOutside(POINTS_AFTER_LAST_SITE);
  return points;
}

/**
 * Covers every field of a step but leaves out the reason of an event. Changing the short keys or
 * their order changes every hash.
 */
function hashRun(steps: readonly RouteSimulationStep[], events: readonly RouteSimulationEvent[]): string {
  const run = JSON.stringify({
    steps: steps.map((step) => ({
      t: step.timestamp,
      s: step.selectedSiteId,
      a: step.activeSiteId,
      c: step.candidateSiteId,
      o: step.outsideStreak,
      r: step.reason,
    })),
    events: events.map((event) => ({
      t: event.timestamp,
      type: event.type,
      site: event.siteId,
      from: event.fromSiteId,
      to: event.toSiteId,
    })),
  });
  return `h_${hashText(run)}`;
}

/** How automatic attendance goes along a route: a site needs its dwell, a switch its cooldown, an end its outside points. */
class RouteRun {
  readonly steps: RouteSimulationStep[] = [];
  readonly events: RouteSimulationEvent[] = [];
  active: string | null = null;
  /**
   * The site waiting for its dwell and the time of the first point in its unbroken row.
   */
  candidate: { siteId: string; since: number } | null = null;
  private outsideStreak = 0;
  private lastTransitionAt = Number.NEGATIVE_INFINITY;
  private readonly dwellMs: number;
  private readonly cooldownMs: number;
  private readonly outsideSamples: number;

  constructor(options: RouteSimulationOptions) {
    // Floors apply to what the caller passes too: a dwell of 1000 becomes 5000, and at least one
    // outside point is needed to end a visit.
    this.dwellMs = Math.max(5000, options.dwellMsRequired ?? 60_000);
    this.cooldownMs = Math.max(0, options.switchCooldownMs ?? 90_000);
    this.outsideSamples = Math.max(1, options.outsideHysteresisSamples ?? 3);
  }

  walk(timestamp: number, selectedSiteId: string | null): void {
    // Runs before the step is written, because it changes the fields the step records.
    const reason = selectedSiteId === null ? this.goOutside(timestamp) : this.stayAt(timestamp, selectedSiteId);
    this.steps.push({
      timestamp,
      selectedSiteId,
      activeSiteId: this.active,
      candidateSiteId: this.candidate?.siteId ?? null,
      outsideStreak: this.outsideStreak,
      reason,
    });
  }

  private stayAt(timestamp: number, siteId: string): RouteStepReason {
    this.outsideStreak = 0;
    // Kept from before arriveAt overwrites it; the event needs to know where the worker came from,
    // and null here tells a check-in from a switch.
    const { active } = this;
    if (active === siteId) {
      this.candidate = null;
      return 'stay_active';
    }
    // Comes before any candidate is set, so no dwell gathers during the cooldown. After a check-in
    // at 60 s another site can become candidate at 150 s and be switched to at 210 s at the
    // earliest. Each refused point adds its own event.
    if (active !== null && timestamp - this.lastTransitionAt < this.cooldownMs) {
      this.candidate = null;
      const refused = { fromSiteId: active, toSiteId: siteId, reason: 'cooldown_guard' };
      this.events.push({ timestamp, type: 'suppressed_driveby', siteId: active, ...refused });
      return 'cooldown_suppressed';
    }
    // The first point at a site, or a change of candidate, starts the dwell from zero.
    if (this.candidate?.siteId !== siteId) {
      this.candidate = { siteId, since: timestamp };
      return active === null ? 'candidate_started' : 'switch_candidate_started';
    }
    // Measured from the run's own timestamps, not from the dwell the candidates carry. Exactly the
    // required time is enough.
    if (timestamp - this.candidate.since < this.dwellMs) {
      return active === null ? 'candidate_dwell_pending' : 'switch_dwell_pending';
    }
    this.arriveAt(timestamp, siteId);
    if (active === null) {
      this.events.push({ timestamp, type: 'checkin', siteId, reason: 'dwell_confirmed' });
      return 'checkin';
    }
    const change = { fromSiteId: active, toSiteId: siteId, reason: 'switch_dwell_confirmed' };
    this.events.push({ timestamp, type: 'switch', siteId: null, ...change });
    return 'switch';
  }

  private goOutside(timestamp: number): RouteStepReason {
    this.outsideStreak += 1;
    // A single outside point throws away a candidate's dwell, while the active site survives until
    // the streak is long enough.
    this.candidate = null;
    if (this.active === null || this.outsideStreak < this.outsideSamples) return 'outside';
    // Must precede arriveAt, which sets the active site to null.
    this.events.push({ timestamp, type: 'checkout', siteId: this.active, reason: 'outside_hysteresis_reached' });
    this.arriveAt(timestamp, null);
    return 'checkout';
  }

  /**
   * The one place where the active site changes, so each transition also clears the candidate and
   * restarts the cooldown.
   */
  private arriveAt(timestamp: number, siteId: string | null): void {
    this.active = siteId;
    this.candidate = null;
    this.lastTransitionAt = timestamp;
  }
}

export type RouteSimulationResult = ReturnType<typeof runRouteSimulation>;

export function runRouteSimulation(points: readonly RouteReplayPoint[], options: RouteSimulationOptions = {}) {
  const run = new RouteRun(options);
  // Sorts a copy, so the order of the input does not matter as long as the timestamps differ.
  for (const { timestamp, candidates } of [...points].sort((one, other) => one.timestamp - other.timestamp)) {
    const ranking = rankSiteCandidates(candidates, { tieThreshold: options.tieThreshold, now: timestamp });
    run.walk(timestamp, ranking.selectedSiteId);
  }
  const { steps, events } = run;
  const count = (type: RouteSimulationEvent['type']) => events.filter((event) => event.type === type).length;
  return {
    totalPoints: points.length,
    checkInCount: count('checkin'),
    switchCount: count('switch'),
    checkOutCount: count('checkout'),
    suppressedDriveByCount: count('suppressed_driveby'),
    visitedSiteIds: events.flatMap(({ type, siteId, toSiteId }) => {
      // Arrivals in order, with repeats: a worker who goes back to a site has it listed twice.
      const visited = type === 'checkin' ? siteId : type === 'switch' ? toSiteId : null;
      return visited ? [visited] : [];
    }),
    finalActiveSiteId: run.active,
    pendingCandidateSiteId: run.candidate?.siteId ?? null,
    steps,
    events,
    // The same for the same run, so that two can be compared by one text.
    deterministicHash: hashRun(steps, events),
  };
}
