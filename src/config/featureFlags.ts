/*
 * Turns public settings into typed answers for rollout switches, limits and thresholds. A reader
 * fetches the text when it is called, then passes it through a parser for booleans, whole numbers
 * or fixed words, and unset or unreadable text gives the default. Build extras normally win over
 * the environment, but some sample storage readers ask the environment first. Two answers live in
 * module variables: the server's mock-location gate, which can be set again at any time, and the
 * result of the database check, which stays once it is known.
 */
import { isReleaseBuild, readEnvironmentSetting, resolvePublicEnvValue } from './buildSettings';

export { resolvePublicEnvValue };

const BOOLEAN_WORDS: Record<string, boolean | undefined> = {
  '1': true,
  true: true,
  yes: true,
  on: true,
  '0': false,
  false: false,
  no: false,
  off: false,
};

/**
 * Null stands for unset as well as for an unknown word, so callers must chain their default with
 * ?? to let a real false through. The own-property test keeps a text such as 'constructor' from
 * matching something inherited.
 */
function booleanWord(text: string | undefined): boolean | null {
  const word = text?.toLowerCase() ?? '';
  return Object.hasOwn(BOOLEAN_WORDS, word) ? BOOLEAN_WORDS[word]! : null;
}

/**
 * Only the text is lower-cased, so the words passed in must be lower-case already: 'Forensic_Raw'
 * finds 'forensic_raw'. Any other text gives the fallback.
 */
function choice<Word extends string>(text: string | undefined, fallback: Word, ...others: Word[]): Word {
  return others.find((word) => word === text?.toLowerCase()) ?? fallback;
}

/**
 * A blank environment value counts as unset and lets the build extra answer.
 */
function environmentFirst(name: string): string | undefined {
  return readEnvironmentSetting(name) ?? resolvePublicEnvValue(name);
}

export function resolveBooleanEnvFlag(name: string, fallback: boolean): boolean {
  return booleanWord(resolvePublicEnvValue(name)) ?? fallback;
}

/**
 * Reads the leading whole number and clamps it: with a minimum of 10000, '5000' gives 10000, and
 * '45000ms' gives 45000. The fallback is returned without clamping, so it has to lie within the
 * bounds itself.
 */
export function resolveIntegerEnvFlag(
  name: string,
  fallback: number,
  { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY }: { min?: number; max?: number } = {},
): number {
  const value = Number.parseInt(resolvePublicEnvValue(name) ?? '', 10);
  return Number.isNaN(value) ? fallback : Math.min(Math.max(value, min), max);
}

/**
 * Null until the server has given an answer.
 */
let serverMockLocationGate: boolean | null = null;

/**
 * Passing null withdraws the server's answer. The next read of the gate sees the change.
 */
export function setServerAutoMockLocationGate(value: boolean | null): void {
  serverMockLocationGate = value;
}

/** Null leaves the decision to the native attendance core. */
export function getAutoMockLocationGateOverride(): boolean | null {
  // A build setting of false also stands against a server value of true, because ?? passes over
  // null and not over false.
  return booleanWord(resolvePublicEnvValue('ATTENDANCE_MOCK_GATE')) ?? serverMockLocationGate;
}

/**
 * Null means not checked yet. A failure is remembered like a success, so the module is not tried
 * again and the warning appears once.
 */
let databaseAvailable: boolean | null = null;

/**
 * Returns false so that a caller can warn and answer in one expression.
 */
function warnOfLegacyStorage(reason: string, ...details: unknown[]): false {
  console.warn(`[FeatureFlags] OfflineV2 disabled: ${reason}. Falling back to legacy offline storage.`, ...details);
  return false;
}

function checkDatabase(): boolean {
  try {
    // Loaded here and not by an import at the top, so that a missing native module throws inside
    // this try and not while the flags themselves are loading.
    const { sqlite } = require('#platform/sqlite') as typeof import('#platform/sqlite');
    return typeof sqlite?.open === 'function' || warnOfLegacyStorage('the embedded database cannot open databases');
  } catch (error) {
    return warnOfLegacyStorage(
      'the native module of the embedded database is missing',
      error instanceof Error ? error.message : String(error),
    );
  }
}

export function isOfflineV2Enabled(): boolean {
  // When the setting turns the feature off, the database module is neither loaded nor warned
  // about.
  if (!resolveBooleanEnvFlag('OFFLINE_V2_ENABLED', true)) return false;
  databaseAvailable ??= checkDatabase();
  return databaseAvailable;
}

export function isAttendanceEvidenceSyncEnabled(): boolean {
  return resolveBooleanEnvFlag('ATTENDANCE_EVIDENCE_SYNC', false);
}

export type AttendanceEvidenceUploadMode = 'production_summary' | 'qa_sampled' | 'forensic_raw';

export function getAttendanceEvidenceUploadMode(): AttendanceEvidenceUploadMode {
  return choice<AttendanceEvidenceUploadMode>(
    resolvePublicEnvValue('ATTENDANCE_EVIDENCE_UPLOAD_MODE'),
    'production_summary',
    'qa_sampled',
    'forensic_raw',
  );
}

/** Workers' phones tell of their health when it has changed, and not with every pass. */
export function isAttendanceHealthExtEnabled(): boolean {
  // Without a readable setting this is on in production builds and off in others.
  return resolveBooleanEnvFlag('ATTENDANCE_HEALTH_EXT', isReleaseBuild());
}

export function isAttendanceDiagnosticsSyncEnabled(): boolean {
  return resolveBooleanEnvFlag('ATTENDANCE_DIAG_SYNC', false);
}

export type SampleDbRoot = 'sqlite' | 'async';

export function getSampleDbRootPreference(): SampleDbRoot {
  return choice<SampleDbRoot>(environmentFirst('SAMPLE_DB_ROOT'), 'sqlite', 'async');
}

export function isSampleShadowEnabled(): boolean {
  return booleanWord(environmentFirst('SAMPLE_SHADOW_ENABLED')) ?? false;
}

export function getSampleShadowRetentionHours(): number {
  // Three days by default, at least one hour and at most thirty days.
  return resolveIntegerEnvFlag('SAMPLE_SHADOW_RETENTION_HOURS', 72, { min: 1, max: 720 });
}

export function isSampleBackfillEnabled(): boolean {
  return booleanWord(environmentFirst('SAMPLE_BACKFILL_ENABLED')) ?? false;
}

export function isNewArchitectureEnabledRuntime(): boolean {
  return resolveBooleanEnvFlag('NEW_ARCH_ENABLED', false);
}

export function shouldDisableShellAnimatedTransitions(): boolean {
  // Follows the new architecture unless its own setting decides: NEW_ARCH_ENABLED 'yes' alone
  // gives true, and adding 'no' here gives false.
  return resolveBooleanEnvFlag('DISABLE_SHELL_ANIMATED_TRANSITIONS', isNewArchitectureEnabledRuntime());
}

export function isSampleSqliteRootEnabled(): boolean {
  // The preference is asked first, so choosing 'async' does not set off the database check.
  return getSampleDbRootPreference() !== 'async' && isOfflineV2Enabled();
}

export type AutoCheckinAutomationAuthority = 'seamless' | 'pontaj_mode';

export function getAutoCheckinAutomationAuthority(): AutoCheckinAutomationAuthority {
  return choice<AutoCheckinAutomationAuthority>(
    resolvePublicEnvValue('AUTO_CHECKIN_AUTOMATION_AUTHORITY'),
    'seamless',
    'pontaj_mode',
  );
}

export function getAutoCheckinCheckInDwellMs(): number {
  return resolveIntegerEnvFlag('AUTO_CHECKIN_DWELL_MS', 30000, { min: 10000, max: 180000 });
}

export function getAutoCheckinOutsideConsecutiveThreshold(): number {
  return resolveIntegerEnvFlag('AUTO_CHECKIN_OUTSIDE_THRESHOLD', 2, { min: 1, max: 20 });
}

export function getAutoCheckinOutsideMinDurationMs(): number {
  return resolveIntegerEnvFlag('AUTO_CHECKIN_OUTSIDE_MIN_DURATION_MS', 60000, { min: 30000, max: 600000 });
}

export function getAutoCheckinSiteSwitchCooldownMs(): number {
  return resolveIntegerEnvFlag('AUTO_CHECKIN_SITE_SWITCH_COOLDOWN_MS', 90000, { min: 30000, max: 600000 });
}

export function getAutoCheckinPostCheckoutConfirmationMs(): number {
  return resolveIntegerEnvFlag('AUTO_CHECKIN_POST_CHECKOUT_CONFIRMATION_MS', 180000, { min: 30000, max: 600000 });
}

export type AutoCheckinCandidatePolicy = 'ranked' | 'nearest';

export function getAutoCheckinCandidatePolicy(): AutoCheckinCandidatePolicy {
  return choice<AutoCheckinCandidatePolicy>(
    resolvePublicEnvValue('AUTO_CHECKIN_CANDIDATE_POLICY'),
    'ranked',
    'nearest',
  );
}

export function getPolygonFallbackRadiusM(): number {
  return resolveIntegerEnvFlag('POLYGON_FALLBACK_RADIUS_M', 50, { min: 10, max: 300 });
}

/** A JSON snapshot of the rollout gate, or an empty text. */
export function getAutoCheckinRolloutGateSnapshotSeed(): string {
  return resolvePublicEnvValue('AUTO_CHECKIN_ROLLOUT_GATE_SNAPSHOT_JSON') ?? '';
}

/**
 * Constant: no setting or server value is consulted.
 */
export function isAttendanceCoreNativeAuthorityEnabled(): boolean {
  return true;
}

/** Settings hold whole centimetres a second. */
function speedMps(name: string, fallback: number, bounds: { min: number; max: number }): number {
  // The fallback and bounds are in centimetres too, and clamping comes before the division: a
  // walking setting of '5' is raised to 10 and gives 0.1.
  return resolveIntegerEnvFlag(name, fallback, bounds) / 100;
}

export function getActivityVehicleSpeedThresholdMps(): number {
  return speedMps('ACTIVITY_VEHICLE_SPEED_THRESHOLD_CMPS', 420, { min: 200, max: 1200 });
}

export function getActivityCyclingSpeedThresholdMps(): number {
  return speedMps('ACTIVITY_CYCLING_SPEED_THRESHOLD_CMPS', 210, { min: 80, max: 600 });
}

export function getActivityWalkingSpeedThresholdMps(): number {
  return speedMps('ACTIVITY_WALKING_SPEED_THRESHOLD_CMPS', 35, { min: 10, max: 250 });
}

export function getActivityRunningSpeedThresholdMps(): number {
  return speedMps('ACTIVITY_RUNNING_SPEED_THRESHOLD_CMPS', 360, { min: 180, max: 600 });
}

export function getActivitySampleGapWatchdogMs(): number {
  return resolveIntegerEnvFlag('ACTIVITY_SAMPLE_GAP_WATCHDOG_MS', 45000, { min: 15000, max: 180000 });
}

export function getActivityIdleSampleIntervalSeconds(): number {
  // Zero is a permitted value and does not fall back to 60; '-5' is raised to 0.
  return resolveIntegerEnvFlag('ACTIVITY_IDLE_SAMPLE_INTERVAL_SECONDS', 60, { min: 0, max: 120 });
}

export function getActivityStationaryUploadEveryNthSample(): number {
  // The minimum of 1 keeps a setting of '0' from giving a count of zero.
  return resolveIntegerEnvFlag('ACTIVITY_STATIONARY_UPLOAD_EVERY_N', 3, { min: 1, max: 60 });
}
