import { resolvePublicEnvValue } from './buildSettings';

export const MAP_TILE_BASE = (resolvePublicEnvValue('MAP_TILE_BASE') ?? 'https://tiles.orvanta.ro').replace(/\/+$/, '');

export const MAP_VECTOR_SOURCE_URL = `${MAP_TILE_BASE}/planet`;
export const MAP_GLYPHS_URL = `${MAP_TILE_BASE}/fonts/{fontstack}/{range}.pbf`;
export const MAP_SPRITE_URL = `${MAP_TILE_BASE}/sprites/ofm_f384/ofm`;
/** Names the same source and font as the application's own style, which therefore finds all that it needs in a pack. */
export const MAP_OFFLINE_STYLE_URL = `${MAP_TILE_BASE}/styles/liberty`;

/** The phone opens it in its maps application, or in the browser. */
export function getDirectionsUrl({ latitude, longitude }: { latitude: number; longitude: number }): string {
  const host = resolvePublicEnvValue('MAP_DIRECTIONS_HOST') ?? 'www.google.com';
  return `https://${host}/maps/dir/?api=1&destination=${latitude},${longitude}`;
}
