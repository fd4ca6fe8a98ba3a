/*
 * Pins the Romanian words for deadlines, custody and refusals, mostly at the edges where one
 * wording gives way to another. The refusal cases wrap each message with the name of a function,
 * as a backend error carries it, and check the text and the verdict on lost access together.
 */
import type { SiteMachineRow } from './siteMachines';
import { deadlineWords, errorWords, machineHolderWords, machineStateWords, tellsOfLostAccess } from './wording';

const DAY = 86_400_000;
/**
 * In Romania, two hours ahead of UTC in winter, this is already 00:30 on 10 March, so a day taken
 * from UTC would give 9 and fail.
 */
const DUE = Date.parse('2026-03-09T22:30:00Z');

// Exactly 8 days ahead is not yet late; one millisecond less floors to 7 and is. One millisecond
// past due floors to -1, which changes the words to overdue. An unknown kind is worded as a
// service.
test.each([
  ['service', 8 * DAY, 'Revizie pe 10 mar.', false],
  ['itp', 8 * DAY - 1, 'ITP pe 10 mar.', true],
  ['unheard_of', 0, 'Revizie pe 10 mar.', true],
  ['insurance', -1, 'Asigurare depășit din 10 mar.', true],
])('a deadline of %s, %d ms ahead, is named by its Romanian day', (kind, ahead, text, late) => {
  expect(deadlineWords({ kind, dueAt: DUE }, DUE - ahead)).toEqual({ text, late });
});

test.each([
  [{ custody: 'lost', broken: true }, 'Pierdut · ultima dată la cineva de pe șantier'],
  [{ custody: 'held', broken: true, holderName: 'Ion' }, 'Defect · la Ion'],
  [{ custody: 'held' }, 'Pe șantier, nepredat cuiva'],
])('the state of %j', (row, words) => expect(machineStateWords(row as SiteMachineRow)).toBe(words));

// A holder's name that is no string gives null instead of being printed, and so does a lost
// machine even with a good name.
test.each([
  [{ custodyState: 'held', heldByYou: true, holderName: 'Ion' }, 'La tine'],
  [{ custodyState: 'held', holderName: 7 }, null],
  [{ custodyState: 'lost', holderName: 'Ion' }, null],
])('the holder of %j', (payload, words) => expect(machineHolderWords(payload)).toBe(words));

/**
 * The name itself contains words such as "Session" and "Machine", which must not sway how the
 * refusal is judged.
 */
const NAME = 'equipmentSiteMachineSession:logSiteMachineHoursForSession';

test.each([
  ['Server Error', { code: 'equipment_revision_stale' }, 'Utilajul s-a schimbat.', false],
  ['Server Error', { code: 'site_machine_project_changed' }, 'Utilajul este pe alt șantier.', false],
  ['site_machine_return_note_conflict', undefined, 'Există deja o cerere de retur', false],
  [`Could not find public function for '${NAME}'`, undefined, 'Nu avem încă confirmarea.', false],
  ['Server Error', { code: 'equipment_usage_invalid' }, 'Serverul a refuzat-o: Datele nu au fost primite', false],
  ['Server Error', { code: 'not_site_boss' }, 'Nu mai ai acces', true],
  ['Server Error', { code: 'invalid_session' }, 'Nu mai ai acces', true],
])('a refusal is judged without the name of its function: %s %j', (message, data, words, hasLostAccess) => {
  const error = Object.assign(new Error(`[CONVEX M(${NAME})] ${message}\n  Called by client`), { data });
  expect(errorWords(error)).toContain(words);
  expect(tellsOfLostAccess(error)).toBe(hasLostAccess);
});
