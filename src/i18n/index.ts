/*
 * Gathers what the rest of the program uses for texts and wraps the one shared `displayLanguage`,
 * so that a change made here is what `copy` and `getMobileLocale` read at their next call.
 */
import { displayLanguage, type Language } from './language';

export { copy, getMobileLocale, type MobileLocale } from './copy';
export { type Language, mobileLanguageReady } from './language';
export type { TextParams } from './placeholders';
export { type MobileCopy, useMobileCopy, useTranslation } from './useTranslation';

/** Stores the worker's choice, then speaks it; rejects when it could not be stored. */
export function changeLanguage(language: Language): Promise<void> {
  return displayLanguage.change(language);
}

/**
 * Gives Romanian until a language has been found or chosen.
 */
export function getCurrentLanguage(): Language {
  return displayLanguage.current();
}

export function getSupportedLanguages(): { code: Language; name: string; flag: string }[] {
  return [
    { code: 'ro', name: 'Română', flag: '🇷🇴' },
    { code: 'en', name: 'English', flag: '🇬🇧' },
  ];
}

export default displayLanguage;
