/**
 * Gives vt-pbf's tile encoder a type, with layers keyed by name.
 */
declare module 'vt-pbf' {
  export function fromGeojsonVt(layers: Record<string, unknown>, options: { version: number }): Uint8Array;
}
