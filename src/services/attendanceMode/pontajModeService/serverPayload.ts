/*
 * Turns a raw configuration answer into a sanitized partial PontajConfig and passes on the
 * settings that concern the phone itself. The answer is first checked for shape, then merged from
 * its two levels and compared with the signed-in worker; only after that do detection and model
 * settings reach TRACKING_CONFIG and mobileConfigService. An answer refused on the way gives null
 * and changes nothing.
 */
import { TRACKING_CONFIG } from '@/config/trackingConfig';
import { normalizeAttendancePrivacyPolicy } from '@/services/attendanceCore/privacyPolicy';
import { readSignedInWorker } from '@/store/signedIn';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { type MobileOperationalConfig, mobileConfigService, type ServerThresholds } from '../mobileConfigService';
import { buildPontajConfigFromServerPayload, type ServerPontajConfigPayload } from '../pontajConfigBuilder';
import { sanitizeConfig } from './configRecord';
import type { PontajConfig } from './types';

/** Hands the settings for this phone to their readers. Never rejects. */
export async function applyRemoteMobileConfig(body: PlainRecord): Promise<void> {
  const { detectionThresholds, operationalConfig } = body;
  if (!detectionThresholds && !operationalConfig) return;
  if (isRecord(operationalConfig)) applyModelSettings(operationalConfig);
  await mobileConfigService.updateFromServerResponse(
    (detectionThresholds ?? {}) as ServerThresholds,
    operationalConfig as Partial<MobileOperationalConfig> | undefined,
  );
}

/**
 * Values of the wrong type leave the current setting alone. The threshold is rounded and kept
 * within 0 to 100: 87.6 becomes 88 and 140 becomes 100. NaN is excluded first because it would
 * pass through the limits.
 */
function applyModelSettings(operational: PlainRecord): void {
  const { activityMlEnabled, activityMlShadowMode, activityMlConfidenceThreshold: threshold } = operational;
  if (typeof activityMlEnabled === 'boolean') TRACKING_CONFIG.enableMLClassification = activityMlEnabled;
  if (typeof activityMlShadowMode === 'boolean') TRACKING_CONFIG.enableMLShadowMode = activityMlShadowMode;
  if (typeof threshold === 'number' && Number.isFinite(threshold)) {
    TRACKING_CONFIG.mlConfidenceThreshold = Math.min(Math.max(Math.round(threshold), 0), 100);
  }
}

/** The policy names its worker; the other settings do not, and came with it. */
function isForAnotherWorker({ runtimePolicy }: ServerPontajConfigPayload): boolean {
  // Without a readable policy or a signed-in worker there is nothing to compare, so the answer is
  // accepted. A difference in either id is enough to refuse it.
  const policy = normalizeAttendancePrivacyPolicy(runtimePolicy?.privacyPolicy);
  const worker = readSignedInWorker();
  return (
    policy !== null && worker !== null && (policy.companyId !== worker.companyId || policy.workerId !== worker.workerId)
  );
}

/** The usable part of a configuration answer, or null when it holds none for the signed-in worker. */
export async function prepareServerConfigPayload(body: unknown): Promise<Partial<PontajConfig> | null> {
  if (!isRecord(body) || !body.success || !isRecord(body.config)) return null;
  const { config } = body;
  // The top level wins over config, and only null or undefined falls through: a top-level false
  // beats a true in config.
  const eitherPlace = (name: string) => body[name] ?? config[name];
  const payload = {
    ...config,
    strictAssignmentScopeForAutoAttendance: eitherPlace('strictAssignmentScopeForAutoAttendance') ?? false,
    assignmentScopeEmpty: eitherPlace('assignmentScopeEmpty') ?? false,
    assignmentScopeCount: eitherPlace('assignmentScopeCount'),
    iosAutoAttendance: eitherPlace('iosAutoAttendance'),
    iosManualAttendance: eitherPlace('iosManualAttendance'),
    runtimePolicy: eitherPlace('runtimePolicy'),
    siteSnapshot: eitherPlace('siteSnapshot') ?? [],
  } as ServerPontajConfigPayload;
  // Must come before applyRemoteMobileConfig, which changes shared settings and has no worker
  // check of its own.
  if (isForAnotherWorker(payload)) return null;

  await applyRemoteMobileConfig(body);
  // Later keys override the built configuration, even where the raw value is undefined. One server
  // switch, enableGeofenceDetection, sets both the entry and the exit notice.
  return sanitizeConfig({
    ...buildPontajConfigFromServerPayload(payload).config,
    requirePhoto: config.requirePhoto,
    autoCheckoutAfterMinutes: config.autoClockOutMinutes,
    outsideScheduleBehavior: config.outsideScheduleBehavior,
    allowWorkerOverride: true,
    notifyOnGeofenceEntry: config.enableGeofenceDetection,
    notifyOnGeofenceExit: config.enableGeofenceDetection,
  });
}
