/*
 * Resolves a dotted path to a text by trying the plural form and then the plain form in the asked
 * language, then both in Romanian. Whatever is found, or the path itself, gets its placeholders
 * filled.
 */
import type { Language } from './language';
import { countOf, fillPlaceholders, type TextParams } from './placeholders';
import { pluralSuffix } from './plurals';
import { workerScreens } from './texts/workerScreens';

const records: Record<Language, object> = {
  ro: { workerScreens: workerScreens.ro },
  en: { workerScreens: workerScreens.en },
};

function textAt(record: object, path: string): string | undefined {
  let found: unknown = record;
  for (const name of path.split('.')) {
    // Own names only, so a path part such as "constructor" cannot reach an inherited member.
    if (typeof found !== 'object' || found === null || !Object.hasOwn(found, name)) return undefined;
    found = (found as Record<string, unknown>)[name];
  }
  return typeof found === 'string' ? found : undefined;
}

function findText(language: Language, path: string, count: number | null): string | undefined {
  const plural = count === null ? undefined : textAt(records[language], path + pluralSuffix(language, count));
  return plural ?? textAt(records[language], path);
}

/** The text at a path such as "workerScreens.time.yesterday"; an unknown path comes back as it is. */
export function translate(language: Language, path: string, params?: TextParams): string {
  const count = countOf(params);
  // The second search passes 'ro' on, so the plural suffix follows Romanian rules as well.
  return fillPlaceholders(findText(language, path, count) ?? findText('ro', path, count) ?? path, params);
}
