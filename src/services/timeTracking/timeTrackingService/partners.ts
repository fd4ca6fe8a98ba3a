/*
 * Sets out what time tracking expects from the activity sensing and offline sync services, which
 * are imported here as types at most and reached through one shared registry. Sensing starts the
 * collection first, then recognition, then sensor fusion. From then on fusion hands each
 * classification to a listener, which passes it on to the collection, the segments and recognition
 * together with the context and deltas that the collection supplies.
 */
import type { GeoPoint } from '#platform/attendanceCore';
import type { ActivityDegradedInput } from '@/services/foundation/reliability/activityDegradation';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { PartnerRegistry } from '@/utils/partners';

/** What one run of activity collection measured of a shift. */
export interface ActivitySummary {
  /** Romania day, "YYYY-MM-DD". */
  date: string;
  workerId: string;
  projectId: string;
  hoursWorked: number;
  activeMinutes: number;
  stationaryMinutes: number;
  breakMinutes: number;
  totalSteps: number;
  totalDistanceMeters: number;
  floorsClimbed: number;
  averageSpeedMps: number;
  areaCoveredSqm: number;
  zonesVisited: string[];
  activityScore: number;
  anomalyFlags: string[];
}

/** What the motion sensors together say that the worker is doing. */
export interface ActivityClassification {
  activity: string;
  confidence: number;
  intensity: 'low' | 'medium' | 'high';
  metrics: { magnitude: number; variance: number; frequency: number; isRepetitive: boolean };
  fusedData: {
    accel: { verticalMovement: number };
    gyro: { rotationRate: number; rollVariance: number; pitchVariance: number; yawVariance: number };
    baro: { altitudeChange: number };
  };
}

export interface CollectionGeofence {
  lat: number;
  lng: number;
  /** Metres. */
  radius: number;
  /**
   * Both are left out when the site is unknown and a circle of 100 metres around the check-in
   * location stands in for it.
   */
  geofenceType?: string | null;
  polygon?: readonly GeoPoint[] | null;
}

/**
 * Null means not known, which differs from false: the caller fills in null for both when the
 * collection offers no snapshot.
 */
interface RecognitionContext {
  zoneId: string | null;
  isOnSite: boolean | null;
  /** Where the worker carries the phone. */
  placement?: string;
}

/**
 * A missing count is passed on as 0, while missing pressure or speed is passed on as null, so that
 * no reading isn't taken for a reading of zero.
 */
interface SegmentDelta {
  stepsDelta?: number;
  distanceDelta?: number;
  floorsDelta?: number;
  location?: { latitude: number; longitude: number } | null;
  pressureHpa?: number | null;
  gpsSpeedMps?: number | null;
}

export interface ActivityCollection {
  /**
   * The entry id is the ledger's where it has one, else the local one. No geofence is passed when
   * neither the office's site nor a check-in location is known.
   */
  startCollection(
    workerId: string,
    projectId: string,
    timeEntryId: string,
    geofence: CollectionGeofence | undefined,
    companyId: string | undefined,
  ): Promise<unknown>;
  stopCollection(immediate?: boolean): Promise<ActivitySummary | null>;
  /**
   * A running collection counts as that of the held visit only if worker and project agree and
   * either entry id matches.
   */
  getState(): {
    isCollecting: boolean;
    workerId?: string | null;
    projectId?: string | null;
    timeEntryId?: string | null;
    /** The id that it was started with, which the server's may have replaced. */
    localEntryId?: string | null;
  };
  updateClassification(activity: string, confidence: number, intensity: string): unknown;
  getRecognitionContextSnapshot?(): RecognitionContext;
  getSegmentDeltaSnapshot?(): SegmentDelta | null;
  getLastLocation(): { latitude: number; longitude: number } | null;
  getGpsHealth?(): ActivityDegradedInput['gpsHealth'];
  isSensorFusionActive?(): boolean;
}

export interface ActivityRecognition {
  /**
   * Called only with a known company. The localEntryId given here is also what stopSession later
   * receives, so both must identify the same session.
   */
  startSession(request: {
    workerId: string;
    companyId: string;
    projectId: string;
    projectName: string;
    timeEntryId: string | null;
    localEntryId: string;
    zoneId: null;
    isOnSite: true;
    geofence: CollectionGeofence | null;
    placement?: string;
  }): Promise<unknown>;
  /** Without an id: whatever runs. */
  stopSession(sessionId?: string): Promise<unknown>;
  ingestShadowClassification(classification: ActivityClassification, context: RecognitionContext): Promise<unknown>;
}

export interface SensorFusion {
  /**
   * Comes last of the three starts, so it isn't reached if an earlier one rejects or the held
   * session changes meanwhile.
   */
  start(): Promise<unknown>;
  stop(): unknown;
  /**
   * Returns the function that ends the subscription. The service keeps it and calls it before
   * subscribing anew, so a restart doesn't leave the earlier listener behind.
   */
  onClassification(listener: (classification: ActivityClassification) => void): () => void;
  getSensorWindowForCalibration(): unknown;
  getCurrentClassification(): unknown;
  getActiveSensors?(): ActivityDegradedInput['sensorAvailability'];
}

export interface ActivitySegments {
  /**
   * Steps, distance, pressure and floors go by position and are all numbers, so the compiler won't
   * notice if two of them are swapped.
   */
  onClassification(
    classification: {
      activity: string;
      confidence: number;
      features: Record<string, number | boolean | null>;
      scores: object;
    },
    location: { lat: number; lng: number } | null,
    steps: number,
    distance: number,
    pressureHpa: number | null,
    floors: number,
  ): unknown;
}

/** What watches how the worker moves while a visit is open. */
export interface ActivitySensing {
  activityCollectionService: ActivityCollection;
  activityRecognitionCoreService: ActivityRecognition;
  sensorFusionService: SensorFusion;
  calibrationDataService: {
    setSensorWindowProvider(provide: () => unknown): unknown;
    setClassificationProvider(provide: () => unknown): unknown;
  };
  activitySegmentService: ActivitySegments;
}

/** Services that this one leans on at the moment of use. Handed over at the start of the application. */
export interface TimeTrackingPartners {
  /**
   * Only the methods listed here can be called through the registry's type. Using another one
   * means adding its name first.
   */
  offlineSyncService: Pick<
    OfflineSyncService,
    | 'getActiveSessionMirrorConsistency'
    | 'getStatus'
    | 'subscribe'
    | 'queueChange'
    | 'debugGetQueue'
    | 'tryServerCheckOut'
    | 'acquireUpdateMutex'
    | 'releaseUpdateMutex'
    | 'rebuildMissingLegacyTimeEntryQueueItems'
  >;
  activitySensing: ActivitySensing;
}

const partners = new PartnerRegistry<TimeTrackingPartners>();

/**
 * Both are taken off the instance and called without it, so they must not depend on an unbound
 * `this`.
 */
export const { register: registerTimeTrackingPartners, replace: replaceTimeTrackingPartners } = partners;

/** Undefined on a phone that senses nothing. */
export const findActivitySensing = () => partners.find('activitySensing');

/**
 * Looked up at each call instead of being kept, since the partner is handed over only when the
 * application starts.
 */
export const syncEngine = () => partners.get('offlineSyncService');
