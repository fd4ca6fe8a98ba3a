/** What came of asking for the phone's lock: whoever has the phone has opened it, or has not, or it has none. */
export type LockAnswer = 'opened' | 'refused' | 'none';

/**
 * The phone's own settings pages. Each fails where the phone has no such page, and all but the application's own answer
 * only when the worker has left it.
 */
export interface PhoneSettingsPort {
  openApplicationPage(): Promise<void>;
  /** An Android settings action, e.g. "android.settings.LOCATION_SOURCE_SETTINGS". */
  openActivity(action: string, data?: string): Promise<void>;
  /** A page that the phone's maker has added, by its package and class. */
  openMakersPage(packageName: string, className: string): Promise<void>;
  /** Has whoever holds the phone show that it is his, by the PIN, pattern or finger that unlocks its screen. */
  askForLock(): Promise<LockAnswer>;
}
