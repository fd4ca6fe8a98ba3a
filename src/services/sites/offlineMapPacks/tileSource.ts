/*
 * Asks the tile service for its description and reads from it the zooms and bounds it covers. The
 * two resolvers accept an empty record, so a failed request leads to default zooms and no bounds.
 */
import { http } from '#platform/http';
import { MAP_VECTOR_SOURCE_URL } from '@/config/mapService';
import type { MapBounds } from '@/utils/mapTiles';
import { finiteOrNull, isRecord, type PlainRecord } from '@/utils/plainData';

export const DEFAULT_MAP_OFFLINE_MAX_ZOOM = 14;

/** What the tile service says of its tiles; nothing when it cannot be asked. */
export async function readTileJson(): Promise<PlainRecord> {
  try {
    const headers = { Accept: 'application/json' };
    const { ok, text } = await http.request({ method: 'GET', url: MAP_VECTOR_SOURCE_URL, headers });
    // A refused request gives false, which is no record; text that is not JSON throws into the
    // catch.
    const document: unknown = ok && JSON.parse(text);
    return isRecord(document) ? document : {};
  } catch {
    return {};
  }
}

const isZoom = (value: unknown): value is number => (finiteOrNull(value) ?? -1) >= 0;

export function resolveOfflineMapPackZoomRange({ minzoom, maxzoom }: PlainRecord) {
  // Without a usable maximum the minimum is ignored as well, and the range is 0 to 14.
  if (!isZoom(maxzoom)) return { sourceMinZoom: 0, sourceMaxZoom: DEFAULT_MAP_OFFLINE_MAX_ZOOM };
  return { sourceMinZoom: isZoom(minzoom) ? minzoom : 0, sourceMaxZoom: maxzoom };
}

export function resolveOfflineMapBounds({ bounds }: PlainRecord): MapBounds | null {
  return Array.isArray(bounds) && bounds.length === 4 && bounds.every(Number.isFinite) ? (bounds as MapBounds) : null;
}
