/*
 * Keeps at most one automation run and puts its preset into force. A link or a direct call names a
 * preset; the timing of the tracker is remembered, the preset's timing is laid over it, the state
 * is stored and listeners are told. Callers then ask for a snapshot, a synthetic position or the
 * intent overrides, which are worked out from the run, the preset and the phone's clock at that
 * moment. The state is loaded on first need and the stored run applied again, so a run survives a
 * restart of the process.
 */
import { keyValue } from '#platform/keyValue';
import { type SeamlessRuntimeProfile, seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { isAutomationHarnessEnabled } from './harness';
import { type AutomationAction, buildAutomationStatusRoute, parseAutomationPath } from './links';
import { type AutomationSite, buildSyntheticLocationForStrategy, phaseAt } from './positions';
import {
  type AutomationPhase,
  type AutomationPreset,
  findAutomationPreset,
  type LocationProfile,
  type TimeProfile,
} from './presets';

export { isAutomationHarnessEnabled } from './harness';
export { type AutomationAction, buildAutomationStatusRoute, isAutomationDeepLink, parseAutomationPath } from './links';
export type { AutomationSite } from './positions';
export { AUTOMATION_PRESETS, type AutomationPreset } from './presets';

export interface AutomationRun {
  presetId: string;
  runId: string;
  activatedAt: number;
  /** Of the activation, or of the last synthetic position. */
  lastUsedAt: number;
  /** Synthetic positions handed out. */
  callCount: number;
  mode: 'harness';
}

interface AutomationSimulationState {
  /** The timing before the first preset. It stays, so that every later reset finds it. */
  baselineRuntimeProfile: SeamlessRuntimeProfile | null;
  activeRun: AutomationRun | null;
}

/**
 * A name added here must also be added to shownOf and NOTHING_SHOWN, or the types no longer fit.
 */
type ShownOfPreset =
  | 'simulationFidelity'
  | 'stateVariant'
  | 'networkProfile'
  | 'permissionProfile'
  | 'powerProfile'
  | 'expectedSurface'
  | 'expectedOutcome';

export type AutomationSimulationSnapshot = {
  harnessEnabled: boolean;
  /**
   * Can be set while preset is null, when a stored run names a preset that the list does not have.
   */
  activeRun: AutomationRun | null;
  preset: AutomationPreset | null;
  syntheticNow: number | null;
  locationOverrideActive: boolean;
  simulationCapabilities: string[];
} & { [Field in ShownOfPreset]: AutomationPreset[Field] | null };

export interface SyntheticLocationOverride {
  location: {
    coords: {
      latitude: number;
      longitude: number;
      accuracy: number;
      altitude: null;
      altitudeAccuracy: null;
      heading: number;
      speed: number;
    };
    mocked: false;
    timestamp: number;
  };
  strategy: string;
  targetSiteIds: string[];
}

export interface AutomationIntentOverrides extends Pick<AutomationPreset, ShownOfPreset | 'simulationCapabilities'> {
  simulationPresetId: string;
  timeProfile: TimeProfile;
  syntheticNow: number | null;
  runId: string;
  callCount: number;
}

export type AutomationUrlResult =
  { handled: false } | { handled: true; action: AutomationAction; runId: string; route: string; presetId?: string };

type Listener = (snapshot: AutomationSimulationSnapshot) => void;

const STATE_KEY = '@automation_simulation/state_v1';
const DEFAULT_PROFILE = { accuracyM: 15, speedMps: 0, headingDeg: 0, staleByMs: 0 };

/**
 * Lets an automated run outside the phone put the application under a preset by a link. A run changes the timing of
 * automatic attendance and nothing else; everything more is told to whoever asks.
 */
export class AutomationSimulationService {
  private state: AutomationSimulationState = { baselineRuntimeProfile: null, activeRun: null };
  private isLoaded = false;
  private readonly listeners = new Listeners<Parameters<Listener>>();

  /**
   * Storage that cannot be read or parsed counts as empty. isLoaded is set last, so that callers
   * go on only once the stored timing is in force.
   */
  private readonly load = singleFlight(async () => {
    if (this.isLoaded) return;
    const text = await keyValue.getItem(STATE_KEY).catch(() => null);
    const stored: unknown = text && attempt(() => JSON.parse(text));
    if (isRecord(stored)) {
      const { baselineRuntimeProfile = null, activeRun = null } = stored as Partial<AutomationSimulationState>;
      this.state = { baselineRuntimeProfile, activeRun };
    }
    const presetId = this.state.activeRun?.presetId;
    // After a restart the tracker knows nothing of the stored run, so its preset is applied again
    // here. With the harness off the timing is left alone.
    if (presetId && isAutomationHarnessEnabled()) await this.applyRuntimeProfile(findAutomationPreset(presetId));
    this.isLoaded = true;
  });

  async ensureLoaded(): Promise<void> {
    if (!this.isLoaded) await this.load();
  }

  async persist(): Promise<void> {
    await keyValue.setItem(STATE_KEY, JSON.stringify(this.state));
  }

  notify(): void {
    this.listeners.tell(this.snapshot());
  }

  private captureBaselineRuntimeProfile(): void {
    // Kept from the first activation on: a second preset without a reset between would otherwise
    // record the first preset's timing as the baseline.
    this.state.baselineRuntimeProfile ??= attempt(() => seamlessTracking.getRuntimeProfile()) ?? null;
  }

  /** Over the first timing, so that nothing of an earlier preset stays. */
  private async applyRuntimeProfile(preset: AutomationPreset | null): Promise<void> {
    const { baselineRuntimeProfile: baseline } = this.state;
    if (!preset && !baseline) return;
    // After PREFIELD-REBOOT-PENDING-EXIT sets postCheckoutConfirmationMs to 30 000,
    // PREFIELD-ENTRY-BASE, which lacks that field, gets the baseline's value back.
    attempt(() => seamlessTracking.setRuntimeProfile({ ...baseline, ...preset?.runtimeProfile }));
    // Comes after the new profile is set, as that is what it hands over. A rejection here does not
    // stop the activation or the reset.
    await seamlessTracking.handOverRuntimeProfile().catch(() => undefined);
  }

  /**
   * Reads the state without loading it, so it gives null until something else has loaded or
   * started a run.
   */
  getResolvedPhase(preset: AutomationPreset, now: number): AutomationPhase | null {
    const { activeRun } = this.state;
    return activeRun && phaseAt(preset, activeRun.activatedAt, now);
  }

  buildSyntheticLocationForStrategy = buildSyntheticLocationForStrategy;

  subscribe(listener: Listener): () => void {
    return this.listeners.add(listener);
  }

  async getSnapshot(): Promise<AutomationSimulationSnapshot> {
    await this.ensureLoaded();
    return this.snapshot();
  }

  /** Rejects for an unknown preset. Without the harness nothing changes. */
  async activatePreset(presetId: string, runId: string): Promise<AutomationSimulationSnapshot> {
    // Loading later would replace the new run with the stored one.
    await this.ensureLoaded();
    if (!isAutomationHarnessEnabled()) return this.snapshot();
    const preset = findAutomationPreset(presetId);
    if (!preset) throw new Error(`Unknown automation simulation preset: ${presetId}`);

    this.captureBaselineRuntimeProfile();
    const now = phoneTime.now();
    this.state.activeRun = { presetId, runId, activatedAt: now, lastUsedAt: now, callCount: 0, mode: 'harness' };
    return this.settle(preset);
  }

  /** Ends the run of that id; any run without one. It works without the harness too: the timing must find its way back. */
  async reset(runId?: string | null): Promise<AutomationSimulationSnapshot> {
    await this.ensureLoaded();
    const { activeRun } = this.state;
    // A late reset for r1 does not end r2. With no run active it goes on and applies the baseline
    // again.
    if (runId && activeRun && activeRun.runId !== runId) return this.snapshot();
    this.state.activeRun = null;
    return this.settle(null);
  }

  /**
   * Rejects for a run link without a preset or with an unknown one. With the harness off, or for a
   * link of another kind, it answers handled false and changes nothing.
   */
  async maybeHandleUrl(url: string): Promise<AutomationUrlResult> {
    const { action, link } = parseAutomationPath(url);
    if (!isAutomationHarnessEnabled() || !action) return { handled: false };
    // A repeated parameter may come as a list, of which the first value counts; a blank value
    // counts as absent.
    const given = (name: string) => trimmedOrNull([link.query[name]].flat()[0]);
    const runId = given('runId') ?? `automation-${phoneTime.now().toString(36)}`;
    const answer = { handled: true, action, runId, route: buildAutomationStatusRoute(runId) } as const;
    if (action === 'status') return answer;
    if (action === 'reset') {
      await this.reset(runId);
      return answer;
    }
    const presetId = given('preset');
    if (!presetId) throw new Error('automation_run_missing_preset');
    await this.activatePreset(presetId, runId);
    return { ...answer, presetId };
  }

  async getSyntheticLocationOverride(sites: readonly AutomationSite[]): Promise<SyntheticLocationOverride | null> {
    const { activeRun, preset } = await this.getSnapshot();
    if (!activeRun || !preset) return null;
    const now = phoneTime.now();
    // Later spreads win. Five seconds into PREFIELD-DRIVEBY-CANCEL the phase gives outside_all
    // with 28 metres of accuracy instead of the preset's 24. A phase without staleByMs leaves the
    // preset's value standing.
    const profile: LocationProfile = {
      ...DEFAULT_PROFILE,
      ...preset.locationProfile,
      ...this.getResolvedPhase(preset, now),
    };
    const place = buildSyntheticLocationForStrategy(profile.strategy, sites);
    if (!place) return null;
    // Counted in memory: this neither stores the state nor tells listeners.
    this.state.activeRun = { ...activeRun, callCount: activeRun.callCount + 1, lastUsedAt: now };
    const { latitude, longitude, targetSiteIds } = place;
    return {
      location: {
        coords: {
          latitude,
          longitude,
          accuracy: profile.accuracyM,
          altitude: null,
          altitudeAccuracy: null,
          heading: profile.headingDeg,
          speed: profile.speedMps,
        },
        mocked: false,
        timestamp: now - (profile.staleByMs ?? 0),
      },
      strategy: profile.strategy,
      targetSiteIds,
    };
  }

  /**
   * Asking does not raise callCount. The lists and timeProfile are the preset's own objects, so
   * callers must not change them.
   */
  async getIntentOverrides(): Promise<AutomationIntentOverrides | null> {
    const { activeRun, preset, syntheticNow } = await this.getSnapshot();
    if (!activeRun || !preset) return null;
    return {
      simulationPresetId: preset.presetId,
      simulationCapabilities: preset.simulationCapabilities,
      ...shownOf(preset),
      timeProfile: preset.timeProfile,
      syntheticNow,
      runId: activeRun.runId,
      callCount: activeRun.callCount,
    };
  }

  /**
   * The order matters: listeners are told once the timing is applied and the state stored. If
   * storing fails, the call rejects and they are not told.
   */
  private async settle(preset: AutomationPreset | null): Promise<AutomationSimulationSnapshot> {
    await this.applyRuntimeProfile(preset);
    await this.persist();
    this.notify();
    return this.snapshot();
  }

  /** A build without the harness shows no run, whatever is stored. */
  private snapshot(): AutomationSimulationSnapshot {
    const harnessEnabled = isAutomationHarnessEnabled();
    const activeRun = harnessEnabled ? this.state.activeRun : null;
    const preset = findAutomationPreset(activeRun?.presetId);
    // The run is copied, so callers cannot change the state through it; preset is the shared entry
    // from the list. syntheticNow is worked out anew each time: an offset of -900 000 shows 15
    // minutes before the phone's time.
    return {
      harnessEnabled,
      activeRun: activeRun && { ...activeRun },
      preset,
      syntheticNow: preset && phoneTime.now() + (preset.timeProfile.syntheticNowOffsetMs ?? 0),
      locationOverrideActive: preset !== null,
      simulationCapabilities: [...(preset?.simulationCapabilities ?? [])],
      ...(preset ? shownOf(preset) : NOTHING_SHOWN),
    };
  }
}

const NOTHING_SHOWN = {
  simulationFidelity: null,
  stateVariant: null,
  networkProfile: null,
  permissionProfile: null,
  powerProfile: null,
  expectedSurface: null,
  expectedOutcome: null,
};

/**
 * Picks the fields by name, as spreading the preset would carry runtimeProfile and the rest into
 * the snapshot.
 */
function shownOf(preset: AutomationPreset): Pick<AutomationPreset, ShownOfPreset> {
  const { simulationFidelity, stateVariant, networkProfile, permissionProfile, powerProfile } = preset;
  const { expectedSurface, expectedOutcome } = preset;
  return {
    simulationFidelity,
    stateVariant,
    networkProfile,
    permissionProfile,
    powerProfile,
    expectedSurface,
    expectedOutcome,
  };
}

/**
 * Shared by its importers: another instance would hold its own state over the same storage key.
 */
export const automationSimulationService = new AutomationSimulationService();
