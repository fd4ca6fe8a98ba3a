/*
 * Decides when a convergence pass may run, for whom, and what a caller gets when none does. Every
 * entry point ends in runConvergencePass, which reads the seed, stops without a company, joins a
 * pass already under way or starts a new one. The pass itself does the repairs; this class keeps
 * the boot flag, the heartbeat time and the passes and runs it is waiting for. When a run of
 * another owner stands in the way, a timer ends it after its silence and scans again.
 */
import type { AuthorityConvergenceRunRow } from '@/database/offlineV2';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { errorText } from '@/utils/errorText';
import { isWaitOver, phoneTime, timers } from '@/utils/time';
import { ConvergencePass, type ConvergencePassOptions, type ConvergencePassRequest } from './convergencePass';
import { FINDINGS, issueOf } from './findings';
import { readActiveSession } from './localRecords';
import { endSilentRun, STALE_AFTER_MS } from './runLease';
import { type ConvergenceRunSeed, fingerprintOf, readRunSeed } from './runSeed';
import { readLastScanResult, type StartupIntegrityScanResult, storeScanResult } from './scanResult';

export type { ConvergencePassOptions } from './convergencePass';
export type { StartupIntegrityIssue } from './findings';
export type { ConvergenceStage, StallClass, StartupIntegrityScanResult } from './scanResult';

const HEARTBEAT_INTERVAL_MS = 900_000;
const MIN_HEARTBEAT_INTERVAL_MS = 60_000;

/** Sees to it, once a process and on demand, that all records of the open work session on this phone agree. */
export class StartupIntegrityScannerService {
  /**
   * Set only after a pass has given a result; from then on unforced scans are answered from
   * storage.
   */
  hasScannedThisBoot = false;
  lastBackgroundScanAt = 0;
  /** The pass under way of each worker. */
  readonly activeConvergencePromises = new Map<string, Promise<StartupIntegrityScanResult>>();
  /**
   * Ids of runs with a timer already set, so that several scans meeting the same run do not each
   * plan a repetition.
   */
  private readonly awaitedRuns = new Set<string>();

  runStartupScan({ force }: { force?: boolean } = {}): Promise<StartupIntegrityScanResult> {
    return this.runConvergencePass({ trigger: 'startup_scan', force, repairMode: 'standard' });
  }

  /** Null when the last scan is recent enough, or the new one failed. */
  async runHeartbeatScan(
    trigger: string,
    { minIntervalMs = HEARTBEAT_INTERVAL_MS }: { minIntervalMs?: number } = {},
  ): Promise<StartupIntegrityScanResult | null> {
    const interval = Math.max(MIN_HEARTBEAT_INTERVAL_MS, Math.trunc(minIntervalMs));
    const now = phoneTime.now();
    const isRecent = (since: number) => !isWaitOver({ since, lengthMs: interval }, now);
    if (this.lastBackgroundScanAt && isRecent(this.lastBackgroundScanAt)) return null;
    const last = await this.getLastScanResult();
    if (last && isRecent(last.scannedAt)) {
      // Remembering the time of the stored scan spares the next heartbeats the read from storage.
      this.lastBackgroundScanAt = Math.max(this.lastBackgroundScanAt, last.scannedAt);
      return null;
    }
    // Set before the scan starts, so a failed one also waits a full interval before it is tried
    // again.
    this.lastBackgroundScanAt = now;
    return this.runInBackground(trigger);
  }

  async runConvergencePass(
    options: ConvergencePassOptions & { expectedFingerprint?: string },
  ): Promise<StartupIntegrityScanResult> {
    const { expectedFingerprint, ...passOptions } = options;
    const seed = await readRunSeed();
    const { effectiveCompanyId: companyId, effectiveWorkerId } = seed;
    if (!companyId) return reportMissingCompany(seed);

    const key = `${companyId}:${effectiveWorkerId}`;
    const underWay = this.activeConvergencePromises.get(key);
    // A caller that joins gets the result of the pass under way, even if it asked for force or
    // another repair mode.
    if (underWay) return underWay;
    const pass = this.converge({
      companyId,
      seed,
      fingerprint: expectedFingerprint ?? fingerprintOf(seed),
      options: passOptions,
      onRunLeft: (run) => this.repeatAfterSilenceOf(run),
    }).finally(() => this.activeConvergencePromises.delete(key));
    // Nothing is awaited between the lookup above and this line; an await there would let two
    // calls start a pass for the same worker.
    this.activeConvergencePromises.set(key, pass);
    return pass;
  }

  readonly getLastScanResult = readLastScanResult;

  private async converge(request: ConvergencePassRequest): Promise<StartupIntegrityScanResult> {
    const { force, repairMode } = request.options;
    const startedAt = phoneTime.now();
    // Force and the qa mode skip this shortcut. If no stored result can be read, the pass runs
    // after all.
    if (this.hasScannedThisBoot && !force && repairMode !== 'qa') {
      const last = await this.getLastScanResult();
      if (last) return last;
    }
    const result = await new ConvergencePass(request).converge();
    if (result) {
      this.hasScannedThisBoot = true;
      return result;
    }
    // The pass gave no result. The last stored one is returned if there is one, otherwise an empty
    // one that is not stored.
    return (await this.getLastScanResult()) ?? untouchedResult(startedAt, (await readActiveSession()) !== null);
  }

  /** A run whose process was killed does not end by itself, and native attendance waits for its end. */
  private repeatAfterSilenceOf(run: AuthorityConvergenceRunRow): void {
    if (this.awaitedRuns.has(run.runId)) return;
    this.awaitedRuns.add(run.runId);
    const silentAt = run.heartbeatAt + STALE_AFTER_MS + 1;
    // The phone's clock may have been set back since.
    const delay = Math.min(Math.max(silentAt - phoneTime.now(), 0), STALE_AFTER_MS + 1);
    timers.setTimeout(async () => {
      // Released first, so that the scan below can wait for the same run again if it is still in
      // the way.
      this.awaitedRuns.delete(run.runId);
      // A failure to end the run must not keep the new scan from being tried.
      await endSilentRun(run).catch(() => undefined);
      await this.runInBackground('convergence_run_silent');
    }, delay);
  }

  private async runInBackground(trigger: string): Promise<StartupIntegrityScanResult | null> {
    try {
      // Forced, because the boot flag would otherwise turn a repeated scan into a read of the old
      // result.
      return await this.runConvergencePass({ trigger, force: true, repairMode: 'standard' });
    } catch (error) {
      const context = { context: 'startup_integrity_heartbeat_scan', reason: trigger };
      errorReportingService.captureException(error instanceof Error ? error : new Error(errorText(error)), context);
      return null;
    }
  }
}

/** Without a company nobody can tell whose records these are: nothing is touched. */
async function reportMissingCompany(seed: ConvergenceRunSeed): Promise<StartupIntegrityScanResult> {
  const { activeSession, effectiveWorkerId: workerId, effectiveWorkerIdSource: workerIdSource } = seed;
  const result = untouchedResult(phoneTime.now(), activeSession !== null);
  result.issues.push(issueOf(FINDINGS.tenantScopeUnavailable, { workerId, workerIdSource }));
  // A failed write is ignored; the caller still receives the finding.
  await storeScanResult(result).catch(() => undefined);
  return result;
}

function untouchedResult(scannedAt: number, activeSessionDetected: boolean): StartupIntegrityScanResult {
  return {
    scannedAt,
    durationMs: 0,
    activeSessionDetected,
    issues: [],
    repaired: false,
    convergenceStage: 'finalize',
    stallClass: null,
  };
}

/**
 * Boot flag and passes under way live in the instance, so once a process holds only for callers
 * that share this one.
 */
export const startupIntegrityScannerService = new StartupIntegrityScannerService();
export default startupIntegrityScannerService;
