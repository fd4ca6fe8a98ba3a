/*
 * Settles one classification from a situation in stages. Stationary is decided first and ends the
 * matter; otherwise the rules give an answer, and the model is asked for a second opinion if it is
 * enabled, ready and the battery is not low. The opinion is corrected by the barometer, passed
 * through a gate and a threshold, and smoothed over recent answers. It replaces the rules only
 * outside shadow mode; in shadow mode it is merely recorded beside them. Tuning, overrides and
 * smoothing history belong to one instance and end with it.
 */
import { TRACKING_CONFIG } from '@/config/trackingConfig';
import { finiteOrNull } from '@/utils/plainData';
import { type ActivityType, isActivityType } from '../activityTypes';
import type { ActivityModelResult, MLActivityClassifier } from '../mlActivityClassifier';
import { pushBounded } from '../signal';
import { type ActivityClassification, buildFusedClassification, type Verdict } from './classification';
import { buildMLSensorWindow } from './metrics';
import { ACTIVITY_PATTERNS, getEffectivePattern, type PatternOverride } from './patterns';
import {
  classifyWithFusion,
  findStationary,
  hardGatePass,
  refineVerticalDirection,
  type Situation,
  stairsTaken,
} from './rules';
import type { ShadowRecord } from './shadowRecord';

const DEFAULT_TUNING = { minConfidenceScore: 45, confidenceFloor: 55, smoothingWindow: 5, hysteresisStickiness: 0 };

export type ClassifierTuning = typeof DEFAULT_TUNING;

/** GPS and barometer tell these, and the model sees neither. */
const PROTECTED_ACTIVITIES = new Set<ActivityType>(['vehicle', 'stairs_up', 'stairs_down', 'standing_work']);

/** Decides each tick between the rules and the model. */
export class Arbiter {
  /**
   * A copy, so tuning one instance leaves the defaults untouched for the next.
   */
  private readonly tuning = { ...DEFAULT_TUNING };
  private readonly overrides: Partial<Record<ActivityType, PatternOverride>> = {};
  /**
   * Holds credible model answers only, oldest first.
   */
  private readonly recentActivities: ActivityType[] = [];
  private lastSmoothedActivity: ActivityType | null = null;

  constructor(
    private readonly model: MLActivityClassifier,
    private readonly shadow: ShadowRecord,
  ) {}

  /** A value that cannot be meant is passed over. */
  tune(given: Partial<Record<keyof ClassifierTuning, unknown>>): void {
    // Falls back to the value in force, not to the default. A smoothing window of 0.5 is below its
    // least of 1 and leaves the old one; 3.9 passes and is floored to 3.
    const read = (name: keyof ClassifierTuning, least = -Infinity) => {
      const value = finiteOrNull(given[name]);
      return value !== null && value >= least ? value : this.tuning[name];
    };
    Object.assign(this.tuning, {
      minConfidenceScore: read('minConfidenceScore'),
      confidenceFloor: read('confidenceFloor'),
      smoothingWindow: Math.floor(read('smoothingWindow', 1)),
      hysteresisStickiness: read('hysteresisStickiness', 0),
    });
  }

  override(overrides: Readonly<Record<string, PatternOverride>>): void {
    for (const [name, override] of Object.entries(overrides)) {
      // Merged field by field, so a later call keeps what an earlier one set for the same
      // activity. Names that are no activity are skipped.
      if (isActivityType(name)) this.overrides[name] = { ...this.overrides[name], ...override };
    }
  }

  decide(situation: Situation, { now, isLowBatteryMode }: { now: number; isLowBatteryMode: boolean }) {
    const stationary = findStationary(situation);
    if (stationary) return this.build(stationary, situation);
    // Looks up the override at each call, so the rules see the latest ones.
    const patternOf = (activity: ActivityType) =>
      getEffectivePattern(ACTIVITY_PATTERNS[activity], this.overrides[activity]);
    const byRules = this.build(classifyWithFusion(situation, patternOf, this.tuning.minConfidenceScore), situation);
    const asksModel = TRACKING_CONFIG.enableMLClassification && this.model.isReady && !isLowBatteryMode;
    const window = asksModel ? buildMLSensorWindow(situation.readings) : null;
    // Without a window, or when the model declines it, the opinion is null and the rules stand.
    const opinion = window && this.model.classify(window);
    return opinion ? this.arbitrate(opinion, byRules, situation, now) : byRules;
  }

  private arbitrate(opinion: ActivityModelResult, byRules: ActivityClassification, situation: Situation, now: number) {
    const { baro } = situation.fused;
    const { mlConfidenceThreshold, enableMLShadowMode } = TRACKING_CONFIG;
    // The model does not see the barometer, so its walking may really be stairs. Other answers
    // only have their vertical direction refined.
    const onStairs = opinion.activity === 'walking' ? stairsTaken(baro) : null;
    const refined = onStairs ?? refineVerticalDirection(opinion.activity, baro);
    // The gate judges the refined activity, since that is the one that would be reported.
    const gatePassed = hardGatePass(refined, situation);
    const isCredible = gatePassed && opinion.confidence >= mlConfidenceThreshold;
    // Taken from the built result, after the confidence floor. A vehicle verdict that ended below
    // the floor is already unknown here and no longer protected.
    const isProtected = PROTECTED_ACTIVITIES.has(byRules.activity);
    // Has a side effect: a credible answer enters the history even when the rules are protected or
    // shadow mode is on.
    const activity = isCredible ? this.smoothActivity(refined) : refined;
    if (!enableMLShadowMode) {
      if (!isCredible || isProtected) return byRules;
      // The score is that of the newest opinion, even where smoothing named another activity.
      return this.build({ activity, score: opinion.confidence, source: 'ml' }, situation);
    }
    this.shadow.add(
      {
        comparedAt: now,
        mlActivity: activity,
        mlConfidence: opinion.confidence,
        ruleActivity: byRules.activity,
        ruleConfidence: byRules.confidence,
        gatePassed,
        confidenceThreshold: mlConfidenceThreshold,
        protectedReason: isProtected ? 'protected_rule_activity' : 'rule_authority',
      },
      this.model.getMetadata(),
    );
    return byRules;
  }

  /** The most frequent of the model's last answers; among equals the latest. */
  private smoothActivity(activity: ActivityType): ActivityType {
    const recent = this.recentActivities;
    pushBounded(recent, activity, this.tuning.smoothingWindow);
    // Example with stickiness 0: walking, walking, running, running gives two votes each, and the
    // later one, running, wins. With stickiness 1 and walking as the last answer, walking has 3
    // votes and stays.
    const votesFor = (candidate: ActivityType) =>
      recent.filter((one) => one === candidate).length +
      (candidate === this.lastSmoothedActivity ? this.tuning.hysteresisStickiness : 0);
    // The assignment happens after the reduce, so the bonus still goes to the previous answer
    // during the vote.
    this.lastSmoothedActivity = recent.reduce((best, later) => (votesFor(later) >= votesFor(best) ? later : best));
    return this.lastSmoothedActivity;
  }

  private build(verdict: Verdict, { fused }: Situation): ActivityClassification {
    return buildFusedClassification(verdict, fused, this.tuning.confidenceFloor);
  }
}
