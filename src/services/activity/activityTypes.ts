/** In the order that settles a tie between two patterns. */
export const ACTIVITY_LABELS = {
  stationary: { emoji: '🧍', label: 'Staționar', labelEn: 'Stationary' },
  walking: { emoji: '🚶', label: 'Mers', labelEn: 'Walking' },
  running: { emoji: '🏃', label: 'Alergare', labelEn: 'Running' },
  climbing: { emoji: '🪜', label: 'Urcare', labelEn: 'Climbing' },
  stairs_up: { emoji: '🪜', label: 'Scări în sus', labelEn: 'Stairs up' },
  stairs_down: { emoji: '🪜', label: 'Scări în jos', labelEn: 'Stairs down' },
  lifting: { emoji: '🏋\uFE0F', label: 'Ridicare', labelEn: 'Lifting' },
  shoveling: { emoji: '⛏\uFE0F', label: 'Săpat/Lopătat', labelEn: 'Shoveling' },
  hammering: { emoji: '🔨', label: 'Ciocănit', labelEn: 'Hammering' },
  carrying: { emoji: '📦', label: 'Transport', labelEn: 'Carrying' },
  bending: { emoji: '🔧', label: 'Aplecări', labelEn: 'Bending' },
  reaching_up: { emoji: '🙆', label: 'Lucru sus', labelEn: 'Reaching up' },
  operating_machine: { emoji: '🚜', label: 'Operare utilaj', labelEn: 'Operating machine' },
  standing_work: { emoji: '🧑\u200D🏭', label: 'Lucru în picioare', labelEn: 'Standing work' },
  cycling: { emoji: '🚴', label: 'Ciclism', labelEn: 'Cycling' },
  vehicle: { emoji: '🚗', label: 'În vehicul', labelEn: 'In vehicle' },
  unknown: { emoji: '❓', label: 'Necunoscut', labelEn: 'Unknown' },
};

/**
 * Derived from the table, so a label added there widens this type, the list and the check below
 * together.
 */
export type ActivityType = keyof typeof ACTIVITY_LABELS;
export type Intensity = 'low' | 'medium' | 'high';

/**
 * Object.keys follows the order of writing for names like these, so the tie order of the table
 * carries over.
 */
export const ACTIVITY_TYPES = Object.keys(ACTIVITY_LABELS) as ActivityType[];

/**
 * Only the table's own keys count: 'toString', which every object inherits, is refused.
 */
export const isActivityType = (name: string): name is ActivityType => Object.hasOwn(ACTIVITY_LABELS, name);

/** From the mean of the acceleration, in g, and its variance. */
export function intensityOf({ magnitude, variance }: { magnitude: number; variance: number }): Intensity {
  // Either measure is enough by itself: a magnitude of 1.0 with a variance of 0.35 is 'high'.
  if (variance > 0.3 || magnitude > 1.5) return 'high';
  // The limits themselves belong to the lower step: 1.5 with 0.3 is still 'medium', and 1.2 with
  // 0.1 is 'low'.
  return variance > 0.1 || magnitude > 1.2 ? 'medium' : 'low';
}
