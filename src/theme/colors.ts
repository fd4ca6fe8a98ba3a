/*
 * Offers the ink tokens under three older shapes: flat names, numbered scales, and names by role.
 * Values are copied from the ink module once, when this module loads, so a colour is changed there
 * and a name is re-pinned here. Several names share one token, such as beige and cream, so they
 * cannot be told apart on screen.
 */
import { GN_ACCENTS, INK_SURFACES, TONES, type Tone } from './ink';

// The names of an earlier light palette, each pinned to an ink token, so that what still reads them looks dark too.

export const COLORS = {
  black: GN_ACCENTS.ink,
  offBlack: INK_SURFACES.surfaceRaised,
  white: INK_SURFACES.text,
  beige: INK_SURFACES.pageBg,
  cream: INK_SURFACES.pageBg,
  creamDark: INK_SURFACES.surface,
  orange: GN_ACCENTS.steel,
  orangeLight: TONES.blue.tint,
  orangeHover: TONES.blue.gradient[1],
  yellow: GN_ACCENTS.lime,
  yellowLight: TONES.neutral.tint,
  yellowHover: GN_ACCENTS.lime,
  primary: INK_SURFACES.text,
  accent: GN_ACCENTS.steel,
  background: INK_SURFACES.pageBg,
} as const;

/**
 * The numbers do not run evenly from light to dark: 50 to 200 are surfaces, 300 to 700 are text
 * tokens, and 800 to 950 are backgrounds again. So 100 and 800 are the same colour, and text in
 * 800 on a 100 background would vanish.
 */
const grey = {
  50: INK_SURFACES.surface,
  100: INK_SURFACES.surfaceRaised,
  200: INK_SURFACES.surfaceHair,
  300: INK_SURFACES.textFaint,
  400: INK_SURFACES.textMuted,
  500: INK_SURFACES.textMuted,
  600: INK_SURFACES.text,
  700: INK_SURFACES.text,
  800: INK_SURFACES.surfaceRaised,
  900: INK_SURFACES.pageBg,
  950: INK_SURFACES.pageBg,
} as const;

/**
 * Spreads the three colours of a tone over ten steps: 100 gives the tint, 500 the base and 700 the
 * colour for text on that tint. Unlike grey, it has no 950.
 */
function signal({ base, tint, onTint }: Tone) {
  return {
    50: tint,
    100: tint,
    200: tint,
    300: base,
    400: base,
    500: base,
    600: base,
    700: onTint,
    800: tint,
    900: tint,
  } as const;
}

/**
 * Here primary is a whole scale, while COLORS.primary is a single colour. The two blacks differ as
 * well: brand.black is a raised surface, black is the ink accent. Purple takes the blue tone, so
 * it cannot mark anything apart from blue.
 */
export const colors = {
  brand: {
    black: INK_SURFACES.surfaceRaised,
    white: INK_SURFACES.text,
    orange: GN_ACCENTS.steel,
    orangeLight: TONES.blue.tint,
    orangeHover: TONES.blue.gradient[1],
    yellow: GN_ACCENTS.lime,
    yellowLight: TONES.neutral.tint,
    yellowHover: GN_ACCENTS.lime,
    cream: INK_SURFACES.pageBg,
    creamDark: INK_SURFACES.surface,
  },
  primary: grey,
  slate: grey,
  emerald: signal(TONES.green),
  amber: signal(TONES.amber),
  red: signal(TONES.red),
  blue: signal(TONES.blue),
  purple: signal(TONES.blue),
  white: INK_SURFACES.text,
  black: GN_ACCENTS.ink,
  transparent: 'transparent',
  success: TONES.green.base,
  error: TONES.red.base,
  warning: TONES.amber.base,
  info: TONES.blue.base,
} as const;

/**
 * Accent depends on the group: steel for text and borders, lime for interactive parts. Active
 * repeats the green of success.
 */
export const semanticColors = {
  background: {
    primary: INK_SURFACES.pageBg,
    secondary: INK_SURFACES.surface,
    tertiary: INK_SURFACES.surfaceRaised,
    inverse: INK_SURFACES.text,
    card: INK_SURFACES.surface,
    elevated: INK_SURFACES.surfaceRaised,
    page: INK_SURFACES.pageBg,
  },
  text: {
    primary: INK_SURFACES.text,
    secondary: INK_SURFACES.textMuted,
    tertiary: INK_SURFACES.textFaint,
    inverse: GN_ACCENTS.ink,
    muted: INK_SURFACES.textMuted,
    link: GN_ACCENTS.steel,
    accent: GN_ACCENTS.steel,
  },
  border: {
    default: INK_SURFACES.surfaceHair,
    light: INK_SURFACES.surfaceHair,
    dark: INK_SURFACES.surfaceHair,
    focus: GN_ACCENTS.steel,
    accent: GN_ACCENTS.steel,
  },
  status: {
    success: TONES.green.base,
    successBg: TONES.green.tint,
    successText: TONES.green.onTint,
    warning: TONES.amber.base,
    warningBg: TONES.amber.tint,
    warningText: TONES.amber.onTint,
    error: TONES.red.base,
    errorBg: TONES.red.tint,
    errorText: TONES.red.onTint,
    info: TONES.blue.base,
    infoBg: TONES.blue.tint,
    infoText: TONES.blue.onTint,
    active: TONES.green.base,
    activeBg: TONES.green.tint,
  },
  interactive: {
    primary: INK_SURFACES.text,
    primaryHover: INK_SURFACES.text,
    primaryPressed: INK_SURFACES.textMuted,
    accent: GN_ACCENTS.lime,
    accentHover: GN_ACCENTS.lime,
    accentPressed: GN_ACCENTS.lime,
    secondary: INK_SURFACES.surfaceRaised,
    secondaryHover: INK_SURFACES.surfaceHair,
    secondaryPressed: INK_SURFACES.surface,
  },
} as const;

export default colors;
