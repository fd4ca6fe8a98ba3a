import { keyValue } from '#platform/keyValue';
import type { FieldAction } from '@/database/mobileAgentV1';

/** Earlier versions kept what was refused for good, and noted beside it that it had been corrected. */
export async function withoutCorrected(actions: readonly FieldAction[]): Promise<FieldAction[]> {
  const corrections = await Promise.all(
    actions.map(
      ({ companyId, workerId, operationId, failureDisposition }) =>
        failureDisposition === 'permanent' &&
        keyValue.getItem(`@material_request_corrected_v1:${companyId}:${workerId}:${operationId}`),
    ),
  );
  return actions.filter((_, index) => !corrections[index]);
}
