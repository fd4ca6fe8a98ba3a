/*
 * Turns hours worked, check-in times and streaks into what a worker sees: written durations, a
 * level with its progress, coin rewards and achievement badges. Hours and streak days become
 * points, which are placed in a table of levels and, past its end, in levels of equal width.
 * Check-in rewards and the early-bird test read the hour through one helper, in a named zone or on
 * the phone's clock. Nothing is stored here: the functions return values, and adding up or keeping
 * the coins is left to the caller.
 */
import { clock } from '#platform/clock';
import { GN_ACCENTS } from '@/theme/ink';
import { dateFormatter } from './formatters';

/** "8h 0m", "1h 30m", "15 min". Minutes that round up to a whole hour are dropped: "8h". */
export function formatHoursMinutes(hours: number): string {
  if (!Number.isFinite(hours) || hours < 0) return '0 min';
  const whole = Math.floor(hours);
  // Rounding can give 60: 1.9999 hours leave 59.994 minutes. The next line carries that into the
  // hour, so "1h 60m" is never written.
  const minutes = Math.round((hours - whole) * 60);
  if (minutes === 60) return `${whole + 1}h`;
  return whole === 0 ? `${minutes} min` : `${whole}h ${minutes}m`;
}

/** "2h 0m 45s", "0m 07s". */
export function formatHoursMinutesSeconds(hours: number): string {
  // Rounded to whole seconds before it is split, so no part can reach 60: 1.9999 hours are 7199.64
  // seconds, then 7200, then "2h 0m 00s". Negative and non-finite input counts as 0.
  const total = Number.isFinite(hours) && hours > 0 ? Math.round(hours * 3600) : 0;
  const whole = Math.floor(total / 3600);
  const rest = `${Math.floor((total % 3600) / 60)}m ${String(total % 60).padStart(2, '0')}s`;
  return whole === 0 ? rest : `${whole}h ${rest}`;
}

export interface WorkerLevel {
  level: number;
  /** Points earned inside this level. */
  xp: number;
  /** Points from this level's beginning to the next one's. */
  nextLevelXp: number;
  /**
   * The share of this level already earned, from 0 to 1.
   */
  progress: number;
  /** A source text for the lookup. */
  title: string;
}

/**
 * Must stay in ascending order and without gaps, each "from" being the previous "from" plus its
 * width: calculateLevel takes the first band that ends above the points, and the place in the list
 * is the level's number.
 */
const FIRST_LEVELS = [
  { from: 0, width: 100, title: 'Debutant' },
  { from: 100, width: 300, title: 'Profesionist' },
  { from: 400, width: 600, title: 'Specialist' },
  { from: 1000, width: 1500, title: 'Expert' },
] as const;
/**
 * Begins where the last of the first levels ends, 1000 + 1500. Both have to change together.
 */
const LATER_LEVELS = { from: 2500, width: 2000 } as const;

function getLevelTitle(level: number): string {
  if (level >= 10) return 'Legenda';
  if (level >= 8) return 'Maestru';
  return level >= 6 ? 'Veteran' : 'Senior';
}

function toWorkerLevel(level: number, xp: number, nextLevelXp: number, title: string): WorkerLevel {
  // Negative points fall into the first band with a negative xp; the clamp keeps their progress at
  // 0.
  return { level, xp, nextLevelXp, progress: Math.min(1, Math.max(0, xp / nextLevelXp)), title };
}

/**
 * An hour is worth 10 points, with fractions of a point dropped, and a streak day 50. For 500
 * hours without a streak, 5000 points are 2500 beyond the first levels: one full width of 2000
 * makes it level 6, with 500 points inside it.
 */
export function calculateLevel(hours: number, streakDays: number): WorkerLevel {
  const points = Math.floor(hours * 10) + streakDays * 50;
  const index = FIRST_LEVELS.findIndex(({ from, width }) => points < from + width);
  // Past the first levels the index is -1, which finds no band and leads on to the later ones.
  const band = FIRST_LEVELS[index];
  if (band) return toWorkerLevel(index + 1, points - band.from, band.width, band.title);

  const beyond = points - LATER_LEVELS.from;
  const level = FIRST_LEVELS.length + 1 + Math.floor(beyond / LATER_LEVELS.width);
  return toWorkerLevel(level, beyond % LATER_LEVELS.width, LATER_LEVELS.width, getLevelTitle(level));
}

/** A whole percentage. */
export function getLevelProgress({ progress }: WorkerLevel): number {
  return Math.round(progress * 100);
}

const EARLY_BIRD_BEFORE_HOUR = 7;

function hourOf(time: Date | number, timeZone?: string): number {
  if (!timeZone) return new Date(time).getHours();
  try {
    // Some engines write midnight as 24.
    return Number(dateFormatter('en-GB', { timeZone, hour: 'numeric', hourCycle: 'h23' }).format(time)) % 24;
  } catch {
    // An unknown zone name makes the formatter throw; the phone's own hour then stands in, so a
    // check-in still gets its rewards.
    return new Date(time).getHours();
  }
}

export function isEarlyBird(time: Date | number, timeZone?: string): boolean {
  return hourOf(time, timeZone) < EARLY_BIRD_BEFORE_HOUR;
}

/** How long it still counts as early on the phone's clock; null from the last minute on. */
export function getEarlyBirdCountdown(): string | null {
  const now = clock.now();
  // setHours answers the timestamp of seven o'clock on the same day, so after seven the difference
  // is negative. Part minutes are dropped: 6:16 gives "44min", and 6:59:30 gives 0 and therefore
  // null.
  const minutes = Math.floor((new Date(now).setHours(EARLY_BIRD_BEFORE_HOUR, 0, 0, 0) - now) / 60_000);
  if (minutes <= 0) return null;
  return minutes < 60 ? `${minutes}min` : `${Math.floor(minutes / 60)}h ${minutes % 60}min`;
}

export const COIN_REWARDS = {
  CHECK_IN: 10,
  CHECK_IN_EARLY: 25,
  CHECK_IN_ON_TIME: 15,
  FULL_DAY: 50,
  OVERTIME_BONUS: 10,
  STREAK_DAILY: 10,
  STREAK_MILESTONE_5: 50,
  STREAK_MILESTONE_10: 100,
  STREAK_MILESTONE_30: 500,
  TASK_COMPLETE: 15,
  TASK_URGENT_COMPLETE: 25,
  GPS_COMPLIANCE: 5,
  PHOTO_VERIFICATION: 5,
  FIRST_CHECK_IN: 100,
} as const;

export interface CoinReward {
  amount: number;
  reason: string;
  icon: string;
}

const reward = (amount: number, reason: string, icon: string): CoinReward => ({ amount, reason, icon });

const ON_TIME_MINUTES = 5;
const FULL_DAY_HOURS = 8;
const MOST_STREAK_COINS = 500;

/**
 * Up to five minutes early or late, both ends included: 6:57 for "07:00" compares 417 with 420
 * minutes. Seconds are ignored.
 */
function isOnTime(time: Date | number, scheduledStart: string, timeZone?: string): boolean {
  // A start without a minutes part, such as "7", leaves NaN in the sum. Comparisons with NaN are
  // false, so such a start earns no bonus instead of failing.
  const [hours = Number.NaN, minutes = Number.NaN] = scheduledStart.split(':').map(Number);
  const actual = hourOf(time, timeZone) * 60 + new Date(time).getMinutes();
  return Math.abs(actual - (hours * 60 + minutes)) <= ON_TIME_MINUTES;
}

/**
 * The rewards add up and keep a fixed order: first check-in, check-in, early, on time. A first
 * check-in at 6:57 for "07:00" brings 100, 10, 25 and 15. Without a scheduled start the last one
 * is left out.
 */
export function calculateCheckInCoins(
  checkInTime: Date | number,
  scheduledStart?: string,
  isFirstCheckIn = false,
  timeZone?: string,
): CoinReward[] {
  const rewards = isFirstCheckIn ? [reward(COIN_REWARDS.FIRST_CHECK_IN, 'Prima pontare!', '🎉')] : [];
  rewards.push(reward(COIN_REWARDS.CHECK_IN, 'Check-in', '✓'));
  if (isEarlyBird(checkInTime, timeZone)) rewards.push(reward(COIN_REWARDS.CHECK_IN_EARLY, 'Pasarea matinala', '🌅'));
  if (scheduledStart && isOnTime(checkInTime, scheduledStart, timeZone)) {
    rewards.push(reward(COIN_REWARDS.CHECK_IN_ON_TIME, 'La fix!', '⏰'));
  }
  return rewards;
}

export function calculateWorkdayCoins(hoursWorked: number, hadGpsProblems = false): CoinReward[] {
  const rewards = hoursWorked >= FULL_DAY_HOURS ? [reward(COIN_REWARDS.FULL_DAY, 'Zi completa', '🏆')] : [];
  // To the nearest whole hour, a half going down.
  const overtime = Math.ceil(hoursWorked - FULL_DAY_HOURS - 0.5);
  // For 10.6 hours, 2.1 is rounded up to 3 hours and 30 coins; for 8.5 hours the result is 0 and
  // no reward is added.
  if (overtime > 0) rewards.push(reward(COIN_REWARDS.OVERTIME_BONUS * overtime, `+${overtime}h overtime`, '💪'));
  if (!hadGpsProblems) rewards.push(reward(COIN_REWARDS.GPS_COMPLIANCE, 'GPS OK', '📍'));
  return rewards;
}

/**
 * From the longest down, because calculateStreakCoins takes the first milestone that has been
 * reached.
 */
const STREAK_MILESTONES = [
  { days: 30, amount: COIN_REWARDS.STREAK_MILESTONE_30, icon: '👑' },
  { days: 10, amount: COIN_REWARDS.STREAK_MILESTONE_10, icon: '🌟' },
  { days: 5, amount: COIN_REWARDS.STREAK_MILESTONE_5, icon: '⭐' },
] as const;

export function calculateStreakCoins(days: number): CoinReward[] {
  // Written as a negation so that NaN, too, ends here.
  if (!(days > 0)) return [];
  // The daily part grows by 10 a day up to 500, which is reached at 50 days. The milestone comes
  // on top and is not capped: 12 days bring 120 + 100, and 60 days 500 + 500.
  const daily = reward(Math.min(COIN_REWARDS.STREAK_DAILY * days, MOST_STREAK_COINS), `${days} zile streak`, '🔥');
  // Reached means at least that many days, so the milestone is included on later days as well, not
  // just on the day itself.
  const highest = STREAK_MILESTONES.find((milestone) => days >= milestone.days);
  return highest ? [daily, reward(highest.amount, `Streak ${highest.days} zile!`, highest.icon)] : [daily];
}

export function calculateTaskCoins(isUrgent = false): CoinReward {
  return isUrgent
    ? reward(COIN_REWARDS.TASK_URGENT_COMPLETE, 'Lucrare urgentă terminată', '🚀')
    : reward(COIN_REWARDS.TASK_COMPLETE, 'Lucrare terminată', '✅');
}

/**
 * An empty list gives 0.
 */
export function sumCoinRewards(rewards: readonly CoinReward[]): number {
  return rewards.reduce((total, { amount }) => total + amount, 0);
}

export function formatCoins(amount: number): string {
  return `${amount} ⚡`;
}

export interface AchievementBadge {
  id: string;
  icon: string;
  label: string;
  description: string;
  color: string;
  coinReward: number;
}

const { lime, steel } = GN_ACCENTS;

/**
 * Written as rows and turned into objects keyed by their id, so key and id cannot differ. The
 * order within a row must match the destructuring below.
 */
export const ACHIEVEMENTS: Readonly<Record<string, AchievementBadge>> = Object.fromEntries(
  (
    [
      ['early_bird', 'sunrise', 'Pasarea Matinala', 'Incepe munca inainte de 7:00', steel, 50],
      ['long_haul', 'clock', 'Rezistenta', 'Lucreaza peste 10 ore intr-o zi', steel, 75],
      ['streak_master', 'flame', 'Consecventa', 'Mentine un streak de 5 zile', lime, 100],
      ['streak_legend', 'crown', 'Legenda Streak', 'Mentine un streak de 30 zile', lime, 500],
      ['sync_king', 'refresh-cw', 'Sincronizare', 'Sincronizeaza datele de 10 ori offline', steel, 30],
      ['first_timer', 'star', 'Prima Zi', 'Finalizeaza prima zi de munca', steel, 100],
      ['task_master', 'check-circle', 'Zece lucrări', 'Termină 10 lucrări', lime, 150],
      ['hundred_hours', 'award', '100 Ore', 'Acumuleaza 100 ore de munca', steel, 200],
    ] as const
  ).map(([id, icon, label, description, color, coinReward]) => [
    id,
    { id, icon, label, description, color, coinReward },
  ]),
);

/**
 * Compares the ids of the catalogue's own entries instead of indexing by the given text, so
 * inherited names such as "constructor" find nothing.
 */
export function getAchievementBadge(id: string): AchievementBadge | undefined {
  return Object.values(ACHIEVEMENTS).find((badge) => badge.id === id);
}
