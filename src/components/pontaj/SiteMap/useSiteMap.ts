/*
 * Prepares overlays and camera for the map renderer and times the check-in celebration. Each
 * overlay feature is memoised on its own inputs, and site and camera are compared by content, so a
 * render that brings equal values hands the renderer the same objects. The celebration feeds back
 * into the overlays by changing the look of the worker's dot.
 */
import type { Feature } from 'geojson';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { MapOverlay } from '#platform/mapView';
import { feedback } from '@/services/feedback';
import type { MapSite } from '@/services/sites/projectPlace';
import { GN_ACCENTS, withOpacity } from '@/theme/ink';
import { timers } from '@/utils/time';
import { circlePolygon, resolveSiteMapCamera, resolveSiteMapTarget, zoneFeature } from './geometry';

const CELEBRATION_MS = 2200;
const FRAMING_MS = 700;
const FOLLOWING_MS = 260;

/**
 * Only the dot's outline and size and the halo react to celebrating; zone and accuracy look the
 * same either way.
 */
export function getCheckInMapCelebrationVisuals({ celebrating }: { celebrating: boolean }) {
  const { steel, lime, mist } = GN_ACCENTS;
  return {
    zoneFill: withOpacity(steel, 0.09),
    zoneOutline: withOpacity(steel, 0.45),
    accuracyFill: withOpacity(steel, 0.1),
    dotFill: mist,
    dotOutline: celebrating ? lime : steel,
    dotRadius: celebrating ? 8 : 6,
    haloRadius: celebrating ? 24 : 17,
    haloFill: celebrating ? withOpacity(lime, 0.2) : withOpacity(steel, 0.16),
  };
}

/**
 * Zone and accuracy may be missing, the dot never is. The ids stay fixed while features and
 * colours change.
 */
function paintOverlays(zone: Feature | null, accuracy: Feature | null, dot: Feature, celebrating: boolean) {
  const look = getCheckInMapCelebrationVisuals({ celebrating });
  const round = { 'circle-pitch-alignment': 'viewport' } as const;
  const overlays: (MapOverlay | null)[] = [
    zone && {
      id: 'site-zone',
      feature: zone,
      layers: [
        { id: 'site-zone-fill', type: 'fill', paint: { 'fill-color': look.zoneFill } },
        { id: 'site-zone-line', type: 'line', paint: { 'line-color': look.zoneOutline, 'line-width': 2 } },
      ],
    },
    accuracy && {
      id: 'worker-accuracy',
      feature: accuracy,
      layers: [{ id: 'worker-accuracy-fill', type: 'fill', paint: { 'fill-color': look.accuracyFill } }],
    },
    {
      id: 'worker-dot',
      feature: dot,
      layers: [
        {
          id: 'worker-halo',
          type: 'circle',
          paint: { ...round, 'circle-color': look.haloFill, 'circle-radius': look.haloRadius },
        },
        {
          id: 'worker-dot-fill',
          type: 'circle',
          paint: {
            ...round,
            'circle-color': look.dotFill,
            'circle-radius': look.dotRadius,
            'circle-stroke-color': look.dotOutline,
            'circle-stroke-width': 2,
          },
        },
      ],
    },
  ];
  return overlays.filter((overlay) => overlay !== null);
}

/** The same record as long as it says the same: the screen works it out anew each second. */
function useSteady<Value>(value: Value): Value {
  // Takes plain JSON data only: undefined would make the parse throw, so an absent value must be
  // null.
  const content = JSON.stringify(value);
  return useMemo(() => JSON.parse(content) as Value, [content]);
}

function useCelebration(key: number): boolean {
  // Starts with the first key, so a screen that opens with key 3 does not celebrate a check-in
  // already past.
  const seen = useRef(key);
  const [isCelebrating, setCelebrating] = useState(false);
  useEffect(() => {
    const isNew = key > 0 && key !== seen.current;
    seen.current = key;
    // Also ends a running celebration when the key falls back to 0.
    setCelebrating(isNew);
    if (!isNew) return;
    feedback('celebrate');
    const end = timers.setTimeout(() => setCelebrating(false), CELEBRATION_MS);
    // A new key within the 2.2 seconds drops the old timer, which would otherwise cut the new
    // celebration short.
    return () => timers.clearTimeout(end);
  }, [key]);
  return isCelebrating;
}

/** What the renderer is given. Nothing of it changes unless the site, the position or the accuracy does. */
export function useSiteMap(view: {
  workerLat: number;
  workerLng: number;
  accuracyM: number | null;
  site: MapSite | null;
  distanceM: number | null;
  followWorker: boolean;
  checkInCelebrationKey: number;
}) {
  const { workerLat, workerLng, accuracyM, followWorker } = view;
  const isCelebrating = useCelebration(view.checkInCelebrationKey);
  // A site that is equal but newly built would otherwise rebuild the zone in each render.
  const site = useSteady(view.site);
  const zone = useMemo(() => site && zoneFeature(site), [site]);
  // Drawn with at least 3 m radius; null and 0 draw no circle.
  const accuracy = useMemo(
    () => (accuracyM ? circlePolygon(workerLng, workerLat, Math.max(3, accuracyM)) : null),
    [workerLat, workerLng, accuracyM],
  );
  const dot = useMemo<Feature>(
    () => ({ type: 'Feature', properties: {}, geometry: { type: 'Point', coordinates: [workerLng, workerLat] } }),
    [workerLat, workerLng],
  );
  const overlays = useMemo(
    () => paintOverlays(zone, accuracy, dot, isCelebrating),
    [zone, accuracy, dot, isCelebrating],
  );

  // Rounding comes before the comparison: when framing, a small step yields equal content and thus
  // the same camera object. While following, each change of position passes through.
  const camera = useSteady(resolveSiteMapTarget(resolveSiteMapCamera(view), followWorker));
  // Frozen at the first render, whatever the camera does later.
  const [initialCamera] = useState(camera);
  const [isShown, setShown] = useState(false);
  // The first render gives a duration of 0, so the map opens in place; from then on moves take 260
  // ms when following and 700 when framing.
  useEffect(() => setShown(true), []);
  const easingMs = followWorker ? FOLLOWING_MS : FRAMING_MS;
  return { isCelebrating, renderer: { overlays, camera, initialCamera, cameraDurationMs: isShown ? easingMs : 0 } };
}
