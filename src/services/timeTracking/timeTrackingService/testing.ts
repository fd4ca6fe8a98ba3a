/*
 * Stands in for the phone's sensing services in tests and remembers which of them were started and
 * for which visit. The code under test calls `services`; its start and stop calls set or clear
 * three fields, and a test reads the outcome through `sensingAt`. The methods that steer nothing
 * here do nothing or answer with null.
 */
import type { ActivitySensing, CollectionGeofence } from './partners';

/** The sensors of a phone: what runs, and for which visit. */
export class Sensors {
  collecting: { workerId: string; projectId: string; timeEntryId: string } | null = null;
  recognising: string | null = null;
  isFusing = false;
  /** What they were told of the visit: where its site lies, and where the phone is carried. */
  told: { site?: CollectionGeofence; placement?: string } = {};

  readonly services: ActivitySensing = {
    activityCollectionService: {
      startCollection: async (workerId, projectId, timeEntryId, site) => {
        this.told.site = site;
        this.collecting = { workerId, projectId, timeEntryId };
      },
      stopCollection: async () => {
        this.collecting = null;
        return null;
      },
      getState: () => ({ isCollecting: this.collecting !== null, ...this.collecting }),
      updateClassification: () => undefined,
      getLastLocation: () => null,
    },
    activityRecognitionCoreService: {
      startSession: async ({ localEntryId, placement }) => {
        this.told.placement = placement;
        this.recognising = localEntryId;
      },
      stopSession: async (sessionId) => {
        // A stop without an id ends whatever runs. With an id, a late stop for an earlier visit
        // leaves the recognition of the next one alone.
        if (!sessionId || this.recognising === sessionId) this.recognising = null;
      },
      ingestShadowClassification: async () => undefined,
    },
    sensorFusionService: {
      start: async () => {
        this.isFusing = true;
      },
      stop: () => {
        this.isFusing = false;
      },
      onClassification: () => () => undefined,
      getSensorWindowForCalibration: () => null,
      getCurrentClassification: () => null,
    },
    calibrationDataService: {
      setSensorWindowProvider: () => undefined,
      setClassificationProvider: () => undefined,
    },
    activitySegmentService: { onClassification: () => undefined },
  };

  /** The project at which the phone senses the worker. */
  get sensingAt(): string | null {
    // The three sensors count as one: all on gives the project, all off gives null. A mix throws,
    // so a test that expects null also fails when collection has stopped but fusion still runs.
    const isWhole = this.collecting && this.recognising && this.isFusing;
    const isOff = !this.collecting && !this.recognising && !this.isFusing;
    if (!isWhole && !isOff) throw new Error('some sensors run and others do not');
    return this.collecting?.projectId ?? null;
  }
}
