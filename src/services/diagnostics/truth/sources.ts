/*
 * Gathers the raw state from which the diagnostics snapshot is derived, as one object whose
 * inferred type the derivations take as their input. The phone's holder is read first, because the
 * storage keys, the owner filter and the check of whose time a record falls in all depend on it.
 * Questions that may go unanswered are put through ask with a fallback, while services with a
 * synchronous getter are read directly. The native export, the last scan and the persisted session
 * pass through the owner filter, but the outbox depth is counted on the export before it.
 */
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { safeJsonParse } from '@/services/attendanceMode/mobileConfigService';
import { getScopedPontajStorageKey, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';
import { getStartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { ask } from './ask';
import { type DiagnosticsOwner, withoutForeignRecords } from './owner';
import { ownOperationTimelines } from './ownOperations';
import { isTimeOfHolder, readPhoneHolder } from './phoneHolder';
import { readTrackingDiagnostics } from './trackingHealth';

/**
 * Inferred from the returned object, so a field added or renamed there changes what the trace
 * builders receive without a second declaration to keep in step.
 */
export type TruthSources = Awaited<ReturnType<typeof readTruthSources>>;

/**
 * An absent entry, blank text, broken JSON and JSON that is no object all come out as null, so the
 * caller cannot tell them apart.
 */
async function readStoredConfig({ workerId }: DiagnosticsOwner): Promise<PlainRecord | null> {
  const text = await ask(() => keyValue.getItem(getScopedPontajStorageKey('@pontaj_config', workerId)), null);
  if (!trimmedOrNull(text)) return null;
  const config = safeJsonParse<unknown>(text, null, 'truthSnapshotBuilder.persistedPontajConfig');
  return isRecord(config) ? config : null;
}

/**
 * Without a worker id no key is asked for: the text stays empty, 'null' is parsed in its place and
 * the list is empty. Elements that are no objects are dropped, so [{"type":"ssm_expired"},7]
 * yields one alert.
 */
async function readComplianceAlerts({ workerId }: DiagnosticsOwner): Promise<PlainRecord[]> {
  const text = workerId && (await ask(() => keyValue.getItem(`@ssm_checkin_alerts_${workerId}`), null));
  return recordsOf(attempt(() => JSON.parse(text || 'null')) as unknown);
}

/** Everything that says something of the worker's attendance. Others' rows are counted, and left out. */
export async function readTruthSources() {
  const holder = await readPhoneHolder();
  // These run side by side, and each has its own fallback, so a source that stays silent costs its
  // own part of the snapshot and not the others.
  const [exported, queue, failedItems, startup, scan] = await Promise.all([
    ask(() => attendanceCoreModule.exportDiagnostics(), null),
    ask(() => offlineSyncService.debugGetQueue(), []),
    ask(() => offlineSyncService.getFailedItems(), []),
    ask(getStartupTraceSnapshot, null),
    ask(() => startupIntegrityScannerService.getLastScanResult(), null),
  ]);
  await ask(() => criticalOperationTelemetryService.initialize(), undefined);

  // There is no await between these three reads, so the session, its authority and the sites
  // describe the same moment.
  const heldSession = timeTrackingService.getActiveSession();
  const authority = timeTrackingService.getAuthoritySnapshot();
  const workSites = seamlessTracking.getSitesSnapshot();
  const trackingHealth = await readTrackingDiagnostics(holder, {
    sitesCount: workSites.length,
    authoritySource: authority.source,
    authorityConflicts: authority.conflicts,
    authorityBootstrappedFromServer: authority.bootstrappedFromServer,
    authorityBootstrapDecision: authority.bootstrapDecision,
    authorityDegradedState: authority.degradedState,
  });
  // Compared with the unfiltered export below: a configSnapshot that was there and is gone after
  // filtering named another worker, and then the site lists are blanked too.
  const native = withoutForeignRecords(exported, holder);
  // Sites have no name on them: they are those of whom the core was last set up for.
  const isSetUpForOther = exported?.configSnapshot && !native?.configSnapshot;
  const persistedSession = stateRecoveryService.getCurrentSession();
  // Properties are evaluated from top to bottom, and two of them await storage, so the automation
  // state is read later than the session at the top.
  return {
    holder,
    localSession: heldSession && { ...heldSession },
    authority,
    workSites,
    trackingHealth: { ...trackingHealth } as PlainRecord,
    native: isSetUpForOther ? { ...native, siteCache: null, sites: null } : native,
    projection: isRecord(native?.projection) ? { ...(native.projection as object as PlainRecord) } : null,
    pendingOutboxDepth: recordsOf(exported?.pendingAttendanceOutbox).length,
    queue,
    failedItems,
    startup,
    lastScan: scan && isTimeOfHolder(holder, scan.scannedAt) ? withoutForeignRecords(scan, holder) : null,
    timelines: ownOperationTimelines(holder, { operationLimit: 10, perOperationLimit: 20 }),
    surface: routeVisibilityService.getSnapshot(),
    status: offlineSyncService.getStatus(),
    config: pontajModeService.getConfig() ?? null,
    storedConfig: await readStoredConfig(holder),
    automationUi: seamlessTracking.getAutomationUiState(),
    complianceAlerts: await readComplianceAlerts(holder),
    persistedSession: withoutForeignRecords(persistedSession && { ...persistedSession }, holder),
    recoverySessionStatus: stateRecoveryService.hasActiveSession() ? (persistedSession?.status ?? null) : null,
  };
}
