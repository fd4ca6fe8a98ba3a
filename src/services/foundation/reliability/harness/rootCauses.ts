/*
 * Turns a diagnostic bundle and its evidence into a list of reasons why automatic attendance fails
 * or suffers. Four generators each look at one area of the bundle (settings and tracking, sync and
 * storage, samples and cadence, queue keys) and yield a cause for each condition met. Violated
 * invariants in the evidence are translated through a table. All of it is joined in a fixed order,
 * and repeated causes are then dropped.
 */
import { isFiniteNumber, isRecord, type PlainRecord } from '@/utils/plainData';
import {
  type CadenceThresholds,
  findDuplicateQueueKeys,
  listIn,
  numberIn,
  recordIn,
  stationaryLimitSec,
  textIn,
} from './bundleReading';
import type { FailureSeverity } from './failureTaxonomy';
import { PAYLOAD_LABEL } from './fieldEvidence';
import { type ExecutionEvidence, violationsOf } from './swarmEvidence';

/**
 * Code and details together identify a cause when repeats are removed; severity, title and
 * metadata play no part in that.
 */
export interface RootCause {
  code: string;
  severity: FailureSeverity;
  title: string;
  details: string;
  metadata?: PlainRecord;
}

/**
 * Null means the evidence held no finite number under that name, and the checks on it are then
 * skipped.
 */
export interface CadenceSummary {
  movingP50Sec: number | null;
  movingP95Sec: number | null;
  stationaryP50Sec: number | null;
  stationaryP95Sec: number | null;
  sampleCount: number | null;
}

/** Evidence carries the cadence as text only. */
export function parseCadenceFromEvidence({ artifacts }: ExecutionEvidence): CadenceSummary {
  // Stays empty when the artifact is absent, is no valid JSON or is no record, so every field then
  // reads as null.
  let cadence: PlainRecord = {};
  try {
    // Without a matching artifact this parses the text "undefined", which throws and lands in the
    // empty catch.
    const payload: unknown = JSON.parse(String(artifacts.find(({ label }) => label === PAYLOAD_LABEL)?.content));
    if (isRecord(payload)) cadence = recordIn(payload, 'cadence');
  } catch {}
  const read = (name: keyof CadenceSummary) => {
    const value = cadence[name];
    return isFiniteNumber(value) ? value : null;
  };
  return {
    movingP50Sec: read('movingP50Sec'),
    movingP95Sec: read('movingP95Sec'),
    stationaryP50Sec: read('stationaryP50Sec'),
    stationaryP95Sec: read('stationaryP95Sec'),
    sampleCount: read('sampleCount'),
  };
}

/**
 * Keyed by the code of the violated invariant. Details are left out because the violation's own
 * message fills them in.
 */
const OF_INVARIANTS: Readonly<Record<string, Omit<RootCause, 'details'>>> = {
  INV_DUPLICATE_ENTRY: {
    code: 'RC_DUPLICATE_ENTRY_INVARIANT',
    severity: 'P0',
    title: 'Invariant duplicate entry incalcat',
  },
  INV_DATA_LOSS: { code: 'RC_DATA_LOSS_INVARIANT', severity: 'P0', title: 'Invariant data loss incalcat' },
  INV_QUEUE_INTEGRITY: {
    code: 'RC_QUEUE_INTEGRITY_INVARIANT',
    severity: 'P1',
    title: 'Invariant queue integrity incalcat',
  },
  INV_SENSOR_PIPELINE_STABLE: {
    code: 'RC_SENSOR_PIPELINE_INVARIANT',
    severity: 'P1',
    title: 'Invariant sensor pipeline incalcat',
  },
  INV_GEOFENCE_TRANSITION_CORRECT: {
    code: 'RC_GEOFENCE_TRANSITION_INVARIANT',
    severity: 'P1',
    title: 'Invariant geofence transition incalcat',
  },
};

function* automationCauses(bundle: PlainRecord): Generator<RootCause> {
  const config = recordIn(bundle, 'pontajConfig');
  const automation = recordIn(bundle, 'automation');
  const provider = recordIn(automation, 'bgProviderState');
  // A missing mode is taken as manual, so a bundle without settings yields the mode cause too.
  // Case is ignored.
  const mode = typeof config.mode === 'string' ? config.mode.toLowerCase() : 'manual';
  const authority = textIn(automation, 'automationAuthority');
  if (mode !== 'full_auto') {
    yield {
      code: 'RC_MODE_NOT_FULL_AUTO',
      severity: 'P1',
      title: 'Mode pontaj non-full-auto',
      details: `Mode curent: ${mode}. Pentru check-in/out automat trebuie full_auto.`,
      metadata: { mode },
    };
  }
  // Only an explicit false counts; a bundle that lacks the setting raises nothing.
  if (config.geofenceEnabled === false) {
    yield {
      code: 'RC_GEOFENCE_DISABLED',
      severity: 'P1',
      title: 'Geofence dezactivat',
      details: 'geofenceEnabled=false blocheaza fluxul automat de check-in/out.',
    };
  }
  // An empty authority is passed over: only a value that is present and not on the list is
  // reported.
  if (authority && !['seamless', 'pontaj_mode'].includes(authority)) {
    yield {
      code: 'RC_AUTOMATION_AUTHORITY_UNKNOWN',
      severity: 'P2',
      title: 'Automation authority necunoscut',
      details: `Valoare neasteptata: ${authority}.`,
    };
  }
  // Asked only in full_auto, so in another mode the stopped tracking is not reported beside the
  // mode cause.
  if (mode === 'full_auto' && provider.isTracking === false) {
    yield {
      code: 'RC_BG_PROVIDER_NOT_TRACKING',
      severity: 'P1',
      title: 'Tracking de background inactiv',
      details: 'Provider-ul de locatie raporteaza isTracking=false in full_auto.',
      metadata: { provider: provider.provider || null },
    };
  }
}

function* storageCauses(bundle: PlainRecord): Generator<RootCause> {
  const status = recordIn(recordIn(bundle, 'sync'), 'status');
  const failed = numberIn(status, 'failedCount');
  const critical = numberIn(status, 'criticalPendingCount');
  const budget = recordIn(status, 'offlineCapacityBudget');
  const level = textIn(budget, 'warningLevel').toLowerCase();
  const health = recordIn(recordIn(bundle, 'automation'), 'sampleStoreHealth');
  const writeFailures = numberIn(health, 'sqliteWriteFailures');
  const pendingBackfill = numberIn(recordIn(health, 'shadow'), 'pendingBackfill');
  if (failed > 0 || critical > 0) {
    yield {
      code: 'RC_SYNC_BACKLOG_OR_FAILURE',
      severity: failed > 0 && critical > 0 ? 'P1' : 'P2',
      title: 'Sync degradat',
      details: `failedCount=${failed}, criticalPending=${critical}.`,
      metadata: { lastError: status.lastError || null },
    };
  }
  // Shared by the two capacity causes below. They test one level for two different values, so at
  // most one of them is yielded.
  const metadata = { warningCodes: listIn(budget, 'warningCodes') };
  if (level === 'critical') {
    const details = 'Coada offline a depasit pragurile critice.';
    yield {
      code: 'RC_OFFLINE_CAPACITY_CRITICAL',
      severity: 'P1',
      title: 'Offline capacity critic',
      details,
      metadata,
    };
  }
  if (level === 'warning') {
    const details = 'Coada offline este aproape de limite.';
    yield {
      code: 'RC_OFFLINE_CAPACITY_WARNING',
      severity: 'P2',
      title: 'Offline capacity warning',
      details,
      metadata,
    };
  }
  if (writeFailures > 0 || pendingBackfill > 0) {
    yield {
      code: 'RC_SAMPLE_STORE_RECOVERY_PRESSURE',
      severity: writeFailures > 0 ? 'P1' : 'P2',
      title: 'Sample store in recuperare',
      details: `sqliteWriteFailures=${writeFailures}, pendingBackfill=${pendingBackfill}.`,
    };
  }
}

function* sampleCauses(
  bundle: PlainRecord,
  evidence: ExecutionEvidence,
  thresholds: CadenceThresholds,
): Generator<RootCause> {
  const sampleCount = listIn(recordIn(bundle, 'samplePreview'), 'recentWorkerSamples').length;
  const cadence = parseCadenceFromEvidence(evidence);
  const metadata = { ...cadence };
  const { movingP50Sec, movingP95Sec, stationaryP95Sec } = cadence;
  const { movingMaxGapSec, movingTargetIntervalSec } = thresholds;
  // Derived from the same thresholds as the moving limits, and used both for the check and in its
  // text, so the two cannot drift apart.
  const limit = stationaryLimitSec(thresholds);
  if (sampleCount < 3) {
    yield {
      code: 'RC_INSUFFICIENT_FIELD_SAMPLES',
      severity: 'P2',
      title: 'Prea putine sample-uri recente',
      details: `recentWorkerSamples=${sampleCount}.`,
    };
  }
  // The two moving checks exclude each other, the graver first. With a maximum gap of 30 and a
  // target of 10, a p95 of 45 is too sparse whatever the p50; a p95 of 25 with a p50 of 22 is
  // merely above target, since 22 > 20. A value exactly on a limit passes.
  if (movingP95Sec !== null && movingP95Sec > movingMaxGapSec) {
    yield {
      code: 'RC_MOVING_CADENCE_TOO_SPARSE',
      severity: 'P1',
      title: 'Cadence moving prea rar',
      details: `moving p95=${movingP95Sec.toFixed(1)}s, max=${movingMaxGapSec}s.`,
      metadata,
    };
  } else if (movingP50Sec !== null && movingP50Sec > 2 * movingTargetIntervalSec) {
    yield {
      code: 'RC_MOVING_CADENCE_ABOVE_TARGET',
      severity: 'P2',
      title: 'Cadence moving peste target',
      details: `moving p50=${movingP50Sec.toFixed(1)}s, target=${movingTargetIntervalSec}s.`,
      metadata,
    };
  }
  if (stationaryP95Sec !== null && stationaryP95Sec > limit) {
    yield {
      code: 'RC_STATIONARY_CADENCE_TOO_SPARSE',
      severity: 'P2',
      title: 'Cadence stationary prea rar',
      details: `stationary p95=${stationaryP95Sec.toFixed(1)}s, expected<=${limit.toFixed(1)}s.`,
      metadata,
    };
  }
}

function* replayCauses(bundle: PlainRecord): Generator<RootCause> {
  const items = listIn(recordIn(recordIn(bundle, 'sync'), 'queue'), 'items');
  // One cause covers all the duplicates. The details give the full number while the metadata keeps
  // the first 20 keys, so 25 duplicates read as 25 with 20 listed.
  const keys = findDuplicateQueueKeys(items, (text) => text);
  if (keys.length === 0) return;
  yield {
    code: 'RC_QUEUE_DUPLICATE_REPLAY_KEYS',
    severity: 'P1',
    title: 'Chei duplicate in queue',
    details: `Gasite ${keys.length} chei duplicate de replay/idempotency.`,
    metadata: { keys: keys.slice(0, 20) },
  };
}

/** What keeps automatic attendance from working on this phone, or makes it worse. */
export function inferRootCausesFromBundle(
  bundle: PlainRecord,
  evidence: ExecutionEvidence,
  thresholds: CadenceThresholds,
): RootCause[] {
  // Spreading runs each generator to its end. The order matters below, where the first of two
  // equal causes is the one kept.
  const causes = [
    ...automationCauses(bundle),
    ...storageCauses(bundle),
    ...sampleCauses(bundle, evidence, thresholds),
    ...replayCauses(bundle),
    ...violationsOf(evidence).flatMap(({ code, message }) => {
      // A violation whose code is not in the table adds no cause.
      const cause = OF_INVARIANTS[code];
      return cause ? [{ ...cause, details: message }] : [];
    }),
  ];
  // The same code with different details stays twice, for instance two violations of one invariant
  // with different messages.
  const seen = new Set<string>();
  return causes.filter(({ code, details }) => {
    const text = `${code} ${details}`;
    // Set.add returns the set, which is truthy, so a text met for the first time is recorded and
    // kept in one step.
    return !seen.has(text) && seen.add(text);
  });
}
