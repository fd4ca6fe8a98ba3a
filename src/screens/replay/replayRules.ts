/*
 * Turns raw location samples into days with their figures, and a day into what the views draw.
 * groupIntoDays sorts and splits the samples, and toDay sums up each group. sharesOf, barOf and
 * projectTrail then derive shares and coordinates from the result. The functions keep no state and
 * leave their input unchanged.
 */
import type { LocationSample } from '@/database/asyncStorageDb';
import { ACTIVITY_LABELS } from '@/services/activity/activityTypes';
import { boundsOf, hasPosition, pathLength } from '@/services/activity/geometry';
import { colors } from '@/theme/colors';
import { toRomaniaDateKey } from '@/utils/romaniaDay';

/**
 * A day exists because a sample fell on it, so groupIntoDays never makes one with an empty list.
 */
export interface ReplayDay {
  /** The Romania day. */
  date: string;
  /** Oldest first. */
  samples: LocationSample[];
  stats: {
    totalSamples: number;
    totalSteps: number;
    /** Whole metres. */
    totalDistance: number;
    floorsClimbed: number;
    /**
     * Number of samples for each activity, not time spent. The counts add up to totalSamples,
     * which sharesOf divides by.
     */
    activityBreakdown: Map<string, number>;
    /** Whole minutes. */
    duration: number;
  };
}

export const TRAIL = { height: 220, margin: 20 };
/**
 * Stands in for a span of exactly zero. Smaller spans above zero are used as they are.
 */
const LEAST_SPAN_DEGREES = 0.001;
const BAR = { mostActivities: 5, leastPercent: 3 };

/**
 * One object is both the entry for unknown and the fallback of lookOf.
 */
const UNKNOWN = { ...ACTIVITY_LABELS.unknown, color: colors.slate[300] };
/**
 * Keyed by plain strings, because samples may carry activities that are not listed. What follows
 * the spread overrides the shared label.
 */
export const ACTIVITY_LOOKS = new Map<string, { emoji: string; label: string; color: string }>(
  Object.entries({
    stationary: { ...ACTIVITY_LABELS.stationary, color: colors.slate[400] },
    walking: { ...ACTIVITY_LABELS.walking, color: colors.emerald[500] },
    running: { ...ACTIVITY_LABELS.running, color: colors.amber[500] },
    climbing: { ...ACTIVITY_LABELS.climbing, color: colors.purple[500] },
    lifting: { ...ACTIVITY_LABELS.lifting, color: colors.blue[500] },
    shoveling: { ...ACTIVITY_LABELS.shoveling, label: 'Săpat', color: colors.amber[600] },
    hammering: { ...ACTIVITY_LABELS.hammering, color: colors.red[500] },
    carrying: { ...ACTIVITY_LABELS.carrying, color: colors.purple[600] },
    bending: { ...ACTIVITY_LABELS.bending, color: colors.emerald[600] },
    vehicle: { ...ACTIVITY_LABELS.vehicle, color: colors.slate[600] },
    unknown: UNKNOWN,
  }),
);

/**
 * An empty activity counts as unknown too, which ?? would let through.
 */
export const activityOf = (sample: LocationSample) => sample.activity_type || 'unknown';
export const lookOf = (activity: string) => ACTIVITY_LOOKS.get(activity) ?? UNKNOWN;

/**
 * Expects at least one sample, oldest first: the duration and the running counts are read from the
 * two ends.
 */
function toDay(date: string, samples: LocationSample[]): ReplayDay {
  const [first, last] = [samples[0]!, samples.at(-1)!];
  const activityBreakdown = new Map<string, number>();
  for (const activity of samples.map(activityOf))
    activityBreakdown.set(activity, (activityBreakdown.get(activity) ?? 0) + 1);
  // Steps and floors are taken from the last sample and not summed, because the step count is
  // cumulative. If the last sample lacks a count, the day shows 0, even when earlier ones had it.
  const stats = {
    totalSamples: samples.length,
    totalSteps: last.cumulative_steps ?? 0,
    totalDistance: Math.round(pathLength(samples)),
    floorsClimbed: last.floors_climbed ?? 0,
    activityBreakdown,
    duration: Math.round((last.timestamp - first.timestamp) / 60_000),
  };
  return { date, samples, stats };
}

/** Newest first. */
export function groupIntoDays(samples: readonly LocationSample[]): ReplayDay[] {
  const days = new Map<string, LocationSample[]>();
  // Sorts a copy, since sort works in place and the input belongs to the caller. The order also
  // matters for the result: a Map keeps insertion order, so the days come out oldest first and are
  // reversed at the end.
  for (const sample of [...samples].sort((one, other) => one.timestamp - other.timestamp)) {
    const date = toRomaniaDateKey(sample.timestamp);
    if (!days.has(date)) days.set(date, []);
    days.get(date)!.push(sample);
  }
  return [...days].map(([date, ofDay]) => toDay(date, ofDay)).reverse();
}

/** The most frequent first; the percentages are exact. */
export function sharesOf({ stats }: ReplayDay): { activity: string; percent: number }[] {
  // Equal counts keep the order in which the activities first occurred that day, as the sort is
  // stable.
  return [...stats.activityBreakdown]
    .sort(([, one], [, other]) => other - one)
    .map(([activity, count]) => ({ activity, percent: (count * 100) / stats.totalSamples }));
}

/**
 * Takes the five largest first and then drops those below 3%, so the parts may leave a gap: 70,
 * 20, 8 and 2 become 70, 20 and 8, together 98.
 */
export const barOf = (day: ReplayDay) =>
  sharesOf(day)
    .slice(0, BAR.mostActivities)
    .filter(({ percent }) => percent >= BAR.leastPercent);

/**
 * Expects whole minutes. 59 gives "59m", 60 gives "1h 0m" and 150 gives "2h 30m".
 */
export const formatDuration = (minutes: number) =>
  minutes >= 60 ? `${Math.floor(minutes / 60)}h ${minutes % 60}m` : `${minutes}m`;

/** North is up. Each direction fills the plot by itself, so the trail's proportions are not kept. */
export function projectTrail(samples: readonly LocationSample[], width: number): { x: number; y: number }[] {
  const fixes = samples.filter(hasPosition);
  const bounds = boundsOf(fixes);
  if (!bounds) return [];
  const { south, north, west, east } = bounds;
  // Stretches an offset over the plot between the margins: half a span at width 300 gives 20 + 0.5
  // * 260 = 150. When all positions share a coordinate, the offset is 0 as well, and the
  // substitute span avoids 0 / 0, so the points land on the margin.
  const place = (offset: number, span: number, size: number) =>
    TRAIL.margin + (offset / (span || LEAST_SPAN_DEGREES)) * (size - 2 * TRAIL.margin);
  // Latitude is measured down from the north, because y grows downwards in a drawing.
  return fixes.map(({ latitude, longitude }) => ({
    x: place(longitude - west, east - west, width),
    y: place(north - latitude, north - south, TRAIL.height),
  }));
}
