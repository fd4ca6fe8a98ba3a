import { appState } from '#platform/appState';
import { keyValue } from '#platform/keyValue';
import { type LocationSample, offlineDb } from '@/database/asyncStorageDb';
import { getAttendancePrivacyNow, getAttendanceSensingEligibility } from '@/services/attendanceCore/sensingPrivacy';
import type { CollectionGeofence } from '@/services/timeTracking/timeTrackingService/partners';
import { attempt } from '@/utils/attempt';
import { activitySegmentService } from '../activitySegmentService';
import { PrivacyWatch } from '../privacyWatch';
import {
  type ActivityRealTimeUpdate,
  gpsHealthOf,
  isOnSite,
  lastLocationOf,
  realTimeUpdateOf,
  stateOf,
  takeSegmentDelta,
} from './readings';
import { CollectionRun } from './run';
import { SampleWriter } from './sampleWriter';
import { syncQuietly } from './schedule';
import { hasOpenVisit } from './sources';
import type { ActivitySample, Classified, CollectionContext, CollectionFix, DailyActivitySummary } from './types';

export { getActivityEmoji, getActivityLabel } from './labels';
export type { ActivityCollectionState, GpsHealth } from './readings';
export type * from './types';

type Listener = (update: ActivityRealTimeUpdate) => void;

const PARTIAL_SUMMARY_KEY = '@activity_partial_summary';
const BACKGROUND_SAMPLES_A_SYNC = 5;

/** Samples where the worker is and what he does during an open visit. It never opens or closes one. */
export class ActivityCollectionService {
  /** Starting or collecting. */
  private run: CollectionRun | null = null;
  /** Also after its stop. */
  private latestRun: CollectionRun | null = null;
  private starting: Promise<void> | null = null;
  private gpsAvailable = true;
  private stopAppState: (() => void) | null = null;
  private readonly privacyWatch = new PrivacyWatch();
  private readonly writer = new SampleWriter();
  private readonly subscribers = new Set<Listener>();

  /** Ends quietly where sensing is not allowed or the visit is not open. */
  async startCollection(
    workerId: string,
    projectId: string,
    timeEntryId?: string | null,
    geofence?: CollectionGeofence | null,
    company?: string | null,
  ): Promise<void> {
    const companyId = company?.trim();
    if (!companyId) throw new Error('activity_collection_company_scope_required');
    const context = { companyId, workerId, projectId, timeEntryId: timeEntryId || null, geofence: geofence ?? null };
    while (this.starting) await this.starting.catch(() => undefined);
    if (!getAttendanceSensingEligibility(context).allowed || this.collectsFor(context)) return;
    // The run ends at once. Its sync may take long, and this visit is not to wait for it.
    if (this.run) void this.stopCollection(true);
    this.starting = this.begin(context).finally(() => {
      this.starting = null;
    });
    await this.starting;
  }

  /** An immediate stop takes no last sample. Never rejects. */
  async stopCollection(immediate = false): Promise<DailyActivitySummary | null> {
    const { run } = this;
    if (!run && !immediate) return null;
    const takesLastSample = run?.phase === 'collecting' && !immediate;
    // All that the next run shares with this one is given up before the first wait.
    this.release();
    const segmentsStopped = activitySegmentService.stop().catch(() => undefined);
    if (takesLastSample) await run.collectSample('shutdown');
    if (run) run.phase = 'over';
    const summary = run?.generateDailySummary() ?? null;
    if (run) run.history.samples = [];
    if (!this.run) this.gpsAvailable = true;
    if (immediate && summary)
      await keyValue.setItem(PARTIAL_SUMMARY_KEY, JSON.stringify(summary)).catch(() => undefined);
    await segmentsStopped;
    await syncQuietly();
    return summary;
  }

  updateClassification(activity: string, confidence: number, intensity: string): void {
    if (this.run?.isActive()) this.run.classified = { activity, confidence, intensity };
  }

  /** The server has named a visit. That may be an older one, whose check-in waited in the queue. */
  setTimeEntryId(serverEntryId: string, localEntryId: string): void {
    const { run } = this;
    if (run?.localEntryId !== localEntryId) return;
    run.context = { ...run.context, timeEntryId: serverEntryId };
    activitySegmentService.setTimeEntryId(serverEntryId);
    offlineDb.backfillTimeEntryId(run.context.workerId, serverEntryId, run.startedAt).catch(() => undefined);
  }

  /** While false, nothing that is stored or handed on carries a position. */
  setGpsAvailable(isAvailable: boolean): void {
    this.gpsAvailable = isAvailable;
  }

  updateBackgroundLocation(fix: CollectionFix): void {
    if (this.run?.isActive() && this.run.mayKeep(fix)) this.run.positions.accept(fix);
  }

  async triggerBackgroundSample(): Promise<void> {
    const { run } = this;
    if (!run?.isActive()) return;
    await run.collectSample('background');
    if (++run.backgroundSamples % BACKGROUND_SAMPLES_A_SYNC === 0) void syncQuietly();
  }

  readonly subscribe = (listener: Listener): (() => void) => {
    this.subscribers.add(listener);
    this.tellSubscribers();
    return () => void this.subscribers.delete(listener);
  };
  readonly onRealTimeUpdate = this.subscribe;

  readonly getState = () => stateOf(this.run, this.latestRun);
  readonly getGpsHealth = () => gpsHealthOf(this.run, this.latestRun);
  readonly getLastLocation = () => lastLocationOf(this.run);
  readonly getSegmentDeltaSnapshot = () => takeSegmentDelta(this.run);
  readonly getRecognitionContextSnapshot = () => ({ zoneId: null, isOnSite: isOnSite(this.run) });
  readonly generateDailySummary = () => this.run?.generateDailySummary() ?? null;
  readonly isSensorFusionActive = () => this.run?.phase === 'collecting';
  readonly getCurrentClassification = (): Classified | null =>
    this.run?.phase === 'collecting' ? { ...this.run.classified } : null;
  readonly getFusedClassification = this.getCurrentClassification;
  readonly getSamples = (): ActivitySample[] => [...(this.run?.history.samples ?? [])];

  /** How many samples found each activity. */
  getActivityTimeBreakdown(): Record<string, number> {
    const counts: Record<string, number> = {};
    for (const { activityType } of this.getSamples()) counts[activityType] = (counts[activityType] ?? 0) + 1;
    return counts;
  }

  async getSamplesForTimeEntry(timeEntryId: string): Promise<LocationSample[]> {
    await offlineDb.initialize();
    return offlineDb.getLocationSamplesForTimeEntry(timeEntryId);
  }

  async getCurrentSessionSamples(): Promise<LocationSample[]> {
    const { run } = this;
    return run
      ? offlineDb.getLocationSamplesForSession(run.context.workerId, run.startedAt, getAttendancePrivacyNow())
      : [];
  }

  setupAppStateListener(): void {
    this.stopAppState ??= appState.subscribe((state) => {
      if (state !== 'background' || !this.isSensorFusionActive()) return;
      console.log('[ActivityCollection] App backgrounded - persisting state');
    });
  }

  destroy(): void {
    void this.stopCollection();
    this.stopAppState?.();
    this.stopAppState = null;
  }

  private collectsFor({ companyId, workerId, projectId, timeEntryId }: CollectionContext): boolean {
    const { run } = this;
    if (run?.phase !== 'collecting') return false;
    const { context } = run;
    const isSameEntry = timeEntryId === context.timeEntryId || timeEntryId === run.localEntryId;
    return (
      isSameEntry && context.companyId === companyId && context.workerId === workerId && context.projectId === projectId
    );
  }

  private async begin(context: CollectionContext): Promise<void> {
    const run = new CollectionRun(context, {
      writer: this.writer,
      mayTellPosition: () => this.gpsAvailable,
      onStored: () => this.tellSubscribers(),
    });
    if (this.latestRun) this.latestRun.phase = 'over';
    [this.run, this.latestRun] = [run, run];
    this.watchPrivacy(context);
    try {
      await offlineDb.initialize();
      if (!run.isAuthorised() || !(await hasOpenVisit(context).catch(() => false))) return;
      for (const sensor of [run.stepCounter, run.floorCounter]) if (run.isAuthorised()) await sensor.start();
      if (!run.isAuthorised()) return;
      run.phase = 'collecting';
      // It takes classifications at once; the samples need not wait for its store.
      void activitySegmentService.start(context.workerId, context.projectId, run.context.timeEntryId);
      run.beginSampling();
    } finally {
      if (run.phase === 'starting') this.release();
    }
  }

  private watchPrivacy(context: CollectionContext): void {
    this.privacyWatch.start(() => {
      const { allowed, cutoffAt } = getAttendanceSensingEligibility(context);
      if (allowed && cutoffAt !== null) return cutoffAt;
      void this.stopCollection(true);
      return null;
    });
  }

  private release(): void {
    this.privacyWatch.stop();
    this.run?.halt();
    this.run = null;
  }

  private tellSubscribers(): void {
    if (this.subscribers.size === 0 || !this.run?.isActive()) return;
    const update = realTimeUpdateOf(this.run);
    for (const listener of [...this.subscribers]) attempt(() => listener(update));
  }
}

export const activityCollectionService = new ActivityCollectionService();
