import { copy, getMobileLocale } from './copy';

/** A message that the server wrote for people, in the worker's language; null for everything else. */
export function workerSentence(message: string): string | null {
  const isSentence = /^[A-ZĂÂÎȘȚ]/.test(message) && !/error|exception/i.test(message) && message.length < 200;
  if (!isSentence) return null;
  const shown = copy(message);
  // A Romanian sentence without an English one must not reach a worker who reads English.
  return getMobileLocale() === 'ro-RO' || shown !== message ? shown : null;
}
