/*
 * Judges a health report of the device and trims it. One function decides whether the report can
 * be used at all, by the presence and type of its required members. The other replaces four nested
 * summaries by checked copies and leaves the remaining members as they are. The two are
 * independent: an unsound summary is removed without making the report unusable.
 */
import { dropUndefined, isRecord, type PlainRecord } from '@/utils/plainData';
import { asRecord, isWhole, pick, unlessEmpty, unlessNegative } from '../values';

/**
 * Only the values listed here are passed on. A reliabilityEligible of true, for instance, is left
 * out, while false is kept.
 */
const CONDITIONS: Record<string, readonly unknown[]> = {
  directBootStatus: ['waiting_unlock', 'recovered_after_unlock'],
  chainMetadataStatus: ['company_scope_missing', 'not_started', 'ready', 'corrupt_review'],
  playIntegrityStatus: ['not_configured'],
  reliabilityEligible: [false],
};
const PRESSURE_LEVELS: readonly unknown[] = ['healthy', 'low', 'critical'];
const TIME_TRUSTS: readonly unknown[] = ['trusted_server_anchor', 'device_wall_unanchored', 'uncertain_after_reboot'];
const COUNTERS = [
  'dozeHeartbeatFiredCount',
  'dozeHeartbeatBurstCount',
  'dozeHeartbeatMissedWakeCount',
  'dozeStretchEpisodeCount',
  'rearmFloorAlarmFiredCount',
  'zeroFixBurstCount',
];

/**
 * An empty list passes.
 */
export const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

/**
 * Zero is an amount; -1 is not.
 */
const isAmount = (value: unknown) => unlessNegative(value) !== undefined;

/**
 * False is as good as true here: what counts is that each flag is present as a boolean.
 */
const areFlags = (record: unknown, ...names: string[]) =>
  isRecord(record) && names.every((name) => typeof record[name] === 'boolean');

/**
 * Every condition must hold, so one missing flag or a geofence count of -1 refuses the entire
 * report. The two ages may be null, but not negative.
 */
export function isUsableHealth(health: PlainRecord): boolean {
  const slo = asRecord(health.sloEligibility);
  return (
    areFlags(health.permissions, 'foreground', 'background', 'precise', 'consent') &&
    areFlags(
      health,
      'servicesEnabled',
      'playServicesAvailable',
      'providerHealthy',
      'userStopped',
      'sensingPermitted',
    ) &&
    isAmount(asRecord(health.worksitesLoaded)?.count) &&
    isAmount(health.armedGeofenceCount) &&
    areFlags(slo, 'eligible') &&
    typeof slo?.exclusionClass === 'string' &&
    isTextList(slo.exclusionReasonCodes) &&
    typeof health.effectiveState === 'string' &&
    isTextList(health.reasonCodes) &&
    [health.lastProviderEventAgeMs, health.lastLocationAgeMs].every((age) => age === null || isAmount(age))
  );
}

/** Each summary of the device is cut down to what is known of it, or is dropped when it is unsound. */
const SUMMARIES: Record<string, (summary: PlainRecord) => PlainRecord | undefined> = {
  // Members are judged one by one, so an unknown value costs only itself. If none is left, the
  // summary is dropped.
  currentModuleConditions(conditions) {
    const known = Object.entries(CONDITIONS).filter(([name, values]) => values.includes(conditions[name]));
    return unlessEmpty(Object.fromEntries(known.map(([name]) => [name, conditions[name]])));
  },
  // All four members must be sound, or none is kept. Only these four are copied, so an added
  // member such as a path does not get through.
  storage({ availableBytes, reserveBytes, reservePresent, pressureLevel }) {
    const isSound =
      isWhole(availableBytes) &&
      isWhole(reserveBytes) &&
      typeof reservePresent === 'boolean' &&
      PRESSURE_LEVELS.includes(pressureLevel);
    return isSound ? { availableBytes, reserveBytes, reservePresent, pressureLevel } : undefined;
  },
  timeTrust({ status, bootCount, serverAnchorAgeMs }) {
    // The age of the anchor must match the status: it is required for trusted_server_anchor and
    // must be absent for the other two. A trusted status without an age therefore drops the
    // summary. A missing boot count is accepted.
    const isSound =
      TIME_TRUSTS.includes(status) &&
      isWhole(bootCount ?? 0) &&
      (status === 'trusted_server_anchor' ? isWhole(serverAnchorAgeMs) : serverAnchorAgeMs == null);
    return isSound ? dropUndefined({ status, bootCount, serverAnchorAgeMs }) : undefined;
  },
  nativeRuntimeCounterObservation(observation) {
    const { observationScope } = observation;
    // A single missing or unsound counter drops the entire observation, so the counters are never
    // passed on in part.
    const isSound =
      observationScope === 'retained_local_runtime' && COUNTERS.every((name) => isWhole(observation[name]));
    return isSound ? { observationScope, ...pick(observation, COUNTERS, (count) => count) } : undefined;
  },
};

export function sanitizeHealth(health: PlainRecord): PlainRecord {
  // A summary that is missing or not a record is treated as an empty one, which each of the four
  // functions turns into undefined.
  const summaries = Object.entries(SUMMARIES).map(([name, sanitize]) => [name, sanitize(asRecord(health[name]) ?? {})]);
  // The checked summaries are spread last so that they replace the raw ones. An undefined one
  // overwrites its raw value too, and is then removed.
  return dropUndefined({ ...health, ...Object.fromEntries(summaries) });
}
