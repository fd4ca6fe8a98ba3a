/*
 * Checks the decimals and the reuse of formatters: six calls build three, since the last
 * formatTenths has the same locale and options as the first.
 */
import { formatNumber, formatTenths } from './formatters';

test('a screen full of numbers builds one formatter for each way of writing them', () => {
  const build = jest.spyOn(Intl, 'NumberFormat');
  const written = [1.25, 2, 1234.5].map((hours) => formatNumber(hours, { maximumFractionDigits: 1 }));
  expect(written).toEqual(['1,3', '2', '1.234,5']);
  expect([formatTenths(2), formatTenths(2, 'en-GB'), formatTenths(3)]).toEqual(['2,0', '2.0', '3,0']);
  expect(build).toHaveBeenCalledTimes(3);
});
