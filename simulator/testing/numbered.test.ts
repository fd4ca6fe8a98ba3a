/*
 * Puts lists into DISORDER for numbersToPlay: "17-" has an end of NaN and "40-1" runs backwards,
 * so both must throw.
 */
import { numbersToPlay } from './numbered';

const play = (value: string) => {
  process.env.DISORDER = value;
  return numbersToPlay('DISORDER', '1-200');
};

test('a mistyped number fails: it would play nothing, and pass', () => {
  expect(play('1-3,52')).toEqual([1, 2, 3, 52]);
  for (const mistyped of ['17-', '40-1', '17,', '']) expect(() => play(mistyped)).toThrow('names no numbers');
});
