import type { GeoJSONSource, Map as Renderer } from 'maplibre-gl';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { phoneLink } from '../web/phoneLink';
import type { MapOverlay, MapViewProps } from './mapView.types';
import { toRendererCamera } from './rendererCamera';

const THROUGH_PHONE = 'phone://';

/** A request of the browser's own would know nothing of the phone's packs, nor of its network switch. */
async function loadThroughPhone({ url, type }: { url: string; type?: string }) {
  const bytes = await phoneLink().services.mapPacks.load(url.slice(THROUGH_PHONE.length));
  return { data: type === 'json' ? JSON.parse(new TextDecoder().decode(bytes)) : bytes.buffer };
}

/** While time is skipped the position comes and goes, and the map with it: to draw each one takes most of the skip. */
function timeStandsStill(): Promise<void> {
  const link = phoneLink();
  return new Promise((stands) => {
    if (!link.state.time.isSkipped) return stands();
    const stop = link.onState('time', ({ isSkipped }) => {
      if (isSkipped) return;
      stop();
      stands();
    });
  });
}

/** Changes only what differs from the overlays that are drawn. */
function drawOverlays(map: Renderer, drawn: readonly MapOverlay[], wanted: readonly MapOverlay[]): void {
  for (const { id, layers } of drawn) {
    if (wanted.some((overlay) => overlay.id === id)) continue;
    for (const layer of layers) map.removeLayer(layer.id);
    map.removeSource(id);
  }
  let above: string | undefined;
  for (const { id, feature, layers } of [...wanted].reverse()) {
    const before = drawn.find((overlay) => overlay.id === id);
    if (!before) map.addSource(id, { type: 'geojson', data: feature });
    else if (before.feature !== feature) map.getSource<GeoJSONSource>(id)?.setData(feature);
    for (const layer of layers) {
      if (!before) map.addLayer({ ...layer, source: id }, above);
      else for (const [name, paint] of Object.entries(layer.paint ?? {})) map.setPaintProperty(layer.id, name, paint);
    }
    above = layers[0]?.id ?? above;
  }
}

export function MapView({
  mapStyle,
  initialCamera,
  camera,
  cameraDurationMs,
  overlays,
  onLoaded,
  onFailed,
}: MapViewProps) {
  const container = useRef<HTMLDivElement>(null);
  const [loaded, setLoaded] = useState<{ map: Renderer; drawn: readonly MapOverlay[] } | null>(null);
  const tell = useEffectEvent((hasLoaded: boolean) => (hasLoaded ? onLoaded() : onFailed()));
  /** Under way to it, the renderer goes on to where it was in the earlier size. */
  const findCamera = useEffectEvent((map: Renderer) => void map.jumpTo(toRendererCamera(camera)));

  useEffect(() => {
    let map: Renderer | undefined;
    let isShown = true;
    const start = async () => {
      const library = await import('maplibre-gl');
      await timeStandsStill();
      if (!isShown || !container.current) return;
      library.addProtocol('phone', loadThroughPhone);
      // Throws in a browser without WebGL.
      const created = new library.Map({
        ...toRendererCamera(initialCamera),
        container: container.current,
        style: mapStyle,
        attributionControl: false,
        interactive: false,
        transformRequest: (url) => ({ url: THROUGH_PHONE + url }),
      });
      map = created;
      let hasStyle = false;
      created.once('style.load', () => {
        hasStyle = true;
        setLoaded({ map: created, drawn: [] });
        tell(true);
      });
      created.on('resize', () => findCamera(created));
      // A missing tile leaves its place bare, and everything else is drawn.
      created.on('error', () => hasStyle || tell(false));
    };
    start().catch(() => isShown && tell(false));
    return () => {
      isShown = false;
      setLoaded(null);
      map?.remove();
    };
  }, [mapStyle, initialCamera]);

  useEffect(() => {
    if (!loaded) return;
    drawOverlays(loaded.map, loaded.drawn, overlays);
    loaded.drawn = overlays;
  }, [loaded, overlays]);

  useEffect(() => {
    loaded?.map.easeTo({ ...toRendererCamera(camera), duration: cameraDurationMs });
  }, [loaded, camera, cameraDurationMs]);

  return <div ref={container} style={{ position: 'absolute', inset: 0, overflow: 'hidden', pointerEvents: 'none' }} />;
}
