/*
 * Walks the outbox window from front to back, gathers neighbouring rows into runs, and pushes a
 * run of two or more with a single call. Such a run is prepared, claimed in the store, pushed, and
 * then settled from the outcomes. Two sets steer what follows: the returned ids tell which rows
 * the batches have dealt with, and drain.unsent holds rows that later visits must not overtake. A
 * batch that fails as a whole either goes back to the outbox or leaves its rows to go alone.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from '../offlineSyncService';
import { logRuntimeEvent, safeMessageOf } from '../reporting';
import type { ReceiptBatchRowOutcome } from './batchPush';
import { type Drain, mayGoOn } from './drain';
import { firstTryOf, waitsForReceiptIngest } from './failureRoutes';
import type { PreparedOfflineV2ReceiptItem } from './preparation';
import { captureReceiptEvidence, type OfflineV2PushResult } from './receiptSend';
import { settleAcceptedBatch, settleFailure } from './settlement';
import { followsUnsentVisit } from './visitOrder';

/**
 * Not below two: the push answers an empty map for fewer rows, which sendRun would take for a
 * silent server.
 */
const MIN_BATCH = 2;
const MAX_BATCH = 25;

/** Neighbouring rows that can travel together, and the place where the next run may begin. */
interface Run {
  prepared: PreparedOfflineV2ReceiptItem[];
  end: number;
}

/** Sends what can travel together. Answers the ids of those rows, whatever became of them; all others go alone. */
export async function sendInBatches(
  engine: OfflineSyncService,
  drain: Drain,
  rows: OutboxRowV2[],
): Promise<Set<string>> {
  const sent = new Set<string>();
  // Kept across runs, because a run too short for a batch moves the start by only one row and
  // reads the same rows again. With ready, stranded, alone, the first and the second run both meet
  // row 1, but it is prepared once.
  const stranded = new Set<string>();
  const { session } = drain;
  if (session.token() === null || rows.length < MIN_BATCH) return sent;

  const collectRun = async (start: number): Promise<Run> => {
    const prepared: PreparedOfflineV2ReceiptItem[] = [];
    let end = start;
    for (; end < rows.length && prepared.length < MAX_BATCH; end += 1) {
      const item = rows[end]!;
      if (stranded.has(item.outboxId)) continue;
      if (waitsForReceiptIngest(item) || followsUnsentVisit(drain.unsent, item)) break;
      // A rejected preparation counts like null, and the run ends before this row.
      const next = await engine
        .prepareOfflineV2ReceiptItem({ item, session, offlineV2Store: drain.store })
        .catch(() => null);
      if (!next) break;
      if ('stranded' in next) {
        stranded.add(item.outboxId);
        continue;
      }
      // The row is not consumed, so it can open the next run under its own company.
      if (prepared[0] && prepared[0].effectiveCompanyId !== next.effectiveCompanyId) break;
      prepared.push(next);
    }
    return { prepared, end };
  };

  for (let start = 0; start < rows.length && mayGoOn(engine, drain); ) {
    const { prepared, end } = await collectRun(start);
    const isBatch = prepared.length >= MIN_BATCH;
    if (isBatch) await sendRun(engine, drain, prepared, sent);
    // A batch moves on to where its run ended; otherwise only the first row is given up, as the
    // one after it may open a longer run. Either way start grows, so the loop ends.
    const next = isBatch ? end : start + 1;
    // Those that go alone go after all batches, and no later visit may get ahead of them.
    for (const item of rows.slice(start, next)) {
      if (!sent.has(item.outboxId)) drain.unsent.add(item);
    }
    start = next;
  }
  return sent;
}

async function sendRun(
  engine: OfflineSyncService,
  drain: Drain,
  run: PreparedOfflineV2ReceiptItem[],
  sent: Set<string>,
): Promise<void> {
  const items = run.map(({ item }) => item);
  /** Back to the outbox at once: nothing is known that speaks against another try. */
  const release = async (rows: OutboxRowV2[], errorCode: string, errorMessage: string) => {
    const nextRetryAt = phoneTime.now();
    for (const item of rows) {
      const { outboxId, operationId, entryId } = item;
      const failure = { errorCode, errorMessage, nextRetryAt, ...firstTryOf(item) };
      drain.unsent.add(item);
      await drain.store.markOutboxRetry({ outboxId, operationId, entryId, ...failure });
    }
  };

  let noted: Promise<void> | undefined;
  // One tells of a process that died meanwhile, as well as all would.
  const [first] = items;
  const checkpoint = engine.saveOfflineV2Checkpoint(first!);
  try {
    // The claim and the checkpoint run side by side, but nothing is pushed before both have
    // settled.
    const { claimed } = await drain.store.claimOutboxBatch(items).finally(() => checkpoint);
    if (!claimed) {
      await logRuntimeEvent({ event: 'offline_v2_processing_claim_lost', batchSize: items.length });
      return;
    }
    // Marked before the push: the catch below reads this to tell a claimed batch, which it has to
    // release, from one that was not claimed.
    for (const { outboxId } of items) sent.add(outboxId);
    const outcomes = await engine.pushPreparedOfflineV2ReceiptBatch({
      preparedItems: run,
      session: drain.session,
      effectiveCompanyId: run[0]!.effectiveCompanyId,
    });
    // Null and an empty map both end here. Empty means silence, so the rows stay in sent and do
    // not go alone; null takes them out again.
    if (!outcomes?.size) {
      const message = 'OfflineV2 receipt batch returned no complete result set.';
      await release(items, 'receipt_batch_no_results', message);
      if (outcomes) drain.result.errors.push(`OfflineV2 retry batch: ${message}`);
      // Only alone does each meet its own fate: in the next batch one bad row would spoil the others again.
      else for (const { outboxId } of items) sent.delete(outboxId);
      return;
    }
    const accepted = run.flatMap(({ item, operation }) => {
      const outcome = outcomes.get(item.outboxId);
      return outcome?.kind === 'accepted' ? [{ item, operation, result: outcome.result }] : [];
    });
    // Beside it: what tells of the hours doesn't keep them waiting.
    noted = captureReceiptEvidence(engine, accepted, run.length);
    await settleOutcomes(engine, drain, items, outcomes, release);
  } catch (error) {
    const errorMessage = safeMessageOf(error);
    await logRuntimeEvent({ event: 'offline_v2_receipt_batch_fallback', batchSize: run.length, errorMessage });
    // Without the claim they are still free, and go alone.
    if (!sent.has(first!.outboxId)) return;
    drain.result.errors.push(`OfflineV2 retry batch: ${errorMessage}`);
    await release(items, 'receipt_batch_failed', errorMessage);
  } finally {
    // Reached on the early returns as well, so the checkpoint is cleared and evidence that was
    // begun is waited for.
    await Promise.all([noted, engine.clearOfflineV2Checkpoint(first!.outboxId)]);
  }
}

/**
 * With three rows, one accepted, one failed and one absent from the map, the first is settled with
 * the accepted ones, the second goes through settleFailure, and the third is released for another
 * try.
 */
async function settleOutcomes(
  engine: OfflineSyncService,
  drain: Drain,
  items: OutboxRowV2[],
  outcomes: Map<string, ReceiptBatchRowOutcome>,
  release: (rows: OutboxRowV2[], errorCode: string, errorMessage: string) => Promise<void>,
): Promise<void> {
  const accepted: { item: OutboxRowV2; pushed: OfflineV2PushResult }[] = [];
  const failed: { item: OutboxRowV2; error: unknown }[] = [];
  for (const item of items) {
    const outcome = outcomes.get(item.outboxId);
    if (outcome?.kind === 'accepted') accepted.push({ item, pushed: outcome.result });
    else if (outcome) failed.push({ item, error: outcome.error });
  }
  // Rows that come back unsettled are released with the settlement's error, although the server
  // accepted them.
  const { unsettled, error } = await settleAcceptedBatch(drain, accepted);
  if (unsettled.length > 0) {
    const errorMessage = safeMessageOf(error);
    drain.result.errors.push(`OfflineV2 retry batch: ${errorMessage}`);
    await release(unsettled, 'receipt_batch_failed', errorMessage);
  }
  for (const one of failed) await settleFailure(engine, drain, one.item, one.error);
  for (const { outboxId, operationId } of items) {
    if (outcomes.has(outboxId)) await logRuntimeEvent({ event: 'retry_executed', outboxId, operationId });
  }
  await release(
    items.filter(({ outboxId }) => !outcomes.has(outboxId)),
    'receipt_batch_missing_item_result',
    'OfflineV2 receipt batch did not return a usable result for this row.',
  );
}
