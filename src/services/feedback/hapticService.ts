/*
 * Plays single gestures through `play`, which drops them while the switch is off. Gestures of two
 * parts give the first at once and leave the second to a timer, which asks the switch again.
 * `setEnabled` also sets the switch of `hapticFeedbackService`, so the two services change
 * together when it is used.
 */
import { haptics } from '#platform/haptics';
import { keyValue } from '#platform/keyValue';
import { type TimerHandle, timers } from '@/utils/time';
import { hapticFeedbackService } from './hapticFeedbackService';

/** Named gestures of the hand that all obey one switch. */
export class HapticService {
  private enabled = true;
  private pendingTimers: TimerHandle[] = [];

  light = () => this.play(() => haptics.impact('light'));
  medium = () => this.play(() => haptics.impact('medium'));
  heavy = () => this.play(() => haptics.impact('heavy'));
  selection = () => this.play(() => haptics.selection());
  success = () => this.play(() => haptics.notification('success'));
  warning = () => this.play(() => haptics.notification('warning'));
  error = () => this.play(() => haptics.notification('error'));

  achievement = () => this.successThenVibrate([0, 100, 50, 100, 50, 200]);
  levelUp = () => this.successThenVibrate([0, 150, 100, 150, 100, 300]);
  holdComplete = () => this.successThenVibrate([0, 50, 50, 50]);
  /**
   * Fields are filled from top to bottom, so this must stay below `achievement`; the same holds
   * for the three further down.
   */
  streakMilestone = this.achievement;

  easterEgg = () => this.play(() => haptics.vibrate([0, 50, 30, 50, 30, 50, 30, 150]));
  shake = () => this.play(() => haptics.vibrate([0, 30, 30, 30, 30, 30]));

  /**
   * The promise settles after the impact; the success follows 100 ms later and is not waited for.
   */
  checkIn = () => this.play(() => this.impactThenSuccess('medium', 100));
  checkOut = () => this.play(() => this.impactThenSuccess('heavy', 150));

  holdStart = this.medium;
  swipe = this.light;
  tick = this.selection;

  setEnabled(enabled: boolean): void {
    this.enabled = enabled;
    // The switch holds for this run even where it cannot be stored.
    hapticFeedbackService.setEnabled(enabled).catch(() => undefined);
    keyValue.setItem('haptic_enabled', JSON.stringify(enabled)).catch(() => undefined);
  }

  isEnabled(): boolean {
    return this.enabled;
  }

  /**
   * Drops second halves that are still due and leaves the switch on.
   */
  destroy(): void {
    for (const timer of this.pendingTimers) timers.clearTimeout(timer);
    this.pendingTimers = [];
    this.enabled = true;
  }

  /**
   * Being async, it turns an error thrown by a gesture into a rejection instead of throwing at the
   * caller.
   */
  private async play(gesture: () => void): Promise<void> {
    if (this.enabled) gesture();
  }

  private successThenVibrate(pattern: readonly number[]): Promise<void> {
    return this.play(() => {
      haptics.notification('success');
      haptics.vibrate(pattern);
    });
  }

  private impactThenSuccess(impact: 'medium' | 'heavy', delayMs: number): void {
    haptics.impact(impact);
    const timer = timers.setTimeout(() => {
      this.pendingTimers = this.pendingTimers.filter((pending) => pending !== timer);
      // Through `success`, not straight to the haptics, so a switch turned off during the delay is
      // obeyed.
      this.success();
    }, delayMs);
    this.pendingTimers.push(timer);
  }
}

export const hapticService = new HapticService();
