/*
 * Hands one queued material request to the mobile agent and resolves only when the agent reports
 * it recorded or completed; any throw leaves it in the queue.
 */
import { recordMobileAgentRelease1FieldAction } from '@/services/mobileAgent/bridge';
import { dropUndefined, toText } from '@/utils/plainData';
import { type PendingSubmission, SubmissionRefusedError } from './types';

/** Id and time are the item's own, so that handing it over a second time records nothing new. */
export async function handToMobileAgent(item: PendingSubmission<'material_request'>): Promise<void> {
  const { materialName, quantity, unit, urgency, notes } = item.payload;
  const projectId = toText(item.payload.projectId ?? '').trim();
  // An id of nothing but spaces counts as missing. The refusal comes before the call, so the agent
  // hears nothing of such an item.
  if (!projectId) throw new SubmissionRefusedError('legacy_material_project_required');
  const { status } = await recordMobileAgentRelease1FieldAction({
    operationId: item.id,
    idempotencyKey: item.id,
    actionType: 'material_request',
    expectedOwner: item.owner,
    subject: { subjectType: 'site', subjectId: projectId, projectId },
    payload: dropUndefined({ materialName, quantity, unit, urgency, notes }),
    occurredAt: item.createdAt,
  });
  // A plain error, not a refusal, so the item is not marked as refused.
  if (status !== 'recorded' && status !== 'completed') throw new Error(`legacy_material_migration_${status}`);
}
