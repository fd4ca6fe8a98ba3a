/*
 * Turns tracking health codes into links to the help page, each pointing to the section that
 * explains the code. Input of any type is accepted: what is no text or is blank gives no link.
 */
import { getTrackingHealthHelpHost } from '@/config/productWeb';

/** Sections of the help page, and the tracking health codes that each explains. */
const SECTIONS: Readonly<Record<string, readonly string[]>> = {
  permissions: [
    'consent_missing',
    'permission_drift',
    'permissions_missing',
    'permission_foreground_missing',
    'permission_background_missing',
    'permission_precise_missing',
  ],
  'no-worksites': ['no_worksites'],
  'location-services': ['location_services_disabled', 'play_services_unavailable'],
  'tracking-disabled': ['tracking_disabled'],
  'provider-runtime': [
    'background_tracking_inactive',
    'provider_inactive',
    'geofence_task_inactive',
    'provider_signal_stale',
    'provider_location_sample_stale',
    'direct_boot_excluded',
  ],
  'user-stopped-app': ['user_stopped_app', 'user_stopped_app_suspected'],
  'battery-optimization': ['battery_optimization_risk', 'background_restricted'],
};

export function getTrackingRunbookBaseUrl(): string {
  return `${getTrackingHealthHelpHost()}/help/tracking-health`;
}

export function getTrackingRunbookUrlForCode(code: unknown): string | null {
  const trimmed = typeof code === 'string' ? code.trim() : '';
  if (!trimmed) return null;
  // The match is exact apart from outer spaces. A code that no section lists still gets a link, to
  // the general section.
  const section = Object.keys(SECTIONS).find((name) => SECTIONS[name]!.includes(trimmed)) ?? 'general';
  return `${getTrackingRunbookBaseUrl()}#${section}`;
}

export function getTrackingRunbookUrlsForCodes(codes: unknown): string[] {
  const urls = Array.isArray(codes) ? codes.map(getTrackingRunbookUrlForCode) : [];
  // Codes of one section share a link: 'provider_inactive' and 'geofence_task_inactive' give one
  // URL, placed where the first of them stood.
  return [...new Set(urls.filter((url) => url !== null))];
}
