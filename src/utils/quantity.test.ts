/*
 * Pins how typed quantities become whole thousandths and how these are written again, with the
 * edges of both directions.
 */
import { formatQuantityMilli, parsePositiveQuantity, parseQuantityMilli } from './quantity';

// The largest safe integer, 9007199254740991, is still read; one thousandth more gives null, as do
// all the texts in the spread list.
test.each([
  ['2,5', 2500],
  ['2.500', 2500],
  [' 7 ', 7000],
  ['007', 7000],
  ['9007199254740,991', 9007199254740991],
  ...['9007199254740,992', '2,5000', '0', '0,000', '-1', '1 000', '1e3', ',5', '5,', ''].map((text) => [text, null]),
] as [string, number | null][])('%j is %p thousandths', (text, milli) => {
  expect(parseQuantityMilli(text)).toBe(milli);
});

test('nothing is a quantity only where it is allowed', () => {
  expect(parseQuantityMilli('0,000', true)).toBe(0);
});

test.each<[number, string]>([
  [1500, '1,5'],
  [1000, '1'],
  [5, '0,005'],
  [0, '0'],
  [-1, ''],
  [1.5, ''],
])('%d thousandths read %j', (milli, text) => {
  expect(formatQuantityMilli(milli)).toBe(text);
});

// The maximum itself is allowed: 1000000 passes, and one thousandth above it gives null.
test('a quantity has a most', () => {
  expect(formatQuantityMilli(12_345_678, '.')).toBe('12345.678');
  expect(['1000000', '1000000,001', '0,001'].map((text) => parsePositiveQuantity(text))).toEqual([
    1_000_000,
    null,
    0.001,
  ]);
});
