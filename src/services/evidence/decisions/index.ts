/*
 * Sends the core's queued decision evidence to the backend and tells the core which rows it may
 * drop. A pass first checks flag, session and bridge, then lets the queue scan hand it page after
 * page. For each page it loads what the eligibility checks need, builds a plan, copies committed
 * fixes into the GPS samples, uploads in batches and returns the ids to acknowledge. The session
 * captured at the start owns the whole pass and is asserted again after waits, so that rows are
 * not sent under another one. A row whose id is not returned stays in the core.
 */
import { isAttendanceEvidenceSyncEnabled } from '@/config/featureFlags';
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveAttendanceCore } from '@/services/attendanceCore/nativeModule';
import { ensureAttendanceCaptureHistory } from '@/services/attendanceCore/sensingPrivacy';
import { syncAttendanceContinuationsBeforeEvidence } from '@/services/attendanceMode/attendanceContinuationService';
import { callAs } from '@/services/foundation/callAs';
import { resolveOutboundTimeEntryId } from '@/services/foundation/outboundIdentity';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { withTimeout } from '@/services/offlineSync/timing';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import {
  evidencePass,
  failureText,
  isSensorPrivacyHold,
  passResult,
  RAW_RETENTION_HOLD,
  SENSOR_PRIVACY_HOLD,
} from '../failures';
import {
  assertQueueOwner,
  type Delivery,
  type HandledPage,
  joinDeliveries,
  type OwnedQueue,
  readAcceptedIds,
  scanOwnedQueue,
  sendWithIsolation,
} from '../ownedQueue';
import { recordProofGap } from '../stage';
import { asRecord, inBatchesOf } from '../values';
import { mirrorNativeDecisionGpsLocationSample } from './gpsCopy';
import { type DecisionEvidenceItem, sanitizeDecisionEvidenceForServer } from './item';
import { buildDecisionEvidenceUploadPlan, type DecisionEvidenceUploadPlan } from './plan';
import { captureScopeOf, maySendRow, memberOf, momentOf, type NativeDecisionEvidenceRow } from './row';

/**
 * Also the limit for the ids accepted in one answer. Sixty items go as 25, 25 and 10.
 */
const BATCH_SIZE = 25;
/**
 * An operation beyond this limit is not in the map, and its evidence goes without the backend's
 * entry id.
 */
const MOST_KNOWN_ENTRIES = 500;
const NO_BRIDGE = 'Native decision evidence bridge unavailable';

const QUEUE: OwnedQueue = {
  kind: 'decision_evidence',
  name: 'decision_evidence',
  whenSilent: 'Attendance decision evidence sync error',
  list: (limit, request) => attendanceCoreModule.listPendingDecisionEvidence(limit, request),
  acknowledge: (ids, request) => attendanceCoreModule.ackDecisionEvidenceSync(ids, request),
  // The creation time and the id together tell rows apart that were created in the same
  // millisecond.
  keyOf: (row) => ({ at: memberOf(row, 'created_at'), id: row.evidenceId }),
  // A row that names no company or worker passes here, but maySendRow demands both, so it is not
  // sent. A row of another worker makes the scan refuse the page.
  namesOwner: (row, { companyId, workerId }) =>
    (row.company_id ?? companyId) === companyId && (row.worker_id ?? workerId) === workerId,
};

/** Sends why the core decided as it did. */
export const syncLocationDecisionEvidence = evidencePass(QUEUE.whenSilent, async (engine: OfflineSyncService) => {
  // Taken before the first wait, so that the later assertions compare with the session that began
  // the pass.
  const auth = captureCompleteSession();
  // The continuations stand first in the condition and are therefore synced even in a build that
  // sends no evidence.
  if (!(await syncAttendanceContinuationsBeforeEvidence()) || !isAttendanceEvidenceSyncEnabled()) return { synced: 0 };
  if (!auth) return passResult(0, 'decision_evidence_owner_unavailable');
  assertQueueOwner(QUEUE, auth);
  const core = resolveAttendanceCore();
  // Both calls are needed: rows that could be listed but not acknowledged would be uploaded again
  // in each pass.
  if (!core?.listPendingDecisionEvidence || !core.ackDecisionEvidenceSync) {
    const stage = 'nativeDecisionEvidence_bridge_unavailable';
    recordProofGap('decisionEvidence', stage, 'native_bridge_evidence_unavailable', NO_BRIDGE);
    return passResult(0, NO_BRIDGE);
  }
  if (attendanceCoreModule.decisionEvidenceQueueCursorVersion !== 1) {
    return passResult(0, 'decision_evidence_owned_queue_unavailable');
  }

  // Read once for the pass, at the first page that has rows, and shared by the pages after it.
  let timeEntryIds: Map<string, string> | undefined;
  return scanOwnedQueue(QUEUE, auth, async (rows) => {
    if (rows.length === 0) return { ackIds: [], errors: [] };
    timeEntryIds ??= await readTimeEntryIds(engine, auth);
    // Must come before the plan, which asks for eligibility synchronously through maySendRow and
    // cannot wait for the history.
    await ensureHistory(rows);
    assertQueueOwner(QUEUE, auth);
    return carryOut(buildDecisionEvidenceUploadPlan(rows, timeEntryIds, auth), auth);
  });
});

/** The backend's entry of each operation, as far as the ledger tells: evidence goes without it too. */
async function readTimeEntryIds(
  engine: OfflineSyncService,
  { companyId }: CompleteSession,
): Promise<Map<string, string>> {
  // Without a store, or when the read fails, the map stays empty and the pass goes on.
  const known = await engine.offlineV2Store
    ?.listDecisionEvidenceCandidates(companyId, 0, MOST_KNOWN_ENTRIES)
    .catch(() => undefined);
  const ids = new Map<string, string>();
  for (const { operationId, serverEntryId } of known ?? []) {
    const id = resolveOutboundTimeEntryId(serverEntryId);
    if (id) ids.set(operationId, id);
  }
  return ids;
}

/**
 * Asks for the start and the decisive moment of each row, because maySendRow later judges the
 * range between them.
 */
function ensureHistory(rows: readonly NativeDecisionEvidenceRow[]): Promise<void> {
  return ensureAttendanceCaptureHistory(
    rows.flatMap((row) =>
      [memberOf(row, 'started_at'), momentOf(row)].map((at) => ({ ...captureScopeOf(row), at: Number(at) })),
    ),
  );
}

async function carryOut(plan: DecisionEvidenceUploadPlan, auth: CompleteSession): Promise<HandledPage> {
  // The plan stores a source row for each item and keeps those of covered rows, so the lookup
  // holds for both.
  const rowOf = (evidenceId: string) => plan.sourceRowsByEvidenceId.get(evidenceId)!;
  for (const item of plan.evidence) {
    // The copy is made before the upload, while the row is sure to be still in the core. A failed
    // copy does not hold back the evidence.
    await mirrorNativeDecisionGpsLocationSample(rowOf(item.evidenceId), item, auth).catch(() => undefined);
    // Stands outside the catch above, which would otherwise swallow a change of owner.
    assertQueueOwner(QUEUE, auth);
  }
  const deliveries: Delivery[] = [];
  for (const batch of inBatchesOf(BATCH_SIZE, plan.evidence)) {
    deliveries.push(await uploadDecisionEvidenceBatchWithIsolation(auth, batch, rowOf));
  }
  const { acceptedIds, errors } = joinDeliveries(deliveries);
  // An accepted summary brings the rows it covers: with d accepted for a, b and c, all four are
  // acknowledged. Each row must still pass maySendRow after the upload, or it stays queued.
  const ackIds = acceptedIds
    .flatMap((id) => [id, ...(plan.coveredAckIdsByEvidenceId.get(id) ?? [])])
    .filter((id) => maySendRow(rowOf(id), auth));
  return { ackIds, errors };
}

async function uploadDecisionEvidenceBatchWithIsolation(
  auth: CompleteSession,
  batch: readonly DecisionEvidenceItem[],
  rowOf: (evidenceId: string) => NativeDecisionEvidenceRow,
): Promise<Delivery> {
  const isRetained = (item: DecisionEvidenceItem) => canUploadRawEvidence(rowOf(item.evidenceId));
  // One row past its retention holds back its whole batch, and nothing of it is acknowledged.
  if (!batch.every(isRetained)) return { acceptedIds: [], errors: [RAW_RETENTION_HOLD] };
  return sendWithIsolation(batch.map(sanitizeDecisionEvidenceForServer), {
    assertOwner: () => assertQueueOwner(QUEUE, auth),
    async send(evidence) {
      // Asked again right before each call, since a batch that failed is sent once more item by
      // item, and time has passed by then.
      if (!evidence.every(isRetained)) throw new Error(RAW_RETENTION_HOLD);
      const answer = await withTimeout(callAs(auth, 'attendanceDecisionEvidence:bulkInsert', { evidence }));
      const sentIds = evidence.map((item) => item.evidenceId);
      return readAcceptedIds(asRecord(answer)?.acceptedEvidenceIds, sentIds, BATCH_SIZE);
    },
    whenInvalid: 'Attendance decision evidence response omitted or invalid acceptedEvidenceIds',
    describe: (error) => (isSensorPrivacyHold(error) ? SENSOR_PRIVACY_HOLD : failureText(error, QUEUE.whenSilent)),
  });
}
