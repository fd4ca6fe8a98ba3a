/*
 * Checks the two colour helpers against tables of cases, then samples of the assembled theme.
 * Opacities beyond 0 and 1 are expected to be clamped, and a colour that is neither hex nor `rgb`
 * to end in `transparent`.
 */
import { COLORS, colors, spacing, textStyles } from '.';
import { GN_ACCENTS, INK_SURFACES, toTransparent, withOpacity } from './ink';

test.each([
  ['#7fbbdb', 0.35, GN_ACCENTS.steelSoft],
  ['#070b0a', 0.72, INK_SURFACES.scrim],
  ['#F1F5F2', 1.4, 'rgba(241,245,242,1)'],
  ['#f1f5f2', -0.2, 'rgba(241,245,242,0)'],
])('%s at opacity %d is %s', (color, opacity, expected) => {
  expect(withOpacity(color, opacity)).toBe(expected);
});

test.each([
  ['#88bd94', '#88bd9400'],
  ['rgba(1, 2,3 , 0.4)', 'rgba(1,2,3,0)'],
  ['rgb(1,2,3)', 'rgba(1,2,3,0)'],
  ['tomato', 'transparent'],
])('%s fades out to %s', (color, expected) => {
  expect(toTransparent(color)).toBe(expected);
});

test('the old names resolve to the dark look', () => {
  expect(COLORS.black).toBe('#070b0a');
  expect(colors.brand.black).toBe('#181c1a');
  expect(colors.purple).toEqual(colors.blue);
  expect(colors.amber).not.toHaveProperty('950');
  expect(colors.emerald[700]).toBe('#88bd94');
  expect(spacing['0.5']).toBe(2);
  expect(spacing[96]).toBe(384);
  expect(spacing).not.toHaveProperty('13');
  // Size 30 times the factor 1.25 of `tight`; below, 18 times 1.625 of `relaxed`.
  expect(textStyles.h2.lineHeight).toBe(37.5);
  expect(textStyles.bodyLarge.lineHeight).toBe(29.25);
});
