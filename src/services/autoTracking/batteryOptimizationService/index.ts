/*
 * Asks the worker to exempt the application from battery saving, remembers his answers and opens
 * the matching settings page. The phone's own report and the stored history go into
 * decideBatteryPrompt, and its action leads to a confirmation, to silence or to instructions for
 * the phone's maker. All state lies in the key-value storage as text, so the class has no fields
 * and unreadable values must be tolerated. Later findings about eligibility can withdraw a
 * confirmation. Most methods swallow storage failures, so the question never stops the work around
 * it.
 */
import { device } from '#platform/device';
import { keyValue } from '#platform/keyValue';
import { phoneSettings } from '#platform/phoneSettings';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { phoneTime } from '@/utils/time';
import { decideBatteryPrompt } from './decision';
import {
  getOemInstructions,
  IGNORE_BATTERY_OPTIMIZATION_SETTINGS,
  MAKERS_PAGES,
  type OemInstructions,
} from './oemInstructions';

export { type BatteryPromptDecision, type BatteryPromptInput, decideBatteryPrompt } from './decision';
export type { OemInstructions } from './oemInstructions';

/** Of the installation, whoever is signed in. */
const KEYS = {
  WHITELIST_CONFIRMED: '@battery_whitelist_confirmed',
  DISMISS_COUNT: '@battery_dismiss_count',
  LAST_PROMPT_SHOWN_AT: '@battery_prompt_last_shown_at',
  PROMPT_SHOWN_COUNT: '@battery_prompt_shown_count',
  LAST_DISMISSED_AT: '@battery_prompt_last_dismissed_at',
  LAST_CONFIRMED_AT: '@battery_prompt_last_confirmed_at',
  SETTINGS_OPENED_COUNT: '@battery_prompt_settings_opened_count',
  LAST_SETTINGS_OPENED_AT: '@battery_prompt_last_settings_opened_at',
  ELIGIBILITY_RECOVERED_AT: '@battery_prompt_eligibility_recovered_at',
} as const;

const REQUEST_IGNORE_BATTERY_OPTIMIZATIONS = 'android.settings.REQUEST_IGNORE_BATTERY_OPTIMIZATIONS';
/**
 * Applies only where the phone could not be asked: after three refusals shouldPrompt gives up,
 * while the verified way asks again after each 72-hour pause.
 */
const MAX_UNVERIFIED_DISMISSALS = 3;

export interface BatteryPromptTelemetrySnapshot {
  promptState: 'confirmed' | 'dismissed' | 'shown' | 'never_prompted';
  whitelistConfirmed: boolean;
  dismissCount: number;
  shownCount: number;
  settingsOpenedCount: number;
  lastPromptShownAt: number | null;
  lastDismissedAt: number | null;
  lastConfirmedAt: number | null;
  lastSettingsOpenedAt: number | null;
  /** When automatic attendance was first seen free of restrictions after the exemption. */
  lastEligibilityRecoveredAt: number | null;
}

const NEVER_PROMPTED: BatteryPromptTelemetrySnapshot = {
  promptState: 'never_prompted',
  whitelistConfirmed: false,
  dismissCount: 0,
  shownCount: 0,
  settingsOpenedCount: 0,
  lastPromptShownAt: null,
  lastDismissedAt: null,
  lastConfirmedAt: null,
  lastSettingsOpenedAt: null,
  lastEligibilityRecoveredAt: null,
};

/**
 * An absent, unreadable or negative number becomes 0, so a damaged counter starts again from
 * nothing.
 */
function toNonNegativeInt(text: string | null): number {
  return Math.max(0, Number.parseInt(text ?? '', 10) || 0);
}

/**
 * Zero stands for no time at all, so an absent or damaged value gives null and not 1970.
 */
function toTimestamp(text: string | null): number | null {
  return toNonNegativeInt(text) || null;
}

/**
 * Reading and adding happen inside one update, so two calls at the same time both count.
 */
async function incrementCounter(key: string): Promise<void> {
  await keyValue.update(key, (text) => String(toNonNegativeInt(text) + 1));
}

/**
 * The counter and the time are written apart, each with its own catch: one may fail without the
 * other, and the caller never sees a rejection.
 */
async function count(counterKey: string, timeKey: string): Promise<void> {
  await incrementCounter(counterKey).catch(() => undefined);
  await keyValue.setItem(timeKey, String(phoneTime.now())).catch(() => undefined);
}

/** Sends the worker to exempt the application from the phone's battery saving, and not more often than he can bear. */
export class BatteryOptimizationService {
  async getTelemetrySnapshot(): Promise<BatteryPromptTelemetrySnapshot> {
    try {
      const names = Object.keys(KEYS) as (keyof typeof KEYS)[];
      // All keys are read together. If one read fails, the whole snapshot gives way to the empty
      // one and no half-filled state is returned.
      const entries = await Promise.all(names.map(async (name) => [name, await keyValue.getItem(KEYS[name])] as const));
      const stored = Object.fromEntries(entries) as Record<keyof typeof KEYS, string | null>;
      const snapshot = {
        whitelistConfirmed: stored.WHITELIST_CONFIRMED === 'true',
        dismissCount: toNonNegativeInt(stored.DISMISS_COUNT),
        shownCount: toNonNegativeInt(stored.PROMPT_SHOWN_COUNT),
        settingsOpenedCount: toNonNegativeInt(stored.SETTINGS_OPENED_COUNT),
        lastPromptShownAt: toTimestamp(stored.LAST_PROMPT_SHOWN_AT),
        lastDismissedAt: toTimestamp(stored.LAST_DISMISSED_AT),
        lastConfirmedAt: toTimestamp(stored.LAST_CONFIRMED_AT),
        lastSettingsOpenedAt: toTimestamp(stored.LAST_SETTINGS_OPENED_AT),
        lastEligibilityRecoveredAt: toTimestamp(stored.ELIGIBILITY_RECOVERED_AT),
      };
      return { promptState: promptStateOf(snapshot), ...snapshot };
    } catch {
      // A copy, so that a caller who changes it does not change the shared constant.
      return { ...NEVER_PROMPTED };
    }
  }

  recordPromptShown(): Promise<void> {
    return count(KEYS.PROMPT_SHOWN_COUNT, KEYS.LAST_PROMPT_SHOWN_AT);
  }

  /** Null while the phone does not tell. */
  async isActuallyWhitelisted(): Promise<boolean | null> {
    const status = await attendanceCoreModule.getSystemPermissionStatus().catch(() => null);
    const isExempt = status?.isIgnoringBatteryOptimizations;
    // Anything but a real boolean, including a failed call, becomes null, which
    // decideBatteryPrompt answers with 'skip'.
    return typeof isExempt === 'boolean' ? isExempt : null;
  }

  /** What the worker is to do, or null when it is not the time to ask. Never rejects. */
  async shouldPromptVerified(): Promise<OemInstructions | null> {
    try {
      const [isActuallyWhitelisted, confirmed, dismissCount, lastDismissedAt] = await Promise.all([
        this.isActuallyWhitelisted(),
        keyValue.getItem(KEYS.WHITELIST_CONFIRMED),
        keyValue.getItem(KEYS.DISMISS_COUNT),
        keyValue.getItem(KEYS.LAST_DISMISSED_AT),
      ]);
      const whitelistConfirmed = confirmed === 'true';
      const { action, clearStaleConfirmation } = decideBatteryPrompt({
        isActuallyWhitelisted,
        whitelistConfirmed,
        dismissCount: toNonNegativeInt(dismissCount),
        lastDismissedAt: toTimestamp(lastDismissedAt),
        now: phoneTime.now(),
      });
      // Confirms only when nothing is confirmed yet. Otherwise each check would move the time of
      // confirmation and erase the recorded recovery.
      if (action === 'auto_confirm' && !whitelistConfirmed) await this.confirmWhitelisted();
      if (action !== 'show') return null;
      // If clearing fails, the worker is still asked; the stale mark is then found again at the
      // next check.
      if (clearStaleConfirmation) await forgetConfirmation().catch(() => undefined);
      // An unknown maker is passed as an empty name here, while shouldPrompt stays silent without
      // one.
      return getOemInstructions(device.hardware().manufacturer ?? '');
    } catch {
      // Reached when a storage read fails, for instance; a phone that does not answer has already
      // become null above and does not lead here.
      return this.shouldPrompt();
    }
  }

  /** For a phone that cannot be asked. */
  async shouldPrompt(): Promise<OemInstructions | null> {
    try {
      // With no word from the phone, the stored confirmation is the only evidence and is believed.
      if ((await keyValue.getItem(KEYS.WHITELIST_CONFIRMED)) === 'true') return null;
      const dismissCount = toNonNegativeInt(await keyValue.getItem(KEYS.DISMISS_COUNT));
      const { manufacturer } = device.hardware();
      return dismissCount < MAX_UNVERIFIED_DISMISSALS && manufacturer ? getOemInstructions(manufacturer) : null;
    } catch {
      return null;
    }
  }

  /**
   * Starts a new confirmation. The earlier recovery time is removed first, so that
   * recordEligibilityOutcome can note the first clean run after this one. The two writes are
   * settled independently and the method does not reject.
   */
  async confirmWhitelisted(): Promise<void> {
    await keyValue.removeItem(KEYS.ELIGIBILITY_RECOVERED_AT).catch(() => undefined);
    await Promise.allSettled([
      keyValue.setItem(KEYS.WHITELIST_CONFIRMED, 'true'),
      keyValue.setItem(KEYS.LAST_CONFIRMED_AT, String(phoneTime.now())),
    ]);
  }

  recordDismissal(): Promise<void> {
    return count(KEYS.DISMISS_COUNT, KEYS.LAST_DISMISSED_AT);
  }

  recordSettingsOpened(): Promise<void> {
    return count(KEYS.SETTINGS_OPENED_COUNT, KEYS.LAST_SETTINGS_OPENED_AT);
  }

  /** Holds the confirmation to what the native core finds later. */
  async recordEligibilityOutcome(outcome: {
    eligible: boolean;
    batteryOptimizationRisk?: boolean;
    backgroundRestricted?: boolean;
  }): Promise<BatteryPromptTelemetrySnapshot> {
    const snapshot = await this.getTelemetrySnapshot();
    // Without a confirmation there is nothing to withdraw and no recovery to date.
    if (!snapshot.whitelistConfirmed) return snapshot;
    // A risk that is not reported counts as absent; only eligible must be stated as true.
    const isClean = outcome.eligible && !outcome.batteryOptimizationRisk && !outcome.backgroundRestricted;
    try {
      if (!isClean) {
        await forgetConfirmation();
        return {
          ...snapshot,
          whitelistConfirmed: false,
          promptState: 'never_prompted',
          lastEligibilityRecoveredAt: null,
        };
      }
      // Only the first clean outcome sets the time; later ones return it unchanged.
      if (snapshot.lastEligibilityRecoveredAt !== null) return snapshot;
      const now = phoneTime.now();
      await keyValue.setItem(KEYS.ELIGIBILITY_RECOVERED_AT, String(now));
      return { ...snapshot, lastEligibilityRecoveredAt: now };
    } catch {
      // If the storage fails, the answer is the state read at the beginning, without the change
      // that could not be saved.
      return snapshot;
    }
  }

  /** Opens the nearest page to the exemption that this phone has. Never rejects. */
  async openBatterySettings(): Promise<void> {
    // Counted before any page is tried, so the visit is recorded whichever page opens, or none.
    await this.recordSettingsOpened();
    const { settingsAction } = getOemInstructions(device.hardware().manufacturer ?? '');
    const makersPage = MAKERS_PAGES[settingsAction ?? ''];
    // The maker's page ends the search only if it really opened. A maker without one, or a page
    // that fails, leads on to the pages of Android itself.
    if (settingsAction && makersPage && (await openMakersPage(settingsAction, makersPage))) return;
    const { applicationId } = device.build();
    // Goes from the most direct page to the most general: the request for this application, the
    // list of all applications, then the application's own page. Each catch runs only if the
    // attempt before it failed, and the last lets the method resolve even when none opened.
    await phoneSettings
      .openActivity(REQUEST_IGNORE_BATTERY_OPTIMIZATIONS, `package:${applicationId}`)
      .catch(() => phoneSettings.openActivity(IGNORE_BATTERY_OPTIMIZATION_SETTINGS))
      .catch(() => phoneSettings.openApplicationPage())
      .catch(() => undefined);
  }

  /**
   * Unlike the methods that record, this one passes a storage failure on to its caller.
   */
  async reset(): Promise<void> {
    await keyValue.multiRemove(Object.values(KEYS));
  }
}

/**
 * The strongest fact wins: a confirmation over a refusal, and a refusal over a mere showing.
 * Either the counter or the time is enough, since count may have saved only one of them.
 */
function promptStateOf(snapshot: Omit<BatteryPromptTelemetrySnapshot, 'promptState'>) {
  const { whitelistConfirmed, dismissCount, lastDismissedAt, shownCount, lastPromptShownAt } = snapshot;
  if (whitelistConfirmed) return 'confirmed';
  if (dismissCount > 0 || lastDismissedAt !== null) return 'dismissed';
  return shownCount > 0 || lastPromptShownAt !== null ? 'shown' : 'never_prompted';
}

/**
 * The refusals and their times stay, so a worker whose exemption is gone keeps his place in the
 * pauses. The recovery time goes too, as it belonged to the confirmation.
 */
async function forgetConfirmation(): Promise<void> {
  await keyValue.multiRemove([KEYS.WHITELIST_CONFIRMED, KEYS.ELIGIBILITY_RECOVERED_AT]);
}

/**
 * Turns a failure into false, so that openBatterySettings can go on to the next page.
 */
async function openMakersPage(packageName: string, className: string): Promise<boolean> {
  try {
    await phoneSettings.openMakersPage(packageName, className);
    return true;
  } catch {
    console.warn('[BatteryOpt] Deep link failed, trying settings intent');
    return false;
  }
}

/**
 * One instance for the whole application; since it holds no state, another instance would see the
 * same storage.
 */
export const batteryOptimizationService = new BatteryOptimizationService();
