/*
 * Table tests for the word search over a worker's fields and for the initials drawn from a name,
 * each row giving an input and its expected result.
 */
import { initialsFromName } from './initials';
import { matchesWorkerSearch } from './workerSearch';

test.each<[string, unknown[], boolean]>([
  ['santier', ['Șantier Nord'], true],
  ['CLUJ nap', ['Cluj-Napoca'], true],
  ['nord nord', ['Șantier Nord'], true],
  ['nord cluj', ['Cluj', undefined, 7, 'Șantier Nord'], true],
  ['şantier', ['Șantier'], true],
  ['   ', [undefined], true],
  ['a b', [undefined, null], false],
  ['sud', ['Șantier Nord'], false],
])('the query %j in %j: %s', (query, fields, expected) => {
  expect(matchesWorkerSearch(query, fields)).toBe(expected);
});

// "sef de echipa" gives SD: the first two words count, not the last.
test.each<[string | undefined, string]>([
  ['  echipa   nord ', 'EN'],
  ['sef de echipa', 'SD'],
  ['șantier', 'Ș'],
  ['  ', '?'],
  [undefined, '?'],
])('the initials of %j are %s', (name, expected) => {
  expect(initialsFromName(name)).toBe(expected);
});
