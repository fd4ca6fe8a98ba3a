/*
 * Holds the named timers of one run, for sampling, gap watching, warm-up and synchronising.
 * `start` sets them, `adapt` replaces only the sampling timer, and `stop` cancels what is left.
 * Samples go back through the run's `collectSample`, whose results move `lastStored`, which the
 * gap watch reads.
 */
import { getActivitySampleGapWatchdogMs } from '@/config/featureFlags';
import { getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { type TimerHandle, timers } from '@/utils/time';
import type { CollectionRun } from './run';

const FIRST_INTERVAL_S = 30;
const GAP_LOOK_EVERY_MS = 15_000;
const GAP_WARNING_EVERY_MS = 60_000;
/**
 * 20 looks at 3000 ms make the 60 seconds named in the warning.
 */
const WARM_UP = { everyMs: 3000, looks: 20 };
const FIRST_SYNC_AFTER_MS = 30_000;
const SYNC_EVERY_MS = 300_000;

export async function syncQuietly(): Promise<void> {
  await offlineSyncService.sync().catch(() => undefined);
}

/** The timers of one run. */
export class SampleSchedule {
  intervalSeconds = FIRST_INTERVAL_S;
  private readonly timers = new Map<string, TimerHandle>();
  private gapWarnedAt = 0;
  private warmUpLooks = 0;

  constructor(private readonly run: CollectionRun) {}

  start(): void {
    this.scheduleSamples();
    this.every('gap', GAP_LOOK_EVERY_MS, () => this.watchGap());
    this.every('warmUp', WARM_UP.everyMs, () => this.warmUp());
    this.every('sync', SYNC_EVERY_MS, syncQuietly);
    // Repeats until its first tick in an active run, then cancels itself. A tick missed for lack
    // of permission is thus tried again 30 seconds later.
    this.every('firstSync', FIRST_SYNC_AFTER_MS, () => {
      this.cancel('firstSync');
      void syncQuietly();
    });
  }

  stop(): void {
    for (const name of [...this.timers.keys()]) this.cancel(name);
  }

  adapt(intervalSeconds: number): void {
    // Samples call this each time, so restarting an unchanged timer would keep putting off the
    // next tick.
    if (intervalSeconds === this.intervalSeconds) return;
    this.intervalSeconds = intervalSeconds;
    this.scheduleSamples();
  }

  private scheduleSamples(): void {
    // Cancelling comes first, because `every` would overwrite the old handle and leave that timer
    // running. An interval of 0 leaves no sampling timer.
    this.cancel('sample');
    if (this.intervalSeconds > 0)
      this.every('sample', this.intervalSeconds * 1000, () => this.run.collectSample('interval'));
  }

  private watchGap(): void {
    const now = getAttendancePrivacyNow();
    const [gapMs, watchdogMs] = [now - this.run.lastStored.at, getActivitySampleGapWatchdogMs()];
    // A sample that is still waiting has not moved `lastStored` yet, so it must not count as a
    // gap.
    if (gapMs <= watchdogMs || this.run.isTaking) return;
    // Limits only the warning to one a minute; the forced sample below is not limited.
    if (now - this.gapWarnedAt >= GAP_WARNING_EVERY_MS) {
      this.gapWarnedAt = now;
      const currentActivity = this.run.classified.activity;
      errorReportingService.captureWarning('[ActivityCollection] Gap watchdog forced sample', {
        gapMs,
        watchdogMs,
        currentActivity,
      });
    }
    // It stands for the one that the clock would ask for a moment later.
    this.scheduleSamples();
    void this.run.collectSample('gap_watchdog');
  }

  private warmUp(): void {
    const { fix } = this.run.positions;
    this.warmUpLooks += 1;
    // Keeps looking until there is a fix or the 20th look, whichever comes first.
    if (!fix && this.warmUpLooks < WARM_UP.looks) return;
    this.cancel('warmUp');
    if (fix) void this.run.collectSample('warmup');
    else console.warn('[ActivityCollection] GPS warmup failed: no location after 60 seconds');
  }

  /**
   * Permission is asked at each tick, so losing it silences the timers without cancelling them,
   * and they act again if it returns.
   */
  private every(name: string, everyMs: number, act: () => unknown): void {
    this.timers.set(
      name,
      timers.setInterval(() => this.run.isActive() && act(), everyMs),
    );
  }

  private cancel(name: string): void {
    timers.clearInterval(this.timers.get(name));
    this.timers.delete(name);
  }
}
