/*
 * Judges one exported bundle and wraps the verdict as execution evidence. The bundle is cut into
 * sections, small judges each return findings without a severity, and a last step drops repeats
 * and grades the rest by the taxonomy. Findings decide between failed and the other results, and
 * they also decide whether steps to reproduce are attached. The judges share no state; they
 * receive the parsed sections, duplicate keys, cadence and limits that the builder worked out
 * beforehand.
 */
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import {
  type CadenceOptions,
  type CadenceThresholds,
  findDuplicateQueueKeys,
  listIn,
  numberIn,
  recordIn,
  resolveThresholds,
  stationaryLimitSec,
  textIn,
} from './bundleReading';
import { classifyInvariantSeverity, DEFAULT_FAILURE_TAXONOMY, type FailureTaxonomy } from './failureTaxonomy';
import { analyzeCadence, type Cadence } from './sampleCadence';
import type { EvidenceArtifact, EvidenceViolation, ExecutionEvidence } from './swarmEvidence';

const AUTOMATIC_MODES = ['full_auto', 'scheduled_auto'];
/**
 * "manual" is missing on purpose of the lookup: it is what any unlisted mode becomes.
 */
const MODES = [...AUTOMATIC_MODES, 'semi_auto', 'gps_required', 'supervisor_approval'];
/**
 * The limit is inclusive: two check-ins exactly 120000 ms apart are still a burst.
 */
const BURST_MS = 120_000;
export const PAYLOAD_LABEL = 'field_diagnostic_payload';

export interface FieldEvidenceOptions extends CadenceOptions {
  /** As it was parsed from the file that a phone saved. */
  bundle?: unknown;
  scenarioId?: string;
  runId?: string;
  device?: string;
  taxonomy?: FailureTaxonomy;
}

type FieldViolation = EvidenceViolation & { metadata?: PlainRecord };
/**
 * The judges leave the severity out, so that the taxonomy alone decides it.
 */
type FieldFinding = Omit<FieldViolation, 'severity'>;

/**
 * Case and surrounding blanks do not matter: " Full_Auto " becomes full_auto. A missing or unknown
 * mode becomes manual, which also exempts the bundle from the geofence check.
 */
function toPontajMode(value: unknown): string {
  const mode = String(value || '')
    .trim()
    .toLowerCase();
  return MODES.includes(mode) ? mode : 'manual';
}

/** Check-ins that succeeded so shortly after one another that no worker can have made both. */
function countCheckinBursts(timelines: readonly unknown[]): number {
  const checkins = timelines
    .filter(isRecord)
    .filter((timeline) => textIn(timeline, 'operationType').toLowerCase().includes('checkin'))
    .map((timeline) => {
      const stages = listIn(timeline, 'stages').filter(isRecord);
      // The first successful stage gives the time of the check-in. A timeline without one yields 0
      // and is dropped below, so failed attempts never form a burst.
      const succeeded = stages.find((stage) => textIn(stage, 'outcome').toLowerCase() === 'success');
      return succeeded ? numberIn(succeeded, 'timestamp') : 0;
    })
    .filter((at) => at > 0)
    .sort((one, other) => one - other);
  // Counts close neighbours, not groups: three check-ins one minute apart are two bursts. This
  // relies on the sorting above, since timelines may come in any order.
  return checkins.filter((at, position) => position > 0 && at - checkins[position - 1]! <= BURST_MS).length;
}

function judgeConfiguration(bundle: PlainRecord, mode: string): FieldFinding[] {
  // An explicit false is required. A bundle that does not mention geofenceEnabled is not accused.
  if (!AUTOMATIC_MODES.includes(mode) || recordIn(bundle, 'pontajConfig').geofenceEnabled !== false) return [];
  const message = 'Orvanta activ, dar geofenceEnabled=false in config.';
  return [{ code: 'INV_GEOFENCE_TRANSITION_CORRECT', message, metadata: { mode } }];
}

function judgeDuplicates(bundle: PlainRecord, duplicateKeys: readonly string[]): FieldFinding[] {
  const code = 'INV_DUPLICATE_ENTRY';
  const bursts = countCheckinBursts(listIn(recordIn(bundle, 'automation'), 'recentOperationTimelines'));
  const findings: FieldFinding[] = [];
  if (duplicateKeys.length > 0) {
    const message = `Detectate ${duplicateKeys.length} chei duplicate in sync queue.`;
    // The message gives the full number while the metadata keeps at most 20 keys; with 35
    // duplicates it says 35 and lists 20.
    findings.push({ code, message, metadata: { keys: duplicateKeys.slice(0, 20) } });
  }
  if (bursts > 0) {
    // Shares its code with the finding above, but the text differs, so both survive the removal of
    // repeats.
    findings.push({ code, message: `Timeline-ul operatiilor indica ${bursts} burst-uri de check-in duplicat.` });
  }
  return findings;
}

function judgeSync(status: PlainRecord): FieldFinding[] {
  const code = 'INV_QUEUE_INTEGRITY';
  const failed = numberIn(status, 'failedCount');
  const critical = numberIn(status, 'criticalPendingCount');
  const isOnline = status.isOnline === true;
  const lastError = textIn(status, 'lastError');
  const budget = recordIn(status, 'offlineCapacityBudget');
  const findings: FieldFinding[] = [];
  // Failed rows alone are no finding: a phone that is offline, with nothing critical pending and
  // no error, may simply not have been able to send. With failedCount=2, being online is enough to
  // report it.
  if (failed > 0 && (critical > 0 || isOnline || lastError)) {
    const message = `Sync status degradat: failedCount=${failed}, criticalPending=${critical}, online=${isOnline}.`;
    findings.push({ code, message, metadata: { lastError: lastError || null } });
  }
  if (textIn(budget, 'warningLevel').toLowerCase() === 'critical') {
    const metadata = { warningCodes: listIn(budget, 'warningCodes') };
    findings.push({ code, message: 'Offline capacity budget in nivel CRITICAL.', metadata });
  }
  return findings;
}

function judgeSampleStore(bundle: PlainRecord): FieldFinding[] {
  const health = recordIn(recordIn(bundle, 'automation'), 'sampleStoreHealth');
  const failures = numberIn(health, 'sqliteWriteFailures');
  const pending = numberIn(recordIn(health, 'shadow'), 'pendingBackfill');
  // Both numbers must be above 0. Write failures with nothing left to backfill are not reported as
  // lost data.
  if (failures <= 0 || pending <= 0) return [];
  const message = `Sample store are write failures (${failures}) si pending backfill (${pending}).`;
  return [{ code: 'INV_DATA_LOSS', message }];
}

function judgeCadence(cadence: Cadence, thresholds: CadenceThresholds): FieldFinding[] {
  const code = 'INV_SENSOR_PIPELINE_STABLE';
  const { movingP50Sec, movingP95Sec, stationaryP50Sec, stationaryP95Sec } = cadence;
  const { movingTargetIntervalSec: target, movingMaxGapSec: longest, expectedStationaryDownsampleNth } = thresholds;
  const findings: FieldFinding[] = [];
  // Three intervals are the least on which the p95 is judged. The median is looked at only when
  // this branch does not apply, so a phone gets at most one finding about movement.
  if (cadence.movingIntervalsSec.length >= 3 && movingP95Sec! > longest) {
    const message = `Moving cadence prea rar: p95=${movingP95Sec!.toFixed(1)}s (max ${longest}s).`;
    findings.push({ code, message, metadata: { movingP50Sec, movingP95Sec } });
  } else if (cadence.movingIntervalsSec.length >= 5 && movingP50Sec! > 2 * target) {
    // With a target of 10 s the median must exceed 20 s: five intervals of 25 s are reported if
    // the p95 is within its own limit, four are too few.
    findings.push({ code, message: `Moving cadence sub tinta: p50=${movingP50Sec!.toFixed(1)}s (target ${target}s).` });
  }
  const limit = stationaryLimitSec(thresholds);
  // The raw value is compared and rounding happens in the message alone, so 75.04 against a limit
  // of 75 is reported although it prints as 75.0s.
  if (cadence.stationaryIntervalsSec.length >= 3 && stationaryP95Sec! > limit) {
    const message = `Stationary cadence prea rar: p95=${stationaryP95Sec!.toFixed(1)}s (expected <= ${limit.toFixed(1)}s).`;
    findings.push({ code, message, metadata: { expectedStationaryDownsampleNth, stationaryP50Sec, stationaryP95Sec } });
  }
  return findings;
}

function uniqueViolations(findings: readonly FieldFinding[], taxonomy: FailureTaxonomy): FieldViolation[] {
  // Metadata is not compared: of two findings with the same code and text the first stays, with
  // its own metadata.
  const isSame = (one: FieldFinding, other: FieldFinding) => one.code === other.code && one.message === other.message;
  return findings
    .filter((finding, position) => findings.findIndex((other) => isSame(finding, other)) === position)
    .map((finding) => ({ ...finding, severity: classifyInvariantSeverity(finding.code, taxonomy) }));
}

const REPRO_STEPS = [
  '1) Exporta bundle-ul diagnostic din aplicatia mobila.',
  '2) Ruleaza reliability:swarm:report cu --diagnostic-bundle pe acelasi fisier.',
  '3) Verifica swarm-triage.json pentru aceleasi invariant codes.',
];

/** Judges what a phone exported, in the same terms as a run of the harness. */
export function buildFieldExecutionEvidenceFromDiagnosticBundle(options: FieldEvidenceOptions = {}): ExecutionEvidence {
  const { scenarioId, taxonomy = DEFAULT_FAILURE_TAXONOMY } = options;
  // Anything that is no record is judged as an empty bundle, so the sections below can be read
  // without further checks.
  const bundle = isRecord(options.bundle) ? options.bundle : {};
  const thresholds = resolveThresholds(options);
  const meta = recordIn(bundle, 'meta');
  const sync = recordIn(bundle, 'sync');
  const status = recordIn(sync, 'status');
  const queueItems = listIn(recordIn(sync, 'queue'), 'items');
  const samplePreview = recordIn(bundle, 'samplePreview');

  const mode = toPontajMode(recordIn(bundle, 'pontajConfig').mode);
  // The caller's id comes first, then the one the phone recorded, then one made from the present
  // time.
  const runId = options.runId || textIn(meta, 'testRunId') || `field_${phoneTime.now()}`;
  // Sorted so that the shortened lists of 20 and 50 keys do not depend on the order of the queue.
  const duplicateKeys = findDuplicateQueueKeys(queueItems, (text) => text.trim()).sort();
  const cadence = analyzeCadence(listIn(samplePreview, 'recentWorkerSamples'));
  // The order of the judges is the order of the violations in the evidence.
  const violations = uniqueViolations(
    [
      ...judgeConfiguration(bundle, mode),
      ...judgeDuplicates(bundle, duplicateKeys),
      ...judgeSync(status),
      ...judgeSampleStore(bundle),
      ...judgeCadence(cadence, thresholds),
    ],
    taxonomy,
  );

  const summary = [
    `mode=${mode}`,
    `queue_items=${queueItems.length}`,
    `failed_count=${numberIn(status, 'failedCount')}`,
    `critical_pending=${numberIn(status, 'criticalPendingCount')}`,
    `sample_count=${cadence.sampleCount}`,
    `moving_p50=${cadence.movingP50Sec ?? 'n/a'}`,
    `moving_p95=${cadence.movingP95Sec ?? 'n/a'}`,
    `stationary_p50=${cadence.stationaryP50Sec ?? 'n/a'}`,
    `stationary_p95=${cadence.stationaryP95Sec ?? 'n/a'}`,
  ];
  // Carries the cadence in full, so it can be read back from the evidence without the bundle.
  const payload = {
    runId,
    scenarioId,
    meta,
    syncStatus: status,
    duplicateQueueKeys: duplicateKeys.slice(0, 50),
    cadence,
  };
  const artifacts: EvidenceArtifact[] = [
    { type: 'summary', label: 'field_diagnostic_summary', content: summary.join('\n') },
    { type: 'payload', label: PAYLOAD_LABEL, content: JSON.stringify(payload) },
  ];
  if (violations.length > 0) {
    artifacts.push({ type: 'repro', label: 'field_repro_steps', content: REPRO_STEPS.join('\n') });
  }

  // A bundle that says nothing of itself is no bundle, and no phone can be cleared by it.
  const untroubled = isRecord(bundle.meta) ? 'passed' : 'blocked';
  // The start is the time the bundle gives for itself, and the end is the time of judging. Their
  // difference is thus the age of the bundle, not how long something ran.
  const startedAt = numberIn(meta, 'timestamp', phoneTime.now());
  // Violations outweigh a missing meta section: such a bundle is failed, not blocked. The limits
  // are stored in the metadata, so that a verdict can later be read against the values it was
  // reached with.
  return {
    scenarioId: scenarioId as string,
    runId,
    device: options.device || 'android-field',
    mode,
    result: violations.length > 0 ? 'failed' : untroubled,
    violations,
    artifacts,
    startedAt,
    finishedAt: phoneTime.now(),
    metadata: {
      source: 'diagnostic_bundle',
      testRunId: meta.testRunId || null,
      samplePreviewGeneratedAt: samplePreview.generatedAt || null,
      ...thresholds,
    },
  };
}
