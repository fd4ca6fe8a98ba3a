/*
 * Turns what is known about the phone's location into one state with a label, a quality level and
 * an accuracy. Obstacles are tested first, in a fixed order, and only a position that is recent
 * enough is graded by its accuracy. States other than ready come from one helper, so they carry an
 * unknown level and no accuracy.
 */
import { FIX_LIFE_MS } from '@/services/attendanceCore/displayEligibility/decisions';
import { finiteOrNull } from '@/utils/plainData';

export type GpsLevel = 'excellent' | 'good' | 'poor' | 'unknown';

export interface PontajGpsPresentation {
  kind: 'ready' | 'paused' | 'disabled' | 'permission' | 'unavailable' | 'searching' | 'stale';
  /** To be looked up. */
  label: string;
  level: GpsLevel;
  /** Only when ready. */
  accuracyM: number | null;
}

export interface GpsFacts {
  /** The position that may be shown; none without one. */
  fix: { ageMs: number; accuracyM?: number | null } | null;
  servicesEnabled?: boolean;
  foregroundGranted?: boolean;
  providerHealthy?: boolean;
  /** The native core drives the screen. */
  providerRequired: boolean;
  blockingReasonCode: string | null;
  privacyPaused: boolean;
}

const without = (kind: PontajGpsPresentation['kind'], label: string): PontajGpsPresentation => ({
  kind,
  label,
  level: 'unknown',
  accuracyM: null,
});

const SEARCHING = without('searching', 'GPS în căutare');

/**
 * A missing or negative accuracy counts as still searching. The limits are inclusive: 20 m is
 * excellent, 20.5 m and 50 m are good, 51 m is poor.
 */
export function presentAccuracy(accuracy: number | null | undefined): PontajGpsPresentation {
  const accuracyM = finiteOrNull(accuracy);
  if (accuracyM === null || accuracyM < 0) return SEARCHING;
  if (accuracyM <= 20) return { kind: 'ready', label: 'GPS excelent', level: 'excellent', accuracyM };
  if (accuracyM <= 50) return { kind: 'ready', label: 'GPS bun', level: 'good', accuracyM };
  return { kind: 'ready', label: 'GPS slab', level: 'poor', accuracyM };
}

/** Only an explicit "no" of the phone is shown as a fault: what is not known yet is still being searched for. */
export function resolvePontajGpsPresentation(facts: GpsFacts): PontajGpsPresentation {
  const { fix, servicesEnabled, foregroundGranted, blockingReasonCode: code } = facts;
  // Where the native core does not drive the screen, its health is taken as good; an unknown value
  // would otherwise hold the result at searching.
  const providerHealthy = facts.providerRequired ? facts.providerHealthy : true;
  if (facts.privacyPaused) return without('paused', 'Localizare în pauză');
  if (servicesEnabled === false || code === 'location_services_disabled') return without('disabled', 'GPS oprit');
  if (
    foregroundGranted === false ||
    code === 'permission_foreground_missing' ||
    code === 'permission_precise_missing'
  ) {
    return without('permission', 'Localizare blocată');
  }
  if (providerHealthy === false) return without('unavailable', 'GPS indisponibil');
  if (!servicesEnabled || !foregroundGranted || !providerHealthy || !fix) return SEARCHING;
  // A position exactly FIX_LIFE_MS old is still graded; one millisecond more makes it stale.
  return fix.ageMs > FIX_LIFE_MS ? without('stale', 'Poziție veche') : presentAccuracy(fix.accuracyM);
}
