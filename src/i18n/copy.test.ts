/*
 * Checks the lookup of texts in both languages by two routes. `copy` reads the shared display
 * language, so its rows switch that language before they look the same text up again, while
 * `translate` gets the language as an argument and needs no switch. The display language outlives
 * a row, which is why each row sets it anew and it is put back to Romanian at the end.
 */
import { changeLanguage, copy, getMobileLocale } from '.';
import { translate } from './translate';

describe('copy', () => {
  afterAll(() => changeLanguage('ro'));

  // The counts walk the edges of the Romanian plural rule: 19 is still below twenty and 20 is not;
  // 100 leaves 0 after `% 100` and takes "de", 101 leaves 1 and drops it again. The row with `$&`
  // proves that an inserted value is neither expanded as a pattern nor filled a second time.
  test.each<[string, Record<string, string | number> | undefined, string, string]>([
    ['PASI', undefined, 'PAȘI', 'STEPS'],
    ['Navigare pontaj', undefined, 'Pontaj', 'Time clock'],
    ['Text fără traducere', undefined, 'Text fără traducere', 'Text fără traducere'],
    ['constructor', undefined, 'constructor', 'constructor'],
    ['', undefined, '', ''],
    ['$& {{name}}', { name: '$& {{count}}', count: 2 }, '$& $& {{count}}', '$& $& {{count}}'],
    ['{{toString}}', {}, '{{toString}}', '{{toString}}'],
    ['{{count}} zile lucrate', { count: 1 }, '1 zi lucrată', '1 day worked'],
    ['{{count}} zile lucrate', { count: 0 }, '0 zile lucrate', '0 days worked'],
    ['{{count}} membri · grup comun', { count: 19 }, '19 membri · grup comun', '19 members · shared group'],
    ['{{count}} membri · grup comun', { count: 20 }, '20 de membri · grup comun', '20 members · shared group'],
    ['{{count}} membri · grup comun', { count: 100 }, '100 de membri · grup comun', '100 members · shared group'],
    ['{{count}} membri · grup comun', { count: 101 }, '101 membri · grup comun', '101 members · shared group'],
  ])('%j with %j', async (text, params, romanian, english) => {
    await changeLanguage('ro');
    expect(copy(text, params)).toBe(romanian);
    expect(getMobileLocale()).toBe('ro-RO');
    await changeLanguage('en');
    expect(copy(text, params)).toBe(english);
    expect(getMobileLocale()).toBe('en-GB');
  });
});

// A count of 1 does not promise a singular: `records` expects "1 records". The last two rows
// expect the path itself back.
test.each<[string, Record<string, number>, string, string]>([
  ['workerScreens.time.yesterday', {}, 'ieri', 'yesterday'],
  ['workerScreens.localLeaveRequests', { count: 1 }, 'O cerere pe telefon', 'One request on your phone'],
  ['workerScreens.localLeaveRequests', { count: 25 }, '25 de cereri pe telefon', '25 requests on your phone'],
  ['workerScreens.records', { count: 1 }, '1 înregistrări', '1 records'],
  ['workerScreens.status', {}, 'workerScreens.status', 'workerScreens.status'],
  ['workerScreens.constructor', {}, 'workerScreens.constructor', 'workerScreens.constructor'],
])('the text at %s with %j', (path, params, romanian, english) => {
  expect(translate('ro', path, params)).toBe(romanian);
  expect(translate('en', path, params)).toBe(english);
});
