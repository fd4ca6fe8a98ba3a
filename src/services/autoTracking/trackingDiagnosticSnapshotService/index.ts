/*
 * Turns raw diagnostics into a snapshot and keeps it as JSON under a single key, so each save
 * replaces the one before. It also passes on everything from the snapshot module, which does the
 * actual reckoning.
 */
import { keyValue } from '#platform/keyValue';
import {
  buildTrackingDiagnosticSnapshotV2,
  type RawTrackingDiagnostics,
  type TrackingDiagnosticSnapshotV2,
} from './snapshot';

export * from './snapshot';

export const TRACKING_DIAGNOSTIC_SNAPSHOT_V2_KEY = '@tracking_diagnostic_snapshot_v2';

/** Keeps the last diagnostic picture of automatic attendance, for whoever has to explain it later. */
export class TrackingDiagnosticSnapshotService {
  async saveFromDiagnosticState(record: RawTrackingDiagnostics): Promise<TrackingDiagnosticSnapshotV2> {
    const snapshot = buildTrackingDiagnosticSnapshotV2(record);
    // Awaited before the snapshot is returned, so a failed write rejects and the caller does not
    // take it for saved.
    await this.saveSnapshot(snapshot);
    return snapshot;
  }

  async saveSnapshot(snapshot: TrackingDiagnosticSnapshotV2): Promise<void> {
    await keyValue.setItem(TRACKING_DIAGNOSTIC_SNAPSHOT_V2_KEY, JSON.stringify(snapshot));
  }

  /** Null also for one that cannot be read. */
  async getSnapshot(): Promise<TrackingDiagnosticSnapshotV2 | null> {
    try {
      // A falsy answer from the store becomes the text 'null', which parses to null. A stored '7'
      // parses too but is no object, and broken JSON ends in the catch.
      const stored: unknown = JSON.parse((await keyValue.getItem(TRACKING_DIAGNOSTIC_SNAPSHOT_V2_KEY)) || 'null');
      return typeof stored === 'object' ? (stored as TrackingDiagnosticSnapshotV2 | null) : null;
    } catch {
      return null;
    }
  }

  async clear(): Promise<void> {
    await keyValue.removeItem(TRACKING_DIAGNOSTIC_SNAPSHOT_V2_KEY);
  }
}

export const trackingDiagnosticSnapshotService = new TrackingDiagnosticSnapshotService();
