/*
 * Pins down which sentence the worker reads for which raw message, first in Romanian and then in
 * English. The table holds messages that fit more than one kind, so it guards the order of the
 * kinds as well as their words.
 */
import { changeLanguage } from '@/i18n';
import { getUserFriendlyErrorMessage } from './friendlyMessage';

const GENERIC = 'A apărut o eroare neașteptată. Te rugăm să încerci din nou.';
const SERVER = 'Serverul nu a putut procesa cererea. Verifică conexiunea la internet și încearcă din nou.';
const NETWORK = 'Nu s-a putut conecta la server. Verifică conexiunea la internet.';
const SESSION = 'Sesiunea a expirat. Te rugăm să te reconectezi.';
const PERMISSION = 'Nu ai permisiunea să efectuezi această acțiune.';

// The language is shared by the whole module, and the last test leaves it at English.
afterAll(() => changeLanguage('ro'));

// 'HTTP 401 unauthorized' stays generic because its capitals at the start count as technical
// before 'unauthorized' is looked for; 'Unauthorized' alone is a matter of the session. The two
// long rows mark the limit for a message told as it is: 199 characters pass, 200 do not.
test.each([
  ['connect ECONNREFUSED 10.0.0.1', GENERIC],
  ['HTTP 401 unauthorized', GENERIC],
  ['TypeError: x', GENERIC],
  ['Failed at pointer 0x7fff', GENERIC],
  ['Status: 404', GENERIC],
  ['at Object.run (file.js)', GENERIC],
  ['GPS oprit pe telefon', GENERIC],
  ['[CONVEX M(sync:push)]', SERVER],
  ['Cererea 0123456789abcdef01234567 a picat', SERVER],
  ['connection refused', NETWORK],
  ['Request timeout', NETWORK],
  ['Unauthorized', SESSION],
  ['Nu ai acces la acest șantier', PERMISSION],
  ['Ziua nu e bună.', 'Ziua nu e bună.'],
  ['ziua nu e bună.', GENERIC],
  ['Something has happened', GENERIC],
  [`Ă${'o'.repeat(198)}`, `Ă${'o'.repeat(198)}`],
  [`Ă${'o'.repeat(199)}`, GENERIC],
  ['', GENERIC],
])('%j is told as %j', async (message, told) => {
  await changeLanguage('ro');
  expect(getUserFriendlyErrorMessage(new Error(message))).toBe(told);
});

test('whatever was thrown, a sentence comes back', () => {
  expect(getUserFriendlyErrorMessage(null)).toBe('A apărut o eroare neașteptată.');
  // None of these has a message that is a text, so each counts as an empty one and ends at the
  // generic sentence.
  for (const thrown of ['Text', 7, {}, { message: 7 }]) expect(getUserFriendlyErrorMessage(thrown)).toBe(GENERIC);
  expect(getUserFriendlyErrorMessage({ name: 'NetworkError' })).toBe(NETWORK);
});

test('a Romanian sentence without English stays away from a worker who reads English', async () => {
  await changeLanguage('en');
  expect(getUserFriendlyErrorMessage(new Error('Betoniera e ocupată.'))).toBe(
    'An unexpected error occurred. Please try again.',
  );
  expect(getUserFriendlyErrorMessage(new Error('Tura s-a încheiat'))).toBe('Your shift has ended');
});
