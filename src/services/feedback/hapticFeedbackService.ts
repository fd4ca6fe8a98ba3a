/*
 * Plays named patterns of haptic effects and pauses. A named method goes through `trigger`, which
 * asks the switch and then calls the entry of that name in `HapticPatterns`; the entry hands its
 * steps to `play` on the shared `hapticFeedbackService`. `play` fires effects as it meets them and
 * waits out each pause, asking the switch again after it. The open pauses are kept in a map, so
 * that `destroy` can end them early.
 */
import { haptics } from '#platform/haptics';
import { keyValue } from '#platform/keyValue';
import { type TimerHandle, timers } from '@/utils/time';

const effects = {
  light: () => haptics.impact('light'),
  medium: () => haptics.impact('medium'),
  heavy: () => haptics.impact('heavy'),
  selection: () => haptics.selection(),
  success: () => haptics.notification('success'),
  warning: () => haptics.notification('warning'),
  error: () => haptics.notification('error'),
} as const;

/** An effect, or a pause in milliseconds. */
type Step = keyof typeof effects | number;

/**
 * `satisfies` checks every step and still keeps the literal names, from which `HapticPatternName`
 * is made. A pause at the end, as in `onExitWorkSite`, adds nothing to feel but keeps the promise
 * open for 80 ms more.
 */
const steps = {
  onEnterWorkSite: ['heavy', 100, 'heavy'],
  onExitWorkSite: ['light', 80, 'light', 80, 'light', 80],
  onCheckInSuccess: ['success'],
  onCheckOutSuccess: ['success'],
  onWarning: ['warning'],
  onError: ['error'],
  onLunchSuggestion: ['medium', 200, 'light'],
  onMorningReminder: ['heavy', 150, 'medium', 150, 'light'],
  onActivityDetected: ['light'],
  onSessionRecovered: ['success', 200, 'light'],
  onButtonPress: ['selection'],
  onSelectionChange: ['selection'],
  onAnomalyDetected: ['warning', 300, 'warning'],
  onSyncComplete: ['light'],
  onFloorChange: ['light'],
  onMilestoneReached: ['success', 100, 'light', 100, 'light'],
} as const satisfies Record<string, readonly Step[]>;

export type HapticPatternName = keyof typeof steps;

/** Gives every event of the working day a feel of its own. */
export class HapticFeedbackService {
  private enabled = true;
  /**
   * Each running pause by its timer, with the function that settles it: true when the time ran
   * out, false when it was cut short.
   */
  private readonly pauses = new Map<TimerHandle, (elapsed: boolean) => void>();

  /** Rejects when the choice could not be stored; it holds all the same. */
  async setEnabled(enabled: boolean): Promise<void> {
    this.enabled = enabled;
    await keyValue.setItem('haptic_feedback_enabled', String(enabled));
  }

  isEnabled(): boolean {
    return this.enabled;
  }

  async trigger(pattern: HapticPatternName): Promise<void> {
    if (this.enabled) await HapticPatterns[pattern]();
  }

  enterWorkSite = () => this.trigger('onEnterWorkSite');
  exitWorkSite = () => this.trigger('onExitWorkSite');
  checkInSuccess = () => this.trigger('onCheckInSuccess');
  checkOutSuccess = () => this.trigger('onCheckOutSuccess');
  warning = () => this.trigger('onWarning');
  error = () => this.trigger('onError');
  lunchSuggestion = () => this.trigger('onLunchSuggestion');
  morningReminder = () => this.trigger('onMorningReminder');
  activityDetected = () => this.trigger('onActivityDetected');
  sessionRecovered = () => this.trigger('onSessionRecovered');
  buttonPress = () => this.trigger('onButtonPress');
  selectionChange = () => this.trigger('onSelectionChange');
  anomalyDetected = () => this.trigger('onAnomalyDetected');
  syncComplete = () => this.trigger('onSyncComplete');
  floorChange = () => this.trigger('onFloorChange');
  milestoneReached = () => this.trigger('onMilestoneReached');

  /** Patterns that are under way stop where they are. */
  destroy(): void {
    for (const [timer, end] of this.pauses) {
      timers.clearTimeout(timer);
      // Settles the promise as well, since with its timer gone a waiting `play` would otherwise
      // never return.
      end(false);
    }
    this.pauses.clear();
  }

  /**
   * Only numbers take time: `onLunchSuggestion` gives medium at 0 ms and light at 200. The switch
   * is asked after pauses only, so the check before the first step is left to `trigger`.
   */
  async play(pattern: readonly Step[]): Promise<void> {
    for (const step of pattern) {
      if (typeof step !== 'number') effects[step]();
      else if (!(await this.pause(step)) || !this.enabled) return;
    }
  }

  private pause(milliseconds: number): Promise<boolean> {
    return new Promise((end) => {
      const timer = timers.setTimeout(() => {
        // A pause that has run out leaves the map, so `destroy` meets only those still open.
        this.pauses.delete(timer);
        end(true);
      }, milliseconds);
      this.pauses.set(timer, end);
    });
  }
}

export const hapticFeedbackService = new HapticFeedbackService();

export const HapticPatterns = Object.fromEntries(
  Object.entries(steps).map(([name, pattern]) => [name, () => hapticFeedbackService.play(pattern)]),
) as Readonly<Record<HapticPatternName, () => Promise<void>>>;
