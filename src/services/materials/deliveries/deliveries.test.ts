/*
 * Follows a receipt from the order's lines through the typed entries to what is sent, and then
 * from the server's answer to the text a worker reads. One order serves most cases: 4.2 left of
 * the sand and 2 of the mesh. No backend is called; answers and failure codes are written out in
 * the tables.
 */
import { canReceive, entriesToStartWith, milliWords, orderLines } from './receiptLines';
import { gateReceipt, gateReceiptAccepted, gateReceiptErrorText, isOutdated, receiveErrorText } from './receipts';
import type { SitePurchaseOrder } from './siteDeliveries';

const line = (itemId: string, quantityOrdered: number, quantityReceived = 0) => ({
  ...{ itemId, materialName: itemId, unit: 'mc', quantityOrdered, quantityReceived },
});
const ORDER: SitePurchaseOrder = {
  ...{ orderId: 'order', orderNumber: 'CMD-1', supplier: 'Nord', snapshotSemanticFingerprint: 'seen' },
  lines: [line('nisip', 5.3, 1.1), line('plasă', 2)],
};
const lines = orderLines(ORDER);
const entered = (sand: string, mesh: string, isOverAccepted = false) => ({
  nisip: { text: sand, isOverAccepted },
  plasă: { text: mesh, isOverAccepted },
});

// As floating point numbers, 5.3 - 1.1 falls just short of 4.2. orderLines rounds each to
// thousandths first, 5300 - 1100 = 4200, so the suggested '4,2' reads back as exactly what is left
// and needs no tick for too much.
test('what is left of an order can be received as it was filled in, although 5.3 less 1.1 is no 4.2', () => {
  const entries = entriesToStartWith(lines, 'ro-RO');
  expect(entries.nisip!.text).toBe('4,2');
  expect(canReceive(lines, entries)).toBe(true);
  // The blank note is trimmed to nothing and left out, while ' 12 ' is sent as '12'.
  const told = { entries, note: ' ', deliveryNoteNumber: ' 12 ', photoStorageId: null };
  expect(gateReceipt('intent', ORDER, told)).toEqual({
    ...{ orderId: 'order', snapshotSemanticFingerprint: 'seen' },
    ...{ intentId: 'intent', idempotencyKey: 'intent', deliveryNoteNumber: '12' },
    itemReceipts: [
      { itemId: 'nisip', quantityReceived: 4.2 },
      { itemId: 'plasă', quantityReceived: 2 },
    ],
  });
});

// The locale changes only the decimal mark, not the Romanian words. Thousands get no separator, so
// 1500 cannot be taken for 1.5.
test.each([
  [1_500_000, 'kg', '1500 kg', '1500 kg'],
  [1_500, 'sac', '1,5 saci', '1.5 saci'],
  [1_000, 'sac', '1 sac', '1 sac'],
  [20_000, 'sac', '20 de saci', '20 de saci'],
])('%s thousandths of a "%s" read "%s", and in English "%s"', (milli, unit, romanian, english) => {
  expect(['ro-RO', 'en-GB'].map((locale) => milliWords(milli, unit, locale))).toEqual([romanian, english]);
});

// Left are 4200 and 2000 thousandths. All zeros are no receipt, an empty field is no answer, and
// four decimals cannot be read. '4,201' is one thousandth too much and passes only when accepted.
// A milliard is 1_000_000_000_000 thousandths, which is just allowed; one thousandth more is
// refused even when accepted.
test.each([
  ['0', '0', false, false],
  ['', '1', false, false],
  ['0', '1.5', false, true],
  ['1,2345', '1', false, false],
  ['4,201', '1', false, false],
  ['4,201', '1', true, true],
  ['1000000000', '0', true, true],
  ['1000000000,001', '0', true, false],
])('%s and %s, with more accepted %s: %s', (sand, mesh, isOverAccepted, expected) => {
  expect(canReceive(lines, entered(sand, mesh, isOverAccepted))).toBe(expected);
});

test('a line of which nothing came is left out, and only one of which more came says so', () => {
  const told = { entries: entered('4,3', '0', true), note: '', deliveryNoteNumber: '', photoStorageId: 'photo' };
  expect(gateReceipt('intent', ORDER, told)).toMatchObject({
    itemReceipts: [{ itemId: 'nisip', quantityReceived: 4.3, acceptOverDelivery: true }],
    invoicePhotoStorageId: 'photo',
  });
  // The tick alone says nothing: 4200 is not above the 4200 left, so acceptOverDelivery stays
  // away.
  const within = gateReceipt('intent', ORDER, { ...told, entries: entered('4,2', '0', true) });
  expect(within.itemReceipts).toEqual([{ itemId: 'nisip', quantityReceived: 4.2 }]);
});

const CHANGED = /^Altcineva a primit/;
const UNCONFIRMED = /nu se numără de două ori/;

// A receipt counts when it was committed or is a replay of one that was. Success without either
// stays unconfirmed, and a snapshot mismatch outweighs even a committed 1.
test.each([
  [{ receipt: { receiptStatus: 'partial', committed: 1 } }, true, null],
  [{ receipt: { receiptStatus: 'success' }, idempotentReplay: true }, true, null],
  [{ receipt: { receiptStatus: 'success' } }, false, UNCONFIRMED],
  [{ receipt: { receiptStatus: 'success', committed: 1, snapshotMismatch: 1 } }, false, CHANGED],
  [{ receipt: { receiptStatus: 'failed', failed: 1, reason: 'over_delivery_unconfirmed' } }, false, /^Pe un rând/],
  [null, false, UNCONFIRMED],
])('the answer %j: counted %s', (answer, isAccepted, text) => {
  expect(gateReceiptAccepted(answer)).toBe(isAccepted);
  if (!text) return;
  // The message 'unconfirmed' matches no known piece, so the text comes from the answer alone.
  expect(gateReceiptErrorText(answer, 'unconfirmed')).toMatch(text);
  expect(isOutdated(answer, 'unconfirmed')).toBe(text === CHANGED);
});

// Codes are matched by a piece of them: 'transfer_stale' by 'stale', 'transfer_not_found' by
// 'not_found'. What matches nothing reads as unconfirmed.
test.each([
  ['transfer_stale', /^Altcineva a confirmat/],
  ['receiver_is_sender', /^Tu ai trimis/],
  ['exceeds_remaining', /^Ai scris mai mult/],
  ['Forbidden', /^Nu mai ești/],
  ['transfer_not_found', /^Transferul/],
  ['Server Error', UNCONFIRMED],
])('a transfer refused with "%s" is explained', (code, text) => {
  expect(receiveErrorText(code)).toMatch(text);
});
