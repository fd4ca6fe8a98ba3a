/*
 * Turns a stream of classifications into segments of one activity, one run at a time.
 * `onClassification` checks permission and then extends the open segment or, after enough
 * differing readings, closes it into the store and opens another. Closed segments are told to
 * listeners and read from the store for upload, whose results come back through
 * `markSegmentsSyncResult`. Reads and writes first retire segments whose raw evidence has expired.
 * The store's revision rises when a run begins or ends, so a page read earlier can be recognised
 * as outdated.
 */
import type { ActivitySegmentPageRequest, ActivitySegmentSyncResult } from '@/database/asyncStorageDb/partners';
import { canReadRawEvidence, getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import { getAttendancePrivacyNow, getAttendanceSensingEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { createChain } from '@/utils/async';
import { Listeners } from '@/utils/listeners';
import { finiteOrNull } from '@/utils/plainData';
import { PrivacyWatch } from '../privacyWatch';
import {
  type ActivitySegment,
  finishSegment,
  type LatLng,
  OpenSegment,
  type Reading,
  retireIfExpired,
  type SegmentOwner,
} from './segment';
import { isSentWithoutEnvelope, SegmentStore } from './store';
import { acknowledge, isDue, readPage, type SegmentPage } from './upload';

export { compressGpsPath } from './compressGpsPath';
export type { ActivitySegment };

interface Run {
  owner: SegmentOwner;
  startedAt: number;
  cutoffAt: number | null;
  /**
   * The permission interval that the run belongs to; a change of it closes the open segment.
   */
  intervalId: string | undefined;
  open: OpenSegment | null;
  /** Another activity than the open segment's, and how often in a row it was seen. */
  candidate: { activity: string; count: number } | null;
}

const READINGS_FOR_A_CHANGE = 5;
const READINGS_BETWEEN_WRITES = 30;

/** Cuts a visit's classifications into stretches of one activity, and keeps them for the upload. */
export class ActivitySegmentService {
  private run: Run | null = null;
  /**
   * The store asks for the owner and open segment through this function, so it sees the present
   * ones and not those of its creation.
   */
  private readonly store = new SegmentStore(() => ({ owner: this.run?.owner ?? null, open: this.openSegment }));
  private readonly privacyWatch = new PrivacyWatch();
  private readonly listeners = new Listeners<[ActivitySegment]>();
  private readonly acknowledgeInTurn = createChain();

  async start(workerId: string, projectId: string, timeEntryId: string | null = null): Promise<void> {
    const { allowed, companyId, cutoffAt, interval } = getAttendanceSensingEligibility({ workerId, projectId });
    // A second start during a run does nothing, so `stop` must come first.
    if (this.run || !allowed || !companyId) return;
    const owner = { companyId, workerId, projectId, timeEntryId };
    const run = {
      owner,
      startedAt: getAttendancePrivacyNow(),
      cutoffAt,
      intervalId: interval?.id,
      open: null,
      candidate: null,
    };
    this.run = run;
    this.store.revision += 1;
    await this.persist();
    // The run may have been stopped or replaced during the write; a watch started now would serve
    // the wrong one.
    if (this.run !== run) return;
    this.privacyWatch.start(() => {
      const wasOpen = run.open !== null;
      // This check may close the segment by itself, without a classification, and only then is a
      // write needed.
      const isAllowed = this.refreshPrivacy(run);
      if (wasOpen && !run.open) void this.persist();
      return isAllowed ? run.cutoffAt : null;
    });
  }

  /** The run is over at once, so that the next may begin while this one is being written. */
  async stop(): Promise<ActivitySegment[]> {
    const { run } = this;
    if (!run) return [];
    this.privacyWatch.stop();
    this.close(run);
    // Read before `removeSent`, so it still holds what that call may remove, and before `run` is
    // cleared, because the owner is looked up there.
    const closed = this.closedOfRun();
    this.store.removeSent();
    this.run = null;
    this.store.revision += 1;
    await this.persist();
    return closed;
  }

  onClassification(
    { activity, confidence, features }: { activity: string; confidence: number; features: Record<string, unknown> },
    location: LatLng | null,
    steps = 0,
    distance = 0,
    pressure: number | null = null,
    floors = 0,
  ): void {
    const { run } = this;
    // The check can also close the open segment, in which case the reading starts a new one.
    if (!run || !this.refreshPrivacy(run)) return;
    const accelMagnitude = finiteOrNull(features.meanLinearAccelMag) ?? 0;
    const rotationRate = finiteOrNull(features.rotationMag) ?? 0;
    this.take(run, { activity, confidence, accelMagnitude, rotationRate, location, steps, distance, pressure, floors });
    // Saves a long segment while it is still open, when its count reaches 30, 60, 90 and so on.
    if (run.open && run.open.segment.sampleCount % READINGS_BETWEEN_WRITES === 0) void this.persist();
  }

  setTimeEntryId(timeEntryId: string): void {
    const { run } = this;
    if (!run) return;
    // The owner is changed first, so that segments opened later carry the id too.
    run.owner.timeEntryId = timeEntryId;
    if (run.open) run.open.segment.timeEntryId = timeEntryId;
    // The store may hold segments of earlier visits to the same project; the start time keeps
    // those out. An id that a closed segment already has is not replaced.
    const ofVisit = this.closedOfRun().filter(({ startTime }) => startTime >= run.startedAt);
    for (const segment of ofVisit) segment.timeEntryId ||= timeEntryId;
    this.store.noteChange(ofVisit);
    void this.persist();
  }

  onSegmentClose(listener: (segment: ActivitySegment) => void): () => void {
    return this.listeners.add(listener);
  }

  getCurrentSegment(): ActivitySegment | null {
    this.retireExpired();
    const open = this.openSegment;
    // The copy has its own path array, so a caller cannot lengthen or shorten the live path.
    return open && canReadRawEvidence(open) ? { ...open, gpsPath: [...open.gpsPath] } : null;
  }

  getClosedSegments(): ActivitySegment[] {
    this.retireExpired();
    return this.closedOfRun().filter(canReadRawEvidence);
  }

  /**
   * Covers the worker and project of the present run only, and is empty without one.
   */
  async getUnsyncedSegments(): Promise<ActivitySegment[]> {
    await this.load();
    return this.getClosedSegments().filter(isDue);
  }

  /** Of all the owner's visits, whether one runs or not. */
  async getUnsyncedSegmentsPage(request: ActivitySegmentPageRequest): Promise<SegmentPage> {
    await this.load();
    this.retireExpired();
    return readPage(this.store, request);
  }

  /**
   * Ask this before relying on a page read earlier: a different revision means that the store has
   * moved on.
   */
  isPendingSegmentPageCurrent(revision: number): boolean {
    return revision === this.store.revision;
  }

  markSegmentsSyncResult(ids: string[], result: ActivitySegmentSyncResult): Promise<void> {
    return this.acknowledgeInTurn(async () => {
      await this.load();
      await acknowledge(this.store, ids, result);
    });
  }

  markSegmentsSynced(ids: string[]): Promise<void> {
    return this.markSegmentsSyncResult(ids, { state: 'done' });
  }

  async clearSyncedSegments(): Promise<void> {
    await this.load();
    this.store.remove(isSentWithoutEnvelope);
    await this.persist();
  }

  private get openSegment(): ActivitySegment | null {
    return this.run?.open?.segment ?? null;
  }

  /**
   * Matches worker and project, not the visit, so earlier visits' segments are included. Without a
   * run both are undefined and no segment matches.
   */
  private closedOfRun(): ActivitySegment[] {
    const { workerId, projectId } = this.run?.owner ?? {};
    return this.store.segments.filter((segment) => segment.workerId === workerId && segment.projectId === projectId);
  }

  /**
   * With 'walking' open, four 'still' readings and then 'walking' leave the segment open and clear
   * the candidate. Five 'still' in a row close it, and the new segment begins with the fifth. The
   * four before it extend neither segment.
   */
  private take(run: Run, reading: Reading): void {
    const { activity } = reading;
    const now = getAttendancePrivacyNow();
    this.retireOpen(run);
    if (run.open?.segment.activityType === activity) {
      run.candidate = null;
      run.open.extend(reading, now);
      return;
    }
    // Another activity restarts the count: 'still', 'still', 'driving' leaves 'driving' at 1.
    run.candidate = { activity, count: run.candidate?.activity === activity ? run.candidate.count + 1 : 1 };
    // Without an open segment there is nothing to defend, so the first reading opens one at once.
    if (run.open && run.candidate.count < READINGS_FOR_A_CHANGE) return;
    // A worker who never keeps to one thing for long would else have nothing stored when the process is killed.
    if (this.close(run)) void this.persist();
    run.open = new OpenSegment(run.owner, reading, now);
    run.candidate = null;
  }

  /** Whether that left a segment to keep. */
  private close(run: Run): boolean {
    this.retireOpen(run);
    if (!run.open) return false;
    const { segment } = run.open;
    // Cleared before finishing, so listeners see no open segment and a repeated close finds
    // nothing.
    run.open = null;
    // Without a trusted time it ends where it was last seen.
    const now = getAttendancePrivacyNow() || segment.endTime;
    // The end never passes the cutoff: closing at 10:05 with a cutoff of 10:00 ends it at 10:00.
    // If nothing comes back, it is neither stored nor told.
    const finished = finishSegment(segment, Math.min(now, run.cutoffAt ?? now));
    if (!finished) return false;
    this.store.append(finished);
    this.listeners.tell(finished);
    return true;
  }

  private refreshPrivacy(run: Run): boolean {
    const { allowed, cutoffAt, interval } = getAttendanceSensingEligibility(run.owner);
    // Must run before the new cutoff is taken over, so that the segment ends by the cutoff of its
    // own interval. A run without an interval id skips the comparison.
    if (!allowed || (run.intervalId && run.intervalId !== interval?.id)) this.close(run);
    if (allowed) [run.cutoffAt, run.intervalId] = [cutoffAt, interval?.id];
    return allowed;
  }

  /**
   * An expired segment goes to the store without being finished or told to listeners. True means
   * that there is a change to write.
   */
  private retireOpen(run: Run | null): boolean {
    if (!run?.open || !retireIfExpired(run.open.segment, getRawRetentionClock())) return false;
    this.store.append(run.open.segment);
    run.open = null;
    return true;
  }

  private retireExpired(): void {
    // The array makes both checks run; joining them with `||` would skip the store's whenever the
    // open segment had expired.
    const changes = [this.retireOpen(this.run), this.store.retireExpired()];
    if (changes.includes(true)) void this.persist();
  }

  /** What memory holds is served also while the stored value cannot be read. */
  private load(): Promise<void> {
    return this.store.load().catch(() => undefined);
  }

  /** After a failure the next write stores it. */
  private persist(): Promise<void> {
    // Moves an expired open segment into the store first, so that it is not written as still open.
    this.retireOpen(this.run);
    return this.store.write().catch(() => undefined);
  }
}

export const activitySegmentService = new ActivitySegmentService();
