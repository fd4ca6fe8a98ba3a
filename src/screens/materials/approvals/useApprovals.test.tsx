/*
 * Runs useApprovals by itself through renderHook, with a signed-in worker and a decideRequest that
 * succeeds at once, so no list or card takes part.
 */
import '@simulator/testing/phone';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import type { RequestToApprove } from '@/services/materials/approvals';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useApprovals } from './useApprovals';

/**
 * Holds just the three fields that act reads from a row; the cast covers the rest.
 */
const request = (requestId: string) => ({ requestId, updatedAt: 1, requesterName: 'Ion' }) as RequestToApprove;

test('whoever approves one request in the middle of a reason for another finds the reason as he left it', async () => {
  // The sign-in waits until the store has done loading. Each turn hands control back through
  // setImmediate, without which the loading could never finish.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  const decideRequest = jest.fn(async () => undefined);
  // loadRows answers null, which the hook takes as no rows.
  const { result } = renderHook(() => useApprovals({ loadRows: async () => null, decideRequest }));
  act(() => result.current.beginRejection('nisip'));
  act(() => result.current.setReason('Avem în mag'));
  await act(() => result.current.act(request('ciment'), 'approve'));
  await waitFor(() => expect(result.current.sendingId).toBeNull());
  expect(result.current).toMatchObject({ rejectingId: 'nisip', reason: 'Avem în mag', outcome: { kind: 'success' } });
  await act(() => result.current.act(request('nisip'), 'reject'));
  expect(result.current).toMatchObject({ rejectingId: null, reason: '' });
  expect(decideRequest).toHaveBeenLastCalledWith(
    expect.anything(),
    'reject',
    expect.objectContaining({ reason: 'Avem în mag' }),
  );
});
