/*
 * Draws the street map with its overlays, either as a card with a footer or as a hero across the
 * page with fades and a GPS pill. The props are gathered into one record that feeds both
 * useSiteMap, which prepares overlays and camera for the renderer, and describeSiteMap, which puts
 * the same facts into words. Status pill and check-in celebration lie on top and do not depend on
 * the renderer being shown.
 */
import { useCallback, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { type MapStyle, MapView } from '#platform/mapView';
import { MAP_OFFLINE_STYLE_URL } from '@/config/mapService';
import { useMobileCopy } from '@/i18n';
import type { MapSite } from '@/services/sites/projectPlace';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { finiteOrNull } from '@/utils/plainData';
import { ConfirmationSeal } from '../../ConfirmationSeal';
import { type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { type PontajGpsPresentation, presentAccuracy } from '../gpsPresentation';
import { HeroFades } from '../HeroFades';
import type { SiteMapStatus } from '../mapStatus';
import { StreetPattern } from '../StreetPattern';
import { GpsPill } from './GpsPill';
import { StatusPill } from './StatusPill';
import { describeSiteMap } from './summary';
import { useSiteMap } from './useSiteMap';

export { INK_DARK_MAP_STYLE } from './inkDarkMapStyle';

interface SiteMapProps {
  workerLat: number;
  workerLng: number;
  /** Counts only without a GPS presentation. */
  accuracyM?: number | null;
  /**
   * Also feeds the GPS pill of the hero; without it the pill is built from the accuracy alone.
   */
  gpsPresentation?: PontajGpsPresentation | null;
  site?: MapSite | null;
  distanceM?: number | null;
  /**
   * Height of the map area; the card's footer comes on top of it.
   */
  height?: number;
  status?: SiteMapStatus | null;
  mapStyle?: MapStyle | string;
  /** Across the whole page, in place of a card with a footer. */
  inkHero?: boolean;
  followWorker?: boolean;
  /** The renderer is costly: a screen that is not in front leaves it out. */
  renderNativeMap?: boolean;
  /**
   * Distance of the status pill from the bottom edge in the hero; a card pins the pill to the top
   * instead.
   */
  statusBottomOffset?: number;
  /** Each new one above 0 celebrates a check-in. */
  checkInCelebrationKey?: number;
}

/** The worker's dot and his site's zone on a street map. */
export function SiteMap({
  gpsPresentation,
  site = null,
  distanceM = null,
  height = 200,
  status,
  mapStyle = MAP_OFFLINE_STYLE_URL,
  inkHero = false,
  followWorker = false,
  renderNativeMap = true,
  statusBottomOffset = 30,
  checkInCelebrationKey = 0,
  ...worker
}: SiteMapProps) {
  const { copy } = useMobileCopy();
  const accuracyM = finiteOrNull((gpsPresentation ?? worker).accuracyM);
  // The normalised accuracy is spread over the raw one in worker, so the picture and the summary
  // use the same value.
  const shown = { ...worker, accuracyM, site, distanceM };
  const { renderer, isCelebrating } = useSiteMap({ ...shown, followWorker, checkInCelebrationKey });
  // Matters only in the hero, where a street pattern then stands behind the map. The map view
  // stays mounted after a failure, so a later load can take the pattern away again.
  const [hasFailed, setFailed] = useState(false);
  // Both handlers keep their identity between renders, so the renderer does not get new props each
  // time.
  const onLoaded = useCallback(() => setFailed(false), []);
  const onFailed = useCallback(() => setFailed(true), []);

  const summary = describeSiteMap({ ...shown, gpsPresentation });
  // Empty parts drop out: a title without a sublabel gives the title, a full stop and the summary.
  const spoken = [status?.title, status?.sublabel, summary].filter(Boolean).join('. ');
  // The outer view is a single element for a screen reader, so its label has to carry the status
  // and the summary that are drawn inside.
  return (
    <View
      accessible
      accessibilityRole="image"
      accessibilityLabel={`${copy('Hartă: locuri de muncă și pontaj.')} ${spoken}`}
      style={!inkHero && styles.card}
      testID="site-map"
    >
      <View style={[styles.map, { height }]}>
        {inkHero && (hasFailed || !renderNativeMap) && <StreetPattern rows={[34, 62]} columns={[32, 70]} />}
        {renderNativeMap && <MapView {...renderer} mapStyle={mapStyle} onLoaded={onLoaded} onFailed={onFailed} />}
        {inkHero && <HeroFades />}
        {inkHero && <GpsPill gps={gpsPresentation ?? presentAccuracy(accuracyM && Math.round(accuracyM))} />}
        {status && (
          <View
            style={[styles.status, inkHero ? [styles.heroStatus, { bottom: statusBottomOffset }] : styles.cardStatus]}
          >
            <StatusPill status={status} isMoving={renderNativeMap} />
          </View>
        )}
        {isCelebrating && (
          <View accessibilityLiveRegion="polite" style={styles.celebration}>
            <ConfirmationSeal />
            <FontScaleText style={type.heading}>{copy('Tura a început')}</FontScaleText>
          </View>
        )}
      </View>
      {!inkHero && (
        <FontScaleText numberOfLines={1} style={[type.small, styles.footer]}>
          {summary}
        </FontScaleText>
      )}
    </View>
  );
}

/**
 * Status and celebration let touches through to the map below them.
 */
const styles = StyleSheet.create({
  card: { borderRadius: RADII.card, borderWidth: 1, borderColor: INK_SURFACES.surfaceHair, overflow: 'hidden' },
  map: { backgroundColor: INK_SURFACES.pageBg, overflow: 'hidden' },
  status: { position: 'absolute', pointerEvents: 'none' },
  heroStatus: { left: 14, width: '82%', alignItems: 'flex-start' },
  cardStatus: { top: 10, left: '5%', width: '90%', alignItems: 'center' },
  celebration: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 12,
    backgroundColor: INK_SURFACES.scrim,
    pointerEvents: 'none',
  },
  footer: { paddingHorizontal: 16, paddingVertical: 10 },
});
