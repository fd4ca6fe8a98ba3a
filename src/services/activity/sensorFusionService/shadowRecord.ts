/*
 * Keeps a running tally of how often a model's activity differs from that of the rules. add counts
 * each pair of opinions and remembers the latest comparison in full; stats derives the rates and
 * the most frequent disagreements from those counts on request; reset empties everything. The
 * record grows by distinct pairs and not by comparisons, so it stays small over a long run.
 */
import type { ActivityType } from '../activityTypes';
import type { ActivityModelMetadata } from '../mlActivityClassifier';

type ModelIdentity = Omit<ActivityModelMetadata, 'modelFamily' | 'metadataVersion'>;

interface Opinions {
  comparedAt: number;
  mlActivity: ActivityType;
  mlConfidence: number;
  ruleActivity: ActivityType;
  ruleConfidence: number;
  gatePassed: boolean;
  confidenceThreshold: number;
  protectedReason: 'protected_rule_activity' | 'rule_authority';
}

export interface ShadowComparison extends Opinions, ModelIdentity {
  protectedByRules: true;
  returnedLiveActivity: ActivityType;
  returnedLiveConfidence: number;
  returnedLiveSource: 'rules_protected';
}

export type ShadowModeStats = ReturnType<ShadowRecord['stats']>;

const TOP_DISAGREEMENTS = 5;

/**
 * Expects a value already on the scale of 0 to 100: 90.4 becomes 90 and 104 becomes 100, but a
 * fraction such as 0.9 would become 1.
 */
const toPercent = (value: number) => Math.min(100, Math.max(0, Math.round(value)));

function identityOf(metadata: ActivityModelMetadata): ModelIdentity {
  const { candidateModelId, candidateModelVersion, labelMapVersion, datasetVersion } = metadata;
  return { candidateModelId, candidateModelVersion, labelMapVersion, datasetVersion };
}

/** How a model that is only on trial compares with the rules. */
export class ShadowRecord {
  private comparisons = 0;
  private last: ShadowComparison | null = null;
  /**
   * Keyed by both activities in a fixed order, so carrying against walking is counted apart from
   * walking against carrying. Agreements are stored too and filtered out in stats.
   */
  private readonly pairs = new Map<string, { mlActivity: ActivityType; ruleActivity: ActivityType; count: number }>();

  add(opinions: Opinions, model: ActivityModelMetadata): void {
    const { mlActivity, ruleActivity } = opinions;
    const pair = `${mlActivity} ${ruleActivity}`;
    this.comparisons += 1;
    this.pairs.set(pair, { mlActivity, ruleActivity, count: (this.pairs.get(pair)?.count ?? 0) + 1 });
    // The rounded percentages must follow the spread of the opinions, or the raw values would win.
    // The live result is always that of the rules.
    this.last = {
      ...opinions,
      ...identityOf(model),
      mlConfidence: toPercent(opinions.mlConfidence),
      ruleConfidence: toPercent(opinions.ruleConfidence),
      confidenceThreshold: toPercent(opinions.confidenceThreshold),
      protectedByRules: true,
      returnedLiveActivity: ruleActivity,
      returnedLiveConfidence: toPercent(opinions.ruleConfidence),
      returnedLiveSource: 'rules_protected',
    };
  }

  stats(model: ActivityModelMetadata) {
    const { comparisons, last } = this;
    // A new array, so the sort below does not disturb the map. With counts of 2 for carrying
    // against walking, 1 for lifting against walking and 1 where both say walking, disagreements
    // are 3 of 4 and the rate is 0.75.
    const differing = [...this.pairs.values()].filter((pair) => pair.mlActivity !== pair.ruleActivity);
    const disagreements = differing.reduce((total, { count }) => total + count, 0);
    // Before the first comparison both rates are 0, so they add up to 1 only once something has
    // been compared.
    const disagreementRate = comparisons > 0 ? disagreements / comparisons : 0;
    return {
      totalComparisons: comparisons,
      disagreements,
      disagreementRate,
      agreementRate: comparisons > 0 ? 1 - disagreementRate : 0,
      lastComparedAt: last?.comparedAt ?? null,
      lastComparison: last,
      ...identityOf(model),
      topDisagreements: differing.sort((one, other) => other.count - one.count).slice(0, TOP_DISAGREEMENTS),
    };
  }

  reset(): void {
    this.comparisons = 0;
    this.last = null;
    this.pairs.clear();
  }
}
