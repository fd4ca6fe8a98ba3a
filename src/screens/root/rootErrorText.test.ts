/*
 * Pins the sentence shown for each kind of error message, first in Romanian and then in English.
 */
import { changeLanguage } from '@/i18n';
import { getUserFriendlyMessage } from './rootErrorText';

const SERVER = 'Serverul nu a putut procesa cererea. Verifică conexiunea la internet și încearcă din nou.';
const NETWORK = 'Nu s-a putut conecta la server. Verifică conexiunea la internet.';
const SESSION = 'Sesiunea a expirat. Te rugăm să te reconectezi.';
const GENERIC = 'A apărut o eroare neașteptată. Te rugăm să încerci din nou.';

// Some rows guard the order of the checks: one message holds "Network" and still counts as a
// server failure. The two 200-character rows differ only in the repeated letter, yet end in
// different sentences.
test.each([
  [undefined, GENERIC],
  ['[CONVEX Q(x)] Server Error', SERVER],
  ['Network request ABCDEF0123 failed', SERVER],
  ['Network request failed', NETWORK],
  ['TIMEOUT', NETWORK],
  ['Unauthorized', SESSION],
  ['Nu ești autentificat', SESSION],
  ['Șantierul este închis.', 'Șantierul este închis.'],
  [`Ș${'a'.repeat(199)}`, SERVER],
  [`Ș${'o'.repeat(199)}`, GENERIC],
  ['A apărut o Exception', GENERIC],
  ['șantierul este închis.', GENERIC],
  ['4 șantiere', GENERIC],
])('%s', (message, text) => {
  expect(getUserFriendlyMessage({ message })).toBe(text);
});

// The Romanian check has to come before the switch, which holds for everything after it. In
// English a Romanian sentence without a translation gives way to the generic text, while
// `Anulează` comes out translated.
test('no error at all, and a worker who reads English', async () => {
  expect(getUserFriendlyMessage(null)).toBe('A apărut o eroare neașteptată.');
  await changeLanguage('en');
  expect(getUserFriendlyMessage({ message: 'Șantierul este închis.' })).toBe(
    'An unexpected error occurred. Please try again.',
  );
  expect(getUserFriendlyMessage({ message: 'Sesiunea expiră curând' })).toBe(
    'Your session has expired. Please sign in again.',
  );
  expect(getUserFriendlyMessage({ message: 'Anulează' })).toBe('Cancel');
});
