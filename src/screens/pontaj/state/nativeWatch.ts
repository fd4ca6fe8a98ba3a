/*
 * Polls the native attendance core and the automatic tracking between start and the stop it
 * returns, and holds the latest answers in a store. Answers pass through show, which writes just
 * the fields whose content differs, so subscribers are not woken for nothing. A core reading is
 * kept only if its run is still current and the display scope is the same as when it was asked
 * for. Whether a held position may be shown is judged separately, by getNativeUiEligibility at the
 * moment of the call.
 */
import { createStore } from 'zustand/vanilla';
import type { AttendanceCoreHealthSnapshot, AttendanceCoreUiProjection } from '#platform/attendanceCore';
import {
  type DisplayEligibility,
  getPontajNativeDisplayFix,
  getPontajNativeDisplayProject,
  type NativeDisplayFix,
  type NativeDisplayOwner,
  pontajDisplayEligibilityKey,
  resolvePontajNativeDisplayEligibility,
} from '@/services/attendanceCore/displayEligibility';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { getAttendancePrivacyNow, getAttendanceSensingEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import type { AutomationUiState } from '@/services/autoTracking/seamlessTimeTracking';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { useAuthStore } from '@/store/authStore';
import { captureSession, isSignedIn } from '@/store/signedIn';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import { timers } from '@/utils/time';

export interface NativeReading {
  health: AttendanceCoreHealthSnapshot | null;
  projection: AttendanceCoreUiProjection | null;
  sites: Record<string, unknown>[];
}

type Watched = NativeReading & { automation: AutomationUiState };

/**
 * Both the state before the first reading and the one that stop restores.
 */
const NOTHING_READ: NativeReading = { health: null, projection: null, sites: [] };
const NATIVE_EVERY_MS = 5000;
const STATUS_EVERY_MS = 1000;
const HEALTH_EVERY_MS = 15_000;

/** Changes whenever what the core said a moment ago may no longer be shown. */
export function readDisplayScopeKey(): string {
  const revision = pontajModeService.getConfig().privacyPolicy?.revision;
  const eligibility = pontajDisplayEligibilityKey(getAttendanceSensingEligibility());
  // A string, so that two readings can be compared by content with ===.
  return JSON.stringify([captureSession(), revision, eligibility]);
}

/** Whether the worker's position may be shown at this moment, and the position if so. */
export function getNativeUiEligibility(
  { projection, sites: nativeSites }: NativeReading,
  owner: NativeDisplayOwner,
): { eligibility: DisplayEligibility; fix: NativeDisplayFix | null } {
  const session = useAuthStore.getState();
  // Found first, because the base eligibility below is asked for this very project.
  const projectId = getPontajNativeDisplayProject(projection, owner, nativeSites);
  // One moment for both steps, so that eligibility and fix cannot disagree about the time.
  const now = getAttendancePrivacyNow();
  const eligibility = resolvePontajNativeDisplayEligibility({
    projection,
    base: getAttendanceSensingEligibility({ ...owner, projectId }),
    config: pontajModeService.getConfig(),
    owner,
    nativeSites,
    sessionGeneration: session.sessionGeneration,
    consent: session.trackingConsentAccepted === true && isSignedIn(owner),
    now,
  });
  return { eligibility, fix: getPontajNativeDisplayFix(projection, eligibility, now) };
}

/** What the native core and the automatic tracking say, read only while the screen follows it. */
export class NativeWatch {
  readonly store = createStore<Watched>(() => ({
    ...NOTHING_READ,
    automation: seamlessTracking.getAutomationUiState(),
  }));
  /** Another one for each time, so that no late answer counts for the next. */
  private run: object | null = null;

  /** Answers its stop. */
  start(): () => void {
    // Compared by identity only. After a stop and a new start, an answer from the first run holds
    // the old object and no longer matches this.run.
    const run = {};
    this.run = run;
    const readStatus = () => this.run === run && this.show({ automation: seamlessTracking.getAutomationUiState() });
    // The status is read again whether the health check succeeds or fails.
    const refreshHealth = () => void seamlessTracking.refreshTrackingHealthStateV2().then(readStatus, readStatus);
    const running = [
      timers.setInterval(() => void this.refresh(), NATIVE_EVERY_MS),
      timers.setInterval(readStatus, STATUS_EVERY_MS),
      timers.setInterval(refreshHealth, HEALTH_EVERY_MS),
    ];
    // An interval first fires after its full length, so without this the core's answer would be
    // missing for five seconds.
    void this.refresh();
    refreshHealth();
    return () => {
      // Cleared before the store is emptied, so a read still under way cannot fill it again. The
      // automation state is left as it was.
      this.run = null;
      for (const timer of running) timers.clearInterval(timer);
      this.show(NOTHING_READ);
    };
  }

  /** A failed read leaves the last good one. */
  async refresh(): Promise<void> {
    // Kept from before the awaits, to tell later whether this run is still the current one.
    const { run } = this;
    if (!run || !isAttendanceCoreNativeAvailable()) return;
    try {
      const scope = readDisplayScopeKey();
      // Unreadable site geometries count as an empty list, but a failure of either other call
      // drops the whole reading.
      const [health, projection, sites] = await Promise.all([
        attendanceCoreModule.getHealthSnapshot(),
        attendanceCoreModule.getUiProjection(),
        attendanceCoreModule.getSiteCacheGeometries().catch(() => []),
      ]);
      // The scope is computed anew: if another worker signed in while the core was answering, the
      // keys differ and the reading is dropped.
      if (this.run === run && readDisplayScopeKey() === scope) this.show({ health, projection, sites: sites ?? [] });
    } catch {}
  }

  private show(read: Partial<Watched>): void {
    const held = this.store.getState();
    // Compared by signature, since each reading brings new objects: an equal projection keeps the
    // object already held.
    const changed = Object.entries(read).filter(
      ([name, value]) =>
        buildStableSnapshotSignature(value) !== buildStableSnapshotSignature(held[name as keyof Watched]),
    );
    // Even an empty update would make a new state and notify the subscribers.
    if (changed.length > 0) this.store.setState(Object.fromEntries(changed));
  }
}
