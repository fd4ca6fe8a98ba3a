/*
 * Turns one reading of the phone into labelled rows of text, and decides who may see them.
 * describeDiagnostics works down from the snapshot: small formatters give text or null, row puts a
 * fallback where there is none, and each section gets a tone. Marks on rows are decided apart from
 * the tone, so a muted section can still hold a marked row. All of it is plain calculation without
 * state.
 */
import type { ActivityCollectionState, GpsHealth } from '@/services/activity/activityCollectionService';
import type { MasterTrackingState } from '@/services/activity/masterTrackingService';
import type { SyncStatus } from '@/services/offlineSync/offlineSyncService';

/** What the screen shows, and what it shares as JSON. */
export interface DebugDiagnosticsSnapshot {
  /**
   * No section below shows it.
   */
  timestamp: string;
  gps: { permissionStatus: string; health: GpsHealth };
  collection: ActivityCollectionState;
  tracking: MasterTrackingState;
  localStorage: { totalSamples: number; unsyncedSamples: number; dataLossRisk: boolean };
  sync: SyncStatus;
  /**
   * The token is held as a yes or no, so the snapshot tells whether there is one and not what it
   * is.
   */
  auth: { isAuthenticated: boolean; workerId: string | null; sessionToken: boolean };
}

export type SectionTone = 'green' | 'red' | 'amber' | 'muted';

/**
 * The value is finished text, with unit and fallback already in it.
 */
export interface DebugRow {
  label: string;
  value: string;
  isWarning: boolean;
}

/**
 * The key picks the icon and is also the React key, so it may occur only once in the list.
 */
export interface DebugSection {
  key: 'gps' | 'collection' | 'tracking' | 'storage' | 'sync' | 'auth';
  title: string;
  tone: SectionTone;
  rows: DebugRow[];
}

interface ShownUser {
  name?: string | null;
  role?: string | null;
}

/**
 * Typed as unknown so that includes accepts null and undefined without a cast; neither is in the
 * list, so a user without a role is refused.
 */
const ALLOWED_ROLES: readonly unknown[] = ['admin', 'manager', 'patron', 'director'];
/**
 * The two limits are used differently: unsynced samples are marked above 50, skips in a row from 3
 * on.
 */
const MANY_UNSYNCED = 50;
const MANY_SKIPS = 3;

export const mayOpenDebugScreen = (role: string | null | undefined) => ALLOWED_ROLES.includes(role);

/**
 * A missing background permission hides the status, even an active one; otherwise the status
 * passes through unchanged.
 */
export function permissionStatusOf({ backgroundPermissionMissing, status }: GpsHealth): string {
  return backgroundPermissionMissing ? 'background_missing' : status;
}

/**
 * The fallback replaces only null and undefined, so a count of 0 is shown as 0. The mark does not
 * depend on the fallback: the caller decides it from the raw value.
 */
const row = (
  label: string,
  value: string | number | null | undefined,
  fallback = '-',
  isWarning = false,
): DebugRow => ({
  label,
  value: String(value ?? fallback),
  isWarning,
});
/**
 * Undefined reads as no, so a row made with this never reaches its fallback.
 */
const yesOrNo = (value: boolean | undefined) => (value ? 'Da' : 'Nu');
/**
 * Zero counts as no time at all and leads to the fallback.
 */
const timeOfDay = (at: number | null | undefined) => (at ? new Date(at).toLocaleTimeString() : null);
/**
 * Compared with null, so that a distance of 0 gives 0m; 12.4 gives 12m.
 */
const metres = (distance: number | null | undefined) => (distance == null ? null : `${Math.round(distance)}m`);

/**
 * Both halves are needed, and 0 is a valid degree, hence the comparison with null. Two decimals
 * keep the place to about a kilometre: 44.43251 becomes 44.43°.
 */
function positionOf({ lastLatitude, lastLongitude }: Partial<GpsHealth>): string | null {
  if (lastLatitude == null || lastLongitude == null) return null;
  return [lastLatitude, lastLongitude].map((degrees) => `${degrees.toFixed(2)}°`).join(', ');
}

/**
 * The key may be undefined, so the status can be looked up before there is a reading. A status
 * that is not listed gets the muted tone.
 */
const GPS_TONES = new Map<string | undefined, SectionTone>([
  ['active', 'green'],
  ['failed', 'red'],
  ['permission_denied', 'amber'],
]);

/** Before the first reading everything has its fallback, and whatever must not be missing is already marked. */
export function describeDiagnostics(snapshot: DebugDiagnosticsSnapshot | null, user: ShownUser | null): DebugSection[] {
  // Also feeds the sample counters in the collection section, which are kept with the GPS health
  // and not in collection.
  const gps = snapshot?.gps.health;
  // The empty object lets a null snapshot be taken apart: every part is then undefined, and the
  // optional chaining below leads to the fallbacks.
  const { collection, tracking, localStorage, sync, auth } = snapshot ?? {};
  const isGpsBroken = gps?.status === 'failed' || gps?.status === 'permission_denied';
  // A failed or denied GPS marks both the permission and the status row; a missing background
  // permission marks the first alone.
  const isPermissionMissing = snapshot?.gps.permissionStatus === 'background_missing' || isGpsBroken;
  // The sections are drawn in this order. The confidence is built only when there is a collection,
  // so that its row falls back to a dash and does not read undefined%. The GPS warning is spread
  // in as a list of one or none, so without a warning the row is absent.
  return [
    {
      key: 'gps',
      title: 'GPS',
      tone: GPS_TONES.get(gps?.status) ?? 'muted',
      rows: [
        row('Permisiune', snapshot?.gps.permissionStatus, '...', isPermissionMissing),
        row('Status', gps?.status, 'inactive', isGpsBroken),
        row('Ultimul fix', timeOfDay(gps?.lastLocationTimestamp), 'Niciodată'),
        row('Acuratețe', metres(gps?.accuracy)),
        row('Coordonate', positionOf(gps ?? {})),
      ],
    },
    {
      key: 'collection',
      title: 'Colectare Activitate',
      tone: 'muted',
      rows: [
        row('Colectare activă', yesOrNo(collection?.isCollecting)),
        row('Eșantioane colectate', gps?.samplesCollected, '0'),
        row('Eșantioane omise', gps?.samplesSkipped, '0', (gps?.samplesSkipped ?? 0) > 0),
        row('Omisiuni consecutive', gps?.consecutiveSkips, '0', (gps?.consecutiveSkips ?? 0) >= MANY_SKIPS),
        row('Activitate curentă', collection?.currentActivity),
        row('Încredere', collection && `${collection.currentConfidence}%`),
        row('Pași', collection?.currentSteps, '0'),
        row('Distanță', metres(collection?.totalDistanceMeters)),
      ],
    },
    {
      key: 'tracking',
      title: 'Tracking',
      tone: tracking?.gpsWarning ? 'amber' : 'muted',
      rows: [
        row('Checked in', yesOrNo(tracking?.isCheckedIn)),
        row('Proiect', tracking?.currentSiteName),
        row('Check-in', timeOfDay(tracking?.checkInTime)),
        row('Sensor Fusion', tracking?.sensorFusionActive ? 'Activ' : 'Inactiv'),
        ...(tracking?.gpsWarning ? [row('Avertisment GPS', tracking.gpsWarning, '-', true)] : []),
      ],
    },
    {
      key: 'storage',
      title: 'Stocare Locală',
      tone: localStorage?.dataLossRisk ? 'red' : 'muted',
      rows: [
        row('Eșantioane total', localStorage?.totalSamples, '0'),
        row('Nesincronizate', localStorage?.unsyncedSamples, '0', (localStorage?.unsyncedSamples ?? 0) > MANY_UNSYNCED),
        row('Risc pierdere date', localStorage?.dataLossRisk ? 'DA' : 'Nu', 'Nu', localStorage?.dataLossRisk),
      ],
    },
    {
      key: 'sync',
      title: 'Sincronizare',
      tone: 'muted',
      rows: [
        row('Online', yesOrNo(sync?.isOnline), 'Nu', !sync?.isOnline),
        row('Sincronizare', sync?.isSyncing ? 'In curs...' : 'Inactiv'),
        row('Ultima sincronizare', timeOfDay(sync?.lastSyncAt), 'Niciodată'),
        row('Eroare ultimă', sync?.lastError, 'Niciuna', Boolean(sync?.lastError)),
      ],
    },
    {
      key: 'auth',
      title: 'Autentificare',
      tone: 'muted',
      rows: [
        row('Autentificat', yesOrNo(auth?.isAuthenticated), 'Nu', !auth?.isAuthenticated),
        row('Worker ID', auth?.workerId && `...${auth.workerId.slice(-6)}`),
        row('Session Token', auth?.sessionToken ? 'Prezent' : 'Lipsă', 'Lipsă', !auth?.sessionToken),
        row('Utilizator', user?.name),
        row('Rol', user?.role),
      ],
    },
  ];
}
