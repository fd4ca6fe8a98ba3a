/*
 * Drains a queue of two material requests, one with a site and one without, while the bridge to
 * the agent is mocked. It checks what stays queued after each pass and what the bridge was given.
 */
import { recordMobileAgentRelease1FieldAction } from '@/services/mobileAgent/bridge';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { drainPendingSubmissions, pendingSubmissionsService as queue } from '.';

jest.mock('@/services/mobileAgent/bridge', () => ({ recordMobileAgentRelease1FieldAction: jest.fn() }));
const record = jest.mocked(recordMobileAgentRelease1FieldAction);

test('a material request of an earlier version leaves the queue only once the agent has it', async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  const cement = { materialName: 'Ciment', quantity: 20, unit: 'sac' };
  const withoutSite = await queue.enqueue('material_request', cement, BOGDAN);
  const item = await queue.enqueue('material_request', { ...cement, projectId: ' titan ' }, BOGDAN);

  // The first pass hears 'disabled' and must keep the item; from the second on the answer is
  // 'recorded', and it may go.
  record.mockResolvedValueOnce({ status: 'disabled' }).mockResolvedValue({ status: 'recorded', id: item.id });
  await drainPendingSubmissions();
  expect(await queue.list('material_request')).toEqual([withoutSite, item]);
  await drainPendingSubmissions();
  expect(await queue.list('material_request')).toEqual([withoutSite]);

  const action = {
    ...{ operationId: item.id, idempotencyKey: item.id, occurredAt: item.createdAt, expectedOwner: BOGDAN },
    actionType: 'material_request',
    subject: { subjectType: 'site', subjectId: 'titan', projectId: 'titan' },
    payload: cement,
  };
  // Both calls are for the item with a site, with the same ids and time; the other was refused
  // before reaching the bridge.
  expect(record.mock.calls).toEqual([[action], [action]]);
});
