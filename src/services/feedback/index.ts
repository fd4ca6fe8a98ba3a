/*
 * Turns the kind of an action into an effect for the hand and, for some kinds, a sound. The
 * haptics are called directly, so the switch of `hapticService` has no say here, while sounds go
 * through `uiSounds` and the choice kept there. The haptic services are passed on to importers as
 * well.
 */
import { haptics } from '#platform/haptics';
import type { SoundName } from '#platform/sounds';
import { uiSounds } from './uiSounds';

export { HapticPatterns, hapticFeedbackService } from './hapticFeedbackService';
export { HapticService, hapticService } from './hapticService';

export type FeedbackKind = 'tap' | 'navigate' | 'success' | 'send' | 'celebrate' | 'error';

/**
 * A map holds only its own entries, so an unknown name, even `toString`, finds nothing and
 * `feedback` returns quietly.
 */
const responses = new Map<FeedbackKind, { feel: () => void; sound?: SoundName }>([
  ['tap', { feel: () => haptics.selection() }],
  ['navigate', { feel: () => haptics.impact('light') }],
  ['success', { feel: () => haptics.notification('success'), sound: 'success' }],
  ['send', { feel: () => haptics.impact('medium'), sound: 'send' }],
  ['celebrate', { feel: () => haptics.notification('success'), sound: 'celebrate' }],
  ['error', { feel: () => haptics.notification('error'), sound: 'error' }],
]);

/** What the hand and the ear get when the worker does something. Never fails and is never waited for. */
export function feedback(kind: FeedbackKind): void {
  const response = responses.get(kind);
  if (!response) return;
  response.feel();
  if (response.sound) void uiSounds.play(response.sound);
}

/** The worker's choice "Sunete de confirmare". */
export const setUiSoundsEnabled = (enabled: boolean): Promise<void> => uiSounds.setEnabled(enabled);
export const getUiSoundsEnabled = (): Promise<boolean> => uiSounds.isEnabled();
