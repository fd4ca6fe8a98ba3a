/*
 * Builds the dark vector map style from the theme's surface colours and a few fixed greys, greens
 * and blues. Small helpers write the repeated expressions, and the layers are then listed in
 * drawing order, each above the one before: ground, water, buildings, roads from minor to major,
 * boundaries and last the labels. Moving a layer changes what covers what, for instance at a
 * crossing of a small and a large road.
 */
import type { MapStyle } from '#platform/mapView';
import { MAP_GLYPHS_URL, MAP_SPRITE_URL, MAP_VECTOR_SOURCE_URL } from '@/config/mapService';
import { INK_SURFACES } from '@/theme/ink';

type StyleLayer = MapStyle['layers'][number];
/**
 * A pair for ramp; the zooms of two stops must rise.
 */
type Stop = [zoom: number, value: number];

/**
 * Both the key in sources and the reference in each layer; the two have to match or the layer
 * finds no data.
 */
const SOURCE = 'openmaptiles';
/**
 * Has to be among the fonts that the glyph address serves, or the labels cannot be drawn.
 */
const FONT = ['Noto Sans Regular'];

/**
 * Spread into a layer to name the part of the tiles it reads.
 */
const from = (layer: string) => ({ source: SOURCE, 'source-layer': layer });
/**
 * Linear between the two stops and constant outside them: the building opacity, from 0 at zoom 13
 * to 0.85 at 14, is 0.425 at 13.5.
 */
const ramp = (low: Stop, high: Stop): ['interpolate', ['linear'], ['zoom'], ...Stop, ...Stop] => [
  'interpolate',
  ['linear'],
  ['zoom'],
  ...low,
  ...high,
];
/**
 * Keeps the features whose class is one of those given.
 */
const ofClass = (...classes: string[]): ['in', ['get', string], ['literal', string[]]] => [
  'in',
  ['get', 'class'],
  ['literal', classes],
];

/**
 * The width grows from the thinnest stop to widest at zoom 18: minor roads go from 0.4 at zoom 12
 * to 5, so 2.7 at 15. Below its first stop a road keeps the thinnest width, and a caller who wants
 * it gone adds a minzoom.
 */
function road(id: string, classes: string[], color: string, thinnest: Stop, widest: number) {
  return {
    id,
    type: 'line',
    ...from('transportation'),
    filter: ofClass(...classes),
    layout: { 'line-cap': 'round', 'line-join': 'round' },
    paint: { 'line-color': color, 'line-width': ramp(thinnest, [18, widest]) },
  } satisfies StyleLayer;
}

/**
 * Drawn as one layer with one look, and only from zoom 12, since so many thin lines would crowd a
 * wider view.
 */
const MINOR_ROADS = ['minor', 'street', 'street_limited', 'service', 'track', 'path', 'pedestrian'];

/** Page and map read as one dark surface. The greater a road, the lighter its grey: nothing depends on colour. */
export const INK_DARK_MAP_STYLE: MapStyle = {
  version: 8,
  name: 'kestrane-ink-dark',
  glyphs: MAP_GLYPHS_URL,
  sprite: MAP_SPRITE_URL,
  sources: { [SOURCE]: { type: 'vector', url: MAP_VECTOR_SOURCE_URL } },
  layers: [
    { id: 'bg', type: 'background', paint: { 'background-color': INK_SURFACES.pageBg } },
    { id: 'landcover', type: 'fill', ...from('landcover'), paint: { 'fill-color': '#16211b', 'fill-opacity': 0.45 } },
    { id: 'park', type: 'fill', ...from('park'), paint: { 'fill-color': '#13291b', 'fill-opacity': 0.6 } },
    { id: 'water', type: 'fill', ...from('water'), paint: { 'fill-color': '#0c1c26' } },
    { id: 'waterway', type: 'line', ...from('waterway'), paint: { 'line-color': '#142c3a', 'line-width': 1 } },
    {
      id: 'building',
      type: 'fill',
      ...from('building'),
      minzoom: 13,
      paint: { 'fill-color': '#141a18', 'fill-outline-color': '#1e2723', 'fill-opacity': ramp([13, 0], [14, 0.85]) },
    },
    { ...road('road-minor', MINOR_ROADS, '#252e2a', [12, 0.4], 5), minzoom: 12 },
    road('road-tertiary', ['tertiary'], '#2c3631', [10, 0.5], 8),
    road('road-secondary', ['secondary'], '#333e39', [9, 0.5], 10),
    road('road-primary', ['primary'], '#3b4741', [8, 0.6], 12),
    road('road-major', ['motorway', 'trunk'], '#46534c', [6, 0.6], 14),
    {
      id: 'boundary',
      type: 'line',
      ...from('boundary'),
      filter: ['<=', ['get', 'admin_level'], 4],
      paint: { 'line-color': '#333e39', 'line-dasharray': [2, 2], 'line-width': 1 },
    },
    {
      id: 'place-label',
      type: 'symbol',
      ...from('place'),
      filter: ofClass('city', 'town', 'village', 'suburb', 'neighbourhood'),
      layout: { 'text-field': ['get', 'name'], 'text-font': FONT, 'text-size': ramp([6, 11], [12, 15]) },
      paint: { 'text-color': INK_SURFACES.textMuted, 'text-halo-color': INK_SURFACES.pageBg, 'text-halo-width': 1.4 },
    },
    {
      id: 'road-label',
      type: 'symbol',
      ...from('transportation_name'),
      minzoom: 14,
      layout: { 'symbol-placement': 'line', 'text-field': ['get', 'name'], 'text-font': FONT, 'text-size': 11 },
      paint: { 'text-color': INK_SURFACES.textFaint, 'text-halo-color': INK_SURFACES.pageBg, 'text-halo-width': 1.2 },
    },
  ],
};
