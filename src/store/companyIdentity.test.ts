/*
 * Pins down how a raw company name becomes a label, initials and an application name, including
 * what happens to blank, missing or unsafe names. The functions are called directly with literal
 * names.
 */
import { appDisplayName, companyDisplayLabel, companyInitials, resolveCompanyAppName } from './companyIdentity';

// The legal form goes only where it stands as a separate word and something is left without it.
// 'SC SRL' would lose both parts, so the whole name comes back and gives 'SS'.
test.each([
  ['S.C. Alfa Construct S.R.L.', 'Alfa Construct', 'AC'],
  ['sc alfa srl', 'alfa', 'A'],
  ['SC SRL', 'SC SRL', 'SS'],
  ['SC', 'SC', 'S'],
  ['Scoala SRL', 'Scoala', 'S'],
  ['AlfaSRL', 'AlfaSRL', 'A'],
  ['Alfa-Beta Gamma', 'Alfa-Beta Gamma', 'AB'],
  ['2 Frati Construct', '2 Frati Construct', '2F'],
  ['șantier și țiglă', 'șantier și țiglă', 'ȘȘ'],
  ['  Alfa   S. R. L. ', 'Alfa', 'A'],
  [' — ', '—', ''],
  [undefined, '', ''],
])('%s is shown as %s with the initials %s', (name, label, initials) => {
  expect(companyDisplayLabel(name)).toBe(label);
  expect(companyInitials(name)).toBe(initials);
});

test('the application bears the name of the worker’s company, as far as it is known', () => {
  expect(appDisplayName({ companyId: 'c1', companyName: 'S.C. Alfa\nBeta S.R.L.' }, 'Orvanta')).toBe('AlfaBeta');
  // A name without a company id does not count, so the fallback is used.
  expect(appDisplayName({ companyId: '', companyName: 'Alfa' }, 'Orvanta')).toBe('Orvanta');
  expect(appDisplayName({ companyId: 'c1', companyName: '\u202e ' }, 'Gama S.R.L.')).toBe('Gama');
  expect(appDisplayName(null, 'Orvanta')).toBe('Orvanta');
});

test("a company's own build is installed under a plain name", () => {
  expect([undefined, ' ', ' S.C. Alfa S.R.L. ', 'a'.repeat(80)].map(resolveCompanyAppName)).toEqual([
    'Orvanta',
    'Orvanta',
    'Alfa',
    'a'.repeat(80),
  ]);
  // The value is checked before trimming, so 'Alfa\n' is refused although its trimmed form would
  // be plain.
  for (const name of ['a'.repeat(81), '@string/name', '?name', 'Alfa\tBeta', 'Alfa\n', '\u202eAlfa']) {
    expect(() => resolveCompanyAppName(name)).toThrow('Company app name must be a single plain-text line');
  }
});
