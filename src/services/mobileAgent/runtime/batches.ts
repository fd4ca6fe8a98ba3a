import type { FailureReport, StateAfterFailure } from '@/database/mobileAgentV1';
import { wasUnheard } from '@/services/foundation/callFailure';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { errorText } from '@/utils/errorText';
import { officeTime } from '@/utils/time';
import { receiptRetryDelayMs } from '../retryDelays';
import type { DeliveryFailure, MobileAgentRejection } from './transport';

/** A claim spends one of a row's few attempts: a day without a network must not use them up. */
export async function claimWhenOnline<Row>(claim: () => Promise<Row[]>): Promise<Row[]> {
  return (await phoneIsOnline()) ? claim() : [];
}

export function failureReport(owner: string, attemptCount: number, failure: DeliveryFailure): FailureReport {
  const { code: errorCode, message: errorMessage, retryable, isUnheard } = failure;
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

/** Sends one batch and settles each of its rows. Rejects only when the store does. */
export async function sendBatch<Id extends string, Row extends Record<Id, string> & { attemptCount: number }>(
  outbox: AcknowledgedOutbox<Id, Row>,
): Promise<BatchOutcome> {
  const rows = await claimWhenOnline(outbox.claim);
  const outcome = emptyOutcome(rows.length);
  if (rows.length === 0) return outcome;

  let otherwise: Omit<DeliveryFailure, 'retryable'> = outbox.unacknowledged;
  let answer: Awaited<ReturnType<typeof outbox.send>> = { accepted: [], rejected: [] };
  try {
    answer = await outbox.send(rows);
  } catch (error) {
    outcome.problem = errorText(error);
    otherwise = { code: outbox.transportFailureCode, message: outcome.problem, isUnheard: wasUnheard(error) };
  }
  for (const row of rows) {
    const id: string = row[outbox.id];
    if (answer.accepted.includes(id)) {
      await outbox.markDone(id);
      outcome.sent += 1;
    } else {
      const failure = answer.rejected.find((one) => one[outbox.id] === id) ?? { ...otherwise, retryable: true };
      outcome[countOf(await outbox.markFailed(id, failureReport(outbox.owner, row.attemptCount, failure)))] += 1;
    }
  }
  return outcome;
}
