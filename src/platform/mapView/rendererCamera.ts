import type { MapCamera } from './mapView.types';

/** Both renderers count in tiles of 512 points: the same picture has one zoom less. */
export function toRendererCamera({ center, zoom }: MapCamera): MapCamera {
  return { center, zoom: zoom - 1 };
}
