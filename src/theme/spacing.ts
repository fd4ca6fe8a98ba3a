/**
 * Turns a list of steps into a table of distances, and sets corner radii beside it. Step 2.5 gives
 * 10; a step that is not listed, such as 13, has no entry and is refused by `SpacingStep`.
 */
const steps = [
  0, 0.5, 1, 1.5, 2, 2.5, 3, 3.5, 4, 5, 6, 7, 8, 9, 10, 11, 12, 14, 16, 20, 24, 28, 32, 36, 40, 44, 48, 52, 56, 60, 64,
  72, 80, 96,
] as const;

export type SpacingStep = (typeof steps)[number];

/** Four points a step. */
export const spacing = Object.fromEntries(steps.map((step) => [step, step * 4])) as Readonly<
  Record<SpacingStep, number>
>;

export const borderRadius = {
  none: 0,
  sm: 4,
  default: 8,
  md: 12,
  lg: 16,
  xl: 20,
  '2xl': 24,
  '3xl': 32,
  full: 9999,
  sm_element: 16,
  md_element: 20,
  md_card: 32,
  lg_card: 40,
} as const;

export default spacing;
