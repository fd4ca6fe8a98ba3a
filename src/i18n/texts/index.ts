import { countedTexts } from './counted';
import { respelledTexts } from './respelled';
// One table a feature: whoever shows a text adds it, with its English, to the table of the feature.
import * as tables from './tables';

type Dictionary = ReadonlyMap<string, string>;

const dictionaryOf = (language: 'ro' | 'en', features: readonly Readonly<Record<string, string>>[]): Dictionary =>
  new Map([
    ...Object.entries(respelledTexts).map(([text, shown]) => [text, shown[language]] as const),
    ...countedTexts.flatMap((family) => Object.entries(family[language])),
    ...features.flatMap((texts) => Object.entries(texts)),
  ]);

let romanian: Dictionary | undefined;
let english: Dictionary | undefined;

/** Each is built when it is first asked for: most workers never see a word of English. */
export const dictionaries: Readonly<Record<'ro' | 'en', Dictionary>> = {
  /** Romanian texts are shown as they stand in the code, so only those that differ have an entry. */
  get ro() {
    romanian ??= dictionaryOf('ro', []);
    return romanian;
  },
  get en() {
    english ??= dictionaryOf('en', Object.values(tables));
    return english;
  },
};
