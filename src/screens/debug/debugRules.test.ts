/*
 * Checks who may open the diagnostics, what is shown before the first reading, and where values
 * begin to be marked. The helpers flatten all sections into one list of rows, so a test names a
 * label without its section, and the order of the expected warnings is the order of the sections.
 */
import type { GpsHealth } from '@/services/activity/activityCollectionService';
import {
  type DebugDiagnosticsSnapshot,
  describeDiagnostics,
  mayOpenDebugScreen,
  permissionStatusOf,
} from './debugRules';

/**
 * A reading that raises no mark: two skips in a row are one below the limit. The coordinates have
 * five decimals so that the rounding shows.
 */
const health: GpsHealth = {
  status: 'active',
  lastLocationTimestamp: null,
  samplesCollected: 4,
  samplesSkipped: 0,
  consecutiveSkips: 2,
  accuracy: 12.4,
  lastLatitude: 44.43251,
  lastLongitude: 26.10254,
  backgroundPermissionMissing: false,
  staleLocation: false,
};

/**
 * Fills in only what the tests look at, hence the cast. The default of 50 unsynced samples lies
 * exactly on the limit, which is still calm.
 */
const snapshot = (over: { health?: Partial<GpsHealth>; unsyncedSamples?: number; gpsWarning?: string | null }) =>
  ({
    gps: { permissionStatus: 'active', health: { ...health, ...over.health } },
    collection: {},
    tracking: { isCheckedIn: true, currentSiteName: 'Aviației', gpsWarning: over.gpsWarning ?? null },
    localStorage: { totalSamples: 60, unsyncedSamples: over.unsyncedSamples ?? 50, dataLossRisk: false },
    sync: { isOnline: true },
    auth: { isAuthenticated: true, workerId: 'worker_elena', sessionToken: true },
  }) as unknown as DebugDiagnosticsSnapshot;

const rowsOf = (shown: DebugDiagnosticsSnapshot | null) =>
  describeDiagnostics(shown, { name: 'Elena', role: 'manager' }).flatMap(({ rows }) => rows);
/**
 * flatMap drops the empty arrays, so only the labels of marked rows remain.
 */
const warningsOf = (shown: DebugDiagnosticsSnapshot | null) =>
  rowsOf(shown).flatMap(({ label, isWarning }) => (isWarning ? label : []));
/**
 * Undefined means that there is no such row, which differs from a row that shows its fallback.
 */
const shownAs = (shown: DebugDiagnosticsSnapshot | null, label: string) =>
  rowsOf(shown).find((row) => row.label === label)?.value;

test('four roles may look into the phone', () => {
  expect(['admin', 'manager', 'patron', 'director'].every(mayOpenDebugScreen)).toBe(true);
  expect(['muncitor', 'sef_santier', null, undefined].some(mayOpenDebugScreen)).toBe(false);
});

test('before the first reading the missing is marked, and nothing is made up', () => {
  // These three are marked because a missing value there counts as a no.
  expect(warningsOf(null)).toEqual(['Online', 'Autentificat', 'Session Token']);
  expect([shownAs(null, 'Permisiune'), shownAs(null, 'Ultimul fix'), shownAs(null, 'Coordonate')]).toEqual([
    '...',
    'Niciodată',
    '-',
  ]);
});

test('values are marked from their limits on, and nobody is shown whole', () => {
  const calm = snapshot({});
  expect(warningsOf(calm)).toEqual([]);
  expect(shownAs(calm, 'Coordonate')).toBe('44.43°, 26.10°');
  expect(shownAs(calm, 'Worker ID')).toBe('..._elena');
  expect(shownAs(calm, 'Proiect')).toBe('Aviației');
  expect(shownAs(calm, 'Avertisment GPS')).toBeUndefined();
  // One step past each limit: 3 skips are marked from the limit on, 51 samples only above it.
  const troubled = snapshot({ health: { consecutiveSkips: 3 }, unsyncedSamples: 51, gpsWarning: 'GPS slab' });
  expect(warningsOf(troubled)).toEqual(['Omisiuni consecutive', 'Avertisment GPS', 'Nesincronizate']);
  // The status is active here, so this shows that the missing permission wins.
  expect(permissionStatusOf({ ...health, backgroundPermissionMissing: true })).toBe('background_missing');
});
