/*
 * Runs an attendance core on an imitated phone whose time, place and permissions are plain fields
 * that a test changes. The core reads them through callbacks, so a change counts from its next
 * reading, without a restart. Timers it sets land in a list that passing time works off, and wakes
 * are only recorded. A restart replaces the core and drops the timers, but the folder stays the
 * same.
 */
import type { NativeRuntimeConfig, WorkSite } from '@/platform/attendanceCore/attendanceCore.types';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { type AttendanceCore, createAttendanceCore, type PermissionsOfCore } from '../phone/attendanceCore';

export const WORKER = { companyId: 'firma-1', workerId: 'ana', sessionGeneration: 3 };
export const SITE_A: WorkSite = { id: 'p-a', name: 'Bloc A', latitude: 44.43, longitude: 26.1, radius: 100 };
export const SITE_B: WorkSite = { id: 'p-b', name: 'Bloc B', latitude: 44.45, longitude: 26.1, radius: 100 };
export const FAR_AWAY = { latitude: 44.6, longitude: 26.3 };

/** 15 June 2026, six in the morning in Bucharest. */
export const MORNING = Date.UTC(2026, 5, 15, 3, 0, 0);
export const MINUTE = 60_000;
export const HOUR = 3_600_000;

/**
 * Each span of hours becomes one interval per site under a shared duty: two spans give four
 * intervals, in duty-0 and duty-1. The policy is valid until ten days after MORNING, which bounds
 * how far a test can go.
 */
export function workerConfiguration(hours: { from: number; to: number }[]): NativeRuntimeConfig {
  const { companyId, workerId } = WORKER;
  return {
    ...WORKER,
    version: 'test',
    mode: 'full_auto',
    autoEnabled: true,
    consentEnabled: true,
    trackingConsent: true,
    checkInDwellMs: 2 * MINUTE,
    outsideConsecutiveThreshold: 2,
    outsideMinDurationMs: MINUTE,
    siteSwitchCooldownMs: 90_000,
    postCheckoutConfirmationMs: 3 * MINUTE,
    maxShiftDurationMs: 16 * HOUR,
    privacyPolicy: {
      version: 1,
      purpose: 'attendance_only',
      companyId,
      workerId,
      revision: 'policy-1',
      issuedAt: MORNING - 24 * HOUR,
      validUntil: MORNING + 240 * HOUR,
      intervals: hours.flatMap(({ from, to }, index) =>
        [SITE_A, SITE_B].map(({ id }) => ({
          id: `interval-${index}-${id}`,
          dutyId: `duty-${index}`,
          projectId: id,
          startTsUtc: from,
          endTsUtc: to,
          source: 'published_schedule' as const,
        })),
      ),
    },
  };
}

/** A phone whose time only passes when the test says so, with the attendance core on board. */
export class PhoneWithCore {
  readonly folder = newTemporaryPhoneFolder();
  readonly wakes: Record<string, unknown>[] = [];
  permissions: PermissionsOfCore = { foreground: true, background: true, precise: true, locationServices: true };
  place: { latitude: number; longitude: number; accuracy?: number; mocked?: boolean } | null = FAR_AWAY;
  now = MORNING;
  /**
   * Shifts the wall clock and the timestamps of measured places, but neither elapsed time nor the
   * moment a timer is due.
   */
  wallError = 0;
  core: AttendanceCore;
  private bootedAt = MORNING - HOUR;
  private boots = 7;
  private timers: { at: number; run(): void }[] = [];

  constructor() {
    this.core = this.startCore();
  }

  get module() {
    return this.core.module();
  }

  /** Lets time pass, minute by minute where nothing else is due. */
  pass(ms: number): void {
    const until = this.now + ms;
    for (;;) {
      // Looked up afresh each round, so a timer set by a running one still fires in the same pass
      // if it is due by then.
      const next = this.timers.filter(({ at }) => at <= until).sort((a, b) => a.at - b.at)[0];
      if (!next) break;
      this.timers.splice(this.timers.indexOf(next), 1);
      // After windForward a timer may be overdue: due at minute 2 with the clock at 10, it runs at
      // 10, since time must not go back.
      this.now = Math.max(this.now, next.at);
      next.run();
    }
    this.now = until;
  }

  /** Time jumps, as the simulator's panel makes it: whatever came due meanwhile runs at the end. */
  windForward(ms: number): void {
    this.now += ms;
    this.pass(0);
  }

  passUntil(instant: number): void {
    this.pass(instant - this.now);
  }

  /** The core's process dies between two steps and starts again on what it had written. */
  killCore(): void {
    // These callbacks belong to the dead core and would otherwise run beside the new one. Boot
    // time and count stay, as the phone itself kept running.
    this.timers = [];
    this.core = this.startCore();
  }

  switchOffAndOn(offForMs: number): void {
    this.timers = [];
    this.now += offForMs;
    // Set after the time spent off has been added, so elapsed time restarts at zero while the wall
    // clock has moved on.
    this.bootedAt = this.now;
    this.boots += 1;
    this.core = this.startCore();
  }

  /** What a first sync does: the server's time is known from now on. */
  learnServerTime(): void {
    // Pairs the true time, without wallError, with the elapsed time at the same instant.
    this.module.setServerTimeAnchor?.(this.now, this.now - this.bootedAt);
  }

  private startCore(): AttendanceCore {
    return createAttendanceCore({
      folder: this.folder,
      clock: {
        wallClock: () => this.now + this.wallError,
        elapsedRealtime: () => this.now - this.bootedAt,
        setTimeout: (run, delayMs) => {
          const timer = { at: this.now + delayMs, run };
          this.timers.push(timer);
          return timer;
        },
        clearTimeout: (timer) => {
          this.timers = this.timers.filter((running) => running !== timer);
        },
      },
      bootCount: () => this.boots,
      apiLevel: () => 34,
      permissions: () => this.permissions,
      // Without a place the answer is null. An accuracy given with the place replaces the 10.
      measure: () =>
        this.place && {
          accuracy: 10,
          ...this.place,
          altitude: null,
          speed: 0,
          heading: null,
          timestamp: this.now + this.wallError,
        },
      wake: async (taskName, data) => {
        this.wakes.push({ taskName, ...data });
      },
    });
  }
}

/** A configured worker on a phone that knows the time. */
export async function workingPhone(hours = [{ from: MORNING, to: MORNING + 12 * HOUR }]): Promise<PhoneWithCore> {
  const phone = new PhoneWithCore();
  phone.learnServerTime();
  await phone.module.configure(workerConfiguration(hours), [SITE_A, SITE_B]);
  await phone.module.enableAuto();
  return phone;
}
