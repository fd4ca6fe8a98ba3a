import type { ClaimRequest, FieldAction, FieldActionReceipt, MobileAgentV1Store } from '@/database/mobileAgentV1';
import { wasUnheard } from '@/services/foundation/callFailure';
import { errorText } from '@/utils/errorText';
import { type BatchOutcome, claimWhenOnline, countOf, emptyOutcome, failureReport } from './batches';

type Send = (actions: FieldAction[]) => Promise<{ receipts: FieldActionReceipt[] }>;

/** An answer that is wrong about one action is not believed about those that follow it. */
export async function sendFieldActionBatch(
  store: MobileAgentV1Store,
  claim: ClaimRequest,
  send: Send,
): Promise<BatchOutcome> {
  const { owner } = claim;
  const actions = await claimWhenOnline(() => store.claimFieldActions(claim));
  const outcome = emptyOutcome(actions.length);
  if (actions.length === 0) return outcome;

  const putOff = async (
    { operationId, attemptCount }: FieldAction,
    code: string,
    message: string,
    isUnheard = false,
  ) => {
    outcome.problem ??= message;
    const report = failureReport(owner, attemptCount, { code, message, retryable: true, isUnheard });
    outcome[countOf(await store.markFieldActionFailed({ operationId, ...report }))] += 1;
  };

  let receipts: FieldActionReceipt[];
  try {
    ({ receipts } = await send(actions));
  } catch (error) {
    const isUnheard = wasUnheard(error);
    for (const action of actions) await putOff(action, 'field_action_transport_failure', errorText(error), isUnheard);
    return outcome;
  }

  const answered = receipts.map(({ operationId }) => operationId);
  const twice = answered.find((id, place) => answered.indexOf(id) !== place);
  if (twice !== undefined) outcome.problem = `duplicate field receipt for ${twice}`;

  for (const action of actions) {
    const { operationId } = action;
    const receipt = receipts[answered.indexOf(operationId)];
    if (!receipt || outcome.problem !== null) {
      const problem = outcome.problem ?? `Server omitted the exact receipt for ${operationId}`;
      await putOff(action, 'field_action_receipt_protocol_error', problem);
      continue;
    }
    try {
      await store.applyFieldActionReceipt({ operationId, owner, receipt });
      outcome[receipt.status === 'accepted' || receipt.status === 'duplicate' ? 'sent' : 'deadLetter'] += 1;
    } catch (error) {
      await putOff(action, 'field_action_receipt_binding_error', errorText(error));
    }
  }

  const unknown = answered.find((id) => !actions.some(({ operationId }) => operationId === id));
  if (unknown !== undefined) outcome.problem ??= `Server returned an unknown field receipt: ${unknown}`;
  return outcome;
}
