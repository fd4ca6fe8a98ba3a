/*
 * Holds the fixed settings of recognition and builds a fresh object of them on each call, with
 * consent, the transition bridge and the background classifier switched off.
 */
import type { ActivityRecognitionProfile } from '#platform/activityRecognitionCore';

/**
 * Fills both the single supported placement and the list of them, so the two agree. Observations
 * are judged against that list, so another placement must be added there too.
 */
export const DEFAULT_PLACEMENT = 'trouser_pocket';

/** One profile for all workers. */
export const buildDefaultProfile = (): ActivityRecognitionProfile => ({
  profileId: 'general_construction_b2',
  profileVersion: '2026-03-10',
  templateId: 'general_construction',
  supportedPlacement: DEFAULT_PLACEMENT,
  supportedPlacements: [DEFAULT_PLACEMENT],
  liveStateCadenceMs: 5000,
  durableSnapshotCadenceMs: 15_000,
  fineBurstCadenceMs: 15_000,
  fineBurstDurationMs: 6000,
  trackingConsentGranted: false,
  nativeTransitionBridgeEnabled: false,
  transitionSynthConfidence: 50,
  backgroundClassifierEnabled: false,
  backgroundDetectionIntervalMs: 45_000,
  backgroundMinConfidence: 50,
  coarseActivities: ['still', 'walking', 'running', 'vehicle', 'bicycle'],
  enabledFineActivities: [
    'stationary',
    'walking',
    'running',
    'stairs_up',
    'stairs_down',
    'standing_work',
    'carrying',
    'lifting',
    'shoveling',
    'hammering',
    'bending',
    'reaching_up',
    'operating_machine',
    'vehicle',
  ],
});
