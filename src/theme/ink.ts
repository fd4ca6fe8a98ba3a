/*
 * Holds the dark palette as constants that are built from the bottom up when the module loads:
 * surfaces and accents first, then the tones, shadows and gradients that refer to them, so the
 * order of declarations matters. Translucent entries are computed by `withOpacity` from a literal
 * that repeats the colour: whoever changes `steel` must change `steelSoft` and `clear` too.
 */
import { withOpacity } from './colour';
import { shadow } from './shadow';

export { toTransparent, withOpacity } from './colour';

/** Surfaces, and the text on them. */
export const INK_SURFACES = {
  pageBg: '#070b0a',
  surface: '#0e1010',
  surfaceRaised: '#181c1a',
  surfaceHair: '#28322d',
  text: '#f1f5f2',
  textMuted: '#9aa9a2',
  textFaint: '#819087',
  scrim: withOpacity('#070b0a', 0.72),
} as const;

/**
 * `mist`, `ink` and `line` have the values of `text`, `pageBg` and `surfaceHair` above, but as
 * literals of their own, so a change there does not reach them.
 */
export const GN_ACCENTS = {
  /** Primary actions. */
  lime: '#c9fa4b',
  /** Links and information. */
  steel: '#7fbbdb',
  mist: '#f1f5f2',
  ink: '#070b0a',
  onLime: '#0a1005',
  line: '#28322d',
  limeSoft: withOpacity('#c9fa4b', 0.35),
  steelSoft: withOpacity('#7fbbdb', 0.35),
  clear: withOpacity('#7fbbdb', 0),
  orbShade: withOpacity('#070b0a', 0.78),
} as const;

export interface Tone {
  /** Icons, numbers and status texts on dark surfaces. */
  base: string;
  gradient: readonly [string, string];
  /** Background of badges and notices. */
  tint: string;
  /**
   * Equals `base` in the coloured tones; `neutral` has a muted `base` but the full text colour
   * here.
   */
  onTint: string;
}

const amber: Tone = { base: '#e9ba54', gradient: ['#e9ba54', '#d7a747'], tint: '#29251a', onTint: '#e9ba54' };
const blue: Tone = {
  base: GN_ACCENTS.steel,
  gradient: [GN_ACCENTS.steel, '#5e9dbf'],
  tint: '#19252b',
  onTint: GN_ACCENTS.steel,
};
/**
 * What `ink` and `neutral` share. Without a `base` it is no `Tone` yet; each of the two adds its
 * own.
 */
const raised = {
  gradient: [INK_SURFACES.surfaceRaised, INK_SURFACES.surface],
  tint: INK_SURFACES.surfaceRaised,
  onTint: INK_SURFACES.text,
} as const;

/**
 * `satisfies` checks the entries against `Tone` but keeps their literal keys, from which
 * `ToneName` is derived. `orange` is the same object as `amber`, and `indigo` and `teal` are
 * `blue`.
 */
export const TONES = {
  amber,
  blue,
  green: { base: '#88bd94', gradient: ['#88bd94', '#6ca879'], tint: '#1a2920', onTint: '#88bd94' },
  orange: amber,
  red: { base: '#ee8a80', gradient: ['#ee8a80', '#d97469'], tint: '#301d1b', onTint: '#ee8a80' },
  indigo: blue,
  teal: blue,
  ink: { base: INK_SURFACES.text, ...raised },
  neutral: { base: INK_SURFACES.textMuted, ...raised },
} as const satisfies Record<string, Tone>;

export type ToneName = keyof typeof TONES;

export const RADII = { card: 26, hero: 28, badge: 16, pill: 999, sheet: 28 } as const;

/** Shadows, merged into a style. */
export const DEPTH = {
  card: shadow(GN_ACCENTS.ink, 6, 0.07, 14, 4),
  floating: shadow(GN_ACCENTS.ink, 10, 0.18, 20, 8),
} as const;

/**
 * Both ends have the channels 127,187,219, so only the opacity changes on the way, from 0.35 to 0.
 */
const glow = [GN_ACCENTS.steelSoft, GN_ACCENTS.clear] as const;

export const LIQUID = {
  amberHero: { base: [INK_SURFACES.surfaceRaised, INK_SURFACES.surface], blobs: glow },
  inkMoney: { base: [INK_SURFACES.surface, INK_SURFACES.pageBg], blobs: glow },
  inkPontaj: { base: [INK_SURFACES.surface, INK_SURFACES.pageBg], blobs: glow },
} as const;

export const INK = INK_SURFACES.text;
export const CANVAS = INK_SURFACES.pageBg;
export const CARD = INK_SURFACES.surface;
export const MUTED = INK_SURFACES.textMuted;
export const HAIRLINE = INK_SURFACES.surfaceHair;
