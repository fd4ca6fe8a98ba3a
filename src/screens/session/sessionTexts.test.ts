/*
 * Checks the short texts that a worker or an office account reads around signing in, consent and
 * permissions. Each test calls one pure text function with plain values, so no screen is drawn and
 * no server is needed.
 */
import { PERMISSION_DESCRIPTIONS, type PermissionSnapshot } from '@/services/workerSession/permissionState';
import type { WorkerNoticeAnswer } from '@/services/workerSession/workerNoticeClient';
import { getMagicLinkErrorHint } from './magicLink';
import { confirmationLine } from './noticeTexts';
import { describeMissingCritical } from './permissionGroups';
import { signInFailureText } from './signInFailure';

// A known code outranks the message, and the message decides when the code is 'unknown' or absent.
// 'constructor' names a property that plain objects inherit, and it must still end in the general
// hint.
test.each([
  ['token_already_used', '', 'Linkul a fost deja folosit.'],
  ['invalid_response', 'invalid', 'Serverul a răspuns greșit.'],
  ['unknown', 'Linkul de acces este INVALID', 'Linkul nu corespunde unei invitații active. Cere'],
  [undefined, 'Linkul a expirat', 'Linkul a expirat.'],
  [undefined, 'Eroare la autentificare', 'Cere un link nou de la administrator dacă eroarea continuă.'],
  [undefined, 'Network request failed', 'Nu s-a putut conecta la server.'],
  ['constructor', '', 'Cere un link nou'],
])('the hint for a link refused with %s, "%s"', (code, message, hint) => {
  expect(getMagicLinkErrorHint(code, message)).toContain(hint);
});

// The second row must come back as the server worded it; the last one matches no specific rule and
// gets the general text.
test.each([
  ['Credențiale invalide', 'Verifică email-ul și parola'],
  ['Prea multe încercări. Încearcă din nou peste câteva minute.', 'Prea multe încercări. Încearcă'],
  ['Request timeout', 'Nu s-a putut conecta la server.'],
  ['Contul de muncitor este dezactivat', 'Conectarea nu a reușit.'],
])('an office account whose sign-in failed with "%s"', (message, shown) => {
  expect(signInFailureText(new Error(message))).toContain(shown);
});

test('the confirmation tells who, how and when, in the time of Romania', () => {
  // Months count from 0, so 9 is October. Romania is still three hours ahead of UTC that night,
  // which turns 22:05 on the 24th into 01:05 on the 25th.
  const acknowledged = {
    channel: 'app',
    signatureUrl: 'https://signature',
    recordedAt: Date.UTC(2026, 9, 24, 22, 5),
    choice: 'no_app',
  } as NonNullable<WorkerNoticeAnswer['acknowledged']>;
  expect(confirmationLine('Ana Pop', acknowledged)).toBe(
    'Ana Pop: confirmat în aplicație, cu semnătura desenată pe 25 octombrie 2026 la 01:05. Alegerea: Nu folosesc aplicația; șeful de echipă mă trece în pontaj.',
  );
  // The signature is still in the spread object, and paper must win over it.
  expect(confirmationLine(undefined, { ...acknowledged, channel: 'paper' })).toContain(': confirmat pe hârtie pe 25');
});

test('what is missing is named in the order in which it matters', () => {
  const granted = Object.fromEntries(Object.keys(PERMISSION_DESCRIPTIONS).map((key) => [key, 'granted']));
  // The camera is denied but not critical, so it stays out; 'undetermined' counts as missing.
  const permissions = { ...granted, camera: 'denied', exactAlarms: 'denied', locationBackground: 'undetermined' };
  expect(describeMissingCritical(permissions as unknown as PermissionSnapshot)).toEqual([
    'Locație mereu',
    'Alarme exacte',
  ]);
});
