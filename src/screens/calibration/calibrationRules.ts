/*
 * Holds the fixed choices of the calibration screen with their Romanian texts, and small pure
 * functions that look up, format and sort what it shows.
 */
import { ACTIVITY_LABELS, ACTIVITY_TYPES, isActivityType } from '@/services/activity/activityTypes';
import type { CalibrationStats } from '@/services/activity/calibrationDataService';
import type { ActivityPlacement } from '@/utils/activityVocabulary';

export type CalibrationMode = 'record' | 'correct';

export const MODES: Record<CalibrationMode, string> = { record: 'Înregistrare', correct: 'Corecție' };

/**
 * Keyed by the full placement type, so a placement added there does not compile until it has a
 * text here.
 */
export const PLACEMENTS: Record<ActivityPlacement, string> = {
  trouser_pocket: 'Buzunar pantaloni',
  shirt_pocket: 'Buzunar cămașă',
  jacket_pocket: 'Buzunar geacă',
  belt: 'Centură',
  hand: 'În mână',
  other: 'Altul',
  unknown: 'Necunoscut',
};

/**
 * 'unknown' is left out here as in findActivity, so what is offered and what can be looked up stay
 * the same set.
 */
export const ACTIVITIES = ACTIVITY_TYPES.filter((key) => key !== 'unknown').map((key) => ({
  key,
  ...ACTIVITY_LABELS[key],
}));

/** Undefined for what cannot be chosen here. */
export const findActivity = (key: string) =>
  isActivityType(key) && key !== 'unknown' ? ACTIVITY_LABELS[key] : undefined;

/** "1:05". */
export const formatElapsed = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

/** The most frequent first. */
export const countsByActivity = ({ samplesPerActivity }: CalibrationStats) =>
  Object.entries(samplesPerActivity).sort(([, one], [, other]) => other - one);
