/*
 * Scores candidate sites by distance, dwell, heading and previous attachment, sorts them, and
 * judges how far the winner can be relied on. Each candidate gets component scores from 0 to 1,
 * which are weighted and added up. Totals that lie within the tie threshold count as equal and go
 * through an ordered list of tie-breaks. The same threshold then scales the limits for an overlap
 * between the first two, so changing it moves both the order and the ambiguity verdict.
 */
import { phoneTime } from '@/utils/time';

export interface SiteCandidate {
  siteId: string;
  siteName: string;
  distanceMeters: number;
  effectiveRadiusMeters: number;
  dwellMs: number;
  /** The site the worker was last attached to. */
  isPreviousSite: boolean;
  /** Between the worker's heading and the direction of the site; null without a heading. */
  headingDeltaDeg: number | null;
  insideGeometry: 'circle' | 'polygon';
}

/**
 * Holds either the raw components, each from 0 to 1, or the same components multiplied by their
 * weights.
 */
export interface SiteScores {
  distance: number;
  dwell: number;
  heading: number;
  previousSite: number;
}

export interface RankedSiteCandidate extends SiteCandidate {
  componentScores: SiteScores;
  weightedScores: SiteScores;
  totalScore: number;
}

export interface SiteRankingOptions {
  /**
   * Largest difference in total score that still counts as a tie; 0.02 when left out.
   */
  tieThreshold?: number;
  accuracyMeters?: number | null;
  locationPrecision?: string | null;
  topologyKind?: string | null;
  nearbySiteCount?: number | null;
  transitSpeedMps?: number | null;
  now?: number;
}

export type SiteTieBreakReason =
  'distance' | 'dwell' | 'previous_site' | 'geometry_precision' | 'site_id_lexicographic';

export interface SiteAmbiguity {
  action: 'auto_resolve' | 'degraded_auto_resolve' | 'require_confirmation';
  reason: 'clear' | 'drive_by_risk' | 'approximate_location' | 'weak_gps' | 'score_overlap';
  candidateCount: number;
  /**
   * Null, like the distance delta, when there are fewer than two candidates to compare.
   */
  topScoreDelta: number | null;
  topDistanceDeltaMeters: number | null;
}

export interface SiteRanking {
  selectedSiteId: string | null;
  selectedSiteName?: string;
  rankedCandidates: RankedSiteCandidate[];
  tieBroken: boolean;
  tieBreakReason: SiteTieBreakReason | null;
  ambiguity: SiteAmbiguity;
  createdAt: number;
}

/**
 * The weights add up to 1, so a total score stays between 0 and 1. The tie threshold is measured
 * on that scale.
 */
const WEIGHTS: Readonly<SiteScores> = { distance: 0.5, dwell: 0.25, heading: 0.1, previousSite: 0.15 };
const DEFAULT_TIE_THRESHOLD = 0.02;
const FULL_DWELL_MS = 60_000;
const DRIVE_BY_SPEED_MPS = 4;
const DRIVE_BY_DWELL_MS = 20_000;
const WEAK_ACCURACY_M = 75;

function clamp(value: number): number {
  // NaN and both infinities give 0, so a broken figure earns nothing instead of spreading NaN into
  // the total and the sort.
  return Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0;
}

const isFiniteNumber = (value: number | null | undefined): value is number => Number.isFinite(value);

function scorePreviousSite(candidate: SiteCandidate, distanceShare: number): number {
  if (!candidate.isPreviousSite) return 0;
  // The worker is leaving: near the edge or outside, or heading away.
  const atEdge = distanceShare >= 0.75 ? 0.35 : 1;
  const headingAway = isFiniteNumber(candidate.headingDeltaDeg) && candidate.headingDeltaDeg >= 100 ? 0.4 : 1;
  // Both reductions can apply at once: at the edge and heading away leaves 0.35 * 0.4 = 0.14.
  return clamp(atEdge * headingAway);
}

function scoreCandidate(candidate: SiteCandidate): RankedSiteCandidate {
  // A radius under 1 m counts as 1 m, which rules out a division by zero. The share passes 1
  // outside the radius; the distance score is then clamped to 0, while the previous-site score
  // still needs the unclamped share.
  const distanceShare = candidate.distanceMeters / Math.max(1, candidate.effectiveRadiusMeters);
  const componentScores: SiteScores = {
    distance: clamp(1 - distanceShare),
    dwell: clamp(candidate.dwellMs / FULL_DWELL_MS),
    heading: isFiniteNumber(candidate.headingDeltaDeg) ? clamp(1 - candidate.headingDeltaDeg / 180) : 0,
    previousSite: scorePreviousSite(candidate, distanceShare),
  };
  const weightedScores: SiteScores = {
    distance: componentScores.distance * WEIGHTS.distance,
    dwell: componentScores.dwell * WEIGHTS.dwell,
    heading: componentScores.heading * WEIGHTS.heading,
    previousSite: componentScores.previousSite * WEIGHTS.previousSite,
  };
  const totalScore =
    weightedScores.distance + weightedScores.dwell + weightedScores.heading + weightedScores.previousSite;
  return { ...candidate, componentScores, weightedScores, totalScore };
}

type Comparison = (a: RankedSiteCandidate, b: RankedSiteCandidate) => number;

/**
 * Differences up to and including the tolerance become 0, which the sort and the tie-breaks read
 * as equal.
 */
const unlessWithin = (tolerance: number, difference: number) => (Math.abs(difference) > tolerance ? difference : 0);

/** What decides between equal scores: the first comparison that finds a difference. */
const TIE_BREAKS: readonly [reason: SiteTieBreakReason, compare: Comparison][] = [
  ['distance', (a, b) => unlessWithin(0.0001, a.distanceMeters - b.distanceMeters)],
  ['dwell', (a, b) => unlessWithin(1, b.dwellMs - a.dwellMs)],
  ['previous_site', (a, b) => Number(b.isPreviousSite) - Number(a.isPreviousSite)],
  ['geometry_precision', (a, b) => Number(b.insideGeometry === 'polygon') - Number(a.insideGeometry === 'polygon')],
  ['site_id_lexicographic', (a, b) => a.siteId.localeCompare(b.siteId)],
];

function judgeAmbiguity(
  ranked: readonly RankedSiteCandidate[],
  tieThreshold: number,
  options: SiteRankingOptions,
): SiteAmbiguity {
  const [first, second] = ranked;
  const candidateCount = ranked.length;
  // With one candidate or none there is nothing to confuse the winner with, so no option, not even
  // poor accuracy, changes the verdict.
  if (!first || !second) {
    return {
      action: 'auto_resolve',
      reason: 'clear',
      candidateCount,
      topScoreDelta: null,
      topDistanceDeltaMeters: null,
    };
  }
  // A tie-break can put the lower score first, for example 0.300 before 0.315, so the difference
  // needs its absolute value.
  const topScoreDelta = Math.abs(first.totalScore - second.totalScore);
  const topDistanceDeltaMeters = Math.abs(first.distanceMeters - second.distanceMeters);
  const answer = (action: SiteAmbiguity['action'], reason: SiteAmbiguity['reason']): SiteAmbiguity => ({
    action,
    reason,
    candidateCount,
    topScoreDelta,
    topDistanceDeltaMeters,
  });
  // By default scores overlap up to 0.04, and up to 0.01 they are too close to settle without
  // confirmation.
  const overlaps = topScoreDelta <= 2 * tieThreshold;
  const actionOnOverlap = topScoreDelta <= 0.5 * tieThreshold ? 'require_confirmation' : 'degraded_auto_resolve';

  const hasSeveralSites =
    options.topologyKind === 'multi_candidate' ||
    options.topologyKind === 'multi_nearby' ||
    (options.nearbySiteCount ?? 0) > 1;
  // A missing speed is no sign of driving by, and neither is a winner with 20 seconds of dwell or
  // more.
  const isDrivingBy =
    isFiniteNumber(options.transitSpeedMps) &&
    options.transitSpeedMps >= DRIVE_BY_SPEED_MPS &&
    first.dwellMs < DRIVE_BY_DWELL_MS;
  // Comes before the check for a clear lead, because even a clear winner is downgraded when the
  // worker may only be passing. The previous site is exempt.
  if (hasSeveralSites && !first.isPreviousSite && isDrivingBy) {
    return answer(overlaps ? 'require_confirmation' : 'degraded_auto_resolve', 'drive_by_risk');
  }
  if (!overlaps) return answer('auto_resolve', 'clear');
  // The order of these checks picks the reason only; the action on an overlap is the same for all
  // three.
  if (options.locationPrecision === 'approximate') return answer(actionOnOverlap, 'approximate_location');
  if (isFiniteNumber(options.accuracyMeters) && options.accuracyMeters > WEAK_ACCURACY_M) {
    return answer(actionOnOverlap, 'weak_gps');
  }
  return answer(actionOnOverlap, 'score_overlap');
}

/** The site where the worker really is, among several that overlap, and how sure that is. */
export function rankSiteCandidates(
  candidates: readonly SiteCandidate[],
  options: SiteRankingOptions = {},
): SiteRanking {
  const tieThreshold = options.tieThreshold ?? DEFAULT_TIE_THRESHOLD;
  const byScore: Comparison = (a, b) => unlessWithin(tieThreshold, b.totalScore - a.totalScore);
  const tieBreakBetween = (a: RankedSiteCandidate, b: RankedSiteCandidate) =>
    TIE_BREAKS.find(([, compare]) => compare(a, b) !== 0);

  // A score difference above the threshold decides; otherwise the first tie-break that sees a
  // difference does. If none does, the result is 0 and the stable sort keeps the input order.
  // Mapping first creates a new array, so the caller's list is not reordered.
  const rankedCandidates = candidates
    .map(scoreCandidate)
    .sort((a, b) => byScore(a, b) || tieBreakBetween(a, b)?.[1](a, b) || 0);
  const [first, second] = rankedCandidates;
  // Describes the first two places only. It stays null when their scores decided the order, or
  // when no tie-break told them apart.
  const tieBreakReason =
    first && second && byScore(first, second) === 0 ? (tieBreakBetween(first, second)?.[0] ?? null) : null;

  return {
    selectedSiteId: first?.siteId ?? null,
    ...(first && { selectedSiteName: first.siteName }),
    rankedCandidates,
    tieBroken: tieBreakReason !== null,
    tieBreakReason,
    ambiguity: judgeAmbiguity(rankedCandidates, tieThreshold, options),
    createdAt: options.now ?? phoneTime.now(),
  };
}
