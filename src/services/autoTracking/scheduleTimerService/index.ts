import type { WorkSite } from '#platform/attendanceCore';
import { permissions } from '#platform/permissions';
import { resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { isOutcomeOpen } from '@/services/timeTracking/timeTrackingService/nativeCommand';
import { resolveOsCriticalLocationGranted } from '@/services/workerSession/permissionState';
import { useAuthStore } from '@/store/authStore';
import { isKioskOpen } from '@/store/openKiosk';
import { readSignedInWorker } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { officeTime, phoneTime, type TimerHandle, timers } from '@/utils/time';
import type { TrackingCommandResult } from '../seamlessTimeTracking';
import { keepNotices, planNotices } from './notices';
import {
  type AutomationSchedule,
  endOf,
  findCurrentShift,
  isSameShift,
  isWithOtherEnd,
  type ScheduledShift,
  startOf,
} from './shifts';
import { isHeldBy, isVisitOf, isVisitOverWith, leaveVisitBefore } from './shiftVisit';
import { createTimerState, readTimerState, type ScheduleTimerState, writeTimerState } from './timerState';

export { scheduleAutoCheckinCopy, scheduleAutoCheckoutCopy } from './notices';
export type { AutomationSchedule, ScheduledShift, WeeklyScheduleEntry } from './shifts';

/** What puts a scheduled check-in or check-out on record. */
export interface ScheduledTracking {
  getState(): { checkInTime: number | null };
  resolveScheduledCheckInSite?(projectId: string): WorkSite | null;
  getSiteById(projectId: string): WorkSite | null;
  triggerScheduledCheckIn(site: WorkSite): Promise<unknown>;
  triggerScheduledCheckOut(): Promise<Pick<TrackingCommandResult, 'success' | 'error'>>;
}

const MINUTE_MS = 60_000;
const RECHECK_MS = 5 * MINUTE_MS;
const RETRY_MS = MINUTE_MS;
const MAX_RETRIES = 3;
const DEFAULT_TOLERANCE_MINUTES = 5;
/** A timer can fire a moment before its time, or be replaced at the moment at which it is due. */
const TIMER_SLACK_MS = 1_000;

/**
 * A check-out counts from when it is ordered. After a longer sleep it would invent hours: the visit is left to the core.
 * A phone that is awake and too slow goes on trying for a while.
 */
const LONGEST_SLEEP_MS = 15 * MINUTE_MS;
const LATEST_CHECK_OUT_MS = 60 * MINUTE_MS;

const SITE_OF_NO_PROJECT: WorkSite = {
  id: 'schedule_default',
  name: 'Pontaj programat',
  latitude: Number.NaN,
  longitude: Number.NaN,
};

/**
 * Checks a worker in and out by his published schedule. What was asked for is remembered with the shift that it was
 * for: a restart repeats nothing, and the next shift begins afresh.
 */
export class ScheduleTimerService {
  /** None while stopped. */
  private configuration: { schedule: AutomationSchedule; tracking: ScheduledTracking } | null = null;
  /** What checks him in and out by whatever is planned; none while the application is closed. */
  private tracking: ScheduledTracking | null = null;
  /** How often this was configured or stopped: work that took time goes on only under the latest. */
  private revision = 0;
  /** Replaced for each shift; an answer that comes late still marks the shift that it was for. */
  private state: ScheduleTimerState = createTimerState(null);
  private isStateRead = false;
  private retries = 0;
  private checkInTimer: TimerHandle | null = null;
  private checkOutTimer: TimerHandle | null = null;
  private retryTimer: TimerHandle | null = null;
  private recheckInterval: TimerHandle | null = null;
  /** Asked for and not answered yet. */
  private asked: { checkIn?: Promise<void>; checkOut?: Promise<void> } = {};
  private readonly noticesInTurn = createChain();

  async configure(
    schedule: AutomationSchedule,
    tracking: ScheduledTracking,
    { eligible = true }: { eligible?: boolean } = {},
  ): Promise<void> {
    if (!eligible) return this.stop();
    const revision = this.begin();
    this.configuration = { schedule, tracking };
    const { scheduleType, datedPlan } = schedule;
    if (datedPlan === undefined && scheduleType !== 'fixed' && scheduleType !== 'weekly') {
      console.warn(`[ScheduleTimerService] Unhandled schedule type: '${scheduleType}'`);
    }

    await this.loadState();
    // After a restart nobody may have looked yet whether a visit is open.
    if (!timeTrackingService.isCheckedIn()) {
      await timeTrackingService.refreshActiveSessionFromStorage().catch(() => undefined);
    }
    if (revision !== this.revision) return;
    this.recheckInterval = timers.setInterval(() => void this.recheck(), RECHECK_MS);
    await this.mark({ lastConfiguredAt: phoneTime.now(), schedule });
    try {
      await this.checkAndTrigger();
      this.scheduleNextTimers();
    } finally {
      await this.scheduleBackgroundNotifications();
    }
  }

  /** From now on he is checked in and out by what the office plans. Never rejects. */
  async follow(tracking: ScheduledTracking): Promise<void> {
    this.tracking = tracking;
    await this.followPlan();
  }

  /** His reminders go on. */
  leave(): void {
    this.tracking = null;
    this.begin();
  }

  /** Takes effect at once; resolves when its reminders are gone, too. */
  async stop(): Promise<void> {
    this.begin();
    await this.cancelScheduledNotifications();
  }

  /** What the office plans, whether somebody follows it now or not. False: it has to be told again. */
  async keepPlan(schedule: AutomationSchedule | null): Promise<boolean> {
    await this.loadState();
    if (JSON.stringify(schedule) !== JSON.stringify(this.state.schedule)) {
      await this.mark({ schedule });
      if (this.tracking) void this.followPlan();
    }
    return this.tracking !== null || this.scheduleBackgroundNotifications();
  }

  /** As the office has planned it, whether somebody follows it now or not. */
  async knownSchedule(): Promise<ScheduleTimerState['schedule']> {
    await this.loadState();
    return this.state.schedule;
  }

  getTodaySchedule(): ScheduledShift | null {
    if (!this.configuration) return null;
    const now = officeTime.now();
    const isUnfinished = (shift: ScheduledShift) =>
      endOf(shift) <= now && this.isTimeToCheckOut(shift) && !this.isEnded(shift) && this.isCheckedInDuring(shift);
    return findCurrentShift(this.configuration.schedule, now, isUnfinished);
  }

  async checkAndTrigger(): Promise<void> {
    const shift = this.getTodaySchedule();
    if (!shift) return;
    await this.takeUp(shift);
    await this.executeCheckIn(shift);
    const wasThere = this.state.isCheckInTriggered || this.isCheckedInDuring(shift);
    const dueAt = endOf(shift) + Math.min(this.toleranceMs(), RECHECK_MS);
    if (!wasThere || officeTime.now() < dueAt) return;
    await this.executeCheckOut(shift);
    // The next shift may have begun, and the phone may be back in a pocket before the next recheck.
    if (!this.isCurrent(shift)) await this.checkAndTrigger();
  }

  scheduleNextTimers(): void {
    timers.clearTimeout(this.checkInTimer);
    timers.clearTimeout(this.checkOutTimer);
    const shift = this.getTodaySchedule();
    if (!shift) return;
    const at = (instant: number, run: () => Promise<void>) => {
      const delay = instant - officeTime.now();
      if (delay <= -TIMER_SLACK_MS) return null;
      return timers.setTimeout(() => void run().catch(() => undefined), Math.max(0, delay));
    };
    this.checkInTimer = at(startOf(shift), async () => {
      if (this.isCurrent(shift)) await this.takeUp(shift);
      await this.executeCheckIn(shift);
    });
    this.checkOutTimer = at(endOf(shift), async () => {
      if (this.isCurrent(shift)) await this.takeUp(shift);
      await this.executeCheckOut(shift);
      // The next shift may follow at once.
      if (!this.isCurrent(shift) && !this.isCheckedInDuring(shift)) await this.recheck();
    });
  }

  /** False while it is not known whether he is to have any. */
  scheduleBackgroundNotifications(): Promise<boolean> {
    return this.noticesInTurn(async () => {
      const isReminded = this.configuration !== null || (await isToBeReminded());
      if (isReminded === null) return false;
      if (!this.configuration) await this.loadState();
      const schedule = this.configuration ? this.configuration.schedule : this.state.schedule;
      await keepNotices(() => (isReminded && schedule ? planNotices(schedule, officeTime.now()) : []));
      return true;
    }).catch(() => false);
  }

  /** Whoever comes while one is asked for waits for its answer. */
  executeCheckIn(shift: ScheduledShift): Promise<void> {
    const { asked } = this;
    asked.checkIn ??= this.checkIn(shift).finally(() => {
      asked.checkIn = undefined;
    });
    return asked.checkIn;
  }

  scheduleCheckInRetry(shift: ScheduledShift): void {
    if (!this.configuration || this.retries >= MAX_RETRIES) return;
    this.retries += 1;
    timers.clearTimeout(this.retryTimer);
    this.retryTimer = timers.setTimeout(() => void this.executeCheckIn(shift).catch(() => undefined), RETRY_MS);
  }

  /** Whoever comes while one is asked for waits for its answer. */
  executeCheckOut(shift: ScheduledShift): Promise<void> {
    const { asked } = this;
    asked.checkOut ??= this.checkOut(shift).finally(() => {
      asked.checkOut = undefined;
    });
    return asked.checkOut;
  }

  private begin(): number {
    this.revision += 1;
    this.configuration = null;
    this.clearTimers();
    return this.revision;
  }

  private async followPlan(): Promise<void> {
    const revision = this.begin();
    await this.loadState();
    const { tracking, state } = this;
    if (!tracking || revision !== this.revision) return;
    const following = state.schedule ? this.configure(state.schedule, tracking) : this.stop();
    await following.catch((error) => console.warn('[ScheduleTimerService] The schedule cannot be followed:', error));
  }

  private async recheck(): Promise<void> {
    await this.checkAndTrigger().catch(() => undefined);
    attempt(() => this.scheduleNextTimers());
  }

  private async checkIn(shift: ScheduledShift): Promise<void> {
    const { configuration, state } = this;
    if (!configuration || state.isCheckInTriggered || !this.datedEffectIsCurrent(shift, 'start')) return;
    await this.takeBackDutyStop();
    if (!this.configuration) return;
    const believed = timeTrackingService.getActiveSession();
    if (!(await isHeldBy(shift, believed))) {
      const { tracking } = configuration;
      const site = findSite(tracking, shift.projectId);
      const begin = async (at: WorkSite) => {
        await leaveVisitBefore(shift, believed);
        await tracking.triggerScheduledCheckIn(at);
      };
      const isAnswered = site && (await settles(() => begin(site)));
      if (!isAnswered) return this.scheduleCheckInRetry(shift);
    }
    await this.mark({ isCheckInTriggered: true }, state);
  }

  private async checkOut(shift: ScheduledShift): Promise<void> {
    const { configuration, state } = this;
    if (!configuration || state.isCheckOutTriggered || !this.datedEffectIsCurrent(shift, 'end')) return;
    await this.mark({ checkOutTriedAt: officeTime.now() }, state);
    const isOver = await isVisitOverWith(shift, timeTrackingService.getActiveSession()).catch(() => null);
    // The process may have slept while the core was asked.
    if (isOver === null || !this.configuration || !this.isTimeToCheckOut(shift)) return;
    if (isOver) {
      const askedAt = phoneTime.now();
      const isOut = await endVisit(configuration.tracking, shift).catch(() => false);
      await this.rememberDutyStop(askedAt);
      if (!isOut) return;
    }
    await this.mark({ isCheckOutTriggered: true }, state);
  }

  /** A timer may have been set for another shift, or fire long after its time on a phone that slept. */
  private datedEffectIsCurrent(shift: ScheduledShift, phase: 'start' | 'end'): boolean {
    if (!this.isCurrent(shift)) return false;
    if (phase === 'end') return this.isTimeToCheckOut(shift);
    const now = officeTime.now();
    return now >= startOf(shift) - Math.max(this.toleranceMs(), TIMER_SLACK_MS) && now < endOf(shift);
  }

  private isTimeToCheckOut(shift: ScheduledShift): boolean {
    const end = endOf(shift);
    const triedAt = this.isTakenUp(shift) ? this.state.checkOutTriedAt : 0;
    const now = officeTime.now();
    return (
      now >= end - TIMER_SLACK_MS &&
      now <= Math.max(end, triedAt) + LONGEST_SLEEP_MS &&
      now <= end + LATEST_CHECK_OUT_MS
    );
  }

  private isCurrent(shift: ScheduledShift): boolean {
    const current = this.getTodaySchedule();
    return current !== null && isSameShift(current, shift);
  }

  private isCheckedInDuring(shift: ScheduledShift): boolean {
    const visit = timeTrackingService.getActiveSession();
    return visit !== null && isVisitOf(shift, visit);
  }

  private isTakenUp(shift: ScheduledShift): boolean {
    return isSameShift({ startDay: this.state.scheduledDate, shiftKey: this.state.scheduledShiftKey }, shift);
  }

  private isEnded(shift: ScheduledShift): boolean {
    return this.isTakenUp(shift) && this.state.isCheckOutTriggered;
  }

  private async takeUp(shift: ScheduledShift): Promise<void> {
    if (this.isTakenUp(shift)) return;
    const { startDay, shiftKey } = shift;
    const { scheduledShiftKey, isCheckInTriggered, isCheckOutTriggered } = this.state;
    // Whoever left early does not come back because the office lets the others stay longer.
    const hasBegun = isCheckInTriggered && !isCheckOutTriggered && isWithOtherEnd(shift, scheduledShiftKey);
    timers.clearTimeout(this.retryTimer);
    this.retries = 0;
    this.asked = {};
    this.state = { ...this.state, isCheckInTriggered: hasBegun, isCheckOutTriggered: false, checkOutTriedAt: 0 };
    await this.mark({ scheduledDate: startDay, scheduledShiftKey: shiftKey });
  }

  /** A scheduled check-out counts as the worker's own end of duty, under which nothing would be sensed from then on. */
  private async rememberDutyStop(askedAt: number): Promise<void> {
    const stop = pontajModeService.getConfig().privacyDutyStop;
    if (stop && 'stoppedAt' in stop && stop.stoppedAt >= askedAt) await this.mark({ dutyStoppedAt: stop.stoppedAt });
  }

  private async takeBackDutyStop(): Promise<void> {
    const { companyId, workerId, dutyStoppedAt } = this.state;
    const stop = pontajModeService.getConfig().privacyDutyStop;
    if (!stop || !('stoppedAt' in stop) || stop.stoppedAt !== dutyStoppedAt) return;
    await timeTrackingService.clearExplicitDutyStop(companyId, workerId);
  }

  private toleranceMs(): number {
    return (this.configuration?.schedule.toleranceMinutes ?? DEFAULT_TOLERANCE_MINUTES) * MINUTE_MS;
  }

  private clearTimers(): void {
    for (const timer of [this.checkInTimer, this.checkOutTimer, this.retryTimer]) timers.clearTimeout(timer);
    timers.clearInterval(this.recheckInterval);
  }

  /** Unless it was configured again meanwhile: then the reminders are those of the new schedule. */
  private cancelScheduledNotifications(): Promise<void> {
    return this.noticesInTurn(async () => {
      if (!this.configuration) await keepNotices(() => []);
    }).catch(() => undefined);
  }

  private async mark(change: Partial<ScheduleTimerState>, state = this.state): Promise<void> {
    Object.assign(state, change);
    if (state === this.state) await writeTimerState(state);
  }

  /** Another worker on this phone begins without the marks of the one before. */
  private async loadState(): Promise<void> {
    if (!this.isStateRead) {
      const stored = await readTimerState();
      if (stored && !this.isStateRead) this.state = stored;
      this.isStateRead = true;
    }
    const owner = readSignedInWorker();
    const { companyId, workerId } = this.state;
    if (companyId !== owner?.companyId || workerId !== owner?.workerId) {
      this.state = createTimerState(owner);
      this.asked = {};
      this.retries = 0;
    }
  }
}

/**
 * Whether his firm has his schedule check him in and out, or his phone, which may not look where he is; null while that is
 * not known.
 */
async function isToBeReminded(): Promise<boolean | null> {
  const config = pontajModeService.getConfig();
  if (config.runtimeConfigHydration !== 'resolved') return null;
  // The phone stands at a gate, and its manager checks herself in and out there.
  if (await isKioskOpen()) return false;
  if (scheduledAutoEligible(config)) return true;
  if (checksInByHand() || resolveAttendanceStart(config, true) !== 'alone') return false;
  if (useAuthStore.getState().trackingConsentAccepted === null) return null;
  return !((await resolveOsCriticalLocationGranted()) && (await permissions.locationServicesEnabled()));
}

/** Null for a project whose site the tracking does not know, or not yet. */
function findSite(tracking: ScheduledTracking, projectId: string | undefined): WorkSite | null {
  if (!projectId) return SITE_OF_NO_PROJECT;
  return tracking.resolveScheduledCheckInSite?.(projectId) ?? tracking.getSiteById(projectId);
}

async function settles(ask: () => Promise<unknown>): Promise<boolean> {
  try {
    await ask();
    return true;
  } catch {
    return false;
  }
}

/** Answers whether nothing is open any more. The tracking only knows visits that it put on record itself. */
async function endVisit(tracking: ScheduledTracking, shift: ScheduledShift): Promise<boolean> {
  const { checkInTime } = tracking.getState();
  if (checkInTime !== null && isVisitOf(shift, { checkInTime })) {
    const answer = await tracking.triggerScheduledCheckOut();
    if (answer.error !== 'no_current_site') return answer.success;
  }
  // What the core has begun may still be on its way into the ledger.
  if (!timeTrackingService.isCheckedIn()) return false;
  const result = await timeTrackingService.checkOut(undefined, { automatic: true, endsDuty: true });
  return result.success && !isOutcomeOpen(result);
}

export const scheduleTimerService = new ScheduleTimerService();
export default scheduleTimerService;
