/*
 * Turns one result of the JavaScript sensor classifier into the observation that the recognition
 * core takes in. buildShadowObservation puts it together: it maps the fine activity to a coarse
 * one, judges the placement against the default profile, picks a model version and adds the
 * evidence. What the context says of the moment goes before what the session was started with. The
 * record is only returned; storing or sending it is left to the caller.
 */
import type {
  RecognitionSession,
  ShadowActivityObservation,
  ShadowEvidenceSummary,
} from '#platform/activityRecognitionCore';
import { appState } from '#platform/appState';
import { getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import { mlActivityClassifier } from '@/services/activity/mlActivityClassifier';
import type { ActivityClassification } from '@/services/activity/sensorFusionService/classification';
import { getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { normalizeActivityDecisionMode, normalizeActivityPlacementSupport } from '@/utils/activityVocabulary';
import { captureRawRetention } from '@/utils/rawRetention';
import { buildDefaultProfile } from './profile';

export type ShadowContext = Partial<Pick<RecognitionSession, 'placement' | 'activeTaskId' | 'zoneId' | 'isOnSite'>>;

const WINDOW_MS = 5000;
/**
 * The coarse label stands this far below the fine one, but not under zero: a confidence of 80
 * gives 65, and 10 gives 0.
 */
const COARSE_CONFIDENCE_LOSS = 15;
const ON_FOOT = new Set([
  'walking',
  'stairs_up',
  'stairs_down',
  'carrying',
  'lifting',
  'shoveling',
  'hammering',
  'bending',
  'reaching_up',
]);

/**
 * Whatever is neither named here nor in ON_FOOT ends as still, standing_work and operating_machine
 * among them. A new activity done on the move therefore has to be entered in the set.
 */
export function mapFineToCoarse(activity: string): string {
  if (activity === 'vehicle' || activity === 'running') return activity;
  if (activity === 'cycling') return 'bicycle';
  return ON_FOOT.has(activity) ? 'walking' : 'still';
}

/**
 * Only active counts as foreground; every other state is background.
 */
export const getBackgroundState = () => (appState.current() === 'active' ? 'foreground' : 'background');

/**
 * The reason is a fixed marker and says nothing about this particular classification.
 */
export function buildEvidenceSummary(classification: ActivityClassification): ShadowEvidenceSummary {
  const { metrics, fusedData, sensorContributions } = classification;
  return {
    accelMagnitude: metrics.magnitude,
    accelVariance: metrics.variance,
    accelFrequency: metrics.frequency,
    rotationRate: fusedData.gyro.rotationRate,
    verticalMovement: fusedData.accel.verticalMovement,
    horizontalMovement: fusedData.accel.horizontalMovement,
    sensorContributions,
    reason: 'sensor_fusion_shadow',
  };
}

/**
 * A mode of null, like any other than ml and hybrid, takes the version of the rules.
 */
function modelVersionOf(decisionMode: string | null): string {
  if (decisionMode === 'ml') return mlActivityClassifier.getMetadata().candidateModelVersion;
  return decisionMode === 'hybrid' ? 'hybrid-shadow-v1' : 'rules-shadow-v1';
}

export function buildShadowObservation(
  session: RecognitionSession,
  classification: ActivityClassification,
  context: ShadowContext,
): ShadowActivityObservation {
  const { activity, confidence, classificationSource, experimental } = classification;
  const { profileId, profileVersion, supportedPlacements } = buildDefaultProfile();
  // Read once, so that the window ends exactly when the observation is generated and starts 5000
  // ms before.
  const now = getAttendancePrivacyNow();
  // The ?? falls back only on null and undefined. The same holds for isOnSite below, where a false
  // from the context must beat a true from the session.
  const placement = context.placement ?? session.placement;
  const placementSupport = normalizeActivityPlacementSupport({ declaredPlacement: placement, supportedPlacements });
  const decisionMode = normalizeActivityDecisionMode(classificationSource);
  const coarseActivity = mapFineToCoarse(activity);
  // Retention counts from the start of the window, where its oldest data lies. The spread comes
  // first, so the fields named after it win over any of the same name.
  return {
    ...captureRawRetention(getRawRetentionClock(), now - WINDOW_MS),
    sessionId: session.sessionId,
    windowStart: now - WINDOW_MS,
    windowEnd: now,
    generatedAt: now,
    coarseActivity,
    fineActivity: activity,
    top2Labels: [
      { activity, confidence },
      { activity: coarseActivity, confidence: Math.max(0, confidence - COARSE_CONFIDENCE_LOSS) },
    ],
    confidence,
    classificationSource: classificationSource || 'js_sensor_fusion_shadow',
    sensorQuality: experimental ? 'medium' : 'high',
    placement,
    declaredPlacement: placement,
    supportedPlacement: placementSupport === 'supported',
    supportedPlacements,
    placementSupport,
    powerMode: experimental ? 'coarse' : 'fine_burst',
    activeTaskId: context.activeTaskId ?? session.activeTaskId,
    zoneId: context.zoneId ?? session.zoneId,
    isOnSite: context.isOnSite ?? session.isOnSite,
    sourceLane: 'sensor_fusion',
    decisionMode,
    backgroundState: getBackgroundState(),
    profileId,
    profileVersion,
    modelVersion: modelVersionOf(decisionMode),
    evidenceSummary: buildEvidenceSummary(classification),
  };
}
