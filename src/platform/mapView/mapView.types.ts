import type { Feature } from 'geojson';
import type {
  CircleLayerSpecification,
  FillLayerSpecification,
  LineLayerSpecification,
  StyleSpecification,
} from 'maplibre-gl';

export type MapStyle = StyleSpecification;

export type MapLayer =
  | Omit<FillLayerSpecification, 'source'>
  | Omit<LineLayerSpecification, 'source'>
  | Omit<CircleLayerSpecification, 'source'>;

/** A shape over the map, with the layers that draw it. */
export interface MapOverlay {
  id: string;
  /** The renderer works on it anew whenever this is another record. */
  feature: Feature;
  layers: MapLayer[];
}

export interface MapCamera {
  center: [longitude: number, latitude: number];
  /** At 0 the equator is 256 points long. */
  zoom: number;
}

/** A vector map that fills its parent and takes no touches. */
export interface MapViewProps {
  /** A style, or the address of one. */
  mapStyle: MapStyle | string;
  initialCamera: MapCamera;
  camera: MapCamera;
  cameraDurationMs: number;
  /** The last lies on top. */
  overlays: MapOverlay[];
  onLoaded(): void;
  onFailed(): void;
}
