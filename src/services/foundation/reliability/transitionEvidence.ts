/*
 * Turns reports about check-ins and check-outs into evidence records, kept in a list that the
 * caller owns and that is changed in place. A report is given an operation id, matched against the
 * list by its references, and built into a full record with its own verdict and device
 * eligibility. If a record was matched, the two are merged field by field; otherwise the new one
 * is appended and the oldest may drop out. The only state held here is a set of known names per
 * list, which lets most lookups end without a search.
 */
import { redactSecretsDeep } from '@/config/redaction';
import { copyPlainRecord, isRecord, type PlainRecord, toToken } from '@/utils/plainData';
import {
  buildEligibilityStateLabel,
  type DeviceEligibilityRecord,
  type DeviceHealthState,
  deriveGpsProfile,
  deriveNetworkProfile,
  deriveReliabilityTier,
  deriveSiteTopologyProfile,
  isSuccessfulTransitionEvidenceOutcome,
  normalizeDeviceEligibility,
  type ReliabilityPolicyState,
  readReasonCodes,
  type WorksitesLoadedState,
} from './deviceEligibility';
import { ensureOperationId } from './operationId';
import type { ReliabilityPolicySnapshot } from './policyState';

export type TransitionType = 'checkin' | 'checkout';
export type TransitionOutcome = 'success' | 'degraded_success' | 'failure' | 'suppressed' | 'ineligible';

/** What is known about one check-in or check-out, and what became of it. */
export interface TransitionEvidenceRecord {
  contract: 'transition_evidence_v1';
  /**
   * One of three names a record can be found by, with evidence_ref and operation_id. This one
   * matches whatever the transition type; the other two need the same type as well.
   */
  transition_id: string;
  operation_id: string;
  transition_type: TransitionType;
  worker_id: string | null;
  company_id: string | null;
  device_id: string;
  oem: string | null;
  android_version: string | null;
  tier: string;
  site_topology: string;
  network_profile: string;
  gps_profile: string;
  app_state: string;
  /**
   * Like tier, a copy of the value inside device_eligibility; a merge sets both again from the
   * merged eligibility so that they agree.
   */
  eligibility_state: string;
  trigger_source: string;
  event_ts: number | null;
  local_truth_ts: number | null;
  server_truth_ts: number | null;
  outcome: TransitionOutcome;
  failure_mode: string | null;
  /** "server_unknown", "local_only" or "server_visible". */
  sync_truth_state: string;
  evidence_ref: string;
  site_id: string | null;
  site_name: string | null;
  operation_timeline_ref: string;
  location_decision_ref: string;
  device_eligibility: DeviceEligibilityRecord;
  metadata?: PlainRecord;
  captured_at: number;
  /**
   * New records start at 0, and a merge gives 1 only when both sides have 1. A fresh report
   * therefore puts a record that had 1 back to 0.
   */
  synced: 0 | 1;
}

/**
 * Only the type and the outcome are required. A reference left out is filled from the matched
 * record or built from the operation id.
 */
export interface TransitionEvidenceInput {
  transitionType: TransitionType;
  outcome: TransitionOutcome;
  operationId?: string | null;
  transitionId?: string | null;
  evidenceRef?: string | null;
  policyState?: ReliabilityPolicyState | null;
  workerId?: string | null;
  companyId?: string | null;
  siteId?: string | null;
  siteName?: string | null;
  healthState?: DeviceHealthState | null;
  directBootClaimEligible?: boolean | null;
  runtimeReasonCodes?: readonly string[] | null;
  siteCandidateIds?: readonly string[] | null;
  nearbySiteCount?: number | null;
  mismatchReason?: string | null;
  networkProfile?: string | null;
  isOnline?: boolean | null;
  pendingSync?: boolean | null;
  accuracyMeters?: number | null;
  appState?: string | null;
  triggerSource?: string | null;
  eventTs?: number | null;
  localTruthTs?: number | null;
  serverTruthTs?: number | null;
  failureMode?: string | null;
  syncTruthState?: string | null;
  operationTimelineRef?: string | null;
  locationDecisionRef?: string | null;
  metadata?: PlainRecord | null;
}

/** What the phone adds to a report. */
export interface TransitionSurroundings {
  capturedAt: number;
  deviceId: string;
  manufacturer: string | null;
  osVersion: string | null;
  appState: string | null;
  policy: ReliabilityPolicySnapshot;
  context: PlainRecord;
}

const MAX_RECORDS = 500;
/**
 * The position is the rank used in merges. 'degraded_success' stands above 'success' so that a
 * plain success, before or after, can't hide that the transition went through in a lesser way.
 */
const OUTCOME_RANKS: readonly TransitionOutcome[] = [
  'failure',
  'suppressed',
  'ineligible',
  'success',
  'degraded_success',
];
/**
 * A merge moves only to the right: once a record is 'server_visible', a later 'local_only' doesn't
 * take it back.
 */
const SYNC_TRUTH_RANKS: readonly string[] = ['server_unknown', 'local_only', 'server_visible'];
/**
 * In order of preference for a merge, not of progress: if one side says 'ready' and the other
 * 'hydrating', the result is 'hydrating'.
 */
const WORKSITE_STATES: readonly WorksitesLoadedState[] = ['hydrating', 'ready', 'empty'];

/**
 * Zero is a valid time and stays 0, while NaN, infinities and numbers written as text become null.
 */
const toTimestamp = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : null;

/** The first of some metadata keys that holds a text. */
function readToken(metadata: PlainRecord, ...keys: string[]): string | undefined {
  // The order of the keys is their priority, so callers put the key that should win first.
  return keys.map((key) => toToken(metadata[key])).find(Boolean);
}

/**
 * Step 'A' counts as no fallback. Candidates are tried in order: the step in the metadata, then
 * the chain, then the decision envelope. A step of 'A' with the chain ['A', 'B'] gives 'B'.
 */
function readDegradedFallbackStep(metadata: PlainRecord): string | undefined {
  const isDegraded = (step: string | undefined) => step !== undefined && step !== 'A';
  const chain = Array.isArray(metadata.fallbackChain) ? metadata.fallbackChain : [];
  const decision = isRecord(metadata.locationDecisionEnvelope) ? metadata.locationDecisionEnvelope : {};
  return [
    readToken(metadata, 'persistenceFallbackStep', 'fallbackStep'),
    ...chain.map((step) => toToken(step)),
    readToken(decision, 'fallbackStep'),
  ].find(isDegraded);
}

/** Why a transition that succeeded did so only in a lesser way. */
function deriveDegradedFailureMode(metadata: PlainRecord, eligibilityClass: string): string | null {
  // The checks run from the most explicit reason to the most general, and the first hit ends the
  // search. With degradedReason 'clock' and serverResolution 'kept' the result is
  // 'degraded_clock'.
  const reason = readToken(metadata, 'degradedReason', 'degraded_reason');
  // The prefix is added only once; resolveTransitionEvidenceVerdict relies on it to recognise a
  // degraded mode.
  if (reason) return reason.startsWith('degraded_') ? reason : `degraded_${reason}`;
  const serverResolution = readToken(metadata, 'serverResolution');
  if (serverResolution) return `degraded_${serverResolution}`;
  if (readToken(metadata, 'conflictState', 'decisionState') === 'duplicate') return 'degraded_sync_conflict_duplicate';
  const fallbackStep = readDegradedFallbackStep(metadata);
  if (fallbackStep) return `degraded_fallback_${fallbackStep}`;
  // The two flags must be exactly true, so a text such as 'true' doesn't count. For the fallback
  // reason, any text is enough.
  if (
    metadata.needsReview === true ||
    metadata.persistenceNeedsReview === true ||
    readToken(metadata, 'persistenceFallbackReason')
  ) {
    return 'degraded_needs_review';
  }
  const authorityState = readToken(metadata, 'authorityDegradedState');
  if (authorityState) return `degraded_${authorityState}`;
  // The state of the device is the last resort, used when the metadata offers no reason of its
  // own.
  return eligibilityClass === 'degraded' ? 'degraded_device_eligibility' : null;
}

function resolveTransitionEvidenceVerdict(
  input: TransitionEvidenceInput,
  metadata: PlainRecord,
  eligibilityClass: string,
): Pick<TransitionEvidenceRecord, 'outcome' | 'failure_mode'> {
  const failureMode = toToken(input.failureMode) ?? null;
  // Only a reported 'success' is looked at again. Other outcomes pass through with their failure
  // mode, even when the metadata holds hints of degradation.
  if (input.outcome !== 'success') return { outcome: input.outcome, failure_mode: failureMode };
  // A success keeps a given failure mode only if it starts with 'degraded_'. Thus 'degraded_gps'
  // makes a degraded success, while 'late_receipt' is dropped and the metadata and eligibility
  // decide.
  const degraded = failureMode?.startsWith('degraded_')
    ? failureMode
    : deriveDegradedFailureMode(metadata, eligibilityClass);
  return degraded
    ? { outcome: 'degraded_success', failure_mode: degraded }
    : { outcome: 'success', failure_mode: null };
}

function createRecord(
  input: TransitionEvidenceInput,
  operationId: string,
  matched: TransitionEvidenceRecord | undefined,
  surroundings: TransitionSurroundings,
): TransitionEvidenceRecord {
  // A policy state in the report takes precedence over the one from the surroundings and is marked
  // with the source 'storage'.
  const policy: ReliabilityPolicySnapshot = input.policyState
    ? { policyState: input.policyState, source: 'storage' }
    : surroundings.policy;
  // Later arguments win: the report's metadata may override the context, but policyStateSource
  // goes last so that it names the policy used below. Copying into a new object leaves the shared
  // context unchanged.
  const metadata: PlainRecord = Object.assign({}, surroundings.context, copyPlainRecord(input.metadata), {
    policyStateSource: policy.source,
  });
  // Reason codes come from the report and from its metadata, and a degraded authority state joins
  // them, so that it also weighs on the eligibility.
  const eligibility = normalizeDeviceEligibility({
    policyState: policy.policyState,
    health: input.healthState,
    directBootClaimEligible: input.directBootClaimEligible,
    runtimeReasonCodes: [
      ...readReasonCodes(input.runtimeReasonCodes),
      ...readReasonCodes(metadata.runtimeReasonCodes),
      readToken(metadata, 'authorityDegradedState'),
    ],
  });
  const standardRef = `transition:${operationId}:${input.transitionType}`;

  // Redaction covers the whole record, metadata included, and runs before any merge, so what a
  // report adds to the list has been through it.
  return redactSecretsDeep({
    contract: 'transition_evidence_v1',
    transition_id: toToken(input.transitionId) ?? (matched?.transition_id || standardRef),
    operation_id: operationId,
    transition_type: input.transitionType,
    worker_id: toToken(input.workerId) ?? null,
    company_id: toToken(input.companyId) ?? null,
    device_id: surroundings.deviceId,
    oem: toToken(surroundings.manufacturer) ?? null,
    android_version: toToken(surroundings.osVersion) ?? null,
    tier: eligibility.tier,
    site_topology: deriveSiteTopologyProfile(input),
    network_profile: deriveNetworkProfile({
      explicitProfile: input.networkProfile,
      isOnline: input.isOnline,
      pendingSync: input.pendingSync,
    }),
    gps_profile: deriveGpsProfile({
      accuracyMeters: input.accuracyMeters,
      preciseLocation: eligibility.precise_location,
      locationServicesEnabled: eligibility.location_services_enabled,
      reasonCodes: eligibility.reasons,
    }),
    app_state: toToken(input.appState) ?? toToken(surroundings.appState) ?? 'unknown',
    eligibility_state: eligibility.eligibility_state,
    trigger_source: toToken(input.triggerSource) ?? 'unknown',
    event_ts: toTimestamp(input.eventTs),
    local_truth_ts: toTimestamp(input.localTruthTs),
    server_truth_ts: toTimestamp(input.serverTruthTs),
    ...resolveTransitionEvidenceVerdict(input, metadata, eligibility.eligibility_class),
    sync_truth_state: input.syncTruthState || 'server_unknown',
    evidence_ref: matched?.evidence_ref || (toToken(input.evidenceRef) ?? standardRef),
    site_id: toToken(input.siteId) ?? null,
    site_name: toToken(input.siteName) ?? null,
    operation_timeline_ref:
      toToken(input.operationTimelineRef) ?? (matched?.operation_timeline_ref || `operation_timeline:${operationId}`),
    location_decision_ref:
      toToken(input.locationDecisionRef) ?? (matched?.location_decision_ref || `${operationId}:location_decision`),
    device_eligibility: eligibility,
    metadata,
    captured_at: surroundings.capturedAt,
    synced: 0,
  });
}

/** The later value on a tie; the existing one when either has no rank. */
function higherRanked<T>(ranks: readonly T[], existing: T, next: T): T {
  const existingRank = ranks.indexOf(existing);
  return existingRank >= 0 && ranks.indexOf(next) >= existingRank ? next : existing;
}

function isServerVerdictAgainst(record: TransitionEvidenceRecord): boolean {
  // Either the sync state says so, or the metadata holds a text that tells of a server decision.
  // The second way catches a refusal whose sync state is still 'server_unknown'.
  const isServerBacked =
    record.sync_truth_state === 'server_visible' ||
    Boolean(readToken(record.metadata ?? {}, 'serverResolution', 'conflictState', 'decisionState'));
  return isServerBacked && !isSuccessfulTransitionEvidenceOutcome(record.outcome);
}

/** A refusal by the server stands against any later local report; the newest refusal counts. */
function mergeVerdict(
  existing: TransitionEvidenceRecord,
  next: TransitionEvidenceRecord,
): Pick<TransitionEvidenceRecord, 'outcome' | 'failure_mode'> {
  // The new refusal is tested first, since it would replace the old one. A replay that reports
  // success after a refusal ends here and leaves the failure in place.
  if (!isServerVerdictAgainst(next) && isServerVerdictAgainst(existing)) {
    return { outcome: existing.outcome, failure_mode: existing.failure_mode ?? next.failure_mode };
  }
  // Without a refusal on either side the rank decides: a local 'failure' followed by 'success'
  // gives 'success', and so does the reverse order.
  const outcome = isServerVerdictAgainst(next)
    ? next.outcome
    : higherRanked(OUTCOME_RANKS, existing.outcome, next.outcome);
  if (outcome === 'success') return { outcome, failure_mode: null };
  const failureMode = next.failure_mode ?? existing.failure_mode;
  // A degraded success must not be left without a mode, so the outcome's own name fills in when
  // neither side has one. That happens when reports say 'degraded_success' and give no reason.
  return { outcome, failure_mode: outcome === 'degraded_success' ? (failureMode ?? 'degraded_success') : failureMode };
}

function mergeDeviceEligibilityRecord(
  existing: DeviceEligibilityRecord,
  next: DeviceEligibilityRecord,
): DeviceEligibilityRecord {
  // A stored record may lack its eligibility; reading fields from it would throw, so the new one
  // is taken whole.
  if (!isRecord(existing)) return next;
  const policyState = next.policy_state || existing.policy_state;
  const exclusionClass = next.exclusion_class ?? existing.exclusion_class ?? null;
  // A later 'eligible' doesn't clear an earlier problem, because a report without health data can
  // look eligible too. Any other class replaces the existing one.
  const eligibilityClass =
    next.eligibility_class === 'eligible' ? existing.eligibility_class || 'eligible' : next.eligibility_class;
  // Abilities need both sides and risks need just one, which keeps the merged view cautious. The
  // strict test against true makes a missing field count as false.
  const onBoth = (field: keyof DeviceEligibilityRecord) => existing[field] === true && next[field] === true;
  const onEither = (field: keyof DeviceEligibilityRecord) => existing[field] === true || next[field] === true;
  // Tier and label are derived again from the merged class and policy instead of being copied, so
  // they can't contradict them.
  return {
    contract: 'device_eligibility_v1',
    policy_state: policyState,
    tier: deriveReliabilityTier(policyState, eligibilityClass),
    eligibility_class: eligibilityClass,
    eligibility_state: buildEligibilityStateLabel(eligibilityClass, exclusionClass),
    exclusion_class: exclusionClass,
    reasons: [...new Set([...readReasonCodes(existing.reasons), ...next.reasons])],
    precise_location: onBoth('precise_location'),
    background_location: onBoth('background_location'),
    location_services_enabled: onBoth('location_services_enabled'),
    battery_optimization_risk: onEither('battery_optimization_risk'),
    background_restricted: onEither('background_restricted'),
    force_stopped_suspected: onEither('force_stopped_suspected'),
    worksites_loaded: Math.max(Number(existing.worksites_loaded) || 0, next.worksites_loaded),
    worksites_loaded_state:
      WORKSITE_STATES.find((state) => [existing.worksites_loaded_state, next.worksites_loaded_state].includes(state)) ??
      'unknown',
    direct_boot_claim_eligible: onBoth('direct_boot_claim_eligible'),
  };
}

/** The existing word, unless it says nothing. */
function mergeWord(existing: string, next: string, sayingNothing: readonly string[] = ['unknown']): string {
  // An existing word in the list gives way to any next word that isn't empty, even one also in the
  // list: 'server_confirm' followed by 'sync_replay' becomes 'sync_replay', whereas 'manual'
  // stays.
  return existing && !sayingNothing.includes(existing) ? existing : next || existing || 'unknown';
}

export function mergeTransitionEvidenceRecord(
  existing: TransitionEvidenceRecord,
  next: TransitionEvidenceRecord,
): TransitionEvidenceRecord {
  const eligibility = mergeDeviceEligibilityRecord(existing.device_eligibility, next.device_eligibility);
  // The new record is the base, and the lines below choose which side wins. Identity, people, site
  // and event time keep the first known value, so a replay can't rewrite them; the server time
  // prefers the newest. A field added to the record later follows the new report unless it gets a
  // line here.
  return {
    ...next,
    transition_id: existing.transition_id || next.transition_id,
    operation_id: existing.operation_id || next.operation_id,
    transition_type: existing.transition_type || next.transition_type,
    evidence_ref: existing.evidence_ref || next.evidence_ref,
    operation_timeline_ref: existing.operation_timeline_ref || next.operation_timeline_ref,
    worker_id: existing.worker_id ?? next.worker_id,
    company_id: existing.company_id ?? next.company_id,
    device_id: existing.device_id ?? next.device_id,
    oem: existing.oem ?? next.oem,
    android_version: existing.android_version ?? next.android_version,
    event_ts: existing.event_ts ?? next.event_ts,
    local_truth_ts: existing.local_truth_ts ?? next.local_truth_ts,
    site_id: existing.site_id ?? next.site_id,
    site_name: existing.site_name ?? next.site_name,
    location_decision_ref: existing.location_decision_ref ?? next.location_decision_ref,
    server_truth_ts: next.server_truth_ts ?? existing.server_truth_ts,
    site_topology: mergeWord(existing.site_topology, next.site_topology),
    network_profile: mergeWord(existing.network_profile, next.network_profile),
    gps_profile: mergeWord(existing.gps_profile, next.gps_profile),
    app_state: mergeWord(existing.app_state, next.app_state),
    trigger_source: mergeWord(existing.trigger_source, next.trigger_source, [
      'unknown',
      'sync_replay',
      'server_confirm',
    ]),
    device_eligibility: eligibility,
    tier: eligibility.tier,
    eligibility_state: eligibility.eligibility_state,
    ...mergeVerdict(existing, next),
    sync_truth_state: higherRanked(SYNC_TRUTH_RANKS, existing.sync_truth_state, next.sync_truth_state),
    metadata: existing.metadata || next.metadata ? { ...existing.metadata, ...next.metadata } : undefined,
    captured_at: Math.max(Number(existing.captured_at) || 0, next.captured_at),
    synced: existing.synced === 1 && next.synced === 1 ? 1 : 0,
  };
}

/**
 * The lookup tests these same three names. A further reference would have to be added both here
 * and there, or the quick check would skip records that match.
 */
const namesOf = ({ transition_id, evidence_ref, operation_id }: TransitionEvidenceRecord) => [
  transition_id,
  evidence_ref,
  operation_id,
];

/** All names in a list, and some that have left it: most reports are the first of their transition, and need no search. */
const knownNames = new WeakMap<readonly TransitionEvidenceRecord[], Set<string>>();

function namesIn(records: readonly TransitionEvidenceRecord[]): Set<string> {
  const known = knownNames.get(records);
  // Names of dropped or merged-away references stay in the set, so it is rebuilt once it reaches
  // 5000. A full list of 500 gives at most 1500 names, which leaves plenty of room before the next
  // rebuild.
  if (known && known.size < 10 * MAX_RECORDS) return known;
  const names = new Set(records.flatMap(namesOf));
  // The set belongs to this array object. Records put into the same array by other means are not
  // in it, and a report about them could then be taken for a new one.
  knownNames.set(records, names);
  return names;
}

function findTransitionEvidenceIndex(
  records: readonly TransitionEvidenceRecord[],
  names: ReadonlySet<string>,
  input: TransitionEvidenceInput,
  operationId: string,
): number {
  const transitionId = toToken(input.transitionId);
  const evidenceRef = toToken(input.evidenceRef) ?? `transition:${operationId}:${input.transitionType}`;
  // A name missing from the set rules out a match. A leftover name costs only a search that finds
  // nothing. The test for undefined matters because a damaged record can put undefined into the
  // set.
  if (![transitionId, evidenceRef, operationId].some((name) => name !== undefined && names.has(name))) return -1;
  // The operation id and evidence reference count only within one type, so a check-out can't land
  // in the check-in record of the same operation.
  const isSameTransition = (record: TransitionEvidenceRecord) =>
    (transitionId !== undefined && record.transition_id === transitionId) ||
    (record.transition_type === input.transitionType &&
      (record.evidence_ref === evidenceRef || record.operation_id === operationId));
  // Searching from the end picks the newest record if several match.
  return records.findLastIndex(isSameTransition);
}

/** Takes one report into the list: into the record of its transition when there is one, else as a new record. */
export function addTransitionEvidence(
  records: TransitionEvidenceRecord[],
  input: TransitionEvidenceInput,
  surroundings: TransitionSurroundings,
): TransitionEvidenceRecord {
  // This must come first: both the lookup and the default references of a new record are built
  // from this id.
  const operationId = ensureOperationId(input.operationId, input.transitionType);
  const names = namesIn(records);
  const index = findTransitionEvidenceIndex(records, names, input, operationId);
  // An index of -1 reads as undefined, which stands for "no match" in the lines below.
  const matched = records[index];
  const reported = createRecord(input, operationId, matched, surroundings);
  const record = matched ? mergeTransitionEvidenceRecord(matched, reported) : reported;
  // A merged record keeps its old place, so the list stays in order of first report and not of
  // last update.
  records[matched ? index : records.length] = record;
  // Removal is from the front, where the oldest records are: one new record in a full list makes
  // 501 and drops one.
  if (records.length > MAX_RECORDS) records.splice(0, records.length - MAX_RECORDS);
  // Must follow every change to the list, or the next report of this transition would be stored as
  // a second record.
  for (const name of namesOf(record)) names.add(name);
  return record;
}
