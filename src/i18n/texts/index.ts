import { countedTexts } from './counted';
import { respelledTexts } from './respelled';
import * as tables from './tables';

/** English shown for a Romanian source text. */
export type Texts = Readonly<Record<string, string>>;

/** One table a feature: whoever shows a text adds it, with its English, to the table of the feature. */
export const featureTexts: Readonly<Record<string, Texts>> = { ...tables };

/** Romanian texts are shown as they stand in the code, so only those that differ have an entry. */
export const dictionaries: Readonly<Record<'ro' | 'en', ReadonlyMap<string, string>>> = {
  ro: new Map([
    ...Object.entries(respelledTexts).map(([text, shown]) => [text, shown.ro] as const),
    ...countedTexts.flatMap((family) => Object.entries(family.ro)),
  ]),
  en: new Map([
    ...Object.entries(respelledTexts).map(([text, shown]) => [text, shown.en] as const),
    ...countedTexts.flatMap((family) => Object.entries(family.en)),
    ...Object.values(featureTexts).flatMap((texts) => Object.entries(texts)),
  ]),
};
