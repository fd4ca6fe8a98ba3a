/*
 * Holds the readers of stored and server values to worked examples: numbers, company names, the
 * version gate, notice statuses and the text of a notice. Each reader is called directly with raw
 * input, often of the wrong type, and must answer with a plain value or with nothing. The language
 * is the one state that these tests change and share.
 */
import { changeLanguage } from '@/i18n';
import { normalizeWorkerNoticeStatus, workerNoticePlainText } from '@/services/workerSession/workerNoticeClient';
import { companyNameFromSession } from './companyName';
import { parseExpiresAt, parseSessionGeneration } from './credentials';
import { getSessionVersionGateMessage, readSessionVersionGateState } from './versionGate';

// Trailing text after the digits is tolerated here, while an expiry such as '12abc' counts as
// missing. Zero and negative numbers are no generation.
test.each([
  ['3abc', 3],
  [' 7', 7],
  ['0', null],
  ['-1', null],
  ['abc', null],
  [null, null],
])('a stored generation of %j reads as %j', (text, generation) => {
  expect(parseSessionGeneration(text)).toBe(generation);
});

test.each([
  ['1700000000000', 1_700_000_000_000],
  ['0', null],
  ['12abc', null],
  ['', null],
])('a stored expiry of %j reads as %j', (text, expiresAt) => {
  expect(parseExpiresAt(text)).toBe(expiresAt);
});

const previous = { companyId: 'c1', companyName: 'Alfa' };

// A company in the answer rules out the earlier name, even when its id is another or its name
// cleans to nothing. Only without a company does 'Alfa' survive, and only for the same company id.
test.each([
  [{ _id: 'c1', name: ' Alfa\u202e \u00a0 Beta\n' }, null, 'Alfa Beta'],
  [{ _id: 'c2', name: 'Gama' }, previous, undefined],
  [{ _id: 'c1', name: '\u0007 ' }, previous, undefined],
  [undefined, previous, 'Alfa'],
  [undefined, { ...previous, companyId: 'c2' }, undefined],
])('the company %j after %j is called %j', (company, user, name) => {
  expect(companyNameFromSession('c1', company, user)).toBe(name);
});

test('only exact values open or close the version gate', () => {
  // The text 'true' is not the boolean, a blank version is none, and a number is no message.
  expect(readSessionVersionGateState({ upgradeRequired: 'true', minimumVersion: ' ', message: 3 })).toEqual({
    upgradeRequired: false,
    minimumVersion: null,
    message: null,
  });
});

test('the gate speaks the language of the worker', async () => {
  const gate = { message: 'Mesaj al serverului', minimumVersion: '2.1.0' };
  expect(getSessionVersionGateMessage(gate)).toBe('Mesaj al serverului');
  expect(getSessionVersionGateMessage({})).toMatch(/ultima versiune/);
  // The server's Romanian message has no English wording, so the text built from the minimum
  // version takes its place.
  await changeLanguage('en');
  expect(getSessionVersionGateMessage(gate)).toContain('2.1.0');
  await changeLanguage('ro');
});

test('a notice status takes only values of its kind', () => {
  expect(normalizeWorkerNoticeStatus({ state: 'unknown' })).toBeNull();
  // Each field falls back on its own: a bad version does not spoil the known state, and the
  // unknown key is dropped.
  expect(
    normalizeWorkerNoticeStatus({ state: 'legacy', version: '2', inConsultation: 'true', choice: 'none', extra: 1 }),
  ).toEqual({
    state: 'legacy',
    noticeId: null,
    version: null,
    inForceFrom: null,
    inConsultation: false,
    choice: null,
    acknowledgedAt: null,
    sensingAllowed: false,
    sensingReason: null,
  });
});

test('a notice as plain text', () => {
  const notice = {
    noticeId: 'n',
    textSha256: 'ab12',
    title: 'Informare',
    sections: [
      { id: 'a', title: 'Date', paragraphs: ['Unu.'], rows: [['Locația', 'pe șantier']], bullets: ['Copie'] },
      { id: 'b', title: 'Drepturi', paragraphs: [] },
    ],
    inConsultation: false,
    inForceFrom: 0,
  };
  expect(workerNoticePlainText(notice, 'Semnat.').split('\n')).toEqual([
    'Informare',
    '',
    'DATE',
    'Unu.',
    '• Locația — pe șantier',
    '• Copie',
    '',
    'DREPTURI',
    '',
    'Semnat.',
    '',
    'Amprenta textului (SHA-256): ab12',
  ]);
});
