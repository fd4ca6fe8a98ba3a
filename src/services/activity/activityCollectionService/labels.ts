/*
 * Finds the emoji and the Romanian label for an activity name, with rows here taking precedence
 * over shared ones of the same name.
 */
import { ACTIVITY_LABELS } from '../activityTypes';

const LABELS = new Map<string, { emoji: string; label: string }>(
  Object.entries({
    ...ACTIVITY_LABELS,
    shoveling: { emoji: '⛏\uFE0F', label: 'Săpat cu lopata' },
    reaching_up: { emoji: '🙋', label: 'Ridicare brațe' },
    carrying_heavy: ACTIVITY_LABELS.carrying,
    digging: { emoji: '⛏\uFE0F', label: 'Săpat' },
    welding: { emoji: '🔥', label: 'Sudură' },
    painting: { emoji: '🎨', label: 'Vopsit' },
    measuring: { emoji: '📐', label: 'Măsurare' },
    supervising: { emoji: '👷', label: 'Supraveghere' },
    break: { emoji: '☕', label: 'Pauză' },
  }),
);

/**
 * Any name without a row gets the one for unknown, so callers always have something to display.
 */
const rowOf = (activity: string) => LABELS.get(activity) ?? ACTIVITY_LABELS.unknown;

export const getActivityEmoji = (activity: string) => rowOf(activity).emoji;
export const getActivityLabel = (activity: string) => rowOf(activity).label;
