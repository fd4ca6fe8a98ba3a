/*
 * Judges from errors, the startup trace and the sample store's health whether the screen was lost,
 * and turns that into a pass or hold for the installed build. The first step yields an incident or
 * null; the second merges the incident's failure codes with those of the rollout gate. A single
 * code from either side is enough to hold the build. Error texts are matched in lower case, while
 * the message that is passed on keeps its case and is redacted.
 */
import { redactSecretsInString } from '@/config/redaction';
import type { ErrorLogEntry } from '@/services/foundation/errorReportingService';
import type { StartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { isRecord, textOrNull, trimmedOrNull } from '@/utils/plainData';

/** What took the screen away. */
export type WhiteScreenClassifier = 'storage_exhaustion' | 'fabric_host_exception' | 'unknown_surface_teardown';
/**
 * 'none' is the gate's word for "no incident"; an incident itself carries one of the other three.
 */
export type SurfaceFailureState = 'view_state_missing' | 'react_host_destroyed' | 'unknown' | 'none';

export interface WhiteScreenIncident {
  classifier: WhiteScreenClassifier;
  surfaceFailureState: SurfaceFailureState;
  lastErrorMessage: string | null;
  activeRoute: string | null;
  activeTab: string | null;
  syncBannerVisible: boolean | null;
  previousRunUnclean: boolean;
  startupLastStage: string | null;
}

export interface ReleaseSurfaceGate {
  status: 'pass' | 'hold';
  gateFailures: string[];
  summary: string;
  buildFingerprint: string;
  classifier: WhiteScreenClassifier | 'none';
  surfaceFailureState: SurfaceFailureState;
  activeRoute: string | null;
  activeTab: string | null;
  previousRunUnclean: boolean;
}

const NAVIGATION_STAGES = ['root_layout_nav_state_change', 'tabs_layout_state_change'];
const HOST_NAMES = ['reacthost', 'react host'];
/**
 * Must be in lower case, like the other fragments, because it is compared with text that has been
 * lowered.
 */
const VIEW_STATE_MISSING = 'unable to find viewstate';

const holdsAny = (text: string, fragments: readonly string[]) => fragments.some((fragment) => text.includes(fragment));

function isStorageExhausted(text: string, sampleStoreHealth: unknown): boolean {
  // The store's health is enough by itself: a numeric lastSqliteFullAt means exhausted storage
  // even when no error mentions it.
  const { sampleStorageMode, lastSqliteFullAt } = isRecord(sampleStoreHealth) ? sampleStoreHealth : {};
  return (
    holdsAny(text, ['sqlite_full', 'database or disk is full']) ||
    sampleStorageMode === 'shadow_disabled_sqlite_full' ||
    typeof lastSqliteFullAt === 'number'
  );
}

function failureStateOf(text: string): SurfaceFailureState {
  // The missing view state is the more exact finding, so it wins when the text also names the
  // host.
  if (text.includes(VIEW_STATE_MISSING)) return 'view_state_missing';
  return holdsAny(text, [...HOST_NAMES, 'finished thread']) ? 'react_host_destroyed' : 'unknown';
}

/** Whether the screen went white under the worker, and why; null when nothing says so. */
export function deriveWhiteScreenIncident({
  recentErrors,
  startupTrace,
  sampleStoreHealth,
}: {
  /** Newest first. Only errors count: the log also holds plain messages. */
  recentErrors: readonly Pick<ErrorLogEntry, 'type' | 'message'>[] | null | undefined;
  startupTrace: StartupTraceSnapshot | null;
  sampleStoreHealth: unknown;
}): WhiteScreenIncident | null {
  // Copied first, because reverse works in place and would turn round the trace's own list. The
  // searches below then meet the entries from the end of the trace first.
  const entries = [...(startupTrace?.recentEntries ?? [])].reverse();
  const navigation = entries.find(({ stage }) => NAVIGATION_STAGES.includes(stage))?.details ?? {};
  // At most one message from each source: the first error of the log and the one nearest the end
  // of the trace.
  const errors = [
    recentErrors?.find(({ type }) => type === 'error')?.message,
    entries.find(({ level }) => level === 'error')?.errorMessage,
  ];
  // Two messages become 'A | B'. A missing or blank one is left out, and with neither the message
  // is empty, which counts as no error below.
  const message = errors.filter((error) => trimmedOrNull(error) !== null).join(' | ');
  const text = message.toLowerCase();
  const previousRunUnclean = Boolean(startupTrace?.previousUncleanRun);

  let classifier: WhiteScreenClassifier;
  // The order settles mixed evidence: a text with both 'sqlite_full' and 'fabric' is put down to
  // storage. An error that fits no pattern, or an unclean previous run without any error, still
  // makes an incident of unknown cause. Null needs all of these to be absent.
  if (isStorageExhausted(text, sampleStoreHealth)) classifier = 'storage_exhaustion';
  else if (holdsAny(text, [VIEW_STATE_MISSING, 'fabric', 'reacthost'])) classifier = 'fabric_host_exception';
  else if (previousRunUnclean || message) classifier = 'unknown_surface_teardown';
  else return null;

  return {
    classifier,
    surfaceFailureState: failureStateOf(text),
    lastErrorMessage: redactSecretsInString(message) || null,
    activeRoute: textOrNull(navigation.activeRoute),
    activeTab: textOrNull(navigation.activeTab),
    syncBannerVisible: typeof navigation.syncBannerVisible === 'boolean' ? navigation.syncBannerVisible : null,
    previousRunUnclean,
    startupLastStage: textOrNull(startupTrace?.latestRun?.lastStage),
  };
}

/**
 * Keyed by the classifier type, so a new classifier does not compile until it has a code here.
 */
const GATE_CODES: Record<WhiteScreenClassifier, string> = {
  storage_exhaustion: 'release_surface_storage_exhaustion',
  fabric_host_exception: 'release_surface_fabric_host_exception',
  unknown_surface_teardown: 'release_surface_unknown_teardown',
};

/**
 * A fabric exception with a missing view state after an unclean run gives three codes. The state
 * 'unknown' adds none, because it says nothing beyond the classifier.
 */
function failuresOf({ classifier, surfaceFailureState, previousRunUnclean }: WhiteScreenIncident): string[] {
  const isNamed = surfaceFailureState === 'view_state_missing' || surfaceFailureState === 'react_host_destroyed';
  return [
    GATE_CODES[classifier],
    ...(isNamed ? [`release_surface_${surfaceFailureState}`] : []),
    ...(previousRunUnclean ? ['release_surface_previous_run_unclean'] : []),
  ];
}

/** Whether the installed build may go further, by what this phone saw of it and by its benchmark. */
export function deriveReleaseSurfaceGate({
  whiteScreenIncident: incident,
  buildFingerprint,
  rolloutGateStatus,
}: {
  whiteScreenIncident: WhiteScreenIncident | null;
  buildFingerprint: string;
  rolloutGateStatus: unknown;
}): ReleaseSurfaceGate {
  const rollout = isRecord(rolloutGateStatus) ? rolloutGateStatus : {};
  const named: unknown[] = Array.isArray(rollout.gateFailures) ? rollout.gateFailures : [];
  // The set keeps each code once and in order of arrival, the rollout gate's before the
  // incident's. Entries that are blank or no text are dropped.
  const failures = new Set(named.filter((code): code is string => trimmedOrNull(code) !== null));
  for (const failure of incident ? failuresOf(incident) : []) failures.add(failure);
  const isHeld = trimmedOrNull(rollout.recommendation)?.toLowerCase() === 'hold';
  // A recommendation to hold that names no reason would otherwise end as a pass, since the status
  // depends only on whether there are codes. When codes exist already, this general one is not
  // added.
  if (isHeld && failures.size === 0) failures.add('release_rollout_gate_hold');

  const gateFailures = [...failures];
  const isBlocked = gateFailures.length > 0;
  // The route is preferred to the tab. Without an incident there is no place to name, so a hold
  // that comes from the rollout gate alone refers to the evidence in general.
  const place = incident
    ? ` at ${incident.activeRoute ?? incident.activeTab ?? 'unknown_surface'}.`
    : ' from the current release-surface evidence.';
  return {
    status: isBlocked ? 'hold' : 'pass',
    gateFailures,
    summary: isBlocked
      ? `Pinned build is blocked by ${gateFailures.join(', ')}${place}`
      : 'Pinned build shows no white-screen or surface-teardown signal in the current diagnostic bundle.',
    buildFingerprint,
    classifier: incident?.classifier ?? 'none',
    surfaceFailureState: incident?.surfaceFailureState ?? 'none',
    activeRoute: incident?.activeRoute ?? null,
    activeTab: incident?.activeTab ?? null,
    previousRunUnclean: incident?.previousRunUnclean ?? false,
  };
}
