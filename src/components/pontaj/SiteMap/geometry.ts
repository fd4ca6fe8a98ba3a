/*
 * Turns sites and positions into GeoJSON polygons and map cameras, without any state. A zone
 * becomes its own polygon or else a circle. A camera is first worked out exactly and then, when it
 * frames worker and site together, rounded so that small moves do not shift it. Coordinates go out
 * as longitude before latitude.
 */
import type { Feature, Polygon, Position } from 'geojson';
import type { GeoPoint } from '#platform/attendanceCore';
import type { MapCamera } from '#platform/mapView';
import type { MapSite } from '@/services/sites/projectPlace';

const METRES_A_DEGREE = 111_320;
/** On the equator, at zoom 0. */
const METRES_A_POINT = 156_543.03;
const SPAN_POINTS = 300;

/**
 * A degree of longitude shrinks by this factor away from the equator; at 60° it is half as long.
 */
const cosine = (latitude: number) => Math.cos((latitude * Math.PI) / 180);

const ringFeature = (ring: Position[]): Feature<Polygon> => ({
  type: 'Feature',
  properties: {},
  geometry: { type: 'Polygon', coordinates: [ring] },
});

export function circlePolygon(lng: number, lat: number, radiusM: number, segments = 64): Feature<Polygon> {
  const ring = Array.from({ length: segments + 1 }, (_, index) => {
    // Starts due north and runs clockwise. The remainder gives the last position the angle 0
    // again, so the ring closes exactly, without a rounding error.
    const angle = ((index % segments) / segments) * 2 * Math.PI;
    return [
      lng + (Math.sin(angle) * radiusM) / (METRES_A_DEGREE * cosine(lat) || 1),
      lat + (Math.cos(angle) * radiusM) / METRES_A_DEGREE,
    ];
  });
  return ringFeature(ring);
}

export function polygonFeature(polygon: readonly GeoPoint[]): Feature<Polygon> {
  // Needs at least one corner; zoneFeature passes three or more.
  const [first, last] = [polygon[0]!, polygon.at(-1)!];
  const closed = first.lat === last.lat && first.lng === last.lng ? polygon : [...polygon, first];
  return ringFeature(closed.map(({ lat, lng }) => [lng, lat]));
}

export function zoneFeature({ lat, lng, radiusM, polygon }: MapSite): Feature<Polygon> {
  // Fewer than three corners enclose no area, so the circle takes over.
  return polygon && polygon.length >= 3 ? polygonFeature(polygon) : circlePolygon(lng, lat, Math.max(5, radiusM));
}

export function zoomForSiteMapSpan(spanM: number, latitude: number): number {
  // Each doubling of the span lowers the zoom by one, within 10 to 17.5; spans under 60 m count as
  // 60.
  const zoom = Math.log2((METRES_A_POINT * cosine(latitude)) / (Math.max(spanM, 60) / SPAN_POINTS));
  return Math.min(17.5, Math.max(10, zoom));
}

export function resolveSiteMapCamera(view: {
  workerLat: number;
  workerLng: number;
  site: MapSite | null;
  distanceM: number | null;
  followWorker: boolean;
}): MapCamera {
  const { workerLat, workerLng, site, distanceM, followWorker } = view;
  if (followWorker) {
    // A radius of 100 m gives a span of 250 m; small or absent sites fall back to 90 m.
    const zoom = zoomForSiteMapSpan(Math.max(90, (site?.radiusM ?? 0) * 2.5), workerLat);
    return { center: [workerLng, workerLat], zoom: Math.max(15.5, zoom) };
  }
  if (!site) return { center: [workerLng, workerLat], zoom: 16 };
  // Centres halfway between the two. With 450 m to a site of radius 100, the span is 1.6 × 450 =
  // 720 m; closer in, the site's diameter or 80 m decides.
  return {
    center: [(workerLng + site.lng) / 2, (workerLat + site.lat) / 2],
    zoom: zoomForSiteMapSpan(1.6 * Math.max(distanceM ?? 0, 2 * site.radiusM, 80), workerLat),
  };
}

/** A camera that frames worker and site stays put while the worker moves a little. */
export function resolveSiteMapTarget(camera: MapCamera, followWorker: boolean): MapCamera {
  if (followWorker) return camera;
  const round = (degrees: number) => Math.round(degrees * 1000) / 1000;
  // A thousandth of a degree is about 111 m of latitude, and the zoom moves in halves: 15.51
  // becomes 15.5.
  return { center: [round(camera.center[0]), round(camera.center[1])], zoom: Math.round(camera.zoom * 2) / 2 };
}
