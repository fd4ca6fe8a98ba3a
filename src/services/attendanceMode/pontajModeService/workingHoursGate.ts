/*
 * Holds the worker's current schedule and answers whether check-in is open at this moment. A
 * schedule is set first; isOpen then asks either the fixed hours or the dated plan, and without a
 * usable schedule it answers true. When a caller finds the gate closed, notifyBlocked tells the
 * worker with a toast and a notice, at most once per cooldown.
 */
import { toastService } from '@/services/feedback/toastService';
import { isWaitOver, officeTime, startWait, type Wait } from '@/utils/time';
import type { DatedSchedulePlan, WorkerSchedule } from '@/utils/workerSchedule';
import { sendNotice } from './notices';
import { type FixedWorkingHours, isWithinDatedPlan, isWithinFixedHours } from './workingHours';

/**
 * Five minutes.
 */
const WORKING_HOURS_BLOCK_COOLDOWN_MS = 300_000;
const BLOCKED = 'Pontaj blocat de program';

/** Keeps the automatic check-in inside the worker's schedule; open while no schedule is known. */
export class WorkingHoursGate {
  private fixedHours: FixedWorkingHours = { start: '08:00', end: '20:00', days: [1, 2, 3, 4, 5] };
  private workerScheduleConfigured = false;
  /** Absent: the fixed hours count. Null: there is a plan, but none that can be used. */
  private datedSchedule: DatedSchedulePlan | null | undefined;
  private silence: Wait | null = null;

  /**
   * Takes over a new schedule, where null is read as one with no fields. Fixed hours count as
   * configured only with a start, an end and a list of days; a missing part keeps its earlier
   * value, which isOpen does not consult while nothing is configured.
   */
  setWorkerSchedule(schedule: WorkerSchedule | null): void {
    const { fixedStartTime: start, fixedEndTime: end, fixedDays: days, datedPlan } = schedule ?? {};
    // A plan of null still counts as a plan, so the fixed hours are not used in its place.
    const hasPlan = datedPlan !== undefined;
    this.workerScheduleConfigured = hasPlan || Boolean(start && end && Array.isArray(days));
    this.datedSchedule = datedPlan;
    this.fixedHours = {
      start: start || this.fixedHours.start,
      end: end || this.fixedHours.end,
      days: Array.isArray(days) ? days : this.fixedHours.days,
    };
  }

  /**
   * The fixed hours and a running silence stay as they are; isOpen answers true from here until
   * another schedule is set.
   */
  clear(): void {
    this.workerScheduleConfigured = false;
    this.datedSchedule = undefined;
  }

  isOpen(projectId?: string): boolean {
    if (!this.workerScheduleConfigured) return true;
    return this.datedSchedule === undefined
      ? isWithinFixedHours(this.fixedHours, officeTime.now())
      : isWithinDatedPlan(this.datedSchedule, officeTime.now(), projectId);
  }

  async notifyBlocked(projectName?: string): Promise<void> {
    if (!isWaitOver(this.silence)) return;
    // The silence starts before the notice is awaited, so a second call in the meantime does not
    // repeat the message.
    this.silence = startWait(WORKING_HOURS_BLOCK_COOLDOWN_MS);

    const { start, end } = this.fixedHours;
    const subject = `Orvanta${projectName ? ` la ${projectName}` : ''} este permis doar în`;
    const [schedule, description] = this.datedSchedule
      ? ['programul publicat pentru această zi', `${subject} programul publicat pentru această zi.`]
      : [`${start}-${end}`, `${subject} intervalul ${start}-${end}.`];
    toastService.show({ type: 'warning', message: BLOCKED, description, duration: 7000 });
    await sendNotice({
      title: BLOCKED,
      body: description,
      data: { type: 'working_hours_block', projectName, schedule },
    });
  }
}
