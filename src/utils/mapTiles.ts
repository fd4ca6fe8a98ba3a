/** In degrees. */
export type MapBounds = [west: number, south: number, east: number, north: number];

/** The columns and rows of the Web Mercator tiles that cover an area at one zoom; the last ones are included. */
export function tileRange([west, south, east, north]: MapBounds, zoom: number) {
  const column = (longitude: number) => Math.floor(((longitude + 180) / 360) * 2 ** zoom);
  const row = (latitude: number) =>
    Math.floor(((1 - Math.asinh(Math.tan((latitude * Math.PI) / 180)) / Math.PI) / 2) * 2 ** zoom);
  return { firstColumn: column(west), lastColumn: column(east), firstRow: row(north), lastRow: row(south) };
}
