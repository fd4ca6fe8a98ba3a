/*
 * Brings the application into one chosen support state and checks that the services really report
 * it. The runner passes the requested surface to show, which picks a helper; the helper changes
 * the state, reads it back and returns a Finding that toVerdict turns into a verdict. Consent,
 * battery and alert surfaces act directly on the store and services, while the scope surfaces
 * change the native core and therefore run inside leavingNothing with the core's earlier state. At
 * the end the runner compares the open visit with the one before the run.
 */
import type { WorkSite } from '#platform/attendanceCore';
import type { ComplianceAlert } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { batteryOptimizationService } from '@/services/autoTracking/batteryOptimizationService';
import { buildNativeSites } from '@/services/autoTracking/controller/nativeConfig';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';
import { copyPlainRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { isUnchanged, playScenario, type Scene, type Verdict } from './frame';
import { leavingNothing, QA_VERSION_MARK, readNativeCoreState } from './leftovers';
import { FIRST_CONFIGURATION_VERSION, QA_SITE_POSITION } from './overflow';
import type { QaScenarioRequest, SupportSurface } from './request';

/**
 * What a helper hands back before toVerdict adds the surface name and files the summary under
 * diagnosticSummary.
 */
interface Finding {
  isPassed: boolean;
  reason: string;
  summary: PlainRecord;
}

/**
 * Marks what these scenarios write: it is the scope source in the core and the application, and
 * the origin in the metadata of stored violations.
 */
const SOURCE = 'qa_support_surface';
const CONSENT_VERSION = '1.0';

/**
 * The summary is the same for both outcomes, so a failure still carries the values that led to it.
 */
const judge = (isPassed: boolean, passed: string, failed: string, summary: PlainRecord): Finding => ({
  isPassed,
  reason: isPassed ? passed : failed,
  summary,
});

/**
 * The consent helpers ignore a failure here, because their verdict rests on the store. The scope
 * helpers judge the returned health, so there a failure must propagate.
 */
const refreshHealth = () => seamlessTracking.refreshTrackingHealthStateV2();

async function consentMissing(): Promise<Finding> {
  await useAuthStore.getState().clearTrackingConsent();
  await refreshHealth().catch(() => undefined);
  // The state is fetched again because the object used for the call above was read before the
  // change.
  const { hasTrackingConsent, trackingConsentAccepted } = useAuthStore.getState();
  const summary = { hasTrackingConsent, trackingConsentAccepted };
  // Anything but true counts as cleared, so a missing value passes just like false.
  return judge(hasTrackingConsent !== true, 'tracking_consent_cleared', 'tracking_consent_still_present', summary);
}

async function consentGranted(): Promise<Finding> {
  await useAuthStore.getState().setTrackingConsent(true, CONSENT_VERSION);
  await refreshHealth().catch(() => undefined);
  const { hasTrackingConsent, trackingConsentAccepted, trackingConsentVersion } = useAuthStore.getState();
  // Both flags must be strictly true; the version is reported but does not affect the result.
  return judge(
    hasTrackingConsent === true && trackingConsentAccepted === true,
    'tracking_consent_granted',
    'tracking_consent_grant_failed',
    { hasTrackingConsent, trackingConsentAccepted, trackingConsentVersion: trackingConsentVersion ?? null },
  );
}

async function batteryPromptReset(): Promise<Finding> {
  await batteryOptimizationService.reset();
  const instructions = await batteryOptimizationService.shouldPrompt();
  const { promptState, whitelistConfirmed, dismissCount, shownCount } =
    await batteryOptimizationService.getTelemetrySnapshot();
  // Eligibility means that shouldPrompt returned instructions after the reset. When it returns
  // null, oem and title are null too and the finding fails.
  return judge(
    instructions !== null,
    'battery_optimization_prompt_eligible',
    'battery_optimization_prompt_not_eligible',
    {
      promptEligible: instructions !== null,
      promptState,
      whitelistConfirmed,
      dismissCount,
      shownCount,
      oem: instructions?.oem ?? null,
      title: instructions?.title ?? null,
    },
  );
}

async function batteryWhitelisted(): Promise<Finding> {
  await batteryOptimizationService.confirmWhitelisted();
  const instructions = await batteryOptimizationService.shouldPrompt();
  const { promptState, whitelistConfirmed, dismissCount } = await batteryOptimizationService.getTelemetrySnapshot();
  // The absence of a prompt alone would not prove that the confirmation was stored, so the
  // telemetry flag has to agree.
  return judge(
    instructions === null && whitelistConfirmed === true,
    'battery_optimization_whitelisted',
    'battery_optimization_whitelist_failed',
    { promptState, whitelistConfirmed, dismissCount },
  );
}

interface ScopeSettings {
  sites: WorkSite[];
  /**
   * Goes to the core along with the sites; scopeLoading sets it while passing an empty list, so
   * that the site configured before stays.
   */
  preserveSiteCache: boolean;
  assignmentScopeStatus: 'empty' | 'ready' | 'loading';
  scopeTruth: string;
  confirmedEmptySource?: string;
  projectsMissingGeometryCount?: number;
  /** How many sites the application, the core's store and its watch have. */
  count: 0 | 1;
}

/**
 * One number fills all three counters, so that application, cache and armed geofences are
 * described as agreeing.
 */
const countsOf = (count: number) => ({
  localGeofencedScopeCount: count,
  nativeSiteCacheCount: count,
  nativeArmedGeofenceCount: count,
});

/**
 * Lays the wanted scope over the configuration the core has now, so settings that are not named
 * here are carried along. It writes to the core only; the callers tell seamlessTracking
 * themselves.
 */
async function configureNativeSupportSurfaceState(settings: ScopeSettings, handledAt: number): Promise<void> {
  const exported = await attendanceCoreModule.exportDiagnostics().catch(() => null);
  // A failed or unusable export leaves an empty record, and the version then starts from
  // FIRST_CONFIGURATION_VERSION.
  const configuration = copyPlainRecord(exported?.configSnapshot) ?? {};
  const version = trimmedOrNull(configuration.version) ?? FIRST_CONFIGURATION_VERSION;
  const { sites, preserveSiteCache, assignmentScopeStatus, scopeTruth, count } = settings;
  // The spread has to come first, or the exported values would override the scope fields set after
  // it. The version keeps its old text in front, then the mark, then for example
  // 'support_surface:1000' for a handledAt of 1000.
  await attendanceCoreModule.configure(
    {
      ...configuration,
      version: `${version}${QA_VERSION_MARK}support_surface:${handledAt}`,
      preserveSiteCache,
      assignmentScopeStatus,
      scopeTruth,
      scopeSource: SOURCE,
      confirmedEmptySource: settings.confirmedEmptySource ?? null,
      projectsMissingGeometryCount: settings.projectsMissingGeometryCount ?? 0,
      ...countsOf(count),
      updatedAt: phoneTime.now(),
    },
    buildNativeSites(sites),
  );
}

async function scopeConfirmedEmpty(surface: SupportSurface, handledAt: number): Promise<Finding> {
  // Two surfaces share this path. 'scope_missing_geometry' yields the source 'missing_geometry'
  // with a count of 1; otherwise it is 'assignment_scope' with 0.
  const isMissingGeometry = surface === 'scope_missing_geometry';
  const labels = {
    assignmentScopeStatus: 'empty',
    scopeTruth: 'confirmed_empty',
    confirmedEmptySource: isMissingGeometry ? 'missing_geometry' : 'assignment_scope',
    projectsMissingGeometryCount: isMissingGeometry ? 1 : 0,
  } as const;
  await configureNativeSupportSurfaceState({ ...labels, sites: [], preserveSiteCache: false, count: 0 }, handledAt);
  await seamlessTracking.setWorkSites([], { ...labels, scopeSource: SOURCE, ...countsOf(0) });
  // Read only after both the core and the application have the empty scope, since health has to
  // reflect the two together.
  const health = await refreshHealth();
  const { reasonCodes, scopeTruth, confirmedEmptySource } = health;
  const { worksitesLoaded, localGeofencedScopeCount, nativeSiteCacheCount } = health;
  // Both surfaces pass with the same reason, so comparing confirmedEmptySource is what proves that
  // the requested kind of emptiness was reached.
  return judge(
    reasonCodes.includes('no_worksites') &&
      scopeTruth === labels.scopeTruth &&
      confirmedEmptySource === labels.confirmedEmptySource,
    'scope_confirmed_empty',
    'scope_confirmed_empty_not_reached',
    { reasonCodes, scopeTruth, confirmedEmptySource, worksitesLoaded, localGeofencedScopeCount, nativeSiteCacheCount },
  );
}

/**
 * The id is derived from handledAt, so runs handled at different moments get different sites.
 */
export const buildQaSupportSite = (handledAt: number): WorkSite => ({
  id: `qa_support_site_${handledAt}`,
  name: 'QA Support Scope Site',
  ...QA_SITE_POSITION,
  radius: 80,
});

async function scopeLoading(handledAt: number): Promise<Finding> {
  // Works in two steps: a ready scope with one site is set up first, because loading could not
  // preserve a local scope that was never there.
  const sites = [buildQaSupportSite(handledAt)];
  const ready = { assignmentScopeStatus: 'ready', scopeTruth: 'hydrated_ready' } as const;
  await configureNativeSupportSurfaceState({ ...ready, sites, preserveSiteCache: false, count: 1 }, handledAt);
  await seamlessTracking.setWorkSites(sites, { ...ready, scopeSource: SOURCE, ...countsOf(1) });

  const loading = { assignmentScopeStatus: 'loading', scopeTruth: 'loading_with_local_scope' } as const;
  // The list is empty but the count stays 1: the counters describe the site that is kept, not the
  // list passed here.
  await configureNativeSupportSurfaceState({ ...loading, sites: [], preserveSiteCache: true, count: 1 }, handledAt);
  // The application's side of the same step: preserveExistingOnEmpty keeps the empty list from
  // being taken as a confirmed empty scope.
  await seamlessTracking.setWorkSites([], {
    ...loading,
    transientLoading: true,
    preserveExistingOnEmpty: true,
    scopeSource: SOURCE,
    ...countsOf(1),
    confirmedEmptySource: null,
  });
  const { reasonCodes, scopeTruth, worksitesLoaded, localGeofencedScopeCount, nativeSiteCacheCount } =
    await refreshHealth();
  // 'no_worksites' must be absent, since it would mean that the preserved site was lost. A
  // mismatch between native and application scope is accepted as well as the plain loading state.
  return judge(
    reasonCodes.includes('assignment_scope_loading_with_local_scope') &&
      !reasonCodes.includes('no_worksites') &&
      ['loading_with_local_scope', 'mismatch_native_vs_js'].includes(scopeTruth),
    'scope_loading_preserved_local_scope',
    'scope_loading_classification_missing',
    { reasonCodes, scopeTruth, worksitesLoaded, localGeofencedScopeCount, nativeSiteCacheCount },
  );
}

/**
 * The satisfies clause checks each alert against its type yet keeps the exact keys, so
 * complianceAlert accepts just these two surfaces. Both alerts are critical but leave check-in
 * allowed.
 */
const ALERTS = {
  manager_confirmation: {
    type: 'no_daily_rest',
    severity: 'critical',
    title: 'Repaus zilnic insuficient',
    message: 'Pontajul este permis, dar necesită confirmare manager.',
    blockCheckIn: false,
  },
  warn_plus_ack_contract: {
    type: 'contract_warning',
    severity: 'critical',
    title: 'Contract suspendat',
    message: 'Pontajul este permis temporar, dar necesită confirmare în dashboard.',
    blockCheckIn: false,
  },
} satisfies Partial<Record<SupportSurface, ComplianceAlert>>;

/**
 * Needs the same keys as ALERTS, because complianceAlert looks up both with one surface.
 */
const EMITTED = {
  manager_confirmation: 'manager_confirmation_alert_emitted',
  warn_plus_ack_contract: 'warn_plus_ack_alert_emitted',
};

async function complianceAlert(surface: keyof typeof ALERTS, workerId: string | null): Promise<Finding> {
  const alerts = [ALERTS[surface]];
  const alertTypes = alerts.map(({ type }) => type);
  const refused = (reason: string, complianceMode: string | null): Finding => ({
    isPassed: false,
    reason,
    summary: { persistedCount: 0, alertTypes, complianceMode },
  });
  // Stands before the emission, so that without a worker no alert reaches the screen.
  if (!workerId) return refused('missing_worker_id', null);
  const complianceMode = 'flag_only';
  // The alert is emitted before it is stored, so it has already gone out when the refusal for a
  // count of 0 is returned.
  offlineSyncService.emitComplianceAlertsForUi(alerts);
  const persistedCount = await offlineSyncService.persistPolicyViolations({
    workerId,
    source: 'server_checkin_alert',
    alerts,
    complianceMode,
    metadata: { origin: SOURCE, surface },
  });
  if (persistedCount === 0) return refused('policy_violation_not_stored', complianceMode);
  return { isPassed: true, reason: EMITTED[surface], summary: { persistedCount, alertTypes, complianceMode } };
}

function toVerdict(surface: SupportSurface, { isPassed, reason, summary }: Finding): Verdict {
  const findings = { checkInResult: null, diagnosticSummary: { surface, ...summary }, migrationProbe: null };
  return { isPassed, reason, findings };
}

/** The core's own sites come back when the application leaves the screen: until then the state can be looked at. */
async function showScope(surface: SupportSurface, { before, handledAt }: Scene): Promise<Verdict> {
  const refused = (reason: string) => toVerdict(surface, { isPassed: false, reason, summary: {} });
  // Without its site the core could not tell when the worker leaves.
  if (before.session) return refused('local_session_present_before_scope_surface');
  // Has to be read before the first change, as it is what the core is brought back to. If it
  // cannot be read, nothing is touched.
  const nativeCore = await readNativeCoreState();
  if (!nativeCore) return refused('native_configuration_unreadable');
  // Hides the module's own show within this function; leavingNothing calls it once the earlier
  // state is in hand.
  const show = async () => {
    const isLoading = surface === 'scope_loading_local_scope';
    return toVerdict(surface, await (isLoading ? scopeLoading(handledAt) : scopeConfirmedEmpty(surface, handledAt)));
  };
  return leavingNothing({ nativeCore }, show, { untilHidden: true });
}

async function show(surface: SupportSurface, scene: Scene): Promise<Verdict> {
  switch (surface) {
    case 'consent_missing':
      return toVerdict(surface, await consentMissing());
    case 'consent_granted':
      return toVerdict(surface, await consentGranted());
    case 'battery_prompt_reset':
      return toVerdict(surface, await batteryPromptReset());
    case 'battery_whitelisted':
      return toVerdict(surface, await batteryWhitelisted());
    case 'warn_plus_ack_contract':
    case 'manager_confirmation':
      return toVerdict(surface, await complianceAlert(surface, scene.workerId));
    // Takes the scope surfaces. A new surface without a case of its own would land here and be
    // shown as a confirmed empty scope.
    default:
      return showScope(surface, scene);
  }
}

export const runAttendanceSupportSurfaceScenario = (request: QaScenarioRequest) =>
  playScenario(request, async (scene) => {
    // The request must carry a surface here, since the assertion checks nothing at run time.
    const verdict = await show(request.surface!, scene);
    const { session } = await scene.after();
    // Set after the spread so that the comparison holds for every surface, refusals included. It
    // is reported beside isPassed and does not change it.
    return { ...verdict, localPreserved: isUnchanged(scene.before.session, session) };
  });
