/*
 * Builds the diagnostic bundle for the worker who is signed in. The owner is fixed first, then the
 * holder of the phone is read and handed to the collectors that have to tell this worker's rows
 * from others'. Sources are read in sequence, and several early results are passed on to the
 * automation section instead of being read twice. At the end the owner is compared again and the
 * whole bundle is filtered once more.
 */
import { keyValue } from '#platform/keyValue';
import { findConfiguredExtra } from '@/config/buildSettings';
import { sensorFusionService } from '@/services/activity/sensorFusionService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { type PlainRecord, textOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { collectActiveSessionMirrorConsistency } from '../truth/activeSessionMirror';
import { ask } from '../truth/ask';
import { type DiagnosticsOwner, holdSignedInOwner, withoutForeignRecords } from '../truth/owner';
import { isTimeOfHolder, readPhoneHolder } from '../truth/phoneHolder';
import { collectAutomation } from './automation';
import { collectSamples, NO_SAMPLES, SAMPLE_LIMIT } from './samples';
import { collectAuthTransitions, collectOperations } from './telemetry';
import { collectTruth } from './truth';

/**
 * Derived from the function, so a field added to the bundle below changes this type with it.
 */
export type DiagnosticBundle = Awaited<ReturnType<typeof collectBundle>>;

/**
 * An empty testRunId is reported as null, like a missing one. Both timestamps show the same
 * moment.
 */
function describeBuild(now: number, testRunId: string | null | undefined) {
  const build = getAppBuildInfo();
  return {
    testRunId: testRunId || null,
    timestamp: now,
    timestampISO: new Date(now).toISOString(),
    appVersion: build.appVersion,
    buildFingerprint: build.fingerprint,
    nativeBuildVersion: build.nativeBuildVersion,
    runtimeVersion: build.runtimeVersion,
    updateId: build.updateId,
    updateChannel: build.updateChannel,
    runtimeVersionPolicy: textOrNull(findConfiguredExtra('runtimeVersionPolicy')),
    currentAndroidVersionCode: build.currentAndroidVersionCode,
    minimumSupportedAndroidVersionCode: build.minimumSupportedAndroidVersionCode,
    runtimeCompatibility: build.runtimeCompatibility,
    platform: build.platform,
  };
}

function describeAuth() {
  const { isAuthenticated, user, ...consent } = useAuthStore.getState();
  const session = captureSession();
  const { workerId } = session;
  // Only whether a token exists goes into the result, never the token itself.
  const sessionToken = session.token();
  // Keeps a refusal apart from a question not yet answered: false stays false, and anything that
  // is not a boolean becomes null.
  const known = (value: unknown) => (typeof value === 'boolean' ? value : null);
  return {
    isAuthenticated,
    workerId,
    sessionToken: Boolean(sessionToken),
    userRole: user?.role ?? null,
    hasTrackingConsent: known(consent.hasTrackingConsent),
    trackingConsentAccepted: known(consent.trackingConsentAccepted),
  };
}

async function collectQueue({ workerId, companyId }: DiagnosticsOwner) {
  const rows = await ask(() => offlineSyncService.debugGetQueue(), []);
  const own = await ask(() => offlineSyncService.partitionSyncQueueItemsByWorker(rows, workerId, companyId), null);
  // The total covers all rows on the phone, the items only this worker's replayable ones. With 7
  // rows of which 3 qualify, it reports 3 items and a totalCount of 7. If partitioning fails,
  // items is empty and the total remains.
  return { items: own?.replayableItems ?? [], totalCount: rows.length };
}

function describeActiveSession() {
  const session = timeTrackingService.getActiveSession();
  if (!session) return null;
  // Only these six fields are copied, and a missing localEntryId becomes null.
  const { workerId, projectId, projectName, checkInTime, date, localEntryId = null } = session;
  return { workerId, projectId, projectName, checkInTime, date, localEntryId };
}

/**
 * What the phone knows of its attendance machinery, for whoever has to explain a fault. Rows of others who used this
 * phone are counted, never shown. Changes no attendance. Rejects when another worker signs in meanwhile.
 */
export async function collectBundle(testRunId?: string | null) {
  // Has to run before the first wait, otherwise a change of worker during that wait would go
  // unnoticed.
  const assertSameOwner = holdSignedInOwner();
  const holder = await readPhoneHolder();

  const status: PlainRecord = await ask(() => ({ ...offlineSyncService.getStatus() }), {});
  const queue = await collectQueue(holder);
  // Split in two: the store's health goes to the automation section, the remaining samples to
  // samplePreview.
  const { sampleStoreHealth, ...samples } = await ask(() => collectSamples(holder), NO_SAMPLES);
  const activeSession = await ask(describeActiveSession, null);
  const activeSessionMirrorConsistency = await collectActiveSessionMirrorConsistency();
  const pontajConfig: PlainRecord = await ask(() => ({ ...pontajModeService.getConfig() }), {});
  const operations = await ask(() => collectOperations(holder), null);
  const authTransitionTimeline = await ask(() => collectAuthTransitions(holder), null);
  // The fallback is undefined because null can be an answer. A failed read gives startupIntegrity
  // null, while a read that found no scan gives a record whose lastScan is null.
  const scan = await ask(() => startupIntegrityScannerService.getLastScanResult(), undefined);
  // A scan whose time does not belong to the holder is treated like no scan, here and in the
  // automation section.
  const lastScan = scan && isTimeOfHolder(holder, scan.scannedAt) ? scan : null;
  const automation = await collectAutomation(holder, {
    ...{ status, sampleStoreHealth, pontajConfig, operations, lastScan },
    hasActiveSession: activeSession !== null,
  });
  // Only the names of the stored keys are collected, not their values.
  const keys = await ask(() => keyValue.getAllKeys(), []);
  const truth = await collectTruth(holder);

  // Taken after all collecting, so it marks the end of the work. The preview and the build
  // description share it.
  const now = phoneTime.now();
  const bundle = {
    samplePreview: { generatedAt: now, workerId: holder.workerId, limit: SAMPLE_LIMIT, ...samples },
    meta: describeBuild(now, testRunId),
    auth: describeAuth(),
    sync: { status, queue },
    activeSession,
    activeSessionMirrorConsistency,
    pontajConfig,
    storageSnapshot: { keys: [...keys], keyCount: keys.length },
    automation,
    diagnosticData: {
      sensorFusion: {
        activeSensors: sensorFusionService.getActiveSensors(),
        powerState: sensorFusionService.getPowerState(),
        lastClassificationTime: sensorFusionService.getLastClassificationTime(),
      },
      criticalOperationTelemetry: operations?.criticalOperationTelemetry ?? null,
      authTransitionTimeline,
      startupIntegrity: scan === undefined ? null : { lastScan },
      ...truth,
    },
  };
  // Stands after the last wait. From here to the return nothing is awaited, so no other worker can
  // sign in between this check and the result.
  assertSameOwner();
  // Once more over all of it: a source that learns to name people tomorrow must not give them away.
  return withoutForeignRecords(bundle, holder);
}
