/*
 * Holds the fixed list of conditions that an automated run can ask for, and looks one up by name.
 * Of an entry the service uses the runtime profile to change the tracker, the location profile and
 * phases to make positions, and the clock offset to make a synthetic time; the descriptive fields
 * are handed on to whoever asks. Small helpers and shared sets of values build the entries, where
 * a later key replaces an earlier one. The entries are shared objects and must be treated as
 * read-only.
 */
import type { SeamlessRuntimeProfile } from '@/services/autoTracking/seamlessTimeTracking';

/**
 * Each name needs a rule in STRATEGIES in positions.ts, whose type demands one for every member,
 * so a name added here alone does not compile.
 */
export type LocationStrategy =
  | 'inside_first_site'
  | 'inside_second_site'
  | 'midpoint_first_two'
  | 'boundary_inside_first'
  | 'boundary_outside_first'
  | 'outside_all';

/**
 * Names a place relative to the sites that the caller passes in, never coordinates, so a preset
 * works with whatever sites a phone has.
 */
export interface LocationProfile {
  strategy: LocationStrategy;
  /**
   * Reported with the position; it does not shift the coordinates.
   */
  accuracyM: number;
  speedMps: number;
  headingDeg: number;
  /** How old the position is. */
  staleByMs?: number;
}

/**
 * Replaces the preset's location profile while it lasts, and lasts until the next phase begins.
 * With phases at 0, 12 000 and 24 000, a position asked for after 15 seconds comes from the
 * second, and the third stays to the end of the run.
 */
export interface AutomationPhase extends LocationProfile {
  /** After the run's activation. */
  afterMs: number;
}

export interface TimeProfile {
  /**
   * Does not switch the offset on or off: syntheticNowOffsetMs is added whatever the mode says.
   */
  mode: 'live' | 'accelerated' | 'offset';
  /**
   * Does not scale the runtime profile: PREFIELD-ENTRY-BASE has 0.35 and still gets a check-in
   * dwell of 10 000 milliseconds.
   */
  dwellScale: number;
  /**
   * Added to the phone's time, and may be negative; absent means 0. The 14 400 000 of
   * PREFIELD-TIME-WARP shows a time four hours ahead.
   */
  syntheticNowOffsetMs?: number;
}

/** The conditions under which an automated run wants the application, and what it expects of it. */
export interface AutomationPreset {
  /**
   * Matched exactly, case included, against the name in a link or in the stored run. After a
   * rename, a stored run with the old name finds no preset, and loading it applies the baseline
   * timing.
   */
  presetId: string;
  scenarioClass: 'auth-smoke' | 'scenario-lane' | 'state-recovery';
  trackerRow: string;
  matrixScenarioIds: string[];
  /**
   * Gives the position when there are no phases. With phases it still supplies staleByMs to a
   * phase that has none.
   */
  locationProfile: LocationProfile;
  timeProfile: TimeProfile;
  /**
   * A word for the caller to act on. The service neither checks it nor changes the phone's
   * network, and the same holds for the state, permission and power fields below.
   */
  networkProfile: string;
  stateVariant: string;
  permissionProfile: string;
  powerProfile: string;
  expectedSurface: 'pontaj' | 'permissions';
  expectedOutcome: string;
  simulationCapabilities: string[];
  simulationFidelity: 'hybrid_system' | 'synthetic_logic';
  /**
   * The part that reaches the tracker. Fields left out take the baseline's value, not that of the
   * preset before.
   */
  runtimeProfile: Partial<SeamlessRuntimeProfile>;
  /**
   * May stand in any order, as phaseAt sorts them. Before the first has begun, that first one
   * applies already.
   */
  phases?: AutomationPhase[];
  cloudAdvisory?: string;
}

/**
 * Part of every preset in the list, so a change here alters them all. The tests expect the 10 000
 * and the threshold of 1.
 */
const QUICK_TIMING = { checkInDwellMs: 10_000, outsideMinDurationMs: 30_000, outsideConsecutiveThreshold: 1 };

/**
 * Has no parameter for staleByMs; PREFIELD-STALE-GPS-FALLBACK adds it by spreading the result.
 */
const place = (
  strategy: LocationStrategy,
  accuracyM: number,
  speedMps: number,
  headingDeg: number,
): LocationProfile => ({ strategy, accuracyM, speedMps, headingDeg });

const phase = (afterMs: number, profile: LocationProfile): AutomationPhase => ({ afterMs, ...profile });

/**
 * Must be spread before an entry's own fields, or it would overwrite them: PREFIELD-DRIVEBY-CANCEL
 * starts from wifi through IN_FRONT and then sets cellular.
 */
const UNHINDERED = { networkProfile: 'wifi', permissionProfile: 'all_granted', powerProfile: 'allowlisted' };
const IN_FRONT = { ...UNHINDERED, stateVariant: 'foreground' };

/**
 * An entry must have a presetId of its own, as the lookup stops at the first match, and a test
 * counts the entries. Where phases are given, the first starts at 0 and repeats the strategy of
 * the preset's own location profile.
 */
export const AUTOMATION_PRESETS: { version: 1; presets: AutomationPreset[] } = {
  version: 1,
  presets: [
    {
      ...IN_FRONT,
      presetId: 'PREFIELD-ENTRY-BASE',
      scenarioClass: 'auth-smoke',
      trackerRow: 'R030',
      matrixScenarioIds: ['R030', 'OF-001'],
      expectedSurface: 'pontaj',
      expectedOutcome: 'stable_inside_site_entry',
      simulationCapabilities: ['location', 'dwell', 'status'],
      simulationFidelity: 'hybrid_system',
      locationProfile: place('inside_first_site', 12, 0.3, 90),
      timeProfile: { mode: 'live', dwellScale: 0.35 },
      runtimeProfile: QUICK_TIMING,
    },
    {
      ...UNHINDERED,
      presetId: 'PREFIELD-NEUTRAL-DWELL-A-B',
      scenarioClass: 'scenario-lane',
      trackerRow: 'R034',
      matrixScenarioIds: ['R034', 'OF-003'],
      stateVariant: 'background',
      expectedSurface: 'pontaj',
      expectedOutcome: 'site_a_neutral_b_transition_without_reopen',
      simulationCapabilities: ['location', 'nearby', 'dwell', 'state'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('inside_first_site', 18, 0.6, 135),
      timeProfile: { mode: 'accelerated', dwellScale: 0.2 },
      runtimeProfile: { ...QUICK_TIMING, siteSwitchCooldownMs: 0 },
      phases: [
        phase(0, place('inside_first_site', 18, 0.4, 135)),
        phase(12_000, place('outside_all', 22, 1.8, 135)),
        phase(24_000, place('inside_second_site', 16, 0.5, 135)),
      ],
    },
    {
      ...IN_FRONT,
      presetId: 'PREFIELD-DRIVEBY-CANCEL',
      scenarioClass: 'scenario-lane',
      trackerRow: 'R034',
      matrixScenarioIds: ['R034', 'OF-006'],
      networkProfile: 'cellular',
      expectedSurface: 'pontaj',
      expectedOutcome: 'candidate_entry_cancelled_before_commit',
      simulationCapabilities: ['location', 'boundary', 'speed'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('boundary_inside_first', 24, 6.5, 120),
      timeProfile: { mode: 'accelerated', dwellScale: 0.15 },
      runtimeProfile: QUICK_TIMING,
      phases: [phase(0, place('boundary_inside_first', 24, 6.5, 120)), phase(4000, place('outside_all', 28, 7.2, 120))],
    },
    {
      ...IN_FRONT,
      presetId: 'PREFIELD-BOUNDARY-JITTER',
      scenarioClass: 'scenario-lane',
      trackerRow: 'R034',
      matrixScenarioIds: ['R034', 'OF-006'],
      expectedSurface: 'pontaj',
      expectedOutcome: 'boundary_oscillation_without_false_commit',
      simulationCapabilities: ['location', 'boundary', 'dwell'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('boundary_inside_first', 20, 0.7, 180),
      timeProfile: { mode: 'accelerated', dwellScale: 0.25 },
      runtimeProfile: QUICK_TIMING,
      phases: [
        phase(0, place('boundary_inside_first', 20, 0.5, 180)),
        phase(5000, place('boundary_outside_first', 20, 0.4, 180)),
        phase(10_000, place('boundary_inside_first', 18, 0.3, 180)),
      ],
    },
    {
      ...IN_FRONT,
      presetId: 'PREFIELD-STALE-GPS-FALLBACK',
      scenarioClass: 'auth-smoke',
      trackerRow: 'R030',
      matrixScenarioIds: ['R030', 'OF-007'],
      networkProfile: 'cellular',
      expectedSurface: 'pontaj',
      expectedOutcome: 'stale_gps_fallback_path_exercised',
      simulationCapabilities: ['location', 'time', 'status'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: { ...place('inside_first_site', 35, 0.1, 90), staleByMs: 900_000 },
      timeProfile: { mode: 'offset', dwellScale: 0.35, syntheticNowOffsetMs: -900_000 },
      runtimeProfile: QUICK_TIMING,
    },
    {
      ...UNHINDERED,
      presetId: 'PREFIELD-RECONNECT-STORM',
      scenarioClass: 'scenario-lane',
      trackerRow: 'R035',
      matrixScenarioIds: ['R035', 'OF-002'],
      networkProfile: 'reconnect_storm',
      stateVariant: 'background',
      expectedSurface: 'pontaj',
      expectedOutcome: 'reconnect_recovery_without_session_loss',
      simulationCapabilities: ['location', 'network', 'state'],
      simulationFidelity: 'hybrid_system',
      locationProfile: place('inside_first_site', 14, 0, 45),
      timeProfile: { mode: 'accelerated', dwellScale: 0.25 },
      runtimeProfile: QUICK_TIMING,
    },
    {
      ...UNHINDERED,
      presetId: 'PREFIELD-REBOOT-PENDING-EXIT',
      scenarioClass: 'state-recovery',
      trackerRow: 'R032',
      matrixScenarioIds: ['R032', 'OF-004'],
      networkProfile: 'reconnect',
      stateVariant: 'post_terminate',
      expectedSurface: 'pontaj',
      expectedOutcome: 'pending_exit_recovered_after_restart',
      simulationCapabilities: ['location', 'state', 'network'],
      simulationFidelity: 'hybrid_system',
      locationProfile: place('outside_all', 20, 0, 0),
      timeProfile: { mode: 'accelerated', dwellScale: 0.25 },
      runtimeProfile: { ...QUICK_TIMING, postCheckoutConfirmationMs: 30_000 },
    },
    {
      ...IN_FRONT,
      presetId: 'PREFIELD-PERMISSION-CHURN',
      scenarioClass: 'auth-smoke',
      trackerRow: 'R030',
      matrixScenarioIds: ['R030', 'OF-005'],
      permissionProfile: 'background_denied',
      expectedSurface: 'permissions',
      expectedOutcome: 'permission_degradation_detected_and_recovered',
      simulationCapabilities: ['location', 'permissions', 'status'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('inside_first_site', 16, 0.2, 90),
      timeProfile: { mode: 'live', dwellScale: 0.35 },
      runtimeProfile: QUICK_TIMING,
    },
    {
      ...UNHINDERED,
      presetId: 'PREFIELD-TIME-WARP',
      scenarioClass: 'state-recovery',
      trackerRow: 'R033',
      matrixScenarioIds: ['R033', 'OF-008'],
      stateVariant: 'screen_locked',
      expectedSurface: 'pontaj',
      expectedOutcome: 'time_skew_resilience_exercised',
      simulationCapabilities: ['location', 'time', 'state'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('inside_first_site', 18, 0, 270),
      timeProfile: { mode: 'offset', dwellScale: 0.2, syntheticNowOffsetMs: 14_400_000 },
      runtimeProfile: QUICK_TIMING,
    },
    {
      presetId: 'PREFIELD-LOW-STORAGE-REPLAY',
      scenarioClass: 'state-recovery',
      trackerRow: 'R033',
      matrixScenarioIds: ['R033', 'OF-008'],
      networkProfile: 'offline',
      stateVariant: 'post_terminate',
      permissionProfile: 'all_granted',
      powerProfile: 'restricted_background',
      expectedSurface: 'pontaj',
      expectedOutcome: 'offline_replay_pressure_recovery',
      simulationCapabilities: ['location', 'network', 'power'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('inside_first_site', 22, 0, 45),
      timeProfile: { mode: 'accelerated', dwellScale: 0.25 },
      runtimeProfile: QUICK_TIMING,
    },
    {
      presetId: 'PREFIELD-BYOD-DEGRADED',
      scenarioClass: 'scenario-lane',
      trackerRow: 'R035',
      matrixScenarioIds: ['R035', 'BYOD-ADVISORY'],
      networkProfile: 'cellular',
      stateVariant: 'background',
      permissionProfile: 'precise_off',
      powerProfile: 'restricted_background',
      expectedSurface: 'pontaj',
      expectedOutcome: 'byod_degraded_behavior_classified',
      simulationCapabilities: ['location', 'permissions', 'power', 'network'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('inside_first_site', 24, 0, 0),
      timeProfile: { mode: 'live', dwellScale: 0.3 },
      runtimeProfile: QUICK_TIMING,
      cloudAdvisory: 'byod',
    },
    {
      ...IN_FRONT,
      presetId: 'PREFIELD-NEARBY-DENSE',
      scenarioClass: 'scenario-lane',
      trackerRow: 'R034',
      matrixScenarioIds: ['R034', 'OF-003', 'OF-006'],
      expectedSurface: 'pontaj',
      expectedOutcome: 'dense_nearby_site_ambiguity_exercised',
      simulationCapabilities: ['location', 'nearby', 'dwell'],
      simulationFidelity: 'synthetic_logic',
      locationProfile: place('midpoint_first_two', 18, 0.4, 225),
      timeProfile: { mode: 'accelerated', dwellScale: 0.2 },
      runtimeProfile: { ...QUICK_TIMING, geofenceCandidatePolicy: 'ranked' },
    },
  ],
};

/**
 * Accepts null and undefined, which match nothing, so callers can pass the id of a run that may
 * not exist. The entry itself is returned, not a copy.
 */
export function findAutomationPreset(presetId: string | null | undefined): AutomationPreset | null {
  return AUTOMATION_PRESETS.presets.find((preset) => preset.presetId === presetId) ?? null;
}
