import type {
  ActivityPendingPage,
  ActivitySyncAck,
  NativeActivityPageEntry,
  NativeActivityPendingRow,
} from '#platform/activityRecognitionCore';
import type { RawRetentionEnvelope } from '@/utils/rawRetention';

// What the uploads read of activity sensing, which hands its services over at the start of the application.

export type { ActivityPendingPage, ActivitySyncAck, NativeActivityPageEntry, NativeActivityPendingRow };

/** Lists only the asked owner's rows, by `createdAt` and then `outboxId`: a colleague's page is never passed over. */
export interface NativeActivityQueues {
  listPendingActivitySnapshots(limit: number, page: ActivityPendingPage): Promise<NativeActivityPageEntry[]>;
  listPendingActivitySegments(limit: number, page: ActivityPendingPage): Promise<NativeActivityPageEntry[]>;
  ackActivitySync(ack: ActivitySyncAck): Promise<{ acked?: boolean; reason?: string | null }>;
}

/** A closed segment of the phone's own segment store. */
export interface StoredActivitySegment extends Partial<RawRetentionEnvelope> {
  id: string;
  workerId: string;
  companyId?: string | null;
  projectId: string;
  timeEntryId?: string | null;
  localTimeEntryId?: string | null;
  operationId?: string | null;
  mobileSessionId?: string | null;
  mobileSegmentId?: string | null;
  activityType: string;
  startTime: number;
  endTime: number;
  avgConfidence: number;
  totalSteps?: number | null;
  totalDistance?: number | null;
  avgAccelMagnitude?: number | null;
  avgRotationRate?: number | null;
  avgPressure?: number | null;
  floorsClimbed?: number | null;
  startLocation?: { lat: number; lng: number } | null;
  endLocation?: { lat: number; lng: number } | null;
  gpsPath?: { lat: number; lng: number; ts: number }[] | null;
  sampleCount?: number | null;
  syncAttempts?: number;
}

/** A labelled window of sensor readings. The members that describe phone and review are sent where it has them. */
export interface StoredCalibrationSample {
  id: string;
  workerId: string;
  companyId: string;
  projectId: string;
  timestamp: number;
  sensorWindow: number[][];
  labeledActivity: string;
  labelSource: string;
  labelConfidence: string;
  phonePlacement: string;
  deviceModel: string;
}

export interface CalibrationSampleSource {
  getUnsyncedSamples(): readonly StoredCalibrationSample[];
  /** A mark that could not be stored only makes the samples go once more. */
  markSynced(ids: string[]): Promise<unknown>;
}
