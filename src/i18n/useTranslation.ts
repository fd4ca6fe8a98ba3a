import { useSyncExternalStore } from 'react';
import { copy, getMobileLocale, type MobileLocale } from './copy';
import { displayLanguage, type Language } from './language';
import type { TextParams } from './placeholders';
import { translate } from './translate';

type Lookup = (key: string, params?: TextParams) => string;

// A lookup of its own for each language, so that what depends on `t` is worked out anew after a change.
const lookups: Record<'translation' | 'mobile', Record<Language, Lookup>> = {
  translation: {
    ro: (path, params) => translate('ro', path, params),
    en: (path, params) => translate('en', path, params),
  },
  mobile: {
    ro: (text, params) => copy(text, params),
    en: (text, params) => copy(text, params),
  },
};

/** Draws the calling screen again when the language changes. */
export function useTranslation(namespace: 'translation' | 'mobile' = 'translation') {
  const language = useSyncExternalStore(displayLanguage.subscribe, displayLanguage.current, displayLanguage.current);
  return { t: lookups[namespace][language], i18n: displayLanguage };
}

export interface MobileCopy {
  copy: typeof copy;
  locale: MobileLocale;
  language: Language;
}

/** Every screen that shows looked-up texts calls this, so that it follows a change of language. */
export function useMobileCopy(): MobileCopy {
  useTranslation('mobile');
  return { copy, locale: getMobileLocale(), language: displayLanguage.current() };
}
