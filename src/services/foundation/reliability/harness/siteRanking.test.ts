/*
 * Pins down how sites are scored, ordered and judged for ambiguity. The cases start from one
 * default site and change only the fields that matter, so each expected figure can be worked out
 * by hand from the weights and thresholds of the ranking.
 */
import { rankSiteCandidates, type SiteCandidate, type SiteRankingOptions } from './siteRanking';

/**
 * By default 40 m from the centre of a 100 m radius, with no dwell and no heading: the score is
 * 0.6 * 0.5 = 0.3.
 */
const site = (siteId: string, fields: Partial<SiteCandidate> = {}): SiteCandidate => ({
  siteId,
  siteName: `Site ${siteId}`,
  distanceMeters: 40,
  effectiveRadiusMeters: 100,
  dwellMs: 0,
  isPreviousSite: false,
  headingDeltaDeg: null,
  insideGeometry: 'circle',
  ...fields,
});

test('a site that the worker stays at wins over a nearer one passed on the way', () => {
  const ranking = rankSiteCandidates([
    site('A', { effectiveRadiusMeters: 120, dwellMs: 8000, headingDeltaDeg: 110 }),
    site('B', { distanceMeters: 55, effectiveRadiusMeters: 120, dwellMs: 82000, headingDeltaDeg: 8 }),
  ]);
  expect(ranking).toMatchObject({ selectedSiteId: 'B', selectedSiteName: 'Site B', tieBroken: false });
  // B: (1 - 55/120) * 0.5 + 0.25 for a full dwell + (1 - 8/180) * 0.1 = 0.616389. A gets more for
  // distance, 0.333333, but only 0.033333 for its 8 seconds.
  expect(ranking.rankedCandidates.map((candidate) => candidate.totalScore.toFixed(6))).toEqual([
    '0.616389',
    '0.405556',
  ]);
  expect(ranking.ambiguity).toMatchObject({ action: 'auto_resolve', reason: 'clear', candidateCount: 2 });
  expect(ranking.ambiguity.topScoreDelta).toBeCloseTo(0.210833, 6);
});

// The first row is at 100/120 of the radius, past the 0.75 edge; the second is heading away by
// exactly 100 degrees. In the third, a radius of 0 counts as 1 m, so half a metre is a share of
// 0.5.
test.each([
  [{ distanceMeters: 100, effectiveRadiusMeters: 120, dwellMs: 60000 }, 0.35, 0.385833],
  [{ dwellMs: 60000, headingDeltaDeg: 100 }, 0.4, 0.654444],
  [{ distanceMeters: 0.5, effectiveRadiusMeters: 0 }, 1, 0.4],
])('the previous site %j counts %d', (fields, previousSite, total) => {
  const [ranked] = rankSiteCandidates([site('A', { isPreviousSite: true, ...fields })]).rankedCandidates;
  expect(ranked!.componentScores.previousSite).toBeCloseTo(previousSite, 6);
  expect(ranked!.totalScore).toBeCloseTo(total, 6);
});

// The loser comes first in the input, so the winner cannot owe its place to the original order. A
// lead of 3 m is worth 0.015, still inside the default tie threshold of 0.02.
test.each([
  ['distance', { distanceMeters: 43 }, {}],
  ['dwell', { dwellMs: 100 }, { dwellMs: 200 }],
  ['geometry_precision', {}, { insideGeometry: 'polygon' }],
  ['site_id_lexicographic', { siteId: 'Z' }, { siteId: 'B' }],
] as const)('equal scores are decided by %s', (tieBreakReason, loser, winner) => {
  const ranking = rankSiteCandidates([
    site('A', { siteName: 'loser', ...loser }),
    site('B', { siteName: 'winner', ...winner }),
  ]);
  expect(ranking).toMatchObject({ selectedSiteName: 'winner', tieBroken: true, tieBreakReason });
});

/** Distance counts for half: a metre of 100 is 0.005. */
test.each<[number, SiteRankingOptions, string, string]>([
  [10, {}, 'auto_resolve', 'clear'],
  [6, {}, 'degraded_auto_resolve', 'score_overlap'],
  [1, {}, 'require_confirmation', 'score_overlap'],
  [6, { accuracyMeters: 75 }, 'degraded_auto_resolve', 'score_overlap'],
  [6, { accuracyMeters: 76 }, 'degraded_auto_resolve', 'weak_gps'],
  [1, { accuracyMeters: 76, locationPrecision: 'approximate' }, 'require_confirmation', 'approximate_location'],
  [10, { nearbySiteCount: 2, transitSpeedMps: 5 }, 'degraded_auto_resolve', 'drive_by_risk'],
  [6, { topologyKind: 'multi_nearby', transitSpeedMps: 4 }, 'require_confirmation', 'drive_by_risk'],
  [10, { nearbySiteCount: 1, transitSpeedMps: 5 }, 'auto_resolve', 'clear'],
])('two sites %i m apart with %j: %s, %s', (metres, options, action, reason) => {
  // With the default threshold, 10 m gives 0.05 and is clear, 6 m gives 0.03 and overlaps (up to
  // 0.04), and 1 m gives 0.005, close enough (up to 0.01) to need confirmation.
  const ranking = rankSiteCandidates([site('A'), site('B', { distanceMeters: 40 + metres })], options);
  expect(ranking.ambiguity).toMatchObject({ action, reason });
});

test('no candidates', () => {
  expect(rankSiteCandidates([], { now: 7 })).toEqual({
    selectedSiteId: null,
    rankedCandidates: [],
    tieBroken: false,
    tieBreakReason: null,
    ambiguity: {
      action: 'auto_resolve',
      reason: 'clear',
      candidateCount: 0,
      topScoreDelta: null,
      topDistanceDeltaMeters: null,
    },
    createdAt: 7,
  });
});
