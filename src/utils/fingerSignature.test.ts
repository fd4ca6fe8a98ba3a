/*
 * Checks that strokes written as SVG come back as the same path data, which drawings count as a
 * signature, and which SVG texts yield no lines.
 */
import { readSignaturePaths, signatureHasInk, signaturePath, signatureSvg } from './fingerSignature';

const line = (points: number, width: number) =>
  Array.from({ length: points }, (_, place) => ({ x: (width * place) / (points - 1), y: 10 }));

test('a signature is read back as it was drawn, without its dots', () => {
  const strokes = [
    line(8, 60),
    [{ x: 1, y: 1 }],
    [
      { x: 0, y: 260 },
      { x: 12.34, y: 3 },
    ],
  ];
  const svg = signatureSvg(strokes);
  expect(signaturePath(strokes[2]!)).toBe('M 0.0 260.0 L 12.3 3.0');
  expect(readSignaturePaths(svg)).toEqual([signaturePath(strokes[0]!), 'M 0.0 260.0 L 12.3 3.0']);
  expect(signatureSvg([strokes[2]!])).toBe(
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 800 260"><path d="M 0.0 260.0 L 12.3 3.0" fill="none" stroke="#111827" stroke-width="5" stroke-linecap="round" stroke-linejoin="round"/></svg>',
  );
});

// Points are counted across all strokes of at least two points: 4 and 4 make the needed 8, while
// the last case stays at 7 because its dot is left out.
test.each([
  [[], false],
  [[line(7, 500)], false],
  [[line(8, 59)], false],
  [[line(8, 60)], true],
  [[line(4, 30), line(4, 60)], true],
  [[line(7, 500), [{ x: 700, y: 0 }]], false],
])('ink %#', (strokes, isSignature) => {
  expect(signatureHasInk(strokes)).toBe(isSignature);
});

// The first has an attribute before d and the second a curve command; the third is one character
// over the length limit.
test.each([
  '<path fill="none" d="M 1 2"/>',
  '<path d="M 1 2 C 3 4"/>',
  '<path d="M 1 2" onload="alert(1)"/>'.padEnd(2_000_001),
])('other drawings are not drawn', (svg) => {
  expect(readSignaturePaths(svg)).toEqual([]);
});
