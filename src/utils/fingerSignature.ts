/** Signatures are kept in this space, however large the screen was on which they were drawn. */
export const SIGNATURE_WIDTH = 800;
export const SIGNATURE_HEIGHT = 260;

export interface SignaturePoint {
  x: number;
  y: number;
}

/** From the finger's touch to its lifting. */
export type SignatureStroke = readonly SignaturePoint[];

const LEAST_POINTS = 8;
const LEAST_EXTENT = 60;
const LONGEST_DOCUMENT = 2_000_000;

/** A tap stays on the pad, but is never sent. */
export const isLine = (stroke: SignatureStroke) => stroke.length >= 2;

export function signaturePath(stroke: SignatureStroke): string {
  return stroke.map(({ x, y }, place) => `${place === 0 ? 'M' : 'L'} ${x.toFixed(1)} ${y.toFixed(1)}`).join(' ');
}

export function signatureSvg(strokes: readonly SignatureStroke[]): string {
  const pen = 'fill="none" stroke="#111827" stroke-width="5" stroke-linecap="round" stroke-linejoin="round"';
  const paths = strokes.filter(isLine).map((stroke) => `<path d="${signaturePath(stroke)}" ${pen}/>`);
  const viewBox = `0 0 ${SIGNATURE_WIDTH} ${SIGNATURE_HEIGHT}`;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}">${paths.join('')}</svg>`;
}

/** A dot or a slip of the finger is no signature. */
export function signatureHasInk(strokes: readonly SignatureStroke[]): boolean {
  const points = strokes.filter(isLine).flat();
  if (points.length < LEAST_POINTS) return false;
  const extent = (values: number[]) =>
    values.reduce((most, value) => Math.max(most, value), values[0]!) -
    values.reduce((least, value) => Math.min(least, value), values[0]!);
  return Math.max(extent(points.map(({ x }) => x)), extent(points.map(({ y }) => y))) >= LEAST_EXTENT;
}

/** The lines of a signature document; of any other drawing, only what looks like them. */
export function readSignaturePaths(svg: string): string[] {
  if (svg.length > LONGEST_DOCUMENT) return [];
  return [...svg.matchAll(/<path\s+d="([ML\d.\s-]+)"/g)].map(([, path]) => path!);
}
