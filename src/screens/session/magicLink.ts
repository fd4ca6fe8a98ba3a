/*
 * Turns the failure of a sign-in link into advice for the worker. A known code decides first, then
 * a lost connection, then a word in the message, and last a general hint. The tables hold
 * untranslated texts, and copy is applied once, to the hint that was chosen.
 */
import { copy } from '@/i18n';
import { isConnectionFailure, NO_CONNECTION_TEXT } from './signInFailure';

export const ACCOUNT_OFF =
  'Contul tău e dezactivat. Administratorul îl poate reactiva sau îți poate trimite un link nou.';

const HINTS = {
  noInvitation:
    'Linkul nu corespunde unei invitații active. Cel mai probabil e greșit, stricat sau nu vine de la firmă. Cere un link nou de la administrator.',
  expired: 'Linkul a expirat. Cere un link nou de la administrator.',
  used: 'Linkul a fost deja folosit. Cere un link nou de la administrator.',
  incomplete: 'Linkul e incomplet. Deschide din nou mesajul primit sau cere un link nou.',
  inactive: ACCOUNT_OFF,
  noAccount: 'Invitația nu mai corespunde unui cont valid. Cere un link nou de la administrator.',
  unreadable: 'Serverul a răspuns greșit. Încearcă din nou; dacă se repetă, anunță administratorul.',
  unfinished: 'Intrarea nu s-a putut încheia. Încearcă din nou sau cere un link nou.',
  invalid: 'Linkul nu corespunde unei invitații active. Cere un link nou de la administrator.',
  other: 'Cere un link nou de la administrator dacă eroarea continuă.',
} as const;

const HINT_OF_CODE: Readonly<Record<string, string>> = {
  invalid_token: HINTS.noInvitation,
  token_expired: HINTS.expired,
  token_already_used: HINTS.used,
  missing_token: HINTS.incomplete,
  worker_inactive: HINTS.inactive,
  worker_not_found: HINTS.noAccount,
  company_not_found: HINTS.noAccount,
  invalid_response: HINTS.unreadable,
  invalid_session_token: HINTS.unfinished,
};

/** For failures without a code of their own: the first word that the message holds decides. */
const HINT_OF_WORD = [
  ['expirat', HINTS.expired],
  ['deja folosit', HINTS.used],
  ['invalid', HINTS.invalid],
] as const;

function hintFor(code: string | null | undefined, message: string): string {
  // The check for an own key matters because codes are plain strings: 'constructor' would
  // otherwise find a function inherited from Object instead of a text.
  if (code && Object.hasOwn(HINT_OF_CODE, code)) return HINT_OF_CODE[code]!;
  // The link is still good: another one would not help.
  if (!code && isConnectionFailure(message)) return NO_CONNECTION_TEXT;
  // The words in the table are in lower case, so the message is lowered to match. Their order
  // counts: 'Link invalid sau expirat' gives the hint for an expired link, since 'expirat' is
  // tried first. An unlisted code ends up here too.
  const text = message.toLowerCase();
  return HINT_OF_WORD.find(([word]) => text.includes(word))?.[1] ?? HINTS.other;
}

/** What the worker can do about a link that did not work. */
export function getMagicLinkErrorHint(code: string | null | undefined, message: string): string {
  return copy(hintFor(code, message));
}
