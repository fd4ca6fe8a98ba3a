/*
 * Draws the map on a phone with MapLibre's native components. Overlays and camera arrive as props
 * and nothing is kept here, so a change takes effect through the next render. Both cameras pass
 * through toRendererCamera, which turns zoom 15 into 14.
 */
import {
  Camera,
  GeoJSONSource,
  Layer,
  type LayerProps,
  type MapProps,
  Map as Renderer,
} from '@maplibre/maplibre-react-native';
import { StyleSheet, View } from 'react-native';
import type { MapViewProps } from './mapView.types';
import { toRendererCamera } from './rendererCamera';

export function MapView({
  mapStyle,
  initialCamera,
  camera,
  cameraDurationMs,
  overlays,
  onLoaded,
  onFailed,
}: MapViewProps) {
  // The outer view takes no touches, so they reach whatever lies beneath. An overlay's id serves
  // as React key and as source id, so no two overlays may share one.
  return (
    <View pointerEvents="none" style={StyleSheet.absoluteFill}>
      <Renderer
        // A surface would lie outside the page: it neither scrolls with it nor takes rounded corners.
        androidView="texture"
        attribution={false}
        compass={false}
        logo={false}
        mapStyle={mapStyle as MapProps['mapStyle']}
        onDidFailLoadingMap={onFailed}
        onDidFinishLoadingStyle={onLoaded}
        style={StyleSheet.absoluteFill}
      >
        <Camera
          {...toRendererCamera(camera)}
          duration={cameraDurationMs}
          easing="ease"
          initialViewState={toRendererCamera(initialCamera)}
        />
        {overlays.map(({ id, feature, layers }) => (
          <GeoJSONSource key={id} id={id} data={feature}>
            {layers.map((layer) => (
              <Layer key={layer.id} {...(layer as LayerProps)} />
            ))}
          </GeoJSONSource>
        ))}
      </Renderer>
    </View>
  );
}
