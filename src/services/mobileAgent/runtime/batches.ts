import type { FailureReport, MobileAgentReceipt, StateAfterFailure } from '@/database/mobileAgentV1';
import { wasJudged, wasUnheard } from '@/services/foundation/callFailure';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { errorText } from '@/utils/errorText';
import { officeTime } from '@/utils/time';
import { receiptRetryDelayMs } from '../retryDelays';
import type { DeliveryFailure, MobileAgentRejection } from './transport';

export interface BatchOutcome {
  claimed: number;
  sent: number;
  retrying: number;
  deadLetter: number;
  /** Why the batch, or a part of it, went wrong as a whole. */
  problem: string | null;
}

export const emptyOutcome = (claimed = 0): BatchOutcome => ({
  claimed,
  sent: 0,
  retrying: 0,
  deadLetter: 0,
  problem: null,
});

export const countOf = (state: StateAfterFailure) => (state === 'retry_waiting' ? 'retrying' : 'deadLetter');

type Tried = Pick<MobileAgentReceipt, 'attemptCount'>;

export interface FailedRow<Row> {
  row: Row;
  failure: DeliveryFailure;
}

/** How the rows of one outbox reach the server. */
interface Road<Row, Answer> {
  owner: string;
  claim(): Promise<Row[]>;
  send(rows: Row[]): Promise<Answer>;
  /** Settles the rows that the server has judged, and answers the others. */
  settle(rows: Row[], answer: Answer, outcome: BatchOutcome): Promise<FailedRow<Row>[]>;
  markFailed(row: Row, report: FailureReport): Promise<StateAfterFailure>;
  transportFailureCode: string;
}

/** Sends one batch and settles each of its rows. Rejects only when the store does. */
export async function drainOnce<Row extends Tried, Answer>(road: Road<Row, Answer>): Promise<BatchOutcome> {
  // A claim spends one of a row's few attempts: a day without a network must not use them up.
  const rows = (await phoneIsOnline()) ? await road.claim() : [];
  const outcome = emptyOutcome(rows.length);
  if (rows.length === 0) return outcome;
  const failed = await deliver(road, rows, outcome);
  // Only now is it known whether the server has taken others.
  for (const { row, failure } of failed) {
    const state = await road.markFailed(row, failureReport(road.owner, row, failure, outcome.sent > 0));
    outcome[countOf(state)] += 1;
  }
  return outcome;
}

/** The server may fail on a batch for one of its rows: then each goes alone, and none waits for the bad one. */
async function deliver<Row, Answer>(
  road: Road<Row, Answer>,
  rows: Row[],
  outcome: BatchOutcome,
): Promise<FailedRow<Row>[]> {
  let answer: Answer;
  try {
    answer = await road.send(rows);
  } catch (error) {
    const isUnheard = wasUnheard(error);
    if (rows.length > 1 && !isUnheard) return deliverEachAlone(road, rows, outcome);
    const message = errorText(error);
    outcome.problem ??= message;
    const failure = { code: road.transportFailureCode, message, retryable: true, isUnheard };
    return rows.map((row) => ({ row, failure: { ...failure, isUnjudged: !wasJudged(error) } }));
  }
  return road.settle(rows, answer, outcome);
}

async function deliverEachAlone<Row, Answer>(
  road: Road<Row, Answer>,
  rows: Row[],
  outcome: BatchOutcome,
): Promise<FailedRow<Row>[]> {
  const failed: FailedRow<Row>[] = [];
  for (const row of rows) {
    const lost = failed.find(({ failure }) => failure.isUnheard);
    failed.push(...(lost ? [{ ...lost, row }] : await deliver(road, [row], outcome)));
  }
  return failed;
}

/** A server that takes nothing has troubles of its own: what it failed on without a word counts only beside others. */
function failureReport(
  owner: string,
  { attemptCount }: Tried,
  { code: errorCode, message: errorMessage, retryable, ...failure }: DeliveryFailure,
  othersGotThrough: boolean,
): FailureReport {
  const isUnheard = failure.isUnheard || (failure.isUnjudged && !othersGotThrough);
  const now = officeTime.now();
  const nextRetryAt = isUnheard ? now : now + receiptRetryDelayMs(attemptCount);
  return { owner, errorCode, errorMessage, retryable, isUnheard, now, nextRetryAt };
}

/** An outbox whose rows the server accepts or rejects by their id. */
export interface AcknowledgedOutbox<Id extends string, Row> {
  id: Id;
  owner: string;
  claim(): Promise<Row[]>;
  send(rows: Row[]): Promise<{ accepted: string[]; rejected: MobileAgentRejection<Id>[] }>;
  markDone(id: string): Promise<unknown>;
  markFailed(id: string, report: FailureReport): Promise<StateAfterFailure>;
  transportFailureCode: string;
  /** For a row of which the answer says nothing. */
  unacknowledged: Omit<DeliveryFailure, 'retryable'>;
}

export function sendBatch<Id extends string, Row extends Record<Id, string> & Tried>(
  outbox: AcknowledgedOutbox<Id, Row>,
): Promise<BatchOutcome> {
  const idOf = (row: Row): string => row[outbox.id];
  return drainOnce({
    ...outbox,
    async settle(rows, { accepted, rejected }, outcome) {
      const failed: FailedRow<Row>[] = [];
      for (const row of rows) {
        if (accepted.includes(idOf(row))) {
          await outbox.markDone(idOf(row));
          outcome.sent += 1;
        } else {
          const refusal = rejected.find((one) => one[outbox.id] === idOf(row));
          failed.push({ row, failure: refusal ?? { ...outbox.unacknowledged, retryable: true } });
        }
      }
      return failed;
    },
    markFailed: (row, report) => outbox.markFailed(idOf(row), report),
  });
}
