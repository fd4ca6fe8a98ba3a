import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { phoneTime } from '@/utils/time';
import type { DailyActivitySummary } from '../../activityCollectionService';

/** How a worker's days usually go. Shares run from 0 to 1. */
export type WorkerActivityBaseline = ReturnType<typeof getDefaultBaseline>;
export type MeasuredDay = ReturnType<typeof measureDay>;

export function getDefaultBaseline(workerId: string, jobRole = 'default') {
  const usual = mobileConfigService.getAnomalyBaselineConfig();
  return {
    workerId,
    jobRole,
    avgStepsPerHour: usual.defaultStepsPerHour,
    avgDistancePerHour: usual.defaultDistancePerHour,
    avgActivePercentage: usual.defaultActivePercentage,
    avgStationaryPercentage: usual.defaultStationaryPercentage,
    avgFloorsPerDay: usual.defaultFloorsPerDay,
    stdStepsPerHour: usual.stdStepsPerHour,
    stdActivePercentage: usual.stdActivePercentage,
    stdStationaryPercentage: usual.stdActivePercentage,
    typicalBreakTimes: [{ hour: 12, minute: 0 }],
    typicalHighActivityTimes: [
      { hour: 9, minute: 0 },
      { hour: 14, minute: 0 },
    ],
    sampleDays: 0,
    lastUpdated: phoneTime.now(),
  };
}

/** Throws for a text that is no baseline. */
export function parseBaseline(text: string): WorkerActivityBaseline {
  const stored = JSON.parse(text) as WorkerActivityBaseline;
  if (typeof stored.sampleDays !== 'number') throw new Error('activity_baseline_unreadable');
  stored.stdStationaryPercentage ??= Math.max(stored.stdActivePercentage, 0.25 * stored.avgStationaryPercentage);
  return stored;
}

export function measureDay(summary: DailyActivitySummary) {
  const minutes = summary.activeMinutes + summary.stationaryMinutes + summary.breakMinutes;
  const hours = minutes > 0 ? minutes / 60 : summary.hoursWorked;
  return {
    hours,
    active: minutes > 0 ? summary.activeMinutes / minutes : 0,
    stationary: minutes > 0 ? summary.stationaryMinutes / minutes : 0,
    stepsPerHour: summary.totalSteps / hours,
    distancePerHour: summary.totalDistanceMeters / hours,
    floors: summary.floorsClimbed,
  };
}

export function updateStdDev(deviation: number, mean: number, value: number, days: number): number {
  const difference = value - mean;
  if (days < 1) return deviation;
  if (days === 1) return Math.sqrt(difference ** 2 / 2);
  const nextMean = mean + difference / (days + 1);
  return Math.sqrt(Math.max(0, (days * deviation ** 2 + difference * (value - nextMean)) / days));
}

/** The first days weigh most, until the baseline is the worker's own. */
export function foldDay(old: WorkerActivityBaseline, day: MeasuredDay): WorkerActivityBaseline {
  const days = old.sampleDays;
  const weight = days === 0 ? 1 : days < 5 ? 0.5 : 0.1;
  const blend = (average: number, value: number) => average * (1 - weight) + value * weight;
  return {
    ...old,
    avgStepsPerHour: blend(old.avgStepsPerHour, day.stepsPerHour),
    avgDistancePerHour: blend(old.avgDistancePerHour, day.distancePerHour),
    avgActivePercentage: blend(old.avgActivePercentage, day.active),
    avgStationaryPercentage: blend(old.avgStationaryPercentage, day.stationary),
    avgFloorsPerDay: blend(old.avgFloorsPerDay, day.floors),
    stdStepsPerHour: updateStdDev(old.stdStepsPerHour, old.avgStepsPerHour, day.stepsPerHour, days),
    stdActivePercentage: updateStdDev(old.stdActivePercentage, old.avgActivePercentage, day.active, days),
    stdStationaryPercentage: updateStdDev(
      old.stdStationaryPercentage,
      old.avgStationaryPercentage,
      day.stationary,
      days,
    ),
    sampleDays: days + 1,
    lastUpdated: phoneTime.now(),
  };
}
