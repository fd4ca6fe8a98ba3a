/*
 * Sends one batch of field actions and settles each by the receipt that the server returns for it.
 * drainOnce does the claiming, sending and marking of failures; settle matches receipts to actions
 * by operationId and applies them in the order of the actions. The first thing wrong with an
 * answer becomes the problem of the batch, and the actions not yet settled fail as retryable.
 */
import type { ClaimRequest, FieldAction, FieldActionReceipt, MobileAgentV1Store } from '@/database/mobileAgentV1';
import { errorText } from '@/utils/errorText';
import { type BatchOutcome, drainOnce, type FailedRow } from './batches';

type Send = (actions: FieldAction[]) => Promise<{ receipts: FieldActionReceipt[] }>;

export function sendFieldActionBatch(
  store: MobileAgentV1Store,
  claim: ClaimRequest,
  send: Send,
): Promise<BatchOutcome> {
  return drainOnce({
    owner: claim.owner,
    claim: () => store.claimFieldActions(claim),
    send,
    settle: (actions, { receipts }, outcome) => settle(store, claim.owner, actions, receipts, outcome),
    markFailed: ({ operationId }, report) => store.markFieldActionFailed({ operationId, ...report }),
    transportFailureCode: 'field_action_transport_failure',
  });
}

/** An answer that is wrong about one action is not believed about those that follow it. */
async function settle(
  store: MobileAgentV1Store,
  owner: string,
  actions: FieldAction[],
  receipts: FieldActionReceipt[],
  outcome: BatchOutcome,
): Promise<FailedRow<FieldAction>[]> {
  const failed: FailedRow<FieldAction>[] = [];
  const answered = receipts.map(({ operationId }) => operationId);
  // In an answer for a, b, b the last stands at place 2 while indexOf finds 1, so b is reported.
  // The problem is then set before the loop starts, and no receipt of that answer is applied.
  const twice = answered.find((id, place) => answered.indexOf(id) !== place);
  let problem = twice === undefined ? null : `duplicate field receipt for ${twice}`;
  const fail = (row: FieldAction, code: string, message: string) => {
    problem ??= message;
    failed.push({ row, failure: { code, message, retryable: true } });
  };

  for (const action of actions) {
    const { operationId } = action;
    // For an id without a receipt indexOf gives -1, and receipts[-1] is undefined.
    const receipt = receipts[answered.indexOf(operationId)];
    if (!receipt || problem !== null) {
      const missing = `Server omitted the exact receipt for ${operationId}`;
      fail(action, 'field_action_receipt_protocol_error', problem ?? missing);
      continue;
    }
    try {
      await store.applyFieldActionReceipt({ operationId, owner, receipt });
      // A refusal that the store has applied is settled too: it counts as a dead letter, not as a
      // problem of the batch.
      outcome[receipt.status === 'accepted' || receipt.status === 'duplicate' ? 'sent' : 'deadLetter'] += 1;
    } catch (error) {
      fail(action, 'field_action_receipt_binding_error', errorText(error));
    }
  }

  // Checked last: a receipt for an action that was not sent undoes nothing applied above, but the
  // batch still reports a problem.
  const unknown = answered.find((id) => !actions.some(({ operationId }) => operationId === id));
  if (unknown !== undefined) problem ??= `Server returned an unknown field receipt: ${unknown}`;
  // When rows go one at a time the outcome is shared, and the first problem stays.
  outcome.problem ??= problem;
  return failed;
}
