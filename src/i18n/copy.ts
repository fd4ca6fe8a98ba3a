import { displayLanguage, type Language } from './language';
import { countOf, fillPlaceholders, type TextParams } from './placeholders';
import { pluralSuffix } from './plurals';
import { dictionaries } from './texts';

function findEntry(language: Language, text: string, count: number | null): string | undefined {
  const entries = dictionaries[language];
  const plural = count === null ? undefined : entries.get(text + pluralSuffix(language, count));
  return plural ?? entries.get(text);
}

/**
 * The text to show for a Romanian source text, in the language of the moment. A text without an entry, a message
 * of the server for example, comes back as it is. Call it when a text is shown, never when a module loads.
 */
export function copy(text: string, params?: TextParams): string {
  const count = countOf(params);
  const language = displayLanguage.current();
  const shown = findEntry(language, text, count) ?? findEntry('ro', text, count) ?? text;
  return fillPlaceholders(shown, params);
}

export type MobileLocale = 'ro-RO' | 'en-GB';

/** The locale for dates, times and numbers that go with the texts. */
export function getMobileLocale(): MobileLocale {
  return displayLanguage.current() === 'en' ? 'en-GB' : 'ro-RO';
}
