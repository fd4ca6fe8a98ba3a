/*
 * Sorts levels into named tiers and streaks into colours, as plain lookups for the components that
 * draw them.
 */
import { COLORS, colors } from '@/theme';
import { INK_SURFACES, TONES } from '@/theme/ink';
import type { IconName } from '../../Icon';

export interface LevelTier {
  from: number;
  to: number;
  name: string;
  icon: IconName;
  color: string;
}

/**
 * Both ends are included and whole levels leave no gap: 15 is in the second tier, 16 in the third.
 * Below 1 and above 100 nothing matches.
 */
export const LEVEL_TIERS = [
  { from: 1, to: 5, name: 'Debutant', icon: 'star', color: INK_SURFACES.textMuted },
  { from: 6, to: 15, name: 'Profesionist', icon: 'medal', color: TONES.green.base },
  { from: 16, to: 30, name: 'Specialist', icon: 'ribbon', color: TONES.blue.base },
  { from: 31, to: 50, name: 'Expert', icon: 'trophy', color: TONES.amber.base },
  { from: 51, to: 100, name: 'Maestru', icon: 'diamond', color: TONES.amber.base },
] as const satisfies readonly LevelTier[];

export function findLevelTier(level: number): LevelTier | undefined {
  return LEVEL_TIERS.find(({ from, to }) => level >= from && level <= to);
}

export const MILESTONE_DAYS = 5;

/**
 * The order matters: with the lowest threshold first, 100 days would get the colour of 5.
 */
export function getMilestoneColor(days: number): string {
  if (days >= 100) return colors.purple[500];
  if (days >= 30) return colors.amber[500];
  if (days >= 10) return colors.emerald[500];
  return days >= MILESTONE_DAYS ? COLORS.orange : colors.slate[400];
}
