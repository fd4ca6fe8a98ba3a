/*
 * Reckons one consistent picture out of loosely typed readings that may contradict each other. The
 * builder first drops a remembered scope that nothing supports, then lets known sites turn a
 * loading assignment into a ready one, and at last cleans each field for the result. Counts fall
 * into two groups: those of the worker's assignment, which decide the state, and those of the
 * native core, which merely support it. The fingerprint works on a finished snapshot and lets
 * callers see whether two of them say the same.
 */
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

export type WorksitesLoadedState = 'hydrating' | 'ready' | 'empty' | 'unknown';

/** How far the worker's work sites and the native core have come, from every source that says something of it. */
export interface TrackingDiagnosticSnapshotV2 {
  refreshedAt: number;
  /**
   * The highest assignment count, or the highest native count where the assignment knows no sites.
   */
  worksitesLoaded: number;
  worksitesLoadedState: WorksitesLoadedState;
  assignmentScopeStatus: string | null;
  /**
   * Passed through as it was read, except that a promoted assignment may turn it into
   * 'hydrated_ready'.
   */
  scopeTruth: string | null;
  scopeSource: string | null;
  scopeMismatch: boolean;
  confirmedEmptySource: string | null;
  runtimeWorksitesCount: number;
  /**
   * Can be higher than the reading: in a settled scope it is raised to the number of known sites.
   */
  localGeofencedScopeCount: number;
  nativeSiteCacheCount: number;
  nativeArmedGeofenceCount: number;
  trackingHealthEffectiveState: string | null;
  trackingHealthReasons: string[];
  trackingHealthProvider: string | null;
  trackingHealthRefreshedAt: number | null;
  syncTruthCode: string | null;
  authoritySource: string | null;
  authorityConflicts: string[];
  authorityBootstrappedFromServer: boolean;
  authorityBootstrapDecision: string | null;
  authorityDegradedState: string | null;
  nativeShadowAvailable: boolean;
  nativeShadowMode: string | null;
  nativeShadowTrackingEnabled: boolean;
  nativeShadowSiteName: string | null;
  nativeShadowReasonCodes: string[];
  sitesCount: number;
  /** The picture may still change without anything happening to the worker. */
  isProvisional: boolean;
}

/**
 * Leaves out the four fields that the builder works out itself and adds two counts that are read
 * but do not appear in the snapshot under their own names.
 */
type ReadFields =
  | Exclude<
      keyof TrackingDiagnosticSnapshotV2,
      'refreshedAt' | 'worksitesLoaded' | 'worksitesLoadedState' | 'isProvisional'
    >
  | 'trackingHealthWorksitesLoaded'
  | 'nativeShadowWorksitesLoadedCount';

/** What a snapshot is made of. Any field may be missing or of any kind. */
export type RawTrackingDiagnostics = { readonly [Field in ReadFields]?: unknown };

function toNullableNumber(value: unknown): number | null {
  // Null is caught first because `Number(null)` is 0 and would pass for a real reading. Numeric
  // text counts, so '2' gives 2, while 'many' gives null.
  return value === null || value === undefined ? null : finiteOrNull(Number(value));
}

function toNumber(value: unknown): number {
  // Missing and unreadable values both count as 0, so they can never win a `Math.max` against a
  // real count.
  return toNullableNumber(value) ?? 0;
}

function toStringArray(value: unknown): string[] {
  // Filters without trimming, so what stays is unchanged: ['gps_off', 3, ' '] gives ['gps_off'].
  // The result is a new array, which the fingerprint relies on when it sorts.
  return Array.isArray(value) ? value.filter((text) => trimmedOrNull(text) !== null) : [];
}

/** Sites that the worker's own assignment accounts for. */
function getAuthoritativeScopeCoverageCount(record: RawTrackingDiagnostics): number {
  const { sitesCount, runtimeWorksitesCount, localGeofencedScopeCount } = record;
  // The highest and not the sum, since the sources count the same sites: 3 running and 2
  // remembered make 3.
  return Math.max(toNumber(sitesCount), toNumber(runtimeWorksitesCount), toNumber(localGeofencedScopeCount));
}

/** Sites that only the native core and its health speak of. */
function getSupportingScopeCoverageCount(record: RawTrackingDiagnostics): number {
  return Math.max(
    toNumber(record.trackingHealthWorksitesLoaded),
    toNumber(record.nativeSiteCacheCount),
    toNumber(record.nativeArmedGeofenceCount),
    toNumber(record.nativeShadowWorksitesLoadedCount),
  );
}

function getCorroboratingScopeCoverageCount(record: RawTrackingDiagnostics): number {
  // The remembered local scope is missing from this count on purpose, as it is the very thing to
  // be borne out and cannot vouch for itself.
  const { sitesCount, runtimeWorksitesCount } = record;
  return Math.max(toNumber(sitesCount), toNumber(runtimeWorksitesCount), getSupportingScopeCoverageCount(record));
}

export function inferWorksitesLoadedState(record: RawTrackingDiagnostics): WorksitesLoadedState {
  // The order decides: 'loading' wins over any count, and a count wins over 'empty', so an 'empty'
  // status with 5 sites is 'ready'.
  const status = trimmedOrNull(record.assignmentScopeStatus);
  if (status === 'loading') return 'hydrating';
  if (getAuthoritativeScopeCoverageCount(record) > 0) return 'ready';
  return status === 'empty' || trimmedOrNull(record.confirmedEmptySource) ? 'empty' : 'unknown';
}

/** A remembered scope that nothing else bears out is an old one, unless it is all there is while the new one loads. */
function withoutUncorroboratedScope(record: RawTrackingDiagnostics): RawTrackingDiagnostics {
  // With 4 remembered sites and nothing else, the 4 becomes 0. With 'loading_with_local_scope'
  // beside it, the 4 stays. The record passed in is not changed.
  const isBorneOut =
    getCorroboratingScopeCoverageCount(record) > 0 || trimmedOrNull(record.scopeTruth) === 'loading_with_local_scope';
  return isBorneOut ? record : { ...record, localGeofencedScopeCount: 0 };
}

/**
 * Truths that a promotion may replace. Null belongs here too, so a promoted scope without a truth
 * gets one, while 'confirmed_empty' is not listed and stays.
 */
const UNSETTLED_TRUTHS: readonly (string | null)[] = [
  null,
  'loading_without_local_scope',
  'loading_with_local_scope',
  'mismatch_native_vs_js',
];

export function buildTrackingDiagnosticSnapshotV2(
  raw: RawTrackingDiagnostics,
  refreshedAt: number = phoneTime.now(),
): TrackingDiagnosticSnapshotV2 {
  // Must come first: an unsupported remembered scope would otherwise count as known sites below
  // and promote a loading assignment.
  const read = withoutUncorroboratedScope(raw);
  // Noted before the promotion hides it, because the picture stays provisional even when the
  // status now says 'ready'.
  const wasLoading = trimmedOrNull(read.assignmentScopeStatus) === 'loading';
  const knownSites = getAuthoritativeScopeCoverageCount(read);
  // 'loading' with 3 running sites is promoted to 'ready'; 'loading' with none stays as it is.
  const isPromoted = wasLoading && knownSites > 0;
  const assignmentScopeStatus = isPromoted ? 'ready' : trimmedOrNull(read.assignmentScopeStatus);
  const truth = trimmedOrNull(read.scopeTruth);
  // An 'empty' or 'error' status keeps the local count from being raised: with status 'empty' and
  // 5 sites it stays 0.
  const isSettled = knownSites > 0 && assignmentScopeStatus !== 'empty' && assignmentScopeStatus !== 'error';
  const localCount = toNumber(read.localGeofencedScopeCount);

  // The state below is inferred from this record and not from the raw one; with the old 'loading'
  // a promoted scope would still be called 'hydrating'.
  const record: RawTrackingDiagnostics = {
    ...read,
    assignmentScopeStatus,
    localGeofencedScopeCount: isSettled ? Math.max(localCount, knownSites) : localCount,
  };
  const authoritative = getAuthoritativeScopeCoverageCount(record);
  const supporting = getSupportingScopeCoverageCount(record);
  const syncTruthCode = trimmedOrNull(record.syncTruthCode);
  // When just the core reports 2 armed geofences, this gives 2 loaded sites, the state 'unknown'
  // and a provisional picture, because native counts do not make the assignment ready.
  return {
    refreshedAt,
    worksitesLoaded: authoritative > 0 ? authoritative : supporting,
    worksitesLoadedState: inferWorksitesLoadedState(record),
    assignmentScopeStatus,
    scopeTruth: isPromoted && UNSETTLED_TRUTHS.includes(truth) ? 'hydrated_ready' : truth,
    scopeSource: trimmedOrNull(record.scopeSource),
    scopeMismatch: record.scopeMismatch === true,
    confirmedEmptySource: trimmedOrNull(record.confirmedEmptySource),
    runtimeWorksitesCount: toNumber(record.runtimeWorksitesCount),
    localGeofencedScopeCount: toNumber(record.localGeofencedScopeCount),
    nativeSiteCacheCount: toNumber(record.nativeSiteCacheCount),
    nativeArmedGeofenceCount: toNumber(record.nativeArmedGeofenceCount),
    trackingHealthEffectiveState: trimmedOrNull(record.trackingHealthEffectiveState),
    trackingHealthReasons: toStringArray(record.trackingHealthReasons),
    trackingHealthProvider: trimmedOrNull(record.trackingHealthProvider),
    trackingHealthRefreshedAt: toNullableNumber(record.trackingHealthRefreshedAt),
    syncTruthCode,
    authoritySource: trimmedOrNull(record.authoritySource),
    authorityConflicts: toStringArray(record.authorityConflicts),
    authorityBootstrappedFromServer: record.authorityBootstrappedFromServer === true,
    authorityBootstrapDecision: trimmedOrNull(record.authorityBootstrapDecision),
    authorityDegradedState: trimmedOrNull(record.authorityDegradedState),
    nativeShadowAvailable: record.nativeShadowAvailable === true,
    nativeShadowMode: trimmedOrNull(record.nativeShadowMode),
    nativeShadowTrackingEnabled: record.nativeShadowTrackingEnabled === true,
    nativeShadowSiteName: trimmedOrNull(record.nativeShadowSiteName),
    nativeShadowReasonCodes: toStringArray(record.nativeShadowReasonCodes),
    sitesCount: toNumber(record.sitesCount),
    isProvisional: wasLoading || syncTruthCode === 'server_unknown' || (authoritative === 0 && supporting > 0),
  };
}

/** The same text for snapshots that tell the same; when they were taken does not count. */
export function buildPublishedDiagnosticsFingerprint(snapshot: TrackingDiagnosticSnapshotV2): string {
  // Values are cleaned once more, since a snapshot read from storage is merely cast to its type.
  // The lists are sorted so that their order does not count, and sorting touches the filtered
  // copies, not the snapshot. Both refresh times are left out, and so is `syncTruthCode`, which
  // shows here only through `isProvisional`. The fixed order of the keys keeps the text
  // comparable.
  return JSON.stringify({
    assignmentScopeStatus: trimmedOrNull(snapshot.assignmentScopeStatus),
    scopeTruth: trimmedOrNull(snapshot.scopeTruth),
    scopeSource: trimmedOrNull(snapshot.scopeSource),
    scopeMismatch: snapshot.scopeMismatch === true,
    confirmedEmptySource: trimmedOrNull(snapshot.confirmedEmptySource),
    runtimeWorksitesCount: toNumber(snapshot.runtimeWorksitesCount),
    localGeofencedScopeCount: toNumber(snapshot.localGeofencedScopeCount),
    nativeSiteCacheCount: toNumber(snapshot.nativeSiteCacheCount),
    nativeArmedGeofenceCount: toNumber(snapshot.nativeArmedGeofenceCount),
    worksitesLoaded: toNumber(snapshot.worksitesLoaded),
    worksitesLoadedState: inferWorksitesLoadedState(snapshot),
    trackingHealthEffectiveState: trimmedOrNull(snapshot.trackingHealthEffectiveState),
    trackingHealthReasons: toStringArray(snapshot.trackingHealthReasons).sort(),
    trackingHealthProvider: trimmedOrNull(snapshot.trackingHealthProvider),
    authoritySource: trimmedOrNull(snapshot.authoritySource),
    authorityConflicts: toStringArray(snapshot.authorityConflicts).sort(),
    authorityBootstrappedFromServer: snapshot.authorityBootstrappedFromServer === true,
    authorityBootstrapDecision: trimmedOrNull(snapshot.authorityBootstrapDecision),
    authorityDegradedState: trimmedOrNull(snapshot.authorityDegradedState),
    nativeShadowAvailable: snapshot.nativeShadowAvailable === true,
    nativeShadowMode: trimmedOrNull(snapshot.nativeShadowMode),
    nativeShadowTrackingEnabled: snapshot.nativeShadowTrackingEnabled === true,
    nativeShadowSiteName: trimmedOrNull(snapshot.nativeShadowSiteName),
    nativeShadowReasonCodes: toStringArray(snapshot.nativeShadowReasonCodes).sort(),
    sitesCount: toNumber(snapshot.sitesCount),
    isProvisional: snapshot.isProvisional === true,
  });
}
