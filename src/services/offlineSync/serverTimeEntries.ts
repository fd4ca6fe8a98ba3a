import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';

const LOCAL_ID_PREFIXES = [
  'local_',
  'local-',
  'auto-',
  'manual-',
  'server-',
  'entry_',
  'entry-',
  'v2-entry_',
  'v2_entry_',
];
/** They once stood where the server's id belongs. */
export const WORDS_THAT_ARE_NO_ID: readonly unknown[] = [
  'duplicate',
  'skipped',
  'unknown',
  'needs_review',
  'pending_reconciliation',
];

const SERVER_SOURCES = ['manual', 'auto', 'app', 'mobile', 'web'];

/** Whether the text can be the server's own id of a time entry. */
export function isUsableConvexTimeEntryId(candidate: unknown): candidate is string {
  return (
    typeof candidate === 'string' &&
    candidate !== '' &&
    !LOCAL_ID_PREFIXES.some((prefix) => candidate.startsWith(prefix)) &&
    !WORDS_THAT_ARE_NO_ID.includes(candidate)
  );
}

/** Of what the phone's native core has recorded. */
export const NATIVE_SOURCE = /^(attendance_core|shadow|native)_/;

/** The word by which the server knows where an entry came from. */
export function normalizeServerTimeEntrySource(source: unknown, fallback = 'mobile'): string {
  const word = typeof source === 'string' ? source.trim().toLowerCase() : '';
  if (SERVER_SOURCES.includes(word)) return word;
  return NATIVE_SOURCE.test(word) ? 'mobile' : fallback;
}

/** "latitude,longitude", also from the JSON form that earlier versions stored; any other text stays as it is. */
export function normalizeLocationString(location: string | null | undefined): string | undefined {
  if (!location) return undefined;
  if (location.includes(',') && !location.includes('{')) return location;
  const point = attempt<unknown>(() => JSON.parse(location));
  if (isRecord(point) && typeof point.latitude === 'number' && typeof point.longitude === 'number') {
    return `${point.latitude},${point.longitude}`;
  }
  return location;
}
