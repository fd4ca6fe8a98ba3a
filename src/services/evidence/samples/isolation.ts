/*
 * Sends samples in batches and decides what a failure means for the rows in it. A queue of batches
 * is worked from the front; each failure is turned into a route that ends the pass, splits the
 * batch, gives its rows up or holds them. Split parts return to the front, so items are finished
 * in their original order and a simple count marks how far the pass has come. The caller's
 * callbacks store the results, and the pass guards the owner.
 */
import {
  extractSampleRejectVerdict,
  type SampleRejectVerdict,
} from '@/services/attendanceCore/payloads/sampleRejectVerdict';
import { isSessionError } from '@/services/foundation/callFailure';
import { EvidencePassStopped } from '@/services/offlineSync/errors';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { safeMessageOf } from '@/services/offlineSync/reporting';
import { errorText } from '@/utils/errorText';
import {
  findFinalRefusal,
  isSensorPrivacyHold,
  isTypedSensorPrivacyHold,
  localAckFailure,
  noteStrandedBatch,
  SENSOR_PRIVACY_HOLD,
} from '../failures';
import { type EvidenceSendPass, stopOr } from '../sendPass';
import { inBatchesOf } from '../values';
import {
  clampBatchSize,
  extractSampleBatchLimit,
  isPartialSampleReceiptError,
  isSampleValidationIsolationError,
  isTransientSampleSyncError,
  type SampleChannel,
} from './answers';

export interface IsolationOptions<Row> {
  channel: SampleChannel;
  pass: EvidenceSendPass;
  items: readonly Row[];
  initialBatchSize: number;
  /** Resolves only when the receipt covers every row. */
  sendBatch(rows: Row[]): Promise<void>;
  markBatchSynced(rows: Row[]): Promise<void>;
  markSingleDeadLetter(row: Row, reason: string): Promise<void>;
  /** The first so many items are finished with. */
  onExaminedPrefix(count: number): void;
}

export interface IsolationResult {
  synced: number;
  /** Rows given up on. */
  failed: number;
  fatalError?: string;
}

/**
 * An end stops the whole pass and leaves the remaining rows for later. A hold first breaks a batch
 * into single rows, then passes over the row that is held.
 */
type Route<Row> =
  | { to: 'end'; reason: string; isSessionError?: true }
  | { to: 'hold' }
  | { to: 'split'; parts: Row[][] }
  | { to: 'give up'; reason: string; refusal?: SampleRejectVerdict };

const BATCH_SIZES: Record<string, number | undefined> = { wifi: 100, cellular: 70 };
const PHASE_FACTORS: Record<string, number | undefined> = { backlog: 1, transition: 0.8 };

export function getDynamicSampleBatchSize(
  { lastNetworkClass, syncPhase }: Pick<OfflineSyncService, 'lastNetworkClass' | 'syncPhase'>,
  pendingCount: number,
): number {
  // On cellular in transition with 250 pending: 70 × 0.8 = 56, plus 10 makes 66. Wifi in backlog
  // with 450 gives 115, clamped to 100. An unlisted network and phase start from 50 × 0.65,
  // rounded to 33.
  const bonus = pendingCount >= 400 ? 15 : pendingCount >= 200 ? 10 : 0;
  return clampBatchSize(Math.round((BATCH_SIZES[lastNetworkClass] ?? 50) * (PHASE_FACTORS[syncPhase] ?? 0.65)) + bonus);
}

/** What becomes of a batch that failed. The order decides between waiting and giving up. */
function routeFailure<Row>(error: unknown, batch: Row[]): Route<Row> {
  const message = errorText(error);
  const reason = safeMessageOf(message);
  // A batch of 5 splits into 2 and 3. For a single row this is 0 and the first part would be
  // empty, so halves must not be returned for one.
  const half = Math.floor(batch.length / 2);
  const halves: Route<Row> = { to: 'split', parts: [batch.slice(0, half), batch.slice(half)] };
  const isSingle = batch.length === 1;

  if (error instanceof EvidencePassStopped) return { to: 'end', reason: error.reason };
  if (isTypedSensorPrivacyHold(error)) return { to: 'hold' };
  if (isSensorPrivacyHold(error)) return { to: 'end', reason: SENSOR_PRIVACY_HOLD };
  const refusal = findFinalRefusal(error);
  // A single row that is still too large cannot be split further, so it falls through to the next
  // line and is given up.
  if (refusal?.code === 'batch_too_large' && !isSingle) return halves;
  if (refusal) return { to: 'give up', reason: [refusal.code, refusal.sessionCode].filter(Boolean).join(':'), refusal };
  // Only this route carries the session flag, which makes the loop report the sign-in problem
  // before it ends.
  if (isSessionError(message) || extractSampleRejectVerdict(error).code === 'invalid_session') {
    return { to: 'end', reason, isSessionError: true };
  }
  if (isPartialSampleReceiptError(message)) return { to: 'end', reason };
  // Before the passing failures: such a message repeats the arguments, in which a "500" means nothing.
  if (isSampleValidationIsolationError(message)) {
    if (isSingle) return { to: 'give up', reason };
    // A stated limit is used when it is below the batch size: 70 rows with a limit of 50 become 50
    // and 20. If the limit is 50 and the batch has 40, repeating it would change nothing, so it is
    // cut into parts of 20. The parts are thus smaller each time, and the splitting comes to an
    // end.
    const limit = extractSampleBatchLimit(message) ?? batch.length;
    return { to: 'split', parts: inBatchesOf(limit < batch.length ? limit : half, batch) };
  }
  if (isTransientSampleSyncError(message)) return { to: 'end', reason };
  return isSingle ? { to: 'give up', reason } : halves;
}

/** Sends in batches, and splits a refused one until its bad rows stand alone. */
export async function syncSamplesWithIsolation<Row>(
  engine: OfflineSyncService,
  options: IsolationOptions<Row>,
): Promise<IsolationResult> {
  const { channel, pass } = options;
  const batches = inBatchesOf(pass.isolateSingles ? 1 : clampBatchSize(options.initialBatchSize), options.items);
  const counts = { synced: 0, failed: 0 };
  // Copies the counts at the moment of ending, so rows already synced or given up on are still
  // reported.
  const end = (fatalError: string) => ({ ...counts, fatalError });
  let examined = 0;
  let hasHeld = false;
  // Works as a prefix count because batches are finished strictly from the front. A change of
  // owner throws before the lane is moved.
  const finish = (rows: Row[]) => {
    pass.assertCurrent();
    examined += rows.length;
    options.onExaminedPrefix(examined);
  };

  for (let batch = batches.shift(); batch; batch = batches.shift()) {
    const route = await send(options, batch);
    const batchSize = batch.length;
    if (!route) {
      // The backend already has these rows, so a failure here is a local one and gets its own
      // message. The pass stops without counting rows whose mark failed or moving the lane past
      // them.
      try {
        pass.assertCurrent();
        await options.markBatchSynced(batch);
        pass.assertCurrent();
        counts.synced += batchSize;
        finish(batch);
      } catch (error) {
        return end(localAckFailure(error));
      }
    } else if (route.to === 'end') {
      if (route.isSessionError) {
        await engine.captureAuthTransition('session_error_sample_sync', { channel, batchSize }, pass.auth);
        engine.notifySessionError(pass.auth);
      }
      return end(route.reason);
    } else if (route.to === 'split') {
      // Back to the front and in order; placed at the end, later rows would be finished first and
      // the examined count would cover rows still waiting.
      batches.unshift(...route.parts);
    } else if (route.to === 'give up') {
      // A final refusal can give up a whole batch, not just a single row. A rejection from this
      // callback is not caught here and leaves the function, with the batch neither counted nor
      // passed over.
      for (const row of batch) await options.markSingleDeadLetter(row, route.reason);
      counts.failed += batchSize;
      finish(batch);
      if (route.refusal) await noteStrandedBatch(engine, channel, route.refusal, batchSize);
    } else if (batchSize > 1) {
      pass.noteBatchHold();
      batches.unshift(...inBatchesOf(1, batch));
    } else {
      // The held row is neither synced nor failed, and the rows after it still get their turn. Of
      // three rows with the middle one held, the result is 2 synced, 0 failed and the hold as
      // fatalError.
      hasHeld = true;
      finish(batch);
    }
  }
  return hasHeld ? end(SENSOR_PRIVACY_HOLD) : counts;
}

/** Null when the batch arrived. */
async function send<Row>({ pass, sendBatch }: IsolationOptions<Row>, batch: Row[]): Promise<Route<Row> | null> {
  try {
    // Stands inside the try so that a lost owner becomes a route like any other failure, before
    // anything is sent.
    pass.assertCurrent();
    await sendBatch(batch);
    return null;
  } catch (error) {
    return routeFailure(stopOr(pass, error), batch);
  }
}
