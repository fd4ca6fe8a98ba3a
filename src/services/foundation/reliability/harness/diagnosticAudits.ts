/*
 * Turns exported bundles into a report on many phones and a narrower one on a single worker. Each
 * bundle is judged into evidence, and bundle and evidence together yield the root causes that the
 * histogram and severity counts are made from. The worker report runs that whole audit first, then
 * filters its entries and goes back to the bundles for what the phones measured. Bundles, evidence
 * and entries are tied together by position, so they must keep the same order.
 */
import { isFiniteNumber, isRecord, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { type CadenceOptions, listIn, numberIn, recordIn, resolveThresholds, textIn } from './bundleReading';
import type { FailureSeverity } from './failureTaxonomy';
import { buildFieldExecutionEvidenceFromDiagnosticBundle } from './fieldEvidence';
import { mean, roundTo } from './numbers';
import { inferRootCausesFromBundle, parseCadenceFromEvidence, type RootCause } from './rootCauses';
import type { ExecutionEvidence } from './swarmEvidence';
import { buildSwarmTriageReport, severityRank } from './swarmTriage';

/**
 * The cadence limits travel in the same object as the labels of the report. An empty string for a
 * label counts as not given.
 */
export interface SwarmDiagnosticAuditOptions extends CadenceOptions {
  scenarioId?: string;
  scenarioCategory?: string;
  devicePrefix?: string;
}

export interface WorkerDiagnosticAuditOptions extends SwarmDiagnosticAuditOptions {
  /** Bundles carry a worker's id masked. */
  workerId?: string;
}

/**
 * The first part matches families of codes by their beginning, the second one exact code.
 * RC_MODE_NOT_FULL_AUTO is therefore a blocker and RC_INSUFFICIENT_FIELD_SAMPLES is not. A new
 * code joins the blockers by its prefix alone.
 */
const BLOCKER = /^RC_(MODE|GEOFENCE|BG_PROVIDER|SYNC|QUEUE|MOVING_CADENCE)_|^RC_STATIONARY_CADENCE_TOO_SPARSE$/;
const MASK = '***';

const toBundle = (value: unknown): PlainRecord => (isRecord(value) ? value : {});
const uniqueSorted = (texts: readonly string[]) => [...new Set(texts)].sort();
/**
 * Gives 1, -1 or 0 by plain string comparison, so the order does not depend on the locale of the
 * machine.
 */
const byCode = ({ code: one }: RootCause, { code: other }: RootCause) => Number(one > other) - Number(one < other);

/** Which phones automatic attendance fails on, and why. */
export function buildSwarmDiagnosticAuditReport(
  bundles: readonly unknown[],
  options: SwarmDiagnosticAuditOptions = {},
) {
  const scenarioId = options.scenarioId || 'SENS-002';
  const devicePrefix = options.devicePrefix || 'android-field';
  // Resolved once, so that the evidence and the root causes are judged by the same limits.
  const thresholds = resolveThresholds(options);
  // One time for the whole audit: run ids differ by their number alone, as in audit_1 and audit_2
  // before the same time.
  const generatedAt = phoneTime.now();
  const evidence = bundles.map((bundle, index) =>
    buildFieldExecutionEvidenceFromDiagnosticBundle({
      bundle,
      scenarioId,
      runId: `audit_${index + 1}_${generatedAt}`,
      device: `${devicePrefix}-${index + 1}`,
      ...thresholds,
    }),
  );
  // The index counts from 0, while run ids and device names count from 1. It must stay the
  // position in `bundles`, since the worker audit finds the bundle and its evidence by it.
  const entries = evidence.map((record, index) => {
    const bundle = toBundle(bundles[index]);
    return {
      index,
      testRunId: textIn(recordIn(bundle, 'meta'), 'testRunId') || null,
      workerId: textIn(recordIn(bundle, 'auth'), 'workerId') || null,
      scenarioId: record.scenarioId,
      mode: record.mode,
      result: record.result,
      violationCodes: uniqueSorted(record.violations.map(({ code }) => code)),
      rootCauses: inferRootCausesFromBundle(bundle, record, thresholds).sort(
        (one, other) => severityRank(one.severity) - severityRank(other.severity) || byCode(one, other),
      ),
    };
  });

  // Counts causes, not bundles: a code that were inferred twice for one bundle would add 2.
  const rootCauseHistogram: Record<string, number> = {};
  for (const { code } of entries.flatMap(({ rootCauses }) => rootCauses)) {
    rootCauseHistogram[code] = (rootCauseHistogram[code] ?? 0) + 1;
  }
  // A bundle counts once for each severity found among its causes, so one with a P1 and a P2 cause
  // adds to both numbers and the three need not add up to the total. Failed and passed need not
  // either, as a bundle can also be blocked.
  const withCause = (severity: FailureSeverity) =>
    entries.filter(({ rootCauses }) => rootCauses.some((cause) => cause.severity === severity)).length;
  return {
    generatedAt,
    scenarioId,
    scenarioCategory: options.scenarioCategory || 'SENS',
    entries,
    evidence,
    triage: buildSwarmTriageReport(evidence),
    summary: {
      totalBundles: entries.length,
      failedBundles: entries.filter(({ result }) => result === 'failed').length,
      passedBundles: entries.filter(({ result }) => result === 'passed').length,
      p0Bundles: withCause('P0'),
      p1Bundles: withCause('P1'),
      p2Bundles: withCause('P2'),
      rootCauseHistogram,
    },
  };
}

/** A full id finds the bundles that carry it masked as its first character, the mask and its last two. */
function matchesWorkerFilter(masked: string | null, filter: string): boolean {
  const [candidate, wanted] = [(masked ?? '').trim().toLowerCase(), filter.trim().toLowerCase()];
  if (!candidate || !wanted) return false;
  // Covers ids that are not masked, and a filter that is itself written with the mask. Part of an
  // id is enough.
  if (candidate.includes(wanted)) return true;
  const at = candidate.indexOf(MASK);
  if (at < 0) return false;
  // For a***34 the mask is at 1, which leaves the prefix a and the suffix 34.
  const [prefix, suffix] = [candidate.slice(0, at), candidate.slice(at + MASK.length)];
  // At least one visible end is required: each text starts and ends with the empty string, so a
  // bare mask would otherwise belong to whichever worker is asked for.
  return !!(prefix || suffix) && wanted.startsWith(prefix) && wanted.endsWith(suffix);
}

/**
 * Taken from the report itself, so a field added to the entries is known here without a second
 * declaration.
 */
type AuditEntry = ReturnType<typeof buildSwarmDiagnosticAuditReport>['entries'][number];

/**
 * Flattens one bundle into a row of the worker report. A flag that is not a boolean becomes null
 * rather than false, which keeps "not said" apart from "off".
 */
function describeRun(entry: AuditEntry, bundle: PlainRecord, evidence: ExecutionEvidence) {
  const { geofenceEnabled } = recordIn(bundle, 'pontajConfig');
  const automation = recordIn(bundle, 'automation');
  const { isTracking } = recordIn(automation, 'bgProviderState');
  const sync = recordIn(bundle, 'sync');
  const status = recordIn(sync, 'status');
  // A list of items outweighs totalCount even when it is empty: the depth is then 0, whatever the
  // total says.
  const queue = recordIn(sync, 'queue');
  const samplePreview = recordIn(bundle, 'samplePreview');
  // Entries that are no records go first, because the counts below destructure each sample and
  // would throw on null.
  const samples = listIn(samplePreview, 'recentWorkerSamples').filter(isRecord);
  // The cadence is taken from the evidence instead of being measured again, so the row agrees with
  // the verdict. sampleCount is split off because it falls back to 0, while the percentiles may
  // stay null.
  const { sampleCount, ...cadence } = parseCadenceFromEvidence(evidence);
  return {
    index: entry.index,
    testRunId: entry.testRunId,
    workerId: entry.workerId,
    mode: entry.mode,
    geofenceEnabled: typeof geofenceEnabled === 'boolean' ? geofenceEnabled : null,
    automationAuthority: typeof automation.automationAuthority === 'string' ? automation.automationAuthority : null,
    bgTrackingEnabled: typeof isTracking === 'boolean' ? isTracking : null,
    ...cadence,
    queueDepth: Array.isArray(queue.items) ? queue.items.length : numberIn(queue, 'totalCount'),
    failedCount: numberIn(status, 'failedCount'),
    criticalPendingCount: numberIn(status, 'criticalPendingCount'),
    unsyncedLocationCount: listIn(samplePreview, 'unsyncedLocation').length,
    unsyncedActivityCount: listIn(samplePreview, 'unsyncedActivity').length,
    sampleCount: sampleCount ?? 0,
    samplesWithSteps: samples.filter((sample) => numberIn(sample, 'stepsSinceLast') > 0).length,
    samplesWithPressure: samples.filter(({ pressureHpa }) => isFiniteNumber(pressureHpa)).length,
    gpslessSamples: samples.filter(({ hasGps }) => hasGps === false).length,
    rootCauseCodes: uniqueSorted(entry.rootCauses.map(({ code }) => code)),
    result: entry.result,
  };
}

/** The most frequent, and of several the one that came first. */
function dominantToken(values: readonly string[]): string {
  // A Map keeps the order of insertion and the comparison is strict, so a tie stays with the
  // earlier value: manual, full_auto, full_auto, manual gives manual. The starting pair with count
  // 0 answers for an empty list and loses to any real value.
  const counts = new Map<string, number>();
  for (const value of values) counts.set(value || 'unknown', (counts.get(value || 'unknown') ?? 0) + 1);
  return [...counts].reduce((best, next) => (next[1] > best[1] ? next : best), ['unknown', 0] as const)[0];
}

/**
 * An empty whole gives 0 instead of NaN; 1 of 3 gives 0.333.
 */
const toRatio = (part: number, whole: number) => (whole <= 0 ? 0 : roundTo(part / whole, 3));

/**
 * Nulls are left out of the divisor as well: 10, null and 20 average 15. With no number left the
 * answer is null, which the caller turns into 0 for queue figures but keeps for cadence.
 */
function average(values: readonly (number | null)[]): number | null {
  const value = mean(values.filter(isFiniteNumber));
  return value === null ? null : roundTo(value, 2);
}

/** The same for one worker, with what his phone measured. */
export function buildWorkerDiagnosticAuditReport(
  bundles: readonly unknown[],
  options: WorkerDiagnosticAuditOptions = {},
) {
  // An empty id means no filter, and the report then covers all bundles.
  const workerFilter = options.workerId || null;
  // Audits the bundles of the other workers too. The nested report and its summary therefore
  // describe the whole input, while `runs` and the outer summary describe the filtered part.
  const diagnosticAudit = buildSwarmDiagnosticAuditReport(bundles, options);
  // After filtering, a position in the list is no longer a position in `bundles`: if entries 0 and
  // 2 remain, the second must still read bundle 2, hence entry.index.
  const runs = diagnosticAudit.entries
    .filter(({ workerId }) => !workerFilter || matchesWorkerFilter(workerId, workerFilter))
    .map((entry) => describeRun(entry, toBundle(bundles[entry.index]), diagnosticAudit.evidence[entry.index]!));
  const sum = (read: (run: (typeof runs)[number]) => number) => runs.reduce((total, run) => total + read(run), 0);
  // One run that answers is enough to give a ratio, and silent runs then count as not tracked. No
  // runs at all also count as known, which gives 0.
  const isTrackingKnown = runs.length === 0 || runs.some(({ bgTrackingEnabled }) => bgTrackingEnabled !== null);
  return {
    generatedAt: phoneTime.now(),
    scenarioId: diagnosticAudit.scenarioId,
    scenarioCategory: diagnosticAudit.scenarioCategory,
    workerFilter,
    runs,
    summary: {
      totalRuns: runs.length,
      failedRuns: runs.filter(({ result }) => result === 'failed').length,
      dominantMode: dominantToken(runs.map(({ mode }) => mode)),
      geofenceEnabledRatio: toRatio(
        sum(({ geofenceEnabled }) => Number(geofenceEnabled === true)),
        runs.length,
      ),
      // Null where no bundle says whether the phone was followed in the background.
      bgTrackingEnabledRatio: isTrackingKnown
        ? toRatio(
            sum(({ bgTrackingEnabled }) => Number(bgTrackingEnabled === true)),
            runs.length,
          )
        : null,
      avgMovingP50Sec: average(runs.map(({ movingP50Sec }) => movingP50Sec)),
      avgMovingP95Sec: average(runs.map(({ movingP95Sec }) => movingP95Sec)),
      avgStationaryP95Sec: average(runs.map(({ stationaryP95Sec }) => stationaryP95Sec)),
      avgQueueDepth: average(runs.map(({ queueDepth }) => queueDepth)) ?? 0,
      avgCriticalPendingCount: average(runs.map(({ criticalPendingCount }) => criticalPendingCount)) ?? 0,
      totalGpslessSamples: sum(({ gpslessSamples }) => gpslessSamples),
      totalSamplesWithSteps: sum(({ samplesWithSteps }) => samplesWithSteps),
      totalSamplesWithPressure: sum(({ samplesWithPressure }) => samplesWithPressure),
      likelyAutoCheckinBlockers: uniqueSorted(runs.flatMap(({ rootCauseCodes }) => rootCauseCodes)).filter((code) =>
        BLOCKER.test(code),
      ),
    },
    diagnosticAudit,
  };
}
