/** The words in which evidence of motion says where it came from and how the phone was carried. */

export const ACTIVITY_SOURCE_LANES = [
  'sensor_fusion',
  'gps_fallback',
  'activity_core_native',
  'play_services_transition',
  'manual_label',
] as const;
export const ACTIVITY_DECISION_MODES = ['rules', 'ml', 'hybrid', 'contextual'] as const;
export const ACTIVITY_BACKGROUND_STATES = ['foreground', 'background', 'unknown'] as const;
export const ACTIVITY_PLACEMENTS = [
  'trouser_pocket',
  'shirt_pocket',
  'jacket_pocket',
  'belt',
  'hand',
  'other',
  'unknown',
] as const;
export const ACTIVITY_PLACEMENT_SUPPORT_STATES = ['supported', 'degraded', 'unsupported'] as const;
export const ACTIVITY_CALIBRATION_REVIEW_STATES = ['raw', 'verified', 'rejected'] as const;
/** What may stand as evidence by itself. */
export const TIER_A_ACTIVITY_CLAIMS = [
  'on_site',
  'stationary',
  'walking',
  'vehicle',
  'stairs_up',
  'stairs_down',
  'standing_work',
  'phone_abandoned',
] as const;
/** What only advises. */
export const TIER_B_ACTIVITY_CLAIMS = [
  'carrying',
  'lifting',
  'shoveling',
  'hammering',
  'bending',
  'reaching_up',
  'operating_machine',
  'cycling',
] as const;
export const ACTIVITY_LABEL_SET_VERSION = 'activity_labels_v1_1_0';
export const ACTIVITY_EVIDENCE_REPORT_VERSION = 'supervisor_activity_evidence_v1';

/**
 * These types are derived from the lists above, so a word that is added to a list belongs to its
 * type at once.
 */
export type ActivitySourceLane = (typeof ACTIVITY_SOURCE_LANES)[number];
export type ActivityDecisionMode = (typeof ACTIVITY_DECISION_MODES)[number];
export type ActivityBackgroundState = (typeof ACTIVITY_BACKGROUND_STATES)[number];
export type ActivityPlacement = (typeof ACTIVITY_PLACEMENTS)[number];
export type ActivityPlacementSupport = (typeof ACTIVITY_PLACEMENT_SUPPORT_STATES)[number];
export type ActivityCalibrationReviewState = (typeof ACTIVITY_CALIBRATION_REVIEW_STATES)[number];

type Text = string | null | undefined;

/**
 * Consulted after the lanes themselves. The keys have to be in lower case and without outer
 * blanks, because they are looked up with what `keyOf` returns.
 */
const LANE_ALIASES = new Map<string, ActivitySourceLane>([
  ['activity_recognition_core', 'activity_core_native'],
  ['js_sensor_fusion_shadow', 'sensor_fusion'],
  ['manual', 'manual_label'],
  ['play_services', 'play_services_transition'],
  ['sensor_fusion_rules', 'sensor_fusion'],
  ['sensor_fusion_ml', 'sensor_fusion'],
  ['sensor_fusion_unknown_fallback', 'sensor_fusion'],
]);

/** The first that fits: a Redmi names its maker too. */
const DEVICE_FAMILIES = [
  [/^pixel/, 'google_pixel'],
  [/samsung|^sm-|galaxy/, 'samsung_galaxy'],
  [/redmi/, 'xiaomi_redmi'],
  [/xiaomi/, 'xiaomi'],
  [/oneplus/, 'oneplus'],
  [/motorola|^moto/, 'motorola'],
] as const;

/**
 * Makes case and outer blanks irrelevant. Missing text gives a text too, so the callers need no
 * check for null.
 */
const keyOf = (text: Text) => text?.trim().toLowerCase() ?? '';

/**
 * Only the text is lowered, not the words, so the lists must stay in lower case. The answer is the
 * list's own word, which gives it the narrow type.
 */
function oneOf<Word extends string>(words: readonly Word[], text: Text): Word | null {
  return words.find((word) => word === keyOf(text)) ?? null;
}

/**
 * A lane's own name comes first, then the aliases: " Manual " becomes `manual_label`. Anything
 * else gives null rather than a guessed lane.
 */
export function normalizeActivitySourceLane(text: Text): ActivitySourceLane | null {
  return oneOf(ACTIVITY_SOURCE_LANES, text) ?? LANE_ALIASES.get(keyOf(text)) ?? null;
}

export function normalizeActivityDecisionMode(text: Text): ActivityDecisionMode | null {
  return oneOf(ACTIVITY_DECISION_MODES, text);
}

/**
 * Unlike the lane and the mode this is never null: missing or strange text becomes `unknown`, the
 * same word that may also be stated outright.
 */
export function normalizeActivityPlacement(text: Text): ActivityPlacement {
  return oneOf(ACTIVITY_PLACEMENTS, text) ?? 'unknown';
}

/**
 * Goes from the most direct fact to the least: a stated word, the flag, then the declared
 * placement against the list. With "belt" declared, a list of "Belt " gives `supported` and a list
 * of "hand" gives `degraded`.
 */
export function normalizeActivityPlacementSupport(facts: {
  placementSupport?: Text;
  supportedPlacement?: boolean | null;
  declaredPlacement?: Text;
  supportedPlacements?: readonly Text[] | null;
}): ActivityPlacementSupport {
  const stated = oneOf(ACTIVITY_PLACEMENT_SUPPORT_STATES, facts.placementSupport);
  if (stated) return stated;
  // Only true decides. False falls through just as null does, so the list below can still lead to
  // `supported`.
  if (facts.supportedPlacement === true) return 'supported';
  const declared = normalizeActivityPlacement(facts.declaredPlacement);
  // Has to precede the search of the list: unreadable entries there become `unknown` as well and
  // would match an unknown declaration.
  if (declared === 'unknown') return 'unsupported';
  if (facts.supportedPlacements?.map(normalizeActivityPlacement).includes(declared)) return 'supported';
  // A specific place off the list is merely degraded, while `other` says nothing about where the
  // phone was.
  return declared === 'other' ? 'unsupported' : 'degraded';
}

/** "accelerometer+gyroscope": groups data by the sensors that a phone has. */
export function buildSensorBundle(sensors: Readonly<Record<string, unknown>> | null | undefined): string | null {
  // Only the value true counts; a 1 or a text leaves the sensor out.
  const names = Object.keys(sensors ?? {}).filter((name) => sensors?.[name] === true);
  // Sorted, so that phones with the same sensors get the same bundle whatever the order of the
  // keys. Without any sensor the answer is null.
  return names.sort().join('+') || null;
}

export function deriveDeviceFamily(modelName: Text): string | null {
  const name = keyOf(modelName);
  // Without a matching pattern the first word stands for the family: "Model X2" gives `model`. A
  // blank name gives null.
  return DEVICE_FAMILIES.find(([pattern]) => pattern.test(name))?.[1] ?? (name.split(/\s/)[0] || null);
}
