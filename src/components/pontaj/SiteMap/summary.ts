/*
 * Puts GPS state and distance to the site into one line, used as footer and spoken label.
 */
import { copy } from '@/i18n/copy';
import type { MapSite } from '@/services/sites/projectPlace';
import type { PontajGpsPresentation } from '../gpsPresentation';

/** The map in one line, for whoever does not see it. */
export function describeSiteMap(map: {
  gpsPresentation?: PontajGpsPresentation | null;
  accuracyM: number | null;
  site: MapSite | null;
  distanceM: number | null;
}): string {
  const { gpsPresentation, accuracyM, site, distanceM } = map;
  // Until GPS is ready its label stands alone, without a place.
  if (gpsPresentation && gpsPresentation.kind !== 'ready') return copy(gpsPresentation.label);
  // Null and 0 both read as still searching.
  const gps = accuracyM ? `GPS ±${Math.round(accuracyM)}m` : copy('GPS în căutare');
  if (!site || distanceM === null || !Number.isFinite(distanceM)) return gps;
  // The edge counts as inside: 100 m at a radius of 100 is in the zone.
  const place =
    distanceM <= site.radiusM
      ? copy('Ești în zona {{site}}', { site: site.name ?? copy('de lucru') })
      : copy('La ~{{distance}}m de {{site}}', {
          distance: Math.round(distanceM),
          site: site.name ?? copy('zona de lucru'),
        });
  return `${place} · ${gps}`;
}
