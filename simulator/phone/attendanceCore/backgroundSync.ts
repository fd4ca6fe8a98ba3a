/*
 * Keeps one timer and at most one background run going, in a cycle: a due timer wakes the
 * application with a fresh work id, and the end of that run schedules the next timer. A run ends
 * by the application's report, by the wake call settling, or by the time limit, whichever comes
 * first. Requests made during a run are held back until it ends.
 */
import { randomUUID } from 'node:crypto';
import type { BackgroundSyncRunReport } from '@/platform/attendanceCore/attendanceCore.types';
import type { Surroundings } from './surroundings';

export const SYNC_TASK = 'AttendanceCoreSyncTask';

const SOON_MS = 1_000;
const PERIOD_MS = 900_000;
const FIRST_RETRY_MS = 30_000;
/** The phone lets a background run last this long. */
const LONGEST_RUN_MS = 600_000;

/** Wakes the application in the background, so that what the core has recorded reaches the server without a screen. */
export class BackgroundSync {
  private next: { timer: object; dueAt: number } | null = null;
  private run: { workId: string; timeout: object } | null = null;
  private askedDuringRun: string | null = null;
  private failures = 0;

  constructor(
    private readonly surroundings: Surroundings,
    private readonly hasSomethingToDeliver: () => boolean,
  ) {}

  start(): void {
    this.schedule(this.hasSomethingToDeliver() ? SOON_MS : PERIOD_MS, 'periodic');
  }

  request(reason: string): void {
    if (this.run) this.askedDuringRun = reason;
    else this.schedule(SOON_MS, reason);
  }

  complete({ workId, status }: BackgroundSyncRunReport): { completed: boolean } {
    if (this.run?.workId !== workId) return { completed: false };
    this.finish(status === 'success');
    return { completed: true };
  }

  stop(): void {
    this.surroundings.clock.clearTimeout(this.next?.timer);
    this.surroundings.clock.clearTimeout(this.run?.timeout);
    this.next = null;
    this.run = null;
  }

  private schedule(delayMs: number, reason: string): void {
    const { clock } = this.surroundings;
    const dueAt = clock.elapsedRealtime() + delayMs;
    // The earlier timer wins. A request due in 1 second replaces a periodic run due in 15 minutes,
    // but a retry never pushes back a run that is already due sooner.
    if (this.next && this.next.dueAt <= dueAt) return;
    clock.clearTimeout(this.next?.timer);
    this.next = { dueAt, timer: clock.setTimeout(() => this.begin(reason), delayMs) };
  }

  private begin(reason: string): void {
    const workId = `attendance-sync-${randomUUID()}`;
    const { clock } = this.surroundings;
    // The id check lets each run finish once: a late timeout or wake result finds another run, or
    // none, and does nothing.
    const finishIfStillRunning = () => {
      if (this.run?.workId === workId) this.finish(false);
    };
    this.next = null;
    this.run = { workId, timeout: clock.setTimeout(finishIfStillRunning, LONGEST_RUN_MS) };
    this.surroundings.wake(SYNC_TASK, { workId, reason }).then(finishIfStillRunning, finishIfStillRunning);
  }

  private finish(succeeded: boolean): void {
    this.surroundings.clock.clearTimeout(this.run?.timeout);
    this.run = null;
    // Failures in a row wait 30, 60, 120, 240 and 480 seconds, then 900 at most. A request made
    // meanwhile skips that wait, but the count stays.
    this.failures = succeeded ? 0 : this.failures + 1;
    const asked = this.askedDuringRun;
    this.askedDuringRun = null;
    if (asked) this.schedule(SOON_MS, asked);
    else if (succeeded) this.schedule(PERIOD_MS, 'periodic');
    else this.schedule(Math.min(FIRST_RETRY_MS * 2 ** (this.failures - 1), PERIOD_MS), 'retry');
  }
}
