/*
 * Records labelled sensor windows, either on a timer during a session or one at a time as
 * corrections, and keeps them until they are delivered and cleared. Both ways go through capture,
 * which asks for the authorisation, pulls a window from the registered provider and stamps the
 * current owner and metadata on it. Samples live in a SampleList, and callers learn from its
 * answer whether a change was stored. A window provider must be set first, or nothing is captured.
 */
import { hasModelTrainingAuthorization } from '@/services/attendanceCore/sensingPrivacy';
import { useAuthStore } from '@/store/authStore';
import { isSignedIn } from '@/store/signedIn';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import {
  type CalibrationLabel,
  type CalibrationMetadata,
  type CalibrationOwner,
  type CalibrationSample,
  createSample,
  newCalibrationId,
  type Prediction,
} from './sample';
import { SampleList } from './sampleList';

export type { CalibrationSample };

export interface CalibrationSession {
  id: string;
  activity: string;
  phonePlacement: string;
  labelConfidence: string;
  startTime: number;
  endTime?: number;
  samplesCollected: number;
  isRecording: boolean;
}

export interface CalibrationStats {
  totalSamples: number;
  syncedSamples: number;
  unsyncedSamples: number;
  samplesPerActivity: Record<string, number>;
  /** Bytes. */
  storageSizeEstimate: number;
}

const CAPTURE_EVERY_MS = 2560;
/**
 * A flat figure for the estimate in getStats; nothing is measured.
 */
const BYTES_A_SAMPLE = 3072;
/**
 * Stands in while no owner is known; a sample captured then carries empty ids.
 */
const NOBODY: CalibrationOwner = { workerId: '', projectId: '', companyId: '' };

const isSynced = (sample: CalibrationSample) => sample.synced === 1;

/** Labelled windows of motion for training a model. Without the authorisation for that it only counts and clears. */
export class CalibrationDataService {
  private readonly list = new SampleList();
  private session: CalibrationSession | null = null;
  private timer: TimerHandle | null = null;
  private owner = NOBODY;
  /**
   * Set while the auth store is being watched, null otherwise.
   */
  private stopFollowingOwner: (() => void) | null = null;
  private metadata: CalibrationMetadata = {};
  private provideWindow: (() => ArrayLike<number> | null) | null = null;
  private provideClassification: (() => Prediction | null) | null = null;

  /**
   * Asked again at each session start and each capture, so a withdrawal takes effect with the next
   * window even while a session runs.
   */
  constructor(private readonly isAuthorised = hasModelTrainingAuthorization) {}

  /** A list that cannot be read shows as empty, and is tried again by the next call. */
  async initialize(): Promise<void> {
    await this.list.load().catch(() => undefined);
  }

  /** Holds until somebody else has the phone; a recording ends then. */
  setWorkerContext(workerId: string, companyId: string, projectId = ''): void {
    // A change of project alone lets a recording run on. Forgetting comes before the assignment
    // below, because it resets the owner to NOBODY.
    if (workerId !== this.owner.workerId || companyId !== this.owner.companyId) this.forgetOwner();
    this.owner = { workerId, projectId, companyId };
    // Subscribes only if no subscription is held, so repeated calls for the same owner do not pile
    // up listeners.
    this.stopFollowingOwner ??= useAuthStore.subscribe(() => {
      if (!isSignedIn(this.owner)) this.forgetOwner();
    });
  }

  setMetadataContext(fields: CalibrationMetadata): void {
    // Merged over what is there: fields left out keep their earlier values.
    this.metadata = { ...this.metadata, ...fields };
  }

  clearMetadataContext(): void {
    this.metadata = {};
  }

  setSensorWindowProvider(provide: () => ArrayLike<number> | null): void {
    this.provideWindow = provide;
  }

  setClassificationProvider(provide: () => Prediction | null): void {
    this.provideClassification = provide;
  }

  /** Answers the recording itself, whose count goes on growing. */
  startSession(activity: string, phonePlacement: string, labelConfidence = 'certain'): CalibrationSession {
    const asked = { activity, phonePlacement, labelConfidence, startTime: phoneTime.now(), samplesCollected: 0 };
    // The refused session is returned but not kept, so getCurrentSession does not show it and no
    // timer starts.
    if (!this.isAuthorised()) return { id: `held_${asked.startTime}`, ...asked, isRecording: false };
    // One recording at a time: the timer of the previous one must be cleared before its handle is
    // replaced.
    this.stopSession();
    const session = { id: newCalibrationId('session'), ...asked, isRecording: true };
    const captureWindow = () => {
      const sample = this.capture({
        activity,
        source: 'worker_self',
        confidence: labelConfidence,
        placement: phonePlacement,
      });
      // Without a window this tick is skipped and not counted, while the timer goes on.
      if (!sample) return;
      this.list.add(sample);
      session.samplesCollected += 1;
    };
    this.session = session;
    this.timer = timers.setInterval(captureWindow, CAPTURE_EVERY_MS);
    // The interval first fires after 2560 ms; this call takes a window at once, so a session that
    // has run 2560 ms holds two.
    captureWindow();
    return session;
  }

  stopSession(): CalibrationSession | null {
    const { session } = this;
    if (!session) return null;
    timers.clearInterval(this.timer);
    this.session = null;
    // Hands the list back unaltered and does not wait, so the session is answered as ended before
    // the outcome of this is known.
    void this.list.change((samples) => samples);
    // Changes the recording itself first, so whoever got it from startSession sees it end, then
    // answers a copy.
    return { ...Object.assign(session, { isRecording: false, endTime: phoneTime.now() }) };
  }

  getCurrentSession(): CalibrationSession | null {
    return this.session && { ...this.session };
  }

  /** Whether a sample was stored. */
  async addCorrectionSample(activity: string, placement = 'trouser_pocket'): Promise<boolean> {
    const sample = this.capture({ activity, source: 'correction', confidence: 'certain', placement });
    // With no sample the list is not touched and the answer is false.
    return sample !== null && this.list.change((samples) => [...samples, sample]);
  }

  getUnsyncedSamples(): CalibrationSample[] {
    return this.list.samples.filter((sample) => !isSynced(sample));
  }

  /** Whether it was stored. */
  markSynced(ids: string[]): Promise<boolean> {
    const delivered = new Set(ids);
    // Makes new objects for the delivered samples and leaves the old ones alone, so a change that
    // fails has altered nothing. Ids that are not in the list are ignored.
    return this.list.change((samples) =>
      samples.map((sample) => (delivered.has(sample.id) ? { ...sample, synced: 1 } : sample)),
    );
  }

  /** Answers how many are gone. */
  async clearSynced(): Promise<number> {
    await this.initialize();
    let removed = 0;
    const withoutSynced = (samples: CalibrationSample[]) => {
      // Counted inside the change, on the very list being filtered, so the number fits what was
      // removed.
      removed = samples.filter(isSynced).length;
      return samples.filter((sample) => !isSynced(sample));
    };
    // Nothing delivered means no change is attempted. A change that was not stored answers 0,
    // whatever was counted.
    return this.list.samples.some(isSynced) && (await this.list.change(withoutSynced)) ? removed : 0;
  }

  getStats(): CalibrationStats {
    const { samples } = this.list;
    const samplesPerActivity: Record<string, number> = {};
    for (const { labeledActivity: activity } of samples)
      samplesPerActivity[activity] = (samplesPerActivity[activity] ?? 0) + 1;
    const syncedSamples = samples.filter(isSynced).length;
    return {
      totalSamples: samples.length,
      syncedSamples,
      unsyncedSamples: samples.length - syncedSamples,
      samplesPerActivity,
      storageSizeEstimate: samples.length * BYTES_A_SAMPLE,
    };
  }

  getAllSamples(): CalibrationSample[] {
    // The list's own array and not a copy, so callers must not alter it.
    return this.list.samples;
  }

  destroy(): void {
    this.stopSession();
    // With no window provider, capture answers null until a new one is set.
    [this.provideWindow, this.provideClassification, this.metadata] = [null, null, {}];
  }

  private capture(label: CalibrationLabel): CalibrationSample | null {
    // The authorisation comes first, so without it the provider is not even called. A provider
    // that is missing or has nothing ready leads to the same null.
    const window = this.isAuthorised() ? this.provideWindow?.() : null;
    if (!window) return null;
    return createSample(window, label, {
      owner: this.owner,
      metadata: this.metadata,
      prediction: this.provideClassification?.(),
    });
  }

  private forgetOwner(): void {
    this.stopSession();
    this.stopFollowingOwner?.();
    // Clearing the handle as well lets the next setWorkerContext subscribe again.
    [this.owner, this.stopFollowingOwner] = [NOBODY, null];
  }
}

export const calibrationDataService = new CalibrationDataService();
