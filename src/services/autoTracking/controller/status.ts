/*
 * Puts the state of the engine, the native watch, the synchronisation and the time tracking
 * together into a view for screens and a picture for the publication. Changes come in through the
 * update methods and the native watch, and each asks for refresh(), which gathers them in one
 * timer. describe() then reads everything anew; the publication gets every such picture, the
 * listeners are told only when the signature has changed. Before start() and after stop() a
 * refresh does nothing.
 */
import type { WorkSite } from '#platform/attendanceCore';
import type { SyncTruthState } from '@/services/foundation/reliability/syncTruth';
import { offlineSyncService, type SyncStatus } from '@/services/offlineSync/offlineSyncService';
import { buildSyncStatusRenderSignature } from '@/services/offlineSync/syncStatusSignature';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { Listeners } from '@/utils/listeners';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import { type TimerHandle, timers } from '@/utils/time';
import { seamlessTracking } from '../seamlessTimeTracking';
import {
  buildTrackingDiagnosticSnapshotV2,
  type TrackingDiagnosticSnapshotV2,
} from '../trackingDiagnosticSnapshotService';
import { describeDiagnostics, describePublished, type SeamlessDiagnosticState, syncTruthOf } from './diagnostics';
import { NativeWatch } from './nativeWatch';
import { createPublication } from './publication';
import type { SeamlessScopeState } from './types';

/** What screens are told of automatic attendance. */
export interface SeamlessTrackingView {
  /** The native core knows the worker's sites. */
  isInitialized: boolean;
  isEnabled: boolean;
  isCheckedIn: boolean;
  currentSite: WorkSite | null;
  currentSiteName: string | null;
  checkInTime: number | null;
  currentHours: number;
  syncTruth: SyncTruthState;
  diagnosticState: SeamlessDiagnosticState;
}

/**
 * The permissions start as given and the scope as loading, so the zero counts here do not mean
 * that the worker has no sites.
 */
const INITIAL_SCOPE: SeamlessScopeState = {
  hasLocationPermission: true,
  hasBackgroundPermission: true,
  configLoaded: false,
  sitesCount: 0,
  runtimeWorksitesCount: 0,
  localGeofencedScopeCount: 0,
  nativeSiteCacheCount: 0,
  nativeArmedGeofenceCount: 0,
  pontajMode: null,
  assignmentScopeStatus: 'loading',
  assignmentScopeEmpty: false,
  assignmentScopeCount: null,
  scopeTruth: 'loading_without_local_scope',
  scopeSource: 'none',
  scopeMismatch: false,
  confirmedEmptySource: null,
  projectsMissingGeometryCount: 0,
  lastError: null,
};

/** How the tracking fares, put together anew whenever something of it has changed, and told to whoever needs it. */
export class TrackingStatus {
  scope = INITIAL_SCOPE;
  isInitialized = false;
  readonly native: NativeWatch;
  private syncStatus: SyncStatus = offlineSyncService.getStatus();
  private todayEntry: ServerTimeEntry | null | undefined = null;
  private timer: TimerHandle | null = null;
  private isLive = false;
  private readonly listeners = new Listeners();
  private readonly publication = createPublication();
  /**
   * The last snapshot built, with the signature of the facts behind it. Equal facts get the same
   * object back, which keeps the publication from saving it again.
   */
  private summary: { signature: string; snapshot: TrackingDiagnosticSnapshotV2 } | null = null;
  private view: ReturnType<TrackingStatus['describe']>;

  constructor(subscriberId: string) {
    // The order matters: describe() reads this.native, so the watch has to exist before the first
    // view is made.
    this.native = new NativeWatch(subscriberId, this.refresh);
    this.view = this.describe();
  }

  /** Any number of changes at once make one new picture. */
  readonly refresh = (): void => {
    if (!this.isLive) return;
    // While a timer is pending no second one is set, so three scope updates in a row give one
    // picture that shows all three.
    this.timer ??= timers.setTimeout(() => {
      // Freed before the telling, so that a change made by a listener gets a timer of its own.
      this.timer = null;
      const view = this.describe();
      // Comes before the comparison of signatures, because a failed evaluation is repeated even
      // when the view has stayed the same.
      this.publication.show(view.published);
      if (view.signature === this.view.signature) return;
      this.view = view;
      this.listeners.tell();
    }, 0);
  };

  start(): void {
    // Makes no picture by itself; the first one comes with the next change.
    this.isLive = true;
  }

  /** Work that ends later has nothing to tell any more: the phone may be another worker's by then. */
  stop(): void {
    this.isLive = false;
    timers.clearTimeout(this.timer);
    // A handle left here would keep refresh() from setting a timer after another start().
    this.timer = null;
    this.publication.stop();
  }

  readonly subscribe = this.listeners.add;

  /** The same record as long as nothing of it has changed. */
  readonly getView = (): SeamlessTrackingView => this.view.value;

  readonly takeSyncStatus = (status: SyncStatus): void => {
    // Compared by content, so a new status object that would look the same causes no refresh.
    if (buildSyncStatusRenderSignature(status) === buildSyncStatusRenderSignature(this.syncStatus)) return;
    this.syncStatus = status;
    this.refresh();
  };

  takeTodayEntry(entry: ServerTimeEntry | null | undefined): void {
    // Compared by identity: another object counts as a change even with equal content, and null
    // differs from undefined.
    if (entry === this.todayEntry) return;
    this.todayEntry = entry;
    this.refresh();
  }

  updateScope(change: Partial<SeamlessScopeState>): void {
    // A new object each time, which leaves the shared INITIAL_SCOPE untouched.
    this.scope = { ...this.scope, ...change };
    this.refresh();
  }

  private describe() {
    const engine = seamlessTracking.getState();
    // Either source is enough, so isCheckedIn can be true while the engine's checkInTime is still
    // null.
    const isCheckedIn = engine.checkInTime !== null || timeTrackingService.isCheckedIn();
    const facts = {
      scope: this.scope,
      health: seamlessTracking.getTrackingHealthStateV2(),
      syncStatus: this.syncStatus,
      authority: timeTrackingService.getAuthoritySnapshot(),
      native: this.native,
      hasLocalSession: isCheckedIn,
      todayEntry: this.todayEntry,
    };
    const syncTruth = syncTruthOf(facts);
    const raw = describeDiagnostics(facts, syncTruth);
    const signature = buildStableSnapshotSignature(raw);
    // On the first call there is no summary, so the comparison fails and one is built; after this
    // block it is always set.
    if (this.summary?.signature !== signature) {
      this.summary = { signature, snapshot: buildTrackingDiagnosticSnapshotV2(raw) };
    }
    const published = { raw, published: this.summary.snapshot };

    const { isInitialized } = this;
    const value: SeamlessTrackingView = {
      isInitialized,
      isEnabled: engine.isEnabled,
      isCheckedIn,
      currentSite: seamlessTracking.getCurrentSite(),
      currentSiteName: engine.currentSiteName,
      checkInTime: engine.checkInTime,
      currentHours: seamlessTracking.getCurrentSessionHours(),
      syncTruth,
      diagnosticState: describePublished(raw, this.summary.snapshot, this.native.shadow),
    };
    // The signature of the raw facts is reused here as one part, next to the engine's state and
    // the initialised flag, which lie outside those facts.
    return { signature: buildStableSnapshotSignature([isInitialized, engine, signature]), value, published };
  }
}
