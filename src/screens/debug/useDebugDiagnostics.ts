/*
 * Gathers one reading of location health, collection, tracking, sync, local storage and sign-in
 * for a debug screen, and repeats it every five seconds while the hook is mounted. The last
 * reading that succeeded is kept in state, and sharing sends that stored one rather than a fresh
 * one. The bundle export goes through its own service and does not use the snapshot. A failed
 * refresh goes to the console, a failed share or export to an alert.
 */
import { useCallback, useEffect, useState } from 'react';
import { share } from '#platform/share';
import { redactSecretsDeep } from '@/config/redaction';
import { offlineDb } from '@/database/asyncStorageDb';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { masterTrackingService } from '@/services/activity/masterTrackingService';
import { diagnosticBundleService } from '@/services/diagnostics/bundle/diagnosticBundleService';
import { alertService } from '@/services/feedback/alertService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { singleFlight } from '@/utils/async';
import { errorText } from '@/utils/errorText';
import { getInstalledAppName } from '@/utils/notifications/installedAppName';
import { phoneTime, timers } from '@/utils/time';
import { type DebugDiagnosticsSnapshot, permissionStatusOf } from './debugRules';

const REFRESH_EVERY_MS = 5000;

async function readDiagnostics(): Promise<DebugDiagnosticsSnapshot> {
  const health = activityCollectionService.getGpsHealth();
  // The visit itself says whether somebody is at work: the orchestrator runs for its own check-ins only.
  const visit = timeTrackingService.getActiveSession();
  // The spread comes first, so the three fields below win over fields of the same name in the
  // orchestrator's state. Without an active visit they become false, null and null.
  const tracking = {
    ...masterTrackingService.getState(),
    isCheckedIn: visit !== null,
    currentSiteName: visit?.projectName || null,
    checkInTime: visit?.checkInTime ?? null,
  };
  const collection = activityCollectionService.getState();
  const sync = offlineSyncService.getStatus();
  // The samples are counted only once the database is ready. If either call rejects, the whole
  // reading rejects and no partial snapshot is returned.
  await offlineDb.initialize();
  const { total, unsynced } = await offlineDb.getLocationSampleCount();
  const { isAuthenticated } = useAuthStore.getState();
  const session = captureSession();
  // Sign-in is read after the database answers, everything else but the data loss flag before it.
  // Only whether a session token exists is put in, not the token.
  return {
    timestamp: new Date(phoneTime.now()).toISOString(),
    gps: { permissionStatus: permissionStatusOf(health), health },
    collection,
    tracking,
    localStorage: { totalSamples: total, unsyncedSamples: unsynced, dataLossRisk: offlineDb.dataLossRisk },
    sync,
    auth: { isAuthenticated, workerId: session.workerId, sessionToken: session.token() !== null },
  };
}

async function shareSnapshot(snapshot: DebugDiagnosticsSnapshot): Promise<void> {
  // Redaction works on the object, before it is turned into indented text.
  const message = JSON.stringify(redactSecretsDeep(snapshot), null, 2);
  try {
    await share.shareText({ title: `${getInstalledAppName()} · Diagnostic`, message });
  } catch {
    void alertService.show({ title: 'Eroare', message: 'Nu s-a putut partaja.' });
  }
}

/** It takes a moment, and a second tap would open a second share sheet. */
const exportBundle = singleFlight(async () => {
  try {
    const path = await diagnosticBundleService.exportBundle();
    void alertService.show({ title: 'Export reușit', message: `Bundle salvat:\n${path}` });
  } catch (error) {
    void alertService.show({ title: 'Eroare export', message: errorText(error) || 'Export eșuat' });
  }
});

/** A live view of the tracking, for as long as the screen exists. */
export function useDebugDiagnostics() {
  const [snapshot, setSnapshot] = useState<DebugDiagnosticsSnapshot | null>(null);
  const { session } = useWorkerSession();

  const refresh = useCallback(async () => {
    try {
      // A rejected reading throws before the state is set, so the previous snapshot stays on
      // screen.
      setSnapshot(await readDiagnostics());
    } catch (error) {
      console.error('[Debug] Refresh error:', error);
    }
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another worker is read at once
  useEffect(() => {
    // The interval fires for the first time only after five seconds, so the first reading is asked
    // for here.
    void refresh();
    const timer = timers.setInterval(() => void refresh(), REFRESH_EVERY_MS);
    return () => timers.clearInterval(timer);
  }, [refresh, session]);

  // Until the first reading succeeds the snapshot is null, and sharing does nothing.
  return { snapshot, refresh, share: () => snapshot && void shareSnapshot(snapshot), exportBundle };
}
