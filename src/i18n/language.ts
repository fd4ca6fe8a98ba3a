import { device } from '#platform/device';
import { type KeyValueStore, keyValue } from '#platform/keyValue';
import { Listeners } from '@/utils/listeners';
import { answerWithin } from '@/utils/timeLimit';

export type Language = 'ro' | 'en';

const STORED_CHOICE = '@app_language';
const READ_LIMIT_MS = 5000;

interface Phone {
  store: Pick<KeyValueStore, 'getItem' | 'setItem'>;
  /** Preferred languages, most wanted first. */
  languages(): string[];
}

/** The language in which the application speaks: the worker's choice, else the phone's, else Romanian. */
export class DisplayLanguage {
  private chosen: Language | null = null;
  private readonly listeners = new Listeners<[Language]>();

  constructor(private readonly phone: Phone) {}

  /** Settles when the language is known, or the store is silent: then its late answer still counts. Never rejects. */
  start(): Promise<void> {
    return answerWithin(this.find(), READ_LIMIT_MS);
  }

  private async find(): Promise<void> {
    const detected = await this.detect();
    // A worker who picked a language while the store was still being read keeps it.
    if (this.chosen === null) this.switchTo(detected);
  }

  readonly current = (): Language => this.chosen ?? 'ro';

  async change(language: Language): Promise<void> {
    await this.phone.store.setItem(STORED_CHOICE, language);
    this.switchTo(language);
  }

  /** Hears the language found at start and every later change. */
  readonly subscribe = this.listeners.add;

  private async detect(): Promise<Language> {
    try {
      const stored = await this.phone.store.getItem(STORED_CHOICE);
      if (stored === 'ro' || stored === 'en') return stored;
      return this.phone.languages()[0] === 'en' ? 'en' : 'ro';
    } catch (error) {
      console.error('[i18n] Error detecting language:', error);
      return 'ro';
    }
  }

  private switchTo(language: Language): void {
    this.chosen = language;
    this.listeners.tell(language);
  }
}

export const displayLanguage = new DisplayLanguage({
  store: keyValue,
  languages: () => device.languages(),
});

/** Background work that shows texts waits for this; screens are drawn again when it settles. */
export const mobileLanguageReady: Promise<void> = displayLanguage.start();
