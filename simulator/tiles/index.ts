/*
 * Answers a map client's requests from code alone: the tile description, a style, its sprite and
 * the vector tiles. answerTileService tries the path against each in turn; for a tile it hands
 * zoom, column and row to cutTile, which gets the features of that square from townIn and encodes
 * them. Nothing is kept between calls, so requests may come in any order.
 */
import GeoJSONVT from 'geojson-vt';
import { fromGeojsonVt } from 'vt-pbf';
import type { MapBounds } from '@/utils/mapTiles';
import type { Page } from '../panel/pages';
import { townIn } from './town';

/**
 * In the order west, south, east, north, the same as boundsOfTile returns.
 */
const ROMANIA: MapBounds = [20.2, 43.6, 29.8, 48.3];
const MAX_ZOOM = 14;
const TILE_PATH = /^\/planet\/(\d+)\/(\d+)\/(\d+)\.pbf$/;
const SPRITE_PATH = /^\/sprites\/ofm_f384\/ofm(?:@2x)?\.(json|png)$/;
const CLEAR_POINT = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
);

const json = (value: unknown): Page => ({ type: 'application/json', body: JSON.stringify(value) });

/**
 * Turns a Web Mercator tile address into degrees. Rows count from the north, so the southern edge
 * is that of row + 1. At zoom 1, column 1, row 0 gives about [0, 0, 180, 85.05].
 */
function boundsOfTile(zoom: number, column: number, row: number): MapBounds {
  const longitude = (x: number) => (x / 2 ** zoom) * 360 - 180;
  const latitude = (y: number) => (Math.atan(Math.sinh(Math.PI * (1 - (2 * y) / 2 ** zoom))) * 180) / Math.PI;
  return [longitude(column), latitude(row + 1), longitude(column + 1), latitude(row)];
}

function cutTile(zoom: number, column: number, row: number): Uint8Array {
  const layers = Object.entries(townIn(boundsOfTile(zoom, column, row), zoom)).flatMap(([name, features]) => {
    // Each index serves a single tile, so only zoom 0 is cut up front and getTile drills down to
    // the one asked for.
    const index = new GeoJSONVT({ type: 'FeatureCollection', features }, { maxZoom: zoom, indexMaxZoom: 0 });
    const tile = index.getTile(zoom, column, row);
    // getTile gives null where a layer has nothing in this square; such a layer is left out of the
    // encoded tile.
    return tile ? [[name, tile]] : [];
  });
  return fromGeojsonVt(Object.fromEntries(layers), { version: 2 });
}

/**
 * What the vector tile service at this address answers for a path below it; none stands for 404. It has no glyphs: a
 * browser then draws the labels with its own fonts.
 */
export function answerTileService(base: string, path: string): Page | undefined {
  if (path === '/planet') {
    const tiles = [`${base}/planet/{z}/{x}/{y}.pbf`];
    return json({ tilejson: '3.0.0', tiles, minzoom: 0, maxzoom: MAX_ZOOM, bounds: ROMANIA });
  }
  if (path === '/styles/liberty') {
    const source = 'openmaptiles';
    const layout = { 'symbol-placement': 'line', 'text-field': ['get', 'name'], 'text-font': ['Noto Sans Regular'] };
    return json({
      version: 8,
      glyphs: `${base}/fonts/{fontstack}/{range}.pbf`,
      sprite: `${base}/sprites/ofm_f384/ofm`,
      sources: { [source]: { type: 'vector', url: `${base}/planet` } },
      layers: [
        { id: 'paper', type: 'background', paint: { 'background-color': '#f4f1ec' } },
        { id: 'streets', type: 'line', source, 'source-layer': 'transportation', paint: { 'line-color': '#b9b4aa' } },
        { id: 'street-names', type: 'symbol', source, 'source-layer': 'transportation_name', layout },
      ],
    });
  }
  const sprite = SPRITE_PATH.exec(path)?.[1];
  // No layer of the style above names an icon, so an empty sprite index is enough for it.
  if (sprite) return sprite === 'json' ? json({}) : { type: 'image/png', body: CLEAR_POINT };

  // A path that is no tile leaves zoom at NaN, which fails the comparison below and so ends in
  // undefined. At zoom 3, columns and rows from 0 to 7 exist, since 2 ** 3 is 8.
  const [zoom = Number.NaN, column = 0, row = 0] = TILE_PATH.exec(path)?.slice(1).map(Number) ?? [];
  const exists = zoom <= MAX_ZOOM && Math.max(column, row) < 2 ** zoom;
  return exists ? { type: 'application/x-protobuf', body: cutTile(zoom, column, row) } : undefined;
}
