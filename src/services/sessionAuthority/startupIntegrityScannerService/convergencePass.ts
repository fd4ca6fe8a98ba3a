/*
 * Runs one recovery pass for one worker under a lease: it repairs the stored pointer, takes in
 * what the native core has recorded, gets the core to show and watch the same visit, and stores a
 * report of what it found. The steps talk through fields: each resolve replaces the resolution,
 * and each look replaces the snapshot, the open entries and the runtime summary. The steps after
 * the absorbing of native attendance read the resolution without a null check, so the order in
 * takeSteps matters. Findings pile up on the way and decide at the end how the lease is closed. An
 * instance holds the state of a single pass and is not meant to be run twice.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { findOfflineV2Store } from '@/database/findLedger';
import type { AuthorityConvergenceRunRow } from '@/database/offlineV2';
import {
  type ActiveSession,
  activeSessionPointer,
  buildStoredActiveSessionPayload,
} from '@/services/attendanceCore/activeSessionPointer';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { logRuntimeEvent } from '@/services/offlineSync/reporting';
import { either } from '@/utils/either';
import { errorText } from '@/utils/errorText';
import type { PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { sleep } from '@/utils/timeLimit';
import { type SessionAuthorityResolution, sessionAuthorityResolver } from '../sessionAuthorityResolver';
import { FINDINGS, issueOf, type StartupIntegrityIssue } from './findings';
import {
  areRecordsComplete,
  type IntegrityOpenEntryRow,
  type LocalRecords,
  type OfflineV2IntegritySnapshot,
  ownedBy,
  readActiveSession,
  readLocalRecords,
  readOfflineV2Snapshot,
} from './localRecords';
import {
  isPointerOfEntry,
  isPointerOfLegacyEntry,
  isProjectionRestored,
  linkageHintFor,
  withoutSupersededEntries,
} from './matching';
import { type NativeRuntimeSummary, readNativeRuntime } from './nativeRuntime';
import { readForeignPreservedRows } from './preservedRows';
import { rebuildPointer } from './rebuiltPointer';
import { acquireRun, endRun, renewRun } from './runLease';
import type { ConvergenceRunSeed } from './runSeed';
import { type ConvergenceStage, type StallClass, type StartupIntegrityScanResult, storeScanResult } from './scanResult';
import { isEnded } from './withoutLedger/endedVisit';

export interface ConvergencePassOptions {
  trigger: string;
  force?: boolean;
  repairMode: 'standard' | 'qa';
}

export interface ConvergencePassRequest {
  companyId: string;
  /**
   * Records read before the pass began. The pass uses them for the pointer repair only while the
   * stored pointer is still the one they contain.
   */
  seed: ConvergenceRunSeed;
  fingerprint: string;
  options: ConvergencePassOptions;
  /** Told of a run that this pass could not take over, or could not end: it holds back native attendance. */
  onRunLeft(run: AuthorityConvergenceRunRow): void;
}

const MAX_NATIVE_ROWS = 25;
const MAX_INTERRUPTED_ROWS = 100;
/**
 * Counts checks, not pauses: the first comes at once, so three checks wait 2 × 500 = 1000 ms at
 * most, besides the time that the checks take.
 */
const PROJECTION_CHECKS = 3;
const PROJECTION_PAUSE_MS = 500;

/** Of a pointer that no open visit of the phone fits. */
const namesNothing = either(isOfflineV2Enabled, async (_pointer: ActiveSession) => true, isEnded);

/**
 * Spread into both resolve calls of this class. Native rows are taken in by materialize instead,
 * where the claim owner and the linkage hint can be given.
 */
const WITHOUT_SERVER = { materializeNativeOutbox: false, bootstrapFromServer: false };
/**
 * Either of these counts as somebody watching for the worker's leaving when the stall is
 * classified.
 */
const WATCHED_RUNTIMES = ['native_active_session', 'native_exit_verify'];

/**
 * Brings the pointer, the ledger and the native core to one open session of one worker, as far as that can be done
 * without the server. It closes and deletes no visit: what it cannot settle, it reports.
 */
export class ConvergencePass {
  /**
   * Serves as the scan time, as the start of the duration, as the time given to acquireRun, and as
   * the claim owner's suffix when there is no lease.
   */
  private readonly startedAt = phoneTime.now();
  private readonly workerId: string;
  private readonly issues: StartupIntegrityIssue[] = [];
  /**
   * Where the pass stands. The result carries it only when a stall class is set; otherwise it says
   * 'finalize'.
   */
  private stage: ConvergenceStage = 'restore_active';
  /**
   * The first class set stays: the closing classification fills it only when it is still null.
   */
  private stallClass: StallClass | null = null;
  /**
   * Null also when acquireRun gave no answer. The pass then works without a lease, and there is
   * nothing to renew or to end.
   */
  private run: AuthorityConvergenceRunRow | null = null;

  private snapshot: OfflineV2IntegritySnapshot;
  /**
   * Narrowed to the request's company and worker. It must be refreshed together with the snapshot,
   * because the linkage hints and the counts rest on it.
   */
  private openEntries: IntegrityOpenEntryRow[] = [];
  /**
   * Stays null until absorbNativeAttendance has resolved once; a step that uses it must come after
   * that.
   */
  private resolution: SessionAuthorityResolution | null = null;
  /**
   * Neutral values, so that finish can log a runtime even when the pass failed before the first
   * question to the core.
   */
  private runtime: NativeRuntimeSummary = {
    providerRuntime: null,
    lastShadowDecisionType: null,
    pendingExitDeadline: null,
    nativeOutboxDepth: 0,
    localOpenEntryCount: 0,
    projectionState: null,
    projectionSiteId: null,
  };
  /**
   * Nothing is resolved again after the clearing, so the last resolution still holds the old
   * projection; this flag corrects the closing log.
   */
  private isProjectionCleared = false;
  private restoreNativeProjectionAttempted = false;
  private restoreNativeProjectionSucceeded = false;

  constructor(private readonly request: ConvergencePassRequest) {
    this.workerId = request.seed.effectiveWorkerId;
    this.snapshot = request.seed.offlineV2Snapshot;
  }

  /** Null when another run holds the worker. Fails only when the result cannot be stored. */
  async converge(): Promise<StartupIntegrityScanResult | null> {
    const { trigger } = this.request.options;
    try {
      // Leaves before finish, so a pass that did not get the worker stores no result and ends no
      // run.
      if (!(await this.takeRun())) return null;
      await this.takeSteps();
    } catch (error) {
      // A failed step becomes a finding instead of a rejection, so finish still runs, stores the
      // result and gives the lease back.
      this.find('scanFailed', { error: errorText(error) });
      const context = { context: 'startup_integrity_scan', trigger };
      errorReportingService.captureException(error instanceof Error ? error : new Error(errorText(error)), context);
    }
    return this.finish();
  }

  private async takeRun(): Promise<boolean> {
    const { companyId, fingerprint: targetFingerprint, options, onRunLeft } = this.request;
    const { trigger, repairMode } = options;
    const asked = { companyId, workerId: this.workerId, targetFingerprint, repairMode, trigger };
    const answer = await acquireRun(asked, this.startedAt);
    // Only a clear refusal stops the pass. No answer at all lets it go on without a lease.
    if (answer && !answer.acquired) {
      onRunLeft(answer.run);
      return false;
    }
    this.run = answer?.run ?? null;
    return true;
  }

  private async takeSteps(): Promise<void> {
    const { seed, options } = this.request;
    await this.log('session_restore_started', {
      repairMode: options.repairMode,
      convergenceStage: this.stage,
      stallClass: this.stallClass,
    });
    // A worker id that comes from anywhere but the sign-in is not used for this lookup; null goes
    // in instead.
    const isSignedIn = seed.effectiveWorkerIdSource === 'authenticated';
    const preserved = await readForeignPreservedRows(isSignedIn ? this.workerId : null);
    await this.replayInterruptedOperations();
    await this.repairPointer(await this.readRecords());
    // A failed renewal does not stop the pass.
    if (this.run) await renewRun(this.run).catch(() => undefined);

    // Read again because the repair may have written or removed the pointer. When there is none,
    // the worker of the seed is used.
    const workerId = (await readActiveSession())?.workerId ?? this.workerId;
    await this.absorbNativeAttendance(workerId);
    await this.pointToAbsorbedVisit();
    await this.restoreProjection(workerId);
    await this.rearmExitSurveillance();
    // Comes after the restoring, which may have replaced the resolution: the staleness judged here
    // is that of the latest one.
    await this.settleStaleProjection();
    // The steps before may have changed the ledger and the core, and the reports below count what
    // is there now.
    await this.look();
    this.reportUnsettled();
    const { outboxOrphanEntryCount, outboxOrphanSessionCount } = this.snapshot;
    if (outboxOrphanEntryCount > 0) this.find('outboxWithoutEntry', { count: outboxOrphanEntryCount });
    if (outboxOrphanSessionCount > 0) this.find('outboxWithoutSession', { count: outboxOrphanSessionCount });
    if (preserved.count > 0) this.find('foreignRowsPreserved', { ...preserved });
    // Keeps the failure that restoreProjection has set, which says more than a class derived from
    // the end state.
    this.stallClass ??= this.classifyStall();
  }

  private async replayInterruptedOperations(): Promise<void> {
    // Limited to this company and worker. Without a store nothing is replayed, and a failed replay
    // does not stop the pass.
    const scope = { companyId: this.request.companyId, workerId: this.workerId };
    await findOfflineV2Store()
      ?.replayInterruptedOperations(MAX_INTERRUPTED_ROWS, scope)
      .catch(() => undefined);
  }

  /** The worker may have checked in or out since the pass was asked for. */
  private async readRecords(): Promise<LocalRecords> {
    const { seed } = this.request;
    // Compared as text, since two reads need not give the same object. Any difference costs no
    // more than a fresh read of the records.
    const isUnchanged = JSON.stringify(await readActiveSession()) === JSON.stringify(seed.activeSession);
    return isUnchanged ? seed : readLocalRecords();
  }

  // The pointer

  private async repairPointer(records: LocalRecords): Promise<void> {
    const { activeSession: pointer, offlineV2Snapshot } = records;
    const activeSessions = this.own(offlineV2Snapshot.activeSessions);
    this.openEntries = this.own(offlineV2Snapshot.openEntries);
    // The narrowed list serves both the count below and the rebuilding, so a row dropped here can
    // neither raise a finding nor become the pointer.
    const legacy = withoutSupersededEntries(
      records.legacyOpenEntries.filter(({ worker_id }) => worker_id === this.workerId),
      pointer,
      [...this.openEntries, ...activeSessions],
    );
    const { workerId } = this;
    // More than one open visit is only reported; none of them is closed here.
    if (legacy.length > 1) this.find('severalOpenLegacyEntries', { count: legacy.length, workerId });
    if (this.openEntries.length > 1) this.find('severalOpenVisits', { count: this.openEntries.length, workerId });

    // A database that is busy or damaged ends nobody's shift.
    if (!areRecordsComplete(records)) return;
    // One fitting row in either store is enough to keep the pointer. A null pointer is not known,
    // so it goes on to the rebuilding.
    const isKnown =
      pointer !== null &&
      (legacy.some((entry) => isPointerOfLegacyEntry(pointer, entry)) ||
        this.openEntries.some((entry) => isPointerOfEntry(pointer, entry)));
    if (isKnown) return;

    // Three ways out: a rebuilt session replaces a pointer that fits no row, or fills the place of
    // a missing one; with nothing to rebuild from, a pointer is removed only if namesNothing
    // agrees. With neither, nothing happens.
    const rebuilt = await rebuildPointer(this.openEntries, legacy);
    if (rebuilt) {
      await activeSessionPointer.write(buildStoredActiveSessionPayload(rebuilt.session));
      const { source, session } = rebuilt;
      if (pointer) this.find('pointerRelinked', { source });
      else this.find('pointerRebuilt', { source, sessionId: session.localEntryId });
    } else if (pointer && (await namesNothing(pointer))) {
      await this.removeOrphanedPointer(pointer);
    }
  }

  private async removeOrphanedPointer(pointer: ActiveSession): Promise<void> {
    const { workerId, projectId, localEntryId = null, offlineV2EntryId = null } = pointer;
    const reason = 'active_session_orphan_missing_local_truth';
    // Recorded before the removal, while the ids are at hand. If the removal fails, this finding
    // stands without 'pointerCleared' after it.
    this.find('pointerOrphaned', { workerId, projectId, localEntryId, offlineV2EntryId, reason });
    await activeSessionPointer.remove();
    this.find('pointerCleared');
  }

  // What the native core has recorded

  private async absorbNativeAttendance(workerId: string): Promise<void> {
    // The first sweep has no hint, as no session has been resolved yet. The resolve after it shows
    // whether a second, linked sweep is needed.
    await this.materialize('generic_early', workerId, null);
    let resolution = await this.resolveAndLook(workerId);

    // Sweeps again with a hint that ties native rows to the open entry of the resolved session,
    // then resolves anew. Without a session, or with one that fits none of the open entries, it
    // leaves the resolution as it was.
    const absorbInto = async ({ canonicalSession }: SessionAuthorityResolution) => {
      const hint = canonicalSession && linkageHintFor(canonicalSession, this.openEntries);
      if (!hint) return;
      this.stage = 'absorb_checkout';
      await this.materialize('startup_canonical', canonicalSession.workerId, hint);
      resolution = await this.resolveAndLook(canonicalSession.workerId);
    };
    if (resolution.recoverableNativeCheckout) await absorbInto(resolution);
    // Tests the resolution that the line above may have replaced. When the first sweep absorbs the
    // check-out but the state is still not 'clean', a second one follows; while a check-out is
    // still waiting, it does not.
    if (!resolution.recoverableNativeCheckout && resolution.nativeMaterializationState !== 'clean') {
      await absorbInto(resolution);
    }

    const { recoverableNativeCheckout, nativeMaterializationState, canonicalSession } = resolution;
    // With an empty outbox there is no row to materialize, so the check-out is known only from
    // what the core shows.
    const isOnlyShown = this.runtime.nativeOutboxDepth <= 0;
    if (recoverableNativeCheckout && nativeMaterializationState !== 'failed_terminal' && isOnlyShown) {
      this.stage = 'absorb_checkout';
      // The one resolve in the pass that may take a check-out directly from the core. It is kept
      // for last, after the sweeps of the outbox, and left out when materialization has failed for
      // good.
      await this.resolveAndLook(canonicalSession?.workerId ?? workerId, { allowDirectNativeCheckoutRecovery: true });
    }
  }

  /** A check-in that the core has only now handed over has no pointer yet. */
  private async pointToAbsorbedVisit(): Promise<void> {
    const { canonicalSession } = this.resolution!;
    // A session that fits no open entry of the ledger gets no pointer.
    if (!canonicalSession || !linkageHintFor(canonicalSession, this.openEntries)) return;
    // A pointer that exists by now is left alone, whatever visit it names.
    if (await readActiveSession()) return;
    // Writes the local side only; what the core shows is the business of restoreProjection, which
    // comes next.
    await sessionAuthorityResolver.syncLocalMirrors(canonicalSession, { adoptNativeProjection: false });
  }

  private async materialize(
    attemptPhase: string,
    workerId: string,
    canonicalLinkageHint: ReturnType<typeof linkageHintFor>,
  ): Promise<void> {
    const options = { claimOwner: this.claimOwner, attemptPhase, workerId, canonicalLinkageHint };
    // A failure is logged and not passed on, so the resolve that follows still judges what is
    // there.
    try {
      await offlineSyncService.materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS, {
        ...options,
        deferToStartupRecovery: false,
      });
    } catch (error) {
      const event = 'startup_materialization_pass_failed';
      await logRuntimeEvent({ event, attemptPhase, workerId, errorMessage: errorText(error) });
    }
  }

  /**
   * The same text for the sweeps and for resolveAndLook, so a claim made by one is known to the
   * other as its own. Run 'r1' gives 'startup_recovery:r1'; without a lease the start time takes
   * the place of the id.
   */
  private get claimOwner(): string {
    return `startup_recovery:${this.run?.runId ?? this.startedAt}`;
  }

  private async resolveAndLook(
    workerId: string,
    { allowDirectNativeCheckoutRecovery = false } = {},
  ): Promise<SessionAuthorityResolution> {
    const resolution = await sessionAuthorityResolver.resolve({
      ...WITHOUT_SERVER,
      workerId,
      nativeCheckoutClaimOwner: this.claimOwner,
      allowDirectNativeCheckoutRecovery,
    });
    this.resolution = resolution;
    // Looks after the resolve, not before, so that the open entries used for the next hint include
    // what the resolve has changed.
    await this.look();
    return resolution;
  }

  private async look(): Promise<void> {
    this.snapshot = await readOfflineV2Snapshot();
    // Must come before askRuntime, which passes the number of these entries on.
    this.openEntries = this.own(this.snapshot.openEntries);
    await this.askRuntime();
  }

  private async askRuntime(): Promise<void> {
    this.runtime = await readNativeRuntime(this.openEntries.length);
  }

  // What the native core shows and watches

  private async restoreProjection(workerId: string): Promise<void> {
    const { canonicalSession, nativeProjectionSession, recoverableNativeCheckout, nativeMaterializationState } =
      this.resolution!;
    // The core is asked to show a visit only when it shows none and no check-out is waiting.
    // Otherwise a visit that the worker has already left could appear as open again.
    const isMissing = canonicalSession && !nativeProjectionSession && !recoverableNativeCheckout;
    if (!isMissing || nativeMaterializationState !== 'clean') return;

    this.stage = 'restore_native_projection';
    this.restoreNativeProjectionAttempted = true;
    // A failed sync does not end the step: the checks still run, and the error goes into the
    // finding only if none of them succeeds.
    let error: string | null = null;
    await sessionAuthorityResolver
      .syncLocalMirrors(canonicalSession, { adoptNativeProjection: true })
      .catch((failure) => {
        error = errorText(failure);
      });

    const ofSession = { workerId: canonicalSession.workerId, projectId: canonicalSession.projectId || null };
    // Gives the core time to show the visit. Each check resolves anew but compares with the
    // session from before the loop, so the aim does not shift. The last resolution stays for the
    // steps that follow.
    for (let check = 1; check <= PROJECTION_CHECKS; check += 1) {
      if (check > 1) await sleep(PROJECTION_PAUSE_MS);
      await this.askRuntime();
      const options = { ...WITHOUT_SERVER, workerId, allowDirectNativeCheckoutRecovery: false };
      this.resolution = await sessionAuthorityResolver.resolve(options);
      if (isProjectionRestored(canonicalSession, this.resolution)) {
        this.restoreNativeProjectionSucceeded = true;
        this.find('projectionRestored', ofSession);
        return;
      }
    }
    const { providerRuntime, projectionState } = this.runtime;
    const attempts = PROJECTION_CHECKS;
    this.find('projectionNotRestored', { ...ofSession, attempts, providerRuntime, projectionState, error });
    // Also keeps rearmExitSurveillance from running and 'openVisitWithoutOwner' from being
    // reported, so one failure is not told twice.
    this.stallClass = 'native_projection_re_adoption_failed';
  }

  /** After an update, a restart or a crash nobody may be watching for the worker's leaving. */
  private async rearmExitSurveillance(): Promise<void> {
    const { canonicalSession } = this.resolution!;
    // A stall class at this point means that the projection could not be restored; there is then
    // no shown visit to watch.
    if (this.stallClass || !canonicalSession) return;
    this.stage = 'rearm_exit_surveillance';
    const { workerId, projectId, localEntryId = null, offlineV2EntryId = null } = canonicalSession;
    const { fingerprint, options } = this.request;
    const metadata = { trigger: options.trigger, fingerprint, workerId, projectId, localEntryId, offlineV2EntryId };
    const reason = 'startup_convergence_rearm_exit_surveillance';
    // A failure is passed over here. The question to the runtime below shows whether anyone is
    // watching, and classifyStall reports it if not.
    await attendanceCoreModule.refreshProviderRuntime({ reason, metadata }).catch(() => undefined);
    await this.askRuntime();
  }

  private async settleStaleProjection(): Promise<void> {
    const { canonicalSession, nativeProjectionSession, staleNativeProjection, ...native } = this.resolution!;
    // With a resolved session the core is brought over to it; without one the projection is
    // cleared, unless a check-out can still be recovered. In that last case it stays.
    if (staleNativeProjection && canonicalSession) {
      await sessionAuthorityResolver.syncLocalMirrors(canonicalSession, { adoptNativeProjection: true });
      const { workerId, projectId } = canonicalSession;
      this.find('projectionRealigned', { workerId, projectId });
    } else if (staleNativeProjection && !native.recoverableNativeCheckout) {
      await sessionAuthorityResolver.clearStaleNativeProjection('startup_integrity_scan', nativeProjectionSession);
      this.isProjectionCleared = true;
      this.find('projectionCleared');
    }
    const { recoverableNativeCheckout, nativeMaterializationState: materializationState } = native;
    // A check-out that is still to be absorbed while the core shows no visit; the finding keeps
    // its source and transition id.
    if (!nativeProjectionSession && recoverableNativeCheckout && materializationState !== 'clean') {
      this.find('checkoutWithoutProjection', { ...this.checkoutSource(), materializationState });
    }
  }

  // What is left

  private reportUnsettled(): void {
    const { canonicalSession, recoverableNativeCheckout, nativeMaterializationState } = this.resolution!;
    // Left out after a failed restoring, which already has its own finding.
    if (this.stallClass !== 'native_projection_re_adoption_failed' && this.hasVisitWithoutOwner()) {
      this.find('openVisitWithoutOwner', { openEntries: this.openEntries.length });
    }
    // Moves the stage back, so that a stalled result names the absorbing as the place where it
    // stopped.
    if (recoverableNativeCheckout && nativeMaterializationState === 'stalled') {
      this.stage = 'absorb_checkout';
      this.find('claimWithoutProgress', this.checkoutSource());
    }
    const isWatched = this.runtime.providerRuntime === 'native_active_session';
    if (!recoverableNativeCheckout && canonicalSession && isWatched) this.stage = 'observe_checkout_window';
  }

  private checkoutSource(): PlainRecord {
    const { recoverableCheckoutSource: source, recoverableCheckoutTransitionId: transitionId } = this.resolution!;
    return { source, transitionId };
  }

  private hasVisitWithoutOwner(): boolean {
    const { canonicalSession, nativeProjectionSession } = this.resolution!;
    // A native projection counts as an owner too, even when no session could be resolved.
    return this.openEntries.length > 0 && !canonicalSession && !nativeProjectionSession;
  }

  private classifyStall(): StallClass | null {
    const { canonicalSession, recoverableNativeCheckout, nativeMaterializationState } = this.resolution!;
    const { providerRuntime, nativeOutboxDepth } = this.runtime;
    // The order decides, as several cases can hold at once: the visit without an owner comes
    // first, then the check-out, then the missing watch.
    if (this.hasVisitWithoutOwner()) return 'offlinev2_open_without_native_owner';
    if (recoverableNativeCheckout && nativeMaterializationState !== 'clean') return 'checkout_outbox_unabsorbed';
    // The state is 'clean' by now. An outbox depth of 0 means the check-out has no row to come
    // from; with a depth of 2 the case falls through to the question of the watch.
    if (recoverableNativeCheckout && nativeOutboxDepth <= 0) return 'checkout_outbox_missing';
    const isWatched = providerRuntime !== null && WATCHED_RUNTIMES.includes(providerRuntime);
    return canonicalSession && !isWatched ? 'recovered_active_without_exit_monitor' : null;
  }

  private async finish(): Promise<StartupIntegrityScanResult> {
    const { issues, stallClass } = this;
    const repaired = issues.some(({ autoRepaired }) => autoRepaired);
    // A critical finding alone makes the pass stalled, even with no stall class. The result then
    // still says 'finalize' as its stage.
    const isStalled = stallClass !== null || issues.some(({ severity }) => severity === 'critical');
    const result: StartupIntegrityScanResult = {
      scannedAt: this.startedAt,
      durationMs: phoneTime.now() - this.startedAt,
      activeSessionDetected: (await readActiveSession()) !== null,
      issues,
      repaired,
      convergenceStage: stallClass ? this.stage : 'finalize',
      stallClass,
    };
    if (this.run) {
      // Stalled outweighs repaired: a pass that relinked the pointer but left a check-out
      // unabsorbed ends as 'stalled'.
      const outcome = isStalled ? 'stalled' : repaired ? 'repaired' : 'converged';
      // Takes the code of the earliest finding, whatever its severity, and the stall class when
      // there are no findings.
      const errorCode = isStalled ? (issues[0]?.code ?? stallClass) : null;
      // An error counts as not ended, so the caller is told of the run either way.
      const isEnded = await endRun(this.run, { outcome, errorCode }).catch(() => false);
      // Handed over with a fresh heartbeat, as the stored run may still look held by this pass.
      if (!isEnded) this.request.onRunLeft({ ...this.run, heartbeatAt: phoneTime.now() });
    }
    // The lease is dealt with before this, so a failure to store the result does not keep the run
    // open. The failure goes to the caller, and the closing log is then not written.
    await storeScanResult(result);
    await this.log(isStalled ? 'convergence_stalled' : 'session_restore_completed', {
      issueCodes: issues.map(({ code }) => code),
      repaired,
      durationMs: result.durationMs,
      convergenceStage: result.convergenceStage,
      stallClass,
      canonicalSessionPresent: Boolean(this.resolution?.canonicalSession),
      nativeProjectionPresent: Boolean(this.resolution?.nativeProjectionSession) && !this.isProjectionCleared,
      restoreNativeProjectionAttempted: this.restoreNativeProjectionAttempted,
      restoreNativeProjectionSucceeded: this.restoreNativeProjectionSucceeded,
      ...this.runtime,
    });
    return result;
  }

  /**
   * Keeps the order of discovery, on which the error code of a stalled run depends.
   */
  private find(finding: keyof typeof FINDINGS, details?: PlainRecord): void {
    this.issues.push(issueOf(FINDINGS[finding], details));
  }

  private own(rows: IntegrityOpenEntryRow[]): IntegrityOpenEntryRow[] {
    return ownedBy(rows, { companyId: this.request.companyId, workerId: this.workerId });
  }

  private async log(event: string, details: PlainRecord): Promise<void> {
    const { seed, fingerprint, options } = this.request;
    const { effectiveWorkerId, effectiveWorkerIdSource } = seed;
    const { trigger } = options;
    await logRuntimeEvent({ event, trigger, fingerprint, effectiveWorkerId, effectiveWorkerIdSource, ...details });
  }
}
