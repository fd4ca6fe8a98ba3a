import { keyValue } from '#platform/keyValue';
import type { FieldAction, MobileAgentWorker } from '@/database/mobileAgentV1';

const keyOf = ({ companyId, workerId }: MobileAgentWorker, operationId: string) =>
  `@material_request_corrected_v1:${companyId}:${workerId}:${operationId}`;

export const rememberCorrected = (owner: MobileAgentWorker, refusedId: string): Promise<void> =>
  keyValue.setItem(keyOf(owner, refusedId), 'sent');

/** The phone keeps what was refused for good. Whoever still saw it after he has corrected it would ask a third time. */
export async function withoutCorrected(actions: readonly FieldAction[]): Promise<FieldAction[]> {
  const corrections = await Promise.all(
    actions.map((one) => one.failureDisposition === 'permanent' && keyValue.getItem(keyOf(one, one.operationId))),
  );
  return actions.filter((_, index) => !corrections[index]);
}
