import {
  type ActivityBackgroundState,
  type ActivityDecisionMode,
  type ActivitySourceLane,
  normalizeActivityPlacementSupport,
  TIER_A_ACTIVITY_CLAIMS,
  TIER_B_ACTIVITY_CLAIMS,
} from '@/utils/activityVocabulary';

export const TIER_C_ACTIVITY_CLAIMS = ['welding', 'painting', 'measuring', 'supervising', 'break'] as const;

export type ActivityClaimTier = 'tier_a' | 'tier_b' | 'tier_c';

export interface ActivityClaimContext {
  placementSupport?: string | null;
  declaredPlacement?: string | null;
  supportedPlacements?: readonly string[] | null;
  backgroundState?: ActivityBackgroundState | null;
  isLowBatteryMode?: boolean | null;
  isOnSite?: boolean | null;
}

export interface ActivityObservation {
  activity: string;
  /** From 0 to 100. */
  confidence?: number | null;
  timestamp: number;
  sourceLane: ActivitySourceLane;
  decisionMode?: ActivityDecisionMode | null;
  context?: ActivityClaimContext | null;
}

export interface ActivityClaimReliability {
  authoritative: boolean;
  authorityStatus: 'authoritative' | 'advisory' | 'abstained';
  /** It counts, or would have but for its confidence. */
  authoritativeEligible: boolean;
  abstained: boolean;
  abstainReason: string | null;
}

export interface ActivityClaim extends ActivityClaimReliability {
  claimType: string;
  tier: ActivityClaimTier | undefined;
  /** Concluded from the circumstances, not read from the activity. */
  derived: boolean;
  timestamp: number;
  confidence: number | null;
  sourceObservationActivity: string;
  sourceLane: ActivitySourceLane;
  decisionMode: ActivityDecisionMode | null;
  context: ActivityClaimContext | null;
}

const TIERS = new Map<string, ActivityClaimTier>([
  ...TIER_A_ACTIVITY_CLAIMS.map((claim) => [claim, 'tier_a'] as const),
  ...TIER_B_ACTIVITY_CLAIMS.map((claim) => [claim, 'tier_b'] as const),
  ...TIER_C_ACTIVITY_CLAIMS.map((claim) => [claim, 'tier_c'] as const),
]);
const COARSE_CLAIMS = new Set(['on_site', 'stationary', 'walking', 'vehicle']);
const DERIVED_CLAIMS = new Set(['on_site', 'phone_abandoned']);
const LEAST_CONFIDENCE = 55;

export const getActivityClaimTier = (claimType: string) => TIERS.get(claimType);
export const isAuthoritativeActivityClaim = (claimType: string) => TIERS.get(claimType) === 'tier_a';
export const isTierACoarseClaim = (claimType: string) => COARSE_CLAIMS.has(claimType);
export const isTierALowBatteryEligible = isTierACoarseClaim;

function findAbstainReason(claimType: string, { confidence, context }: ActivityObservation): string | null {
  const { declaredPlacement, supportedPlacements, isLowBatteryMode, isOnSite } = context ?? {};
  const support =
    context?.placementSupport ?? normalizeActivityPlacementSupport({ declaredPlacement, supportedPlacements });
  const backgroundState = context?.backgroundState ?? 'unknown';
  const isOfMotion = claimType !== 'on_site';
  const isFine = !isTierACoarseClaim(claimType);
  const doubts = [
    [isOfMotion && support === 'unsupported', 'unsupported_placement'],
    [isFine && support !== 'supported', 'unsupported_placement'],
    [!isTierALowBatteryEligible(claimType) && isLowBatteryMode === true, 'low_battery_degraded'],
    [isFine && backgroundState === 'background', 'background_coarse_only'],
    [!isOfMotion && isOnSite !== true, 'missing_site_freshness'],
    [(confidence ?? LEAST_CONFIDENCE) < LEAST_CONFIDENCE, 'low_confidence'],
    [isOfMotion && backgroundState === 'unknown', 'insufficient_context'],
  ] as const;
  return doubts.find(([holds]) => holds)?.[1] ?? null;
}

export function evaluateActivityClaimReliability(
  claimType: string,
  observation: ActivityObservation,
): ActivityClaimReliability {
  const canCount = isAuthoritativeActivityClaim(claimType);
  const abstainReason = canCount ? findAbstainReason(claimType, observation) : null;
  const abstained = abstainReason !== null;
  const authoritative = canCount && !abstained;
  return {
    authoritative,
    authorityStatus: authoritative ? 'authoritative' : abstained ? 'abstained' : 'advisory',
    authoritativeEligible: authoritative || abstainReason === 'low_confidence',
    abstained,
    abstainReason,
  };
}

export function createActivityClaim(
  claimType: string,
  observation: ActivityObservation,
  derived = false,
): ActivityClaim {
  return {
    claimType,
    tier: getActivityClaimTier(claimType),
    ...evaluateActivityClaimReliability(claimType, observation),
    derived,
    timestamp: observation.timestamp,
    confidence: observation.confidence ?? null,
    sourceObservationActivity: observation.activity,
    sourceLane: observation.sourceLane,
    decisionMode: observation.decisionMode ?? null,
    context: observation.context ?? null,
  };
}

export function buildActivityClaimsFromObservation(
  observation: ActivityObservation,
  { isOnSite, phoneAbandoned }: { isOnSite?: boolean | null; phoneAbandoned?: boolean } = {},
): ActivityClaim[] {
  const { activity, context } = observation;
  const claims: ActivityClaim[] = [];
  if ((isOnSite ?? context?.isOnSite) === true) claims.push(createActivityClaim('on_site', observation, true));
  if (phoneAbandoned) claims.push(createActivityClaim('phone_abandoned', observation, true));
  if (TIERS.has(activity) && !DERIVED_CLAIMS.has(activity)) claims.push(createActivityClaim(activity, observation));
  return claims;
}
