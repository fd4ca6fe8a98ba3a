import { copy } from '@/i18n/copy';

export type Captions = Readonly<Record<string, string>>;

/** The caption from the first table that knows the word. A word that the phone does not know yet is shown as it is. */
export function captionOf(word: string, ...tables: Captions[]): string {
  const table = tables.find((captions) => Object.hasOwn(captions, word));
  return table ? copy(table[word]!) : word.replaceAll('_', ' ');
}
