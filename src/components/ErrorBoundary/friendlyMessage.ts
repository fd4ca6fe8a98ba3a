/*
 * Turns a thrown value into one sentence in the worker's language. The message is held against an
 * ordered list of kinds, and the first match supplies a fixed text. A message that fits none is
 * passed on only if it shows no English words and workerSentence accepts it; otherwise the generic
 * sentence stands in.
 */
import { copy } from '@/i18n/copy';
import { workerSentence } from '@/i18n/workerSentence';

const GENERIC = 'A apărut o eroare neașteptată. Te rugăm să încerci din nou.';

interface Failure {
  message: string;
  lower: string;
  name: string;
}

const containsAny = (text: string, words: readonly string[]) => words.some((word) => text.includes(word));

/**
 * Looked for anywhere in the lower-case message, so an entry must be in lower case itself, and a
 * short one also matches inside a longer word.
 */
const TECHNICAL_WORDS = [
  'enoent',
  'sigterm',
  'sigkill',
  'cors',
  'dns',
  'tls',
  'ssl',
  'sql',
  'null pointer',
  'nullptr',
  'segfault',
  'stack overflow',
  'heap',
  'mutex',
  'deadlock',
  'errno',
  'esocket',
  'econnrefused',
  'econnreset',
  'etimedout',
  'epipe',
  'enotfound',
];

/**
 * Tested on the message as it was thrown, since capitals matter: 'GPS oprit' fits the first shape,
 * 'Gps oprit' would not. 'Status: 404' fits the last.
 */
const TECHNICAL_SHAPES = [
  /^[A-Z]{2,}[\s:_]/,
  /\b0x[0-9a-fA-F]+\b/,
  /\bat\s+\w+\.\w+\s*\(/,
  /\b[A-Z][a-z]+Error\b/,
  /\b[A-Z][a-z]+Exception\b/,
  /:\s*\b\d{3,5}\b/,
];

const SERVER_WORDS = ['convex', 'queue task', 'request id', 'server error called by client'];
const NETWORK_WORDS = [
  'network',
  'fetch failed',
  'failed to fetch',
  'timeout',
  'connection refused',
  'connection timed out',
  'connection reset',
  'no connection',
];
const SESSION_WORDS = ['autentificat', 'auth', 'unauthorized', 'sesiune'];
const PERMISSION_WORDS = ['permission', 'acces interzis', 'fără acces', 'nu ai acces', 'acces nepermis', 'forbidden'];

/**
 * The spaces mark the edges of words. An entry without one at its end also matches longer forms: '
 * render' finds 'rendered'.
 */
const ENGLISH_WORDS = [
  ' the ',
  ' than ',
  ' during ',
  ' cannot ',
  ' failed',
  ' render',
  ' hooks',
  ' undefined',
  ' object ',
  ' expected ',
  ' is not ',
  ' has ',
];

/** The first that applies names the failure, so the technical ones stand before the words that they may contain. */
const kinds: readonly { applies(failure: Failure): boolean; text: string }[] = [
  { applies: ({ lower }) => containsAny(lower, TECHNICAL_WORDS), text: GENERIC },
  { applies: ({ message }) => TECHNICAL_SHAPES.some((shape) => shape.test(message)), text: GENERIC },
  {
    // A run of 24 or more hexadecimal digits counts as an identifier from the server, even when no
    // server word stands beside it.
    applies: ({ lower }) => containsAny(lower, SERVER_WORDS) || /\b[0-9a-f]{24,}\b/.test(lower),
    text: 'Serverul nu a putut procesa cererea. Verifică conexiunea la internet și încearcă din nou.',
  },
  {
    // The name counts too, so an error without any message can still be told as a network failure.
    applies: ({ lower, name }) => containsAny(lower, NETWORK_WORDS) || name.toLowerCase().includes('network'),
    text: 'Nu s-a putut conecta la server. Verifică conexiunea la internet.',
  },
  {
    applies: ({ lower }) => containsAny(lower, SESSION_WORDS),
    text: 'Sesiunea a expirat. Te rugăm să te reconectezi.',
  },
  {
    applies: ({ lower }) => containsAny(lower, PERMISSION_WORDS),
    text: 'Nu ai permisiunea să efectuezi această acțiune.',
  },
];

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** One short sentence for the worker, without any technical detail. */
export function getUserFriendlyErrorMessage(error: unknown): string {
  // Catches every falsy value, an empty text and 0 included. Null and undefined must not get past
  // it, because the next line would throw on them.
  if (!error) return copy('A apărut o eroare neașteptată.');
  const { message: thrownMessage, name } = error as { message?: unknown; name?: unknown };
  const message = textOf(thrownMessage);
  const failure: Failure = { message, lower: message.toLowerCase(), name: textOf(name) };

  const kind = kinds.find(({ applies }) => applies(failure));
  if (kind) return copy(kind.text);
  // The added spaces let a word at the very start or end match as well.
  const isEnglish = containsAny(` ${failure.lower} `, ENGLISH_WORDS);
  return (!isEnglish && workerSentence(message)) || copy(GENERIC);
}
