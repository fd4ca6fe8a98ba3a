/*
 * Decides, from the phone's answer and the history of refusals, whether to ask the worker for the
 * exemption. It reads no storage and no clock, as the caller passes everything in. The phone's own
 * answer comes first, and only a clear no leads on to the refusals.
 */
import { isWaitOver } from '@/utils/time';

export interface BatteryPromptInput {
  /** What the phone itself says; null while it does not tell. */
  isActuallyWhitelisted: boolean | null;
  whitelistConfirmed: boolean;
  dismissCount: number;
  lastDismissedAt: number | null;
  now: number;
}

export interface BatteryPromptDecision {
  action: 'auto_confirm' | 'skip' | 'snooze' | 'show';
  /** The exemption that was confirmed is gone. */
  clearStaleConfirmation: boolean;
}

const SNOOZE_SHORT_MS = 24 * 3_600_000;
const SNOOZE_LONG_MS = 72 * 3_600_000;
const DISMISSALS_FOR_LONG_SNOOZE = 3;

export function decideBatteryPrompt(input: BatteryPromptInput): BatteryPromptDecision {
  const { isActuallyWhitelisted, whitelistConfirmed, dismissCount, lastDismissedAt, now } = input;
  const decide = (action: BatteryPromptDecision['action'], clearStaleConfirmation = false) => ({
    action,
    clearStaleConfirmation,
  });
  if (isActuallyWhitelisted) return decide('auto_confirm');
  if (isActuallyWhitelisted === null) return decide('skip');
  const snoozeMs = dismissCount >= DISMISSALS_FOR_LONG_SNOOZE ? SNOOZE_LONG_MS : SNOOZE_SHORT_MS;
  // A refusal whose time is unknown cannot hold the question back, so it is asked again.
  const isSnoozed = lastDismissedAt !== null && !isWaitOver({ since: lastDismissedAt, lengthMs: snoozeMs }, now);
  if (dismissCount > 0 && isSnoozed) return decide('snooze');
  // The phone has said no by now, so a confirmation still stored is out of date and the caller is
  // told to clear it.
  return decide('show', whitelistConfirmed);
}
