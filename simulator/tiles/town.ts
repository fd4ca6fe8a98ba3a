import type { Feature, Geometry, Position } from 'geojson';
import { fnv1a32 } from '@/utils/fnv1a';
import type { MapBounds } from '@/utils/mapTiles';

/**
 * A made-up town around the demonstration's sites. Its streets are a turned and bent grid, and what stands in a block
 * follows from the block's place alone: any part of it can be built without the rest, and is always the same.
 */
const CENTRE = { lat: 44.45, lng: 26.12 };
const BLOCK_M = 105;
/** From the centre to the edge. */
const BLOCKS = 144;
const TURN = 0.32;
/** No street is bent further from its place in the grid, in blocks. */
const BEND = 4;
const METRES_NORTH = 111_320;
const METRES_EAST = METRES_NORTH * Math.cos((CENTRE.lat * Math.PI) / 180);

/** Every so many streets is one of this class; the first that fits counts. */
const ROADS = [
  { every: 96, class: 'motorway', kind: 'Autostrada', fromZoom: 6 },
  { every: 48, class: 'trunk', kind: 'Șoseaua', fromZoom: 6 },
  { every: 12, class: 'primary', kind: 'Bulevardul', fromZoom: 8 },
  { every: 6, class: 'secondary', kind: 'Calea', fromZoom: 10 },
  { every: 3, class: 'tertiary', kind: 'Strada', fromZoom: 12 },
  { every: 1, class: 'minor', kind: 'Strada', fromZoom: 13 },
];
const NAMES = (
  'Zidarilor Dulgherilor Teilor Salcâmilor Morii Fântânii Cireșilor Pietrarilor Viilor Școlii Livezii Făurarilor ' +
  'Castanilor Izvorului Țesătorilor Plopilor Gării Olarilor Crângului Stejarului Macilor Podului Zorilor'
).split(' ');
const QUARTER = 24;

type Layers = Record<string, Feature[]>;
type Spot = [across: number, along: number];

const chance = (...seed: (string | number)[]) =>
  (Math.imul(fnv1a32(`${seed.join()};town`), 0x9e3779b1) >>> 8) / 2 ** 24;
const nameFor = (number: number) => NAMES.at(number % NAMES.length)!;
const riverAt = (across: number) => 10.5 + Math.round(3 * Math.sin(across / 17));

function toPosition([across, along]: Spot): Position {
  const x = (across + 2.2 * Math.sin(along / 9) + 0.3 * Math.sin(along / 2.3) + 0.25 * Math.sin(across)) * BLOCK_M;
  const y =
    (along + 2.2 * Math.sin(across / 11) + 0.3 * Math.sin(across / 2.9) + 0.25 * Math.sin(along * 1.3)) * BLOCK_M;
  const [east, north] = [x * Math.cos(TURN) - y * Math.sin(TURN), x * Math.sin(TURN) + y * Math.cos(TURN)];
  return [CENTRE.lng + east / METRES_EAST, CENTRE.lat + north / METRES_NORTH];
}

/** The first and the last street of each direction that can reach into an area. */
function streetsIn([west, south, east, north]: MapBounds): [Spot, Spot] {
  const corners = [west, east].flatMap((lng) =>
    [south, north].map((lat): Spot => {
      const [x, y] = [((lng - CENTRE.lng) * METRES_EAST) / BLOCK_M, ((lat - CENTRE.lat) * METRES_NORTH) / BLOCK_M];
      return [x * Math.cos(TURN) + y * Math.sin(TURN), y * Math.cos(TURN) - x * Math.sin(TURN)];
    }),
  );
  const span = (axis: 0 | 1): Spot => [
    Math.max(-BLOCKS, Math.floor(Math.min(...corners.map((corner) => corner[axis]))) - BEND),
    Math.min(BLOCKS, Math.ceil(Math.max(...corners.map((corner) => corner[axis]))) + BEND),
  ];
  return [span(0), span(1)];
}

const steps = ([first, last]: Spot, size = 1) =>
  Array.from({ length: Math.max(0, Math.floor((last - first) / size) + 1) }, (_, step) => first + step * size);
const line = (spots: Spot[]): Geometry => ({ type: 'LineString', coordinates: spots.map(toPosition) });

function plot([x, y]: Spot, width: number, depth: number): Geometry {
  const ring: Spot[] = [
    [x, y],
    [x + width, y],
    [x + width, y + depth],
    [x, y + depth],
    [x, y],
  ];
  return { type: 'Polygon', coordinates: [ring.map(toPosition)] };
}

/** Houses along the four streets of a block, or two long blocks of flats. */
function buildingsOf([x, y]: Spot): Geometry[] {
  if (chance(x, y, 'flats') < 0.3) return [0.2, 0.62].map((offset) => plot([x + 0.16, y + offset], 0.68, 0.18));
  return steps([0, 8]).flatMap((lot) => {
    if (lot === 4 || chance(x, y, lot) < 0.2) return [];
    const size = (side: string) => 0.13 + 0.1 * chance(x, y, lot, side);
    return plot([x + 0.13 + (lot % 3) * 0.26, y + 0.13 + Math.floor(lot / 3) * 0.26], size('width'), size('depth'));
  });
}

/** What a map of this zoom shows of an area, by the layers of the tiles' schema. */
export function townIn(bounds: MapBounds, zoom: number): Layers {
  const layers: Layers = {};
  const add = (layer: string, geometry: Geometry, properties = {}) => {
    layers[layer] ??= [];
    layers[layer].push({ type: 'Feature', geometry, properties });
  };
  const [across, along] = streetsIn(bounds);
  if (across[0] >= across[1] || along[0] >= along[1]) return layers;

  const addStreet = (number: number, nameNumber: number, spots: () => Spot[]) => {
    const road = ROADS.find(({ every }) => number % every === 0)!;
    if (zoom < road.fromZoom) return;
    const geometry = line(spots());
    add('transportation', geometry, { class: road.class });
    if (zoom >= 14)
      add('transportation_name', geometry, { class: road.class, name: `${road.kind} ${nameFor(nameNumber)}` });
  };
  const stride = zoom >= 14 ? 0.5 : 1;
  for (const x of steps(across)) addStreet(x, x, () => steps(along, stride).map((y) => [x, y]));
  for (const y of steps(along)) addStreet(y, y + 11, () => steps(across, stride).map((x) => [x, y]));
  add('waterway', line(steps(across).map((x) => [x + 0.5, riverAt(x)])), { class: 'river' });
  add('boundary', plot([-BLOCKS, -BLOCKS], 2 * BLOCKS, 2 * BLOCKS), { admin_level: 4 });
  add('place', { type: 'Point', coordinates: toPosition([0, 0]) }, { class: 'city', name: 'Temeinicești' });
  if (zoom < 12) return layers;

  for (const x of steps(across)) {
    for (const y of steps(along)) {
      if (x % QUARTER === 0 && y % QUARTER === 0) {
        const name = `Cartierul ${nameFor(x + 2 * y)}`;
        add('place', { type: 'Point', coordinates: toPosition([x + 0.5, y + 0.5]) }, { class: 'suburb', name });
      }
      const use = chance(x, y);
      const ground = () => plot([x + 0.09, y + 0.09], 0.82, 0.82);
      if (riverAt(x) === y + 0.5) add('water', ground(), { class: 'lake' });
      else if (use < 0.08) add('park', ground(), { class: 'park' });
      else if (use < 0.13) add('landcover', ground(), { class: 'grass' });
      else if (zoom >= 14) for (const building of buildingsOf([x, y])) add('building', building);
    }
  }
  return layers;
}
