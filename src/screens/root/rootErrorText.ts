/*
 * Sorts an error by its message into server, network or session trouble, and the first match wins.
 * What matches none is shown itself if `workerSentence` accepts it.
 */
import { copy } from '@/i18n/copy';
import { workerSentence } from '@/i18n/workerSentence';
import { isServerFailureText } from '@/utils/serverFailureText';

/** What a failure of the whole application means to the worker. */
export function getUserFriendlyMessage(error?: { message?: unknown } | null): string {
  if (!error) return copy('A apărut o eroare neașteptată.');
  // A message that is not a string is treated as empty, so it matches neither pattern below.
  const message = typeof error.message === 'string' ? error.message : '';
  const lower = message.toLowerCase();
  if (isServerFailureText(lower)) {
    return copy('Serverul nu a putut procesa cererea. Verifică conexiunea la internet și încearcă din nou.');
  }
  if (/network|fetch|timeout|connection/.test(lower)) {
    return copy('Nu s-a putut conecta la server. Verifică conexiunea la internet.');
  }
  if (/autentificat|auth|sesiune/.test(lower)) return copy('Sesiunea a expirat. Te rugăm să te reconectezi.');
  // Takes the message in its original case, because case counts: `Șantierul este închis.` is
  // shown, `șantierul este închis.` is not.
  return workerSentence(message) ?? copy('A apărut o eroare neașteptată. Te rugăm să încerci din nou.');
}
