/*
 * Describes what passes between the application and the native activity recognition module. A
 * profile with zones and a session go in, along with the application's own observations and
 * location samples. Live state, diagnostics and queued snapshots or segments come out. Queue
 * entries are listed, singly limited or page by page, and answered by an acknowledgement that
 * carries their outbox id. Callers reach all of this through a port that may have no module to
 * give.
 */
import type { PlainRecord } from '@/utils/plainData';
import type { RawRetentionEnvelope } from '@/utils/rawRetention';

/**
 * All fields but the tuning are required, so a caller has to supply a whole profile and cannot
 * send only what changed.
 */
export interface ActivityRecognitionProfile {
  profileId: string;
  profileVersion: string;
  templateId: string;
  supportedPlacement: string;
  supportedPlacements: string[];
  liveStateCadenceMs: number;
  durableSnapshotCadenceMs: number;
  fineBurstCadenceMs: number;
  fineBurstDurationMs: number;
  trackingConsentGranted: boolean;
  nativeTransitionBridgeEnabled: boolean;
  transitionSynthConfidence: number;
  backgroundClassifierEnabled: boolean;
  backgroundDetectionIntervalMs: number;
  backgroundMinConfidence: number;
  coarseActivities: string[];
  enabledFineActivities: string[];
  classifierTuning?: PlainRecord;
}

/**
 * A circle around one point: the radius is measured from this latitude and longitude.
 */
export interface RecognitionZone {
  id: string;
  name: string;
  latitude: number;
  longitude: number;
  /** Metres. */
  radius: number;
}

/**
 * The nullable fields still have to be present: a session without a project passes null and does
 * not leave the field out. For `isOnSite`, null is a third value beside true and false, so a plain
 * truth test would merge null with false.
 */
export interface RecognitionSession {
  sessionId: string;
  workerId: string;
  companyId: string;
  projectId: string | null;
  projectName: string | null;
  timeEntryId: string | null;
  activeTaskId: string | null;
  zoneId: string | null;
  isOnSite: boolean | null;
  placement: string;
}

export interface ShadowEvidenceSummary {
  accelMagnitude: number;
  accelVariance: number;
  accelFrequency: number;
  rotationRate: number;
  verticalMovement: number;
  horizontalMovement: number;
  sensorContributions: { accelerometer: number; gyroscope: number; barometer: number };
  reason: string;
}

/** One classification of the application's own. */
export interface ShadowActivityObservation extends Partial<RawRetentionEnvelope> {
  sessionId: string;
  windowStart: number;
  windowEnd: number;
  generatedAt: number;
  coarseActivity: string;
  fineActivity: string;
  /**
   * The type sets no length, so a reader should not index a second label without checking that it
   * is there.
   */
  top2Labels: { activity: string; confidence: number }[];
  confidence: number;
  classificationSource: string;
  sensorQuality: string;
  placement: string;
  declaredPlacement: string;
  supportedPlacement: boolean;
  supportedPlacements: string[];
  placementSupport: string;
  powerMode: string;
  activeTaskId: string | null;
  zoneId: string | null;
  isOnSite: boolean | null;
  sourceLane: string;
  decisionMode: string | null;
  backgroundState: string;
  profileId: string;
  profileVersion: string;
  modelVersion: string;
  evidenceSummary: ShadowEvidenceSummary;
}

/** Where the worker was at one sample; the position is null where it is withheld. */
export interface ActivityLocationContext extends Partial<RawRetentionEnvelope> {
  timestamp: number;
  latitude: number | null;
  longitude: number | null;
  accuracy: number | null;
  altitude: number | null;
  speed: number;
  heading: number | null;
  stepsSinceLast: number;
  cumulativeSteps: number;
  floorsClimbed: number;
  pressureHpa: number | null;
  zoneId: string | null;
  isOnSite: boolean | null;
  provider: string;
  /**
   * Steps, floors and pressure appear here as well as in the outer record, so code that builds a
   * sample has to fill both places consistently.
   */
  evidenceSummary: {
    speedMps: number;
    distanceMeters: number;
    stepsSinceLast: number;
    cumulativeSteps: number;
    floorsClimbed: number;
    pressureHpa: number | null;
    reason: string;
  };
}

/**
 * Most fields accept null, so a state can be given even when there is no session or
 * classification. The confidence is always a number, so it cannot show by itself that a
 * classification is absent; `coarseActivity` can.
 */
export interface LiveActivityState {
  sessionId: string | null;
  projectId: string | null;
  timeEntryId: string | null;
  activeTaskId: string | null;
  windowStart: number | null;
  windowEnd: number | null;
  generatedAt: number | null;
  coarseActivity: string | null;
  fineActivity: string | null;
  top2Labels: { activity: string; confidence: number }[];
  confidence: number;
  freshnessMs: number | null;
  classificationSource: string | null;
  sensorQuality: string;
  placement: string;
  supportedPlacement: boolean;
  declaredPlacement: string;
  supportedPlacements: string[];
  placementSupport: string;
  powerMode: string;
  zoneId: string | null;
  isOnSite: boolean | null;
  sourceLane: string | null;
  decisionMode: string | null;
  backgroundState: string;
  sensorAvailability: object | null;
  actualSamplingHz: number | null;
  profileId: string | null;
  profileVersion: string | null;
  modelVersion: string | null;
  evidenceSummary: object | null;
}

/**
 * Only the live state has a detailed type here. The other parts are plain objects that a reader
 * must inspect before using their fields.
 */
export interface ActivityDiagnosticsExport {
  configSnapshot: object;
  sessionSnapshot: object | null;
  liveState: LiveActivityState;
  providerState: object;
  pendingSnapshots: object[];
  pendingSegments: object[];
  reviewRequiredOutbox: object[];
  recentDiagnostics: object[];
}

export interface ActivityPendingPage {
  companyId: string;
  workerId: string;
  /**
   * Null means there is no earlier position to continue from. After the cursor (100, "b"), an
   * entry (100, "c") or (101, "a") still belongs to a later page, while (100, "b") itself does not
   * come again.
   */
  after: { createdAt: number; outboxId: string } | null;
}

/** A snapshot or a segment in the native module's queue. */
export interface NativeActivityPendingRow extends Partial<RawRetentionEnvelope> {
  outboxId: string;
  createdAt: number;
  updatedAt?: number;
  /**
   * The company may stand under either spelling, and each may be missing or null, so a reader has
   * to consider both.
   */
  companyId?: string | null;
  company_id?: string | null;
  workerId?: string | null;
  segmentId?: string | null;
  /** Earlier uploads of a segment. */
  retryCount?: number | null;
  payload: PlainRecord;
}

/** Stands for a row that the module passed over: it only moves the reader's cursor. */
export interface NativeActivityScanSkip {
  outboxId: string;
  createdAt: number;
  /**
   * Tells the two kinds of page entry apart. An entry with this mark has no payload to upload, yet
   * its `createdAt` and `outboxId` still count for the next cursor.
   */
  scanSkipOnly: true;
}

export type NativeActivityPageEntry = NativeActivityPendingRow | NativeActivityScanSkip;

/**
 * Answers one queue entry by its id. The type does not tie the error fields or the retry time to a
 * status, so the sender has to choose a fitting combination.
 */
export interface ActivitySyncAck {
  outboxId: string;
  status: 'done' | 'retrying' | 'failed';
  errorCode?: string;
  errorMessage?: string;
  nextRetryAt?: number;
}

/**
 * Builds the result type from the name of its flag: `Answer<'started'>` resolves to `{ started:
 * boolean; reason?: string | null }`. A resolved promise alone does not mean success; the flag has
 * to be read.
 */
type Answer<Name extends string> = Promise<Record<Name, boolean> & { reason?: string | null }>;

/** Older builds lack the optional members. */
export interface ActivityRecognitionNativeModule {
  configureRecognitionProfile(
    profile: ActivityRecognitionProfile,
    zones: RecognitionZone[],
    extras: object[],
  ): Answer<'configured'>;
  startRecognitionSession(session: RecognitionSession): Answer<'started'>;
  stopRecognitionSession(sessionId: string): Answer<'stopped'>;
  setBackgroundClassifier?(isArmed: boolean): Answer<'armed'>;
  getLiveActivityState(): Promise<LiveActivityState>;
  /**
   * Takes neither an owner nor a cursor, unlike the paged form, so the caller cannot ask it to
   * continue after a given entry.
   */
  listPendingActivitySnapshots(limit: number): Promise<NativeActivityPageEntry[]>;
  listPendingActivitySegments(limit: number): Promise<NativeActivityPageEntry[]>;
  /** A page lies strictly after its cursor, by `createdAt` and then `outboxId`; a short one is the last. */
  listPendingActivitySnapshotsPage?(limit: number, page: ActivityPendingPage): Promise<NativeActivityPageEntry[]>;
  listPendingActivitySegmentsPage?(limit: number, page: ActivityPendingPage): Promise<NativeActivityPageEntry[]>;
  ackActivitySync(ack: ActivitySyncAck): Answer<'acked'>;
  captureCalibrationLabel(label: object): Answer<'accepted'>;
  exportActivityDiagnostics(): Promise<ActivityDiagnosticsExport>;
  ingestShadowObservation(observation: ShadowActivityObservation): Answer<'accepted'>;
  /**
   * The session id is added here because a location context has none of its own, whereas a shadow
   * observation already carries one.
   */
  ingestLocationContext(context: ActivityLocationContext & { sessionId: string }): Answer<'accepted'>;
}

export interface ActivityRecognitionCorePort {
  /** Null in a build without the native module. */
  module(): ActivityRecognitionNativeModule | null;
}
