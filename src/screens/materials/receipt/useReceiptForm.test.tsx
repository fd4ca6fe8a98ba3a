/*
 * Tests the receipt form hook without its sheet, against stubbed server calls and the stored
 * drafts and intents. They cover what survives when a form is closed, reopened or mounted anew: a
 * begun confirmation, typed amounts, and an answer that arrives late. Promises settled by hand fix
 * the moment at which the server answers.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { keyValue } from '#platform/keyValue';
import { singleCalls } from '@/services/foundation/callNow';
import type { MaterialRequestRecord } from '@/services/materials/requestRecord';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useReceiptForm } from './useReceiptForm';

/**
 * The fingerprint follows the amount, so delivered(15) and delivered(8) are the same request in
 * two states, with separate drafts.
 */
const delivered = (quantityDelivered: number) =>
  ({
    ...{ _id: 'r', status: 'delivered', snapshotSemanticFingerprint: `${quantityDelivered} delivered` },
    items: [{ itemId: 'i', materialName: 'Var', quantity: 20, quantityDelivered }],
  }) as MaterialRequestRecord;

beforeEach(async () => {
  // Waits until the store has finished loading before the worker is signed in.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
});

test('a confirmation that the changed delivery no longer allows can be ended, and the new one confirmed', async () => {
  // An intent stored when 20 had been delivered. The delivery opened below has 15, so neither
  // fingerprint nor amount fits it.
  const begun = {
    ...{ ...BOGDAN, requestId: 'r', intentId: 'begun', fingerprint: '20 delivered' },
    itemReceipts: [{ itemId: 'i', quantityReceived: 20 }],
  };
  await keyValue.setItem(`@material_receipt_pending_v1:${BOGDAN.companyId}:bogdan:r`, JSON.stringify(begun));
  // The server says that the begun receipt was not counted.
  jest.spyOn(singleCalls, 'query').mockResolvedValue({ committed: false });

  const { result: form } = renderHook(() => useReceiptForm(() => undefined));
  await act(() => form.current.openReceipt(delivered(15)));
  // The begun 20 is shown instead of 15 and can be confirmed, although it exceeds the delivery: a
  // pending receipt has to be brought to its end.
  expect(form.current).toMatchObject({ isPending: true, entered: { i: '20' }, canConfirm: true });
  await act(async () => form.current.confirmDelivered());
  expect(form.current.error).toMatch(/^Livrarea s-a schimbat/);
  // The intent is gone now, so the form starts from the delivery, with 15.
  await act(() => form.current.openReceipt(delivered(15)));
  expect(form.current).toMatchObject({ isPending: false, entered: { i: '15' }, canConfirm: true });
});

test('what was counted is there again when the form is opened anew, until the office has it', async () => {
  const { result: form, unmount } = renderHook(() => useReceiptForm(() => undefined));
  await act(() => form.current.openReceipt(delivered(15)));
  act(() => form.current.type('i', '11'));
  // Only the stored draft can carry the typed 11 over to the next hook.
  unmount();
  const { result: again } = renderHook(() => useReceiptForm(() => undefined));
  // The office has lowered the delivery for a moment.
  await act(() => again.current.openReceipt(delivered(8)));
  // Another fingerprint means another draft: the 11 is not offered for 8, yet it is kept and
  // returns with the delivery of 15.
  await waitFor(() => expect(again.current.entered).toEqual({ i: '8' }));
  await act(() => again.current.openReceipt(delivered(15)));
  await waitFor(() => expect(again.current.entered).toEqual({ i: '11' }));
  const counted = { receipt: { receiptStatus: 'success' }, result: { success: true } };
  const confirm = jest.spyOn(singleCalls, 'mutation').mockResolvedValueOnce(counted);
  await act(async () => again.current.confirmDelivered());
  await waitFor(() => expect(again.current.request).toBeNull());
  expect(confirm.mock.lastCall![1]).toMatchObject({ itemReceipts: [{ quantityReceived: 11 }] });
  await act(() => again.current.openReceipt(delivered(15)));
  // Gives a draft that was still stored the time to turn up; without this the check could pass too
  // early.
  await act(async () => undefined);
  expect(again.current.entered).toEqual({ i: '15' });
});

test('a form that is opened again while its confirmation is on its way closes with it', async () => {
  let answer!: (counted: object) => void;
  const answered = new Promise<object>((resolve) => {
    answer = resolve;
  });
  const confirm = jest.spyOn(singleCalls, 'mutation').mockReturnValueOnce(answered);
  const { result: form } = renderHook(() => useReceiptForm(() => undefined));
  await act(() => form.current.openReceipt(delivered(15)));
  // Not awaited, as the answer is still held back.
  act(() => void form.current.confirmDelivered());
  await waitFor(() => expect(confirm).toHaveBeenCalled());
  act(() => form.current.close());
  await act(() => form.current.openReceipt(delivered(15)));
  // The intent was stored before the call went out, so the reopened form finds it and shows as
  // pending.
  expect(form.current.isPending).toBe(true);
  await act(async () => answer({ receipt: { receiptStatus: 'success' }, result: { success: true } }));
  await waitFor(() => expect(form.current).toMatchObject({ request: null, confirmingId: null }));
});

test('what was counted is not kept for a form that was closed before the office had it', async () => {
  let answer!: (counted: object) => void;
  const answered = new Promise<object>((resolve) => {
    answer = resolve;
  });
  const confirm = jest.spyOn(singleCalls, 'mutation').mockReturnValueOnce(answered);
  const { result: form } = renderHook(() => useReceiptForm(() => undefined));
  await act(() => form.current.openReceipt(delivered(12)));
  act(() => form.current.type('i', '11'));
  act(() => void form.current.confirmDelivered());
  await waitFor(() => expect(confirm).toHaveBeenCalled());
  act(() => form.current.close());
  await act(async () => answer({ receipt: { receiptStatus: 'success' }, result: { success: true } }));
  await waitFor(() => expect(form.current.confirmingId).toBeNull());
  // The receipt was counted while the form was closed. Its draft must be gone all the same: 12 is
  // the delivered amount, 11 the typed one.
  await act(() => form.current.openReceipt(delivered(12)));
  await act(async () => undefined);
  expect(form.current.entered).toEqual({ i: '12' });
});
