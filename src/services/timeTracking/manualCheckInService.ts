/*
 * Records a check-in that is backed by a photo instead of a position. Control passes from the
 * argument check and the cooldown to the camera permission, the photo, the caller's commit step
 * and last a history in key-value storage. The commit decides the outcome: a failure up to that
 * point comes back as a result with an error text, while a failure to write the history afterwards
 * is merely logged. The moment of the last success and the refusal of the camera live in the
 * instance, so both start afresh with a new one.
 */
import { camera } from '#platform/camera';
import { keyValue } from '#platform/keyValue';
import { permissions } from '#platform/permissions';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

/** A check-in as the commit step takes it. */
export interface ManualCheckInRecord {
  worker_id: string;
  project_id: string;
  /**
   * The same reading of the phone's clock as check_in and created_at, in milliseconds, not a
   * calendar day.
   */
  date: number;
  check_in: number;
  check_out: null;
  hours_worked: null;
  location: null;
  location_check_out: null;
  notes: string;
  source: 'manual_no_gps';
  status: 'active';
  synced: 0;
  created_at: number;
  manual_override: true;
  manual_photo_uri: string;
  /** Metres. */
  gps_accuracy_at_checkin: number | undefined;
  missing_gps: true;
  location_unavailable_reason: 'gps_accuracy_too_low';
  supervisor_review_required: true;
}

/**
 * Kept on the phone as JSON for a check-in that was committed. JSON.stringify drops undefined
 * values, so a record read back may lack gpsAccuracy and notes. Its notes are those the caller
 * passed, without the default text that the commit step gets.
 */
export interface ManualCheckInHistoryRecord {
  workerId: string;
  projectId: string;
  photoUri: string;
  timestamp: number;
  manualOverride: true;
  source: 'manual_no_gps';
  gpsAccuracy?: number;
  notes?: string;
}

/**
 * The error is of mixed kind: 'photo_required' is a code, the cooldown answer is a sentence for
 * the worker, and a failed commit passes on the text of its own error.
 */
export type ManualCheckInResult =
  { success: true; entryId: string; photoUri: string } | { success: false; error: string };

const HISTORY_KEY = '@manual_checkin_history';
const MAX_HISTORY = 100;
const PHOTO_QUALITY = 0.7;

/**
 * Serves both reading and appending. Null, as for a key not yet written, counts as an empty list.
 * JSON.parse throws on damaged text, hence the attempt around it; the cast itself checks nothing.
 */
function parseHistory(text: string | null): ManualCheckInHistoryRecord[] {
  return recordsOf(attempt(() => JSON.parse(text ?? '[]') as ManualCheckInHistoryRecord[]));
}

/** Lets a worker without usable GPS check in with a photo, which his supervisor looks at later. */
export class ManualCheckInService {
  /**
   * Holds back performManualCheckIn; a direct call of recordWithPhoto is not held back by it,
   * though its success starts the wait too.
   */
  static readonly CHECK_IN_COOLDOWN_MS = 30_000;

  /** On the clock that nobody can set. */
  private lastCheckInTime = Number.NEGATIVE_INFINITY;

  /** As Android last said: it does not ask him any more. */
  isCameraRefusedForGood = false;

  /**
   * A request that throws counts as a refusal and leaves isCameraRefusedForGood as it was last
   * set.
   */
  async requestCameraPermission(): Promise<boolean> {
    try {
      const { status, canAskAgain } = await permissions.request('camera');
      this.isCameraRefusedForGood = !canAskAgain;
      return status === 'granted';
    } catch (error) {
      console.error('[ManualCheckIn] Camera permission error:', error);
      return false;
    }
  }

  /** Null when there is no photo, for whatever reason. */
  async captureVerificationPhoto(): Promise<string | null> {
    if (!(await this.requestCameraPermission())) {
      console.warn('[ManualCheckIn] Camera permission not granted');
      return null;
    }
    try {
      const photo = await camera.takePhoto({ quality: PHOTO_QUALITY, exif: true });
      if (!photo) {
        console.log('[ManualCheckIn] Photo capture cancelled');
        return null;
      }
      const { uri, width, height, exif } = photo;
      console.log('[ManualCheckIn] Photo captured:', `${uri.slice(0, 50)}...`, width, height, exif !== null);
      return uri;
    } catch (error) {
      console.error('[ManualCheckIn] Photo capture failed:', error);
      return null;
    }
  }

  /** The commit step puts the check-in on record and answers its id. Never rejects. */
  async performManualCheckIn(
    workerId: string,
    projectId: string,
    commit: (record: ManualCheckInRecord) => Promise<string>,
    gpsAccuracy?: number,
    notes?: string,
  ): Promise<ManualCheckInResult> {
    if (!workerId || !projectId) return { success: false, error: 'Missing workerId or projectId' };
    // Both readings are monotonic, so changing the phone's date neither shortens nor lengthens the
    // wait. Before the first success the difference is infinite and passes. At 29,999 ms the check
    // refuses, at exactly 30,000 it lets the worker through.
    if (phoneTime.monotonic() - this.lastCheckInTime < ManualCheckInService.CHECK_IN_COOLDOWN_MS) {
      return { success: false, error: 'Așteptați 30 secunde înainte de un alt check-in' };
    }
    // Refusal, a closed camera and a camera error all end here as null. Nothing is committed and
    // the cooldown has not started, so he may try again at once.
    const photoUri = await this.captureVerificationPhoto();
    if (!photoUri) return { success: false, error: 'photo_required' };
    return this.recordWithPhoto(photoUri, workerId, projectId, commit, gpsAccuracy, notes);
  }

  /** Never rejects. */
  async recordWithPhoto(
    photoUri: string,
    workerId: string,
    projectId: string,
    commit: (record: ManualCheckInRecord) => Promise<string>,
    gpsAccuracy?: number,
    notes?: string,
  ): Promise<ManualCheckInResult> {
    const timestamp = phoneTime.now();
    // Read before the commit, so the time that takes counts towards the wait: after a commit of 10
    // seconds, 20 remain.
    const capturedAt = phoneTime.monotonic();
    try {
      const entryId = await commit({
        worker_id: workerId,
        project_id: projectId,
        date: timestamp,
        check_in: timestamp,
        check_out: null,
        hours_worked: null,
        location: null,
        location_check_out: null,
        notes: notes || 'Check-in manual (GPS indisponibil)',
        source: 'manual_no_gps',
        status: 'active',
        synced: 0,
        created_at: timestamp,
        manual_override: true,
        manual_photo_uri: photoUri,
        gps_accuracy_at_checkin: gpsAccuracy,
        missing_gps: true,
        location_unavailable_reason: 'gps_accuracy_too_low',
        supervisor_review_required: true,
      });
      // Reached only when the commit has answered. If it rejects, the old value stays and the next
      // try need not wait.
      this.lastCheckInTime = capturedAt;
      // remember catches its own storage errors; otherwise a failing store would report a check-in
      // that is already on record as failed.
      await remember({
        workerId,
        projectId,
        photoUri,
        timestamp,
        manualOverride: true,
        source: 'manual_no_gps',
        gpsAccuracy,
        notes,
      });
      console.log('[ManualCheckIn] Manual check-in successful:', entryId);
      return { success: true, entryId, photoUri };
    } catch (error) {
      console.error('[ManualCheckIn] Check-in failed:', error);
      return { success: false, error: errorText(error) };
    }
  }

  /** Oldest first. */
  async getHistory(workerId?: string): Promise<ManualCheckInHistoryRecord[]> {
    // A failed read gives the same empty list as no history. An empty workerId does not filter, so
    // it returns the records of all workers.
    const history = parseHistory(await keyValue.getItem(HISTORY_KEY).catch(() => null));
    return workerId ? history.filter((record) => record.workerId === workerId) : history;
  }
}

async function remember(record: ManualCheckInHistoryRecord): Promise<void> {
  try {
    // The new record goes to the end and the slice cuts from the front: with 100 stored, the
    // oldest one makes room.
    await keyValue.update(HISTORY_KEY, (text) => JSON.stringify([...parseHistory(text), record].slice(-MAX_HISTORY)));
  } catch (error) {
    console.error('[ManualCheckIn] Failed to log check-in:', error);
  }
}

/**
 * The cooldown belongs to the instance, so callers must share this one to share the wait.
 */
export const manualCheckInService = new ManualCheckInService();
