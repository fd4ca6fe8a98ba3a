/*
 * Turns a strategy name into coordinates around the caller's work sites and picks the phase a run
 * is in. It holds no state; time and sites come in as arguments.
 */
import type { AutomationPhase, AutomationPreset, LocationStrategy } from './presets';

export interface AutomationSite {
  id: string;
  latitude: number;
  longitude: number;
  radius?: number | null;
}

export interface SyntheticPlace {
  latitude: number;
  longitude: number;
  targetSiteIds: string[];
}

const DEFAULT_RADIUS_M = 100;
const METRES_PER_DEGREE = 111_320;
const FAR_AWAY_DEGREES = 0.02;

const at = ({ latitude, longitude }: AutomationSite, ...targets: AutomationSite[]): SyntheticPlace => ({
  latitude,
  longitude,
  targetSiteIds: targets.map(({ id }) => id),
});

/** Measured in radii from the centre. */
function eastOf(site: AutomationSite, radii: number): SyntheticPlace {
  // A missing radius counts as 100 metres; a radius of 0 is kept and puts the position at the
  // centre.
  const radius = Number.isFinite(site.radius) ? site.radius! : DEFAULT_RADIUS_M;
  // A degree of longitude shrinks towards the poles; the floor of 0.2 takes over beyond about 78.5
  // degrees and keeps the divisor away from zero.
  const metresPerDegree = METRES_PER_DEGREE * Math.max(0.2, Math.cos((site.latitude * Math.PI) / 180));
  return { ...at(site, site), longitude: site.longitude + (radius * radii) / metresPerDegree };
}

const STRATEGIES: Record<LocationStrategy, (first: AutomationSite, second: AutomationSite) => SyntheticPlace> = {
  inside_first_site: (first) => at(first, first),
  inside_second_site: (_first, second) => at(second, second),
  midpoint_first_two: (first, second) => ({
    latitude: (first.latitude + second.latitude) / 2,
    longitude: (first.longitude + second.longitude) / 2,
    targetSiteIds: [first.id, second.id],
  }),
  boundary_inside_first: (first) => eastOf(first, 0.65),
  boundary_outside_first: (first) => eastOf(first, 1.18),
  outside_all: (first) => ({
    latitude: first.latitude + FAR_AWAY_DEGREES,
    longitude: first.longitude + FAR_AWAY_DEGREES,
    targetSiteIds: [],
  }),
};

/** Null without sites. */
export function buildSyntheticLocationForStrategy(
  strategy: string,
  sites: readonly AutomationSite[],
): SyntheticPlace | null {
  // A lone site is also the second, so the midpoint falls on it.
  const [first, second = first] = sites;
  if (!first || !second) return null;
  // Checks own names, so that toString or an unknown strategy means inside_first_site.
  const known = Object.hasOwn(STRATEGIES, strategy) ? (strategy as LocationStrategy) : 'inside_first_site';
  return STRATEGIES[known](first, second);
}

/** The last phase that has begun; the first one before that. */
export function phaseAt(preset: AutomationPreset, activatedAt: number, now: number): AutomationPhase | null {
  // Sorts a copy, as sort would otherwise reorder the shared preset.
  const phases = [...(preset.phases ?? [])].sort((one, other) => one.afterMs - other.afterMs);
  const elapsed = Math.max(0, now - activatedAt);
  return phases.filter(({ afterMs }) => afterMs <= elapsed).at(-1) ?? phases[0] ?? null;
}
