/*
 * Condenses a native health report, sync figures and the battery level into one flat report that
 * leaves out what isn't known. Values pass through small filters that limit texts and code lists,
 * and groups left without a member disappear. Without a native report the state is unknown, with a
 * reason code that says so, while facts about the build and the device are still told. Nothing is
 * awaited here, so the readings must be complete beforehand.
 */
import type { AttendanceCoreHealthSnapshot } from '#platform/attendanceCore';
import { device } from '#platform/device';
import { mapNativeHealthToTrackingHealth } from '@/services/attendanceCore/trackingHealthState';
import type { OwnedNativeDiagnostics } from '@/services/evidence/ownedDiagnostics';
import type { ReportedRuntimeHealth, RuntimeSyncSummary } from '@/services/evidence/telemetry/types';
import { asBoolean, asRecord, cleanText, finite, pick, unlessEmpty } from '@/services/evidence/values';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import type { CompleteSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { dropUndefined } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

/** How the phone fares, as its office is told. Nothing that is unknown has a member. */
export interface RuntimeHealthSnapshot extends ReportedRuntimeHealth {
  capturedAt: number;
  appVersion?: string;
  nativeBuildVersion?: string;
  runtimeVersion?: string;
  platform?: string;
  effectiveState: string;
  reasonCodes: string[];
  /**
   * A whole percentage, whereas the reading that comes in runs from 0 to 1.
   */
  batteryLevel?: number;
}

const UNVERIFIED = 'native_health_owner_unverified';
/**
 * Fifteen minutes. An outbox whose oldest row is exactly this old already counts as stale.
 */
const STALE_OUTBOX_MS = 900_000;
const LONGEST_TEXT = 160;
/**
 * Together with the text limit this bounds a code list at 24 × 160 = 3840 characters.
 */
const MOST_CODES = 24;

const PROVIDER_MEMBERS = [
  'provider',
  'isTracking',
  'trackingMode',
  'playServicesAvailable',
  'locationPrecision',
  'batteryOptimizationRisk',
  'batteryRestricted',
  'allowlistState',
  'backgroundRestrictionState',
  'suspectedUserStoppedApp',
  'degradedOfflineModeActive',
  'degradedOfflineReason',
  'providerSignalAgeMs',
  'lastLocationAgeMs',
  'nativeGeofenceCount',
  'armedGeofenceCount',
];
/**
 * These are read from the health report itself, unlike the provider members, which come from the
 * mapped tracking state. Both end up in providerRuntime, where a coverage member would win over a
 * provider member of the same name.
 */
const COVERAGE_MEMBERS = [
  'coverageDeficitActive',
  'coverageDeficitReason',
  'expectedFixCadenceMs',
  'armedButSilentMs',
  'timeSinceLastFixMs',
  'timeSinceLastEvaluationMs',
  'actualFixCount',
  'actualEvaluationCount',
  'sitesEvaluatedCount',
  'sitesInRangeCount',
  'coverageRatio',
];

const shortText = (value: unknown) => cleanText(value)?.slice(0, LONGEST_TEXT);
/**
 * Tries boolean, number and text in turn. The ?? lets false and 0 through as known values, which
 * || would lose.
 */
const plain = (value: unknown) => asBoolean(value) ?? finite(value) ?? shortText(value);
/** The named members that say anything. */
const tell = (source: unknown, ...names: string[]) => unlessEmpty(pick(asRecord(source) ?? {}, names, plain));
/**
 * Anything but an array gives undefined, so that the member can be left out; an empty array stays
 * empty. Unusable codes are removed before the cut and don't use up any of the 24 places.
 */
const codesOf = (value: unknown) =>
  Array.isArray(value) ? value.flatMap((code) => shortText(code) ?? []).slice(0, MOST_CODES) : undefined;

interface Reading {
  scope: CompleteSession;
  /** Null where the core could not prove whose health it reports. */
  native: OwnedNativeDiagnostics | null;
  input: RuntimeSyncSummary;
  /** From 0 to 1. */
  batteryLevel: number | null;
}

export function buildRuntimeHealthSnapshot({ scope, native, input, batteryLevel }: Reading): RuntimeHealthSnapshot {
  const { companyId, workerId, sessionGeneration } = scope;
  const build = getAppBuildInfo();
  const os = attempt(() => device.os());
  // The empty object lets the reads below run without a native report; each then finds undefined
  // and drops out.
  const health = native?.health ?? {};
  // Stays null without a report. Mapping an empty one instead would present a state that nobody
  // measured.
  const tracking = native && mapNativeHealthToTrackingHealth(health as unknown as AttendanceCoreHealthSnapshot, []);
  // Reported under two names in scope, worksitesLoaded and nativeSiteCacheCount, which are
  // therefore equal.
  const siteCount = asRecord(health.worksitesLoaded)?.count;
  const conditions = asRecord(health.currentModuleConditions);
  const slo = asRecord(health.sloEligibility);
  const [outboxDepth, outboxAge] = [finite(health.outboxDepth), finite(health.oldestOutboxAgeMs)];
  // Staleness needs both figures. With 3 rows and no age the member is left out, because false
  // would claim a healthy outbox.
  const isOutboxKnown = outboxDepth !== undefined && outboxAge !== undefined;
  const effectiveState = tracking?.effectiveState ?? 'unknown';
  // codesOf gives undefined just for something that isn't an array, so the exclamation mark relies
  // on the mapped reasonCodes being one. An empty list means a known state without reasons; the
  // unverified code marks the lack of a report.
  const reasonCodes = tracking ? codesOf(tracking.reasonCodes)! : [UNVERIFIED];

  // unlessEmpty makes a group without known members undefined, and the outer dropUndefined then
  // removes it. The sync group uses dropUndefined instead because it says in each case whether
  // native health was available. In summaryHash neither time nor battery takes part, so an
  // unchanged state gives the same text again. A battery level of 0.456 becomes 46; null or a
  // negative level is left out.
  const snapshot = dropUndefined({
    capturedAt: phoneTime.now(),
    appVersion: shortText(build.appVersion),
    installedVersionLabel: shortText(build.appVersion),
    nativeBuildVersion: shortText(build.nativeBuildVersion),
    runtimeVersion: shortText(build.runtimeVersion),
    platform: shortText(build.platform),
    deviceModel: shortText(attempt(() => device.hardware().modelName)),
    osName: shortText(os?.name),
    osVersion: shortText(os?.version),
    permissions: unlessEmpty({
      ...tell(tracking?.permissions, 'foregroundGranted', 'backgroundGranted', 'preciseGranted'),
      trackingConsentAccepted: tracking?.permissions.consentAccepted,
    }),
    servicesEnabled: tracking?.servicesEnabled,
    providerRuntime: unlessEmpty({
      ...tell(tracking?.providerRuntime, ...PROVIDER_MEMBERS),
      ...tell(health, ...COVERAGE_MEMBERS),
    }),
    sync: dropUndefined({
      ...tell(input, 'queueDepth', 'failedItems', 'pendingAttendanceOutboxDepth'),
      nativeOutboxDepth: outboxDepth,
      nativeOldestOutboxAgeMs: outboxAge,
      nativeOutboxStale: isOutboxKnown ? outboxDepth > 0 && outboxAge >= STALE_OUTBOX_MS : undefined,
      nativeHealthSnapshotUnavailable: !native,
      nativeHealthSnapshotErrorCode: native ? undefined : UNVERIFIED,
      syncTruthCode: shortText(input.syncTruthCode),
    }),
    nativeProjection: unlessEmpty({
      mode: shortText(native?.projection.mode),
      state: shortText(native?.projection.activeSessionState),
      ...tell(native?.projection, 'trackingEnabled', 'blockingReasonCode', 'nativeMaterializationState'),
    }),
    scope: unlessEmpty({
      worksitesLoaded: finite(siteCount),
      nativeSiteCacheCount: finite(siteCount),
      nativeArmedGeofenceCount: finite(health.armedGeofenceCount),
    }),
    storage: tell(health.storage, 'availableBytes', 'reserveBytes', 'reservePresent', 'pressureLevel'),
    timeTrust: tell(health.timeTrust, 'status', 'bootCount', 'serverAnchorAgeMs'),
    integrity: unlessEmpty({
      chainStatus: shortText(conditions?.chainMetadataStatus),
      ...tell(conditions, 'playIntegrityStatus', 'reliabilityEligible'),
    }),
    rebootRecovery: tell(conditions, 'directBootStatus'),
    effectiveState,
    reasonCodes,
    // Whole: its end tells whether anything has changed since the last upload.
    summaryHash: JSON.stringify([
      'owned_health_v1',
      companyId,
      workerId,
      sessionGeneration,
      build.fingerprint,
      effectiveState,
      reasonCodes,
    ]),
    nativeRuntimeCounterObservation: asRecord(health.nativeRuntimeCounterObservation),
    batteryLevel: batteryLevel === null || batteryLevel < 0 ? undefined : Math.round(batteryLevel * 100),
    sloEligibility: unlessEmpty({
      ...tell(slo, 'eligible', 'exclusionClass'),
      exclusionReasonCodes: codesOf(slo?.exclusionReasonCodes),
    }),
    foregroundServiceStartFailed: asBoolean(health.foregroundServiceStartFailed),
  });
  // The cast isn't checked at run time. The required members declared in this interface,
  // capturedAt, effectiveState and reasonCodes, are set above with or without a native report.
  return snapshot as RuntimeHealthSnapshot;
}
