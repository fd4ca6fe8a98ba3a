/*
 * Tests the sections of the materials screen as the worker meets them: deliveries at the site, his
 * own requests, approvals and the history. Most tests mount one section with stubbed services
 * passed as props; some mount the whole screen or stub the calls below the services. They dwell on
 * what happens between asking and hearing back, such as a lost answer, a closed form, another
 * worker or a renewed token. Answers are often held in promises that the test settles itself, so
 * the order of events is fixed.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { type ComponentProps, cloneElement, Fragment } from 'react';
import { camera, type Photo } from '#platform/camera';
import { files } from '#platform/files';
import { type HttpResponse, http } from '#platform/http';
import { keyValue } from '#platform/keyValue';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { networkLoss } from '@/services/foundation/callFailure';
import { singleCalls } from '@/services/foundation/callNow';
import { convex } from '@/services/foundation/convex';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import type { GateReceipt } from '@/services/materials/deliveries/receipts';
import { type SiteDeliveries, siteRequestAsWorkerRequest } from '@/services/materials/deliveries/siteDeliveries';
import type { MyRequestRow } from '@/services/materials/myMaterials';
import { CARMEN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { type CapturedSession, captureSession } from '@/store/signedIn';
import { ApproveRequestsSection } from './approvals/ApproveRequestsSection';
import { SiteDeliveriesSection } from './deliveries/SiteDeliveriesSection';
import { WorkerMaterialHistory } from './history/WorkerMaterialHistory';
import { MaterialeScreen } from './MaterialeScreen';
import { MyRequestsSection } from './mine/MyRequestsSection';

// The screen runs without a router here: it finds no parameters, and setting them does nothing.
jest.mock('expo-router', () => ({ router: { setParams: jest.fn() }, useLocalSearchParams: () => ({}) }));
jest.mock('@/services/mobileAgent/bridge', () => ({
  handleMobileAgentRelease1Wake: async () => undefined,
  listMobileAgentRelease1FieldActions: async () => [],
  subscribeMobileAgentTaskTransitions: () => () => undefined,
}));

/**
 * Waits up to ten seconds, for texts that appear after several asynchronous steps.
 */
const sees = (text: string | RegExp) => screen.findByText(text, {}, { timeout: 10_000 });
/**
 * The message says nothing of use, so the code under test has to go by data.code.
 */
const refusal = (code: string) => Object.assign(new Error('Uncaught'), { data: { code } });

/**
 * Replaces the token alone; the same worker stays signed in.
 */
const renewToken = () => useAuthStore.setState({ sessionToken: 'renewed' });

jest.spyOn(convex, 'isConnected').mockReturnValue(true);
// The listeners are recorded but not called. A test that needs a change of connection calls them
// itself.
jest.spyOn(convex, 'onConnectionChange').mockReturnValue(() => undefined);

/**
 * A promise with its two ends in the test's hands. The executor runs at once, so `settle` is
 * filled before it is spread into the result.
 */
function promise<T>() {
  let settle!: { resolve(value: T): void; reject(error: Error): void };
  const made = new Promise<T>((resolve, reject) => {
    settle = { resolve, reject };
  });
  return { made, ...settle };
}

describe('site deliveries', () => {
  // An order of 3 mc of sand, none of it received. The id also serves as supplier and as part of
  // the fingerprint, so that the receipts in `sent` can be told apart by it.
  const order = (orderId: string) => ({
    ...{ orderId, orderNumber: '1', supplier: orderId, snapshotSemanticFingerprint: `${orderId} as seen` },
    lines: [{ itemId: 'nisip', materialName: 'Nisip', unit: 'mc', quantityOrdered: 3, quantityReceived: 0 }],
  });
  const deliveries: SiteDeliveries = {
    transfers: [],
    orders: [order('Nord'), order('Sud')],
    requests: [],
    partial: false,
  };
  // The receipts that reached the server, in order. A test that replaces the answer has to push to
  // it as well, otherwise its receipt would not be seen here.
  const sent: GateReceipt[] = [];
  const receiveOrderAtGate = jest.fn((_: CapturedSession, receipt: GateReceipt) => {
    sent.push(receipt);
    return Promise.resolve({ receipt: { receiptStatus: 'success', committed: 1 } });
  });
  // Has no answer of its own: a test that takes a photo queues the answer first.
  const uploadGateReceiptPhoto = jest.fn<Promise<string>, unknown[]>();
  const takeAvizPhoto = jest.fn(() => Promise.resolve('file:///aviz.jpg'));
  const loadDeliveries = jest.fn(() => Promise.resolve(deliveries));

  // A higher refreshKey makes the section read its list again, as the screen around it would.
  const section = (refreshKey: number, onReceived?: () => void) => (
    <SiteDeliveriesSection
      onReceived={onReceived}
      refreshKey={refreshKey}
      onConfirmRequest={jest.fn()}
      phoneIsOnline={() => Promise.resolve(true)}
      {...{ loadDeliveries, receiveOrderAtGate, takeAvizPhoto, uploadGateReceiptPhoto }}
    />
  );

  beforeEach(async () => {
    // Emptied in place, because the stubs hold on to this very array.
    sent.length = 0;
    // Drafts outlive an unmounted screen by design, so they are removed here, or the amounts of
    // one test would appear in the next.
    await keyValue.multiRemove((await keyValue.getAllKeys()).filter((key) => key.startsWith('@entered_draft')));
    loadDeliveries.mockResolvedValue(deliveries);
    await showSignedIn(section(0));
    // Both orders are on the list before a test starts.
    await sees('De primit pe șantier · 2');
  });
  const open = (supplier: string) => press(`Am primit comanda de la ${supplier}`);
  /** Does not wait for what it starts. */
  const begin = async (name: string) => {
    // The empty act lets started promises take a turn, without waiting for an answer that the test
    // may still be holding back.
    fireEvent.press(screen.getByRole('button', { name }));
    await act(async () => undefined);
  };
  /** Answers once the photo is on its way. */
  const photograph = async () => {
    // Counted beforehand, so that a second photo in the same test waits for its own upload and not
    // for the first one.
    const earlier = uploadGateReceiptPhoto.mock.calls.length;
    await begin('Fotografiază avizul');
    await waitFor(() => expect(uploadGateReceiptPhoto.mock.calls.length).toBeGreaterThan(earlier));
  };
  const isPhotographed = () => screen.queryByText(/Avizul e fotografiat/) !== null;

  // Runs the whole screen with the real form and services, stubbing the camera, the HTTP request
  // and the server calls. The token changes while the camera is open, which changes the session;
  // the form must keep the typed 2 and the photo, and send the receipt under the new token.
  test('what he has counted and photographed stays when the server renews his token behind the camera', async () => {
    phone.permissions.set('camera', 'granted');
    const photoUri = `${files.cacheDirectory()}aviz.jpg`;
    await files.writeText(photoUri, 'photo');
    jest.spyOn(camera, 'takePhoto').mockImplementation(async () => {
      // The renewal happens before the camera returns, so the photo comes back into a session
      // other than the one it was asked from.
      act(renewToken);
      return { uri: photoUri } as Photo;
    });
    jest.spyOn(http, 'request').mockResolvedValue({ ok: true, text: '{"storageId":"aviz"}' } as HttpResponse);
    // The live queries stay silent, so the deliveries come from the single call below.
    const silent = { onUpdate: () => () => undefined, localQueryResult: () => undefined };
    jest.spyOn(convex, 'watchQuery').mockReturnValue(silent);
    jest.spyOn(singleCalls, 'query').mockResolvedValue(deliveries);
    // One stub for two mutations: the name asking for an upload address gets one, and the rest get
    // a counted receipt.
    const call = jest.spyOn(singleCalls, 'mutation').mockImplementation(async (name) => {
      if (name.endsWith('UploadUrlForSession')) return 'https://storage' as never;
      return { receipt: { receiptStatus: 'success', committed: 1 } } as never;
    });
    // Takes down the section mounted by beforeEach, as the whole screen brings its own.
    screen.unmount();
    await showSignedIn(<MaterialeScreen />);
    await open('Nord');
    fireEvent.changeText(quantity(), '2');
    await begin('Fotografiază avizul');
    await sees(/Avizul e fotografiat/);
    expect(quantity()).toHaveProp('value', '2');
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(call.mock.lastCall![1]).toMatchObject({
      ...{ sessionToken: 'renewed', invoicePhotoStorageId: 'aviz' },
      itemReceipts: [{ quantityReceived: 2 }],
    });
  });

  // The camera never answers, as when the system ends the app behind it. After the restart the
  // platform hands over the photo left behind, which has to find the receipt it was taken for.
  test('a photo behind whose camera the application was ended comes with its own receipt, once', async () => {
    takeAvizPhoto.mockReturnValueOnce(new Promise(() => undefined));
    await open('Nord');
    await begin('Fotografiază avizul');
    screen.unmount();
    const left = jest.spyOn(camera, 'takeLeftPhotos').mockResolvedValue(['file:///left.jpg']);
    uploadGateReceiptPhoto.mockResolvedValueOnce("Nord's note");
    await showSignedIn(section(0));
    // Sud is opened first: a photo given simply to the next opened form would end up there. The
    // last visit shows that Nord's photo has not spread either.
    for (const supplier of ['Sud', 'Nord', 'Sud']) {
      await open(supplier);
      if (supplier === 'Nord') await sees(/Avizul e fotografiat/);
      expect(isPhotographed()).toBe(supplier === 'Nord');
      await press('Închide');
    }
    expect(uploadGateReceiptPhoto.mock.lastCall).toMatchObject([{ orderId: 'Nord', fileUri: 'file:///left.jpg' }]);
    // Three forms were opened, but the photos left behind were asked for once.
    expect(left).toHaveBeenCalledTimes(1);
  });

  // Two photos for Nord are still on their way when Sud is opened. One then succeeds and one
  // fails, and Sud's form may show neither the photo nor the error.
  test("one supplier's photo never gets onto another's receipt, nor does its failure", async () => {
    const [first, second] = [promise<string>(), promise<string>()];
    uploadGateReceiptPhoto.mockReturnValueOnce(first.made).mockReturnValueOnce(second.made);
    await open('Nord');
    await photograph();
    await press('Închide');
    await open('Nord');
    await photograph();
    await press('Închide');
    await open('Sud');
    await act(async () => first.resolve("Nord's note"));
    await act(async () => second.reject(new Error('gate_photo_timeout')));
    expect([isPhotographed(), screen.queryByText(/Poza nu s-a trimis/)]).toEqual([false, null]);

    // Sud can still take a photo of its own, and its receipt carries that one.
    uploadGateReceiptPhoto.mockResolvedValueOnce("Sud's note");
    await photograph();
    await sees(/Avizul e fotografiat/);
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent).toMatchObject([{ orderId: 'Sud', invoicePhotoStorageId: "Sud's note" }]);
  });

  // Confirming does not overtake the photo. If the photo is lost, nothing is sent and the worker
  // reads why; after a second try the receipt goes out together with its photo.
  test('what is confirmed while the photo is still on its way waits for it, and a photo that failed is told first', async () => {
    const [lost, photo] = [promise<string>(), promise<string>()];
    uploadGateReceiptPhoto.mockReturnValueOnce(lost.made).mockReturnValueOnce(photo.made);
    await open('Nord');
    await photograph();
    await begin('Confirm ce a venit');
    await act(async () => lost.reject(new Error('gate_photo_timeout')));
    await sees(/^Poza nu s-a trimis/);
    // The confirmation was given up with the photo, not sent without it.
    expect(sent).toEqual([]);

    await photograph();
    await begin('Confirm ce a venit');
    await act(async () => photo.resolve("Nord's note"));
    await sees(/Biroul face NIR-ul/);
    expect(sent).toMatchObject([{ orderId: 'Nord', invoicePhotoStorageId: "Nord's note" }]);
  });

  // The first upload fails, and so does the second from a reopened form. The same file is used for
  // both, so the worker need not photograph the note again, and after that he may confirm without
  // it.
  test('a photo that did not get through is sent again as it was, and keeps nobody from confirming without it', async () => {
    const photoUri = `${files.cacheDirectory()}aviz.jpg`;
    await files.writeText(photoUri, 'photo');
    // Cleared so that the counts further down cover this test alone.
    takeAvizPhoto.mockClear().mockResolvedValueOnce(photoUri);
    uploadGateReceiptPhoto.mockClear().mockRejectedValueOnce(new Error('gate_photo_timeout'));
    uploadGateReceiptPhoto.mockRejectedValueOnce(new Error('gate_photo_timeout'));
    await open('Nord');
    await photograph();
    await sees(/^Poza nu s-a trimis/);
    await press('Închide');
    await open('Nord');
    await photograph();
    await sees(/^Poza nu s-a trimis/);
    const [first, second] = uploadGateReceiptPhoto.mock.calls.map(([photo]) => (photo as { fileUri: string }).fileUri);
    expect(second).toBe(first);
    // One picture taken, two uploads tried, and the file still there for a third.
    expect([takeAvizPhoto.mock.calls.length, await files.exists(first!)]).toEqual([1, true]);
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent).toMatchObject([{ orderId: 'Nord' }]);
    // With the receipt counted, nobody needs the file any more.
    expect(await files.exists(first!)).toBe(false);
  });

  // The form is closed while the camera is open. The late picture is still uploaded and stored for
  // Nord, where the next opening finds it.
  test('a photo that the camera hands over after its form was closed belongs to its receipt', async () => {
    const taken = promise<string>();
    takeAvizPhoto.mockReturnValueOnce(taken.made);
    uploadGateReceiptPhoto.mockResolvedValueOnce("Nord's note");
    await open('Nord');
    await begin('Fotografiază avizul');
    await press('Închide');
    await act(async () => taken.resolve('file:///late.jpg'));
    await open('Nord');
    await sees(/Avizul e fotografiat/);
  });

  // Guards an order of steps: first the draft notes that the server has the photo, then the file
  // is deleted. The other way round, an app ended in between would have neither the file nor the
  // note of its upload.
  test('a photo leaves the phone only once the form has stored that the server has it', async () => {
    const photoUri = `${files.cacheDirectory()}aviz-${Date.now()}.jpg`;
    await files.writeText(photoUri, 'photo');
    takeAvizPhoto.mockResolvedValueOnce(photoUri);
    uploadGateReceiptPhoto.mockResolvedValueOnce("Nord's note");
    const remove = files.remove;
    const drafts: string[] = [];
    // Looks into the stored drafts at the moment of deletion, then deletes for real.
    const removing = jest.spyOn(files, 'remove').mockImplementation(async (uri) => {
      const keys = (await keyValue.getAllKeys()).filter((key) => key.startsWith('@entered_draft'));
      drafts.push(...(await Promise.all(keys.map(async (key) => (await keyValue.getItem(key)) ?? ''))));
      await remove(uri);
    });
    await open('Nord');
    await begin('Fotografiază avizul');
    await sees(/Avizul e fotografiat/);
    // One deletion, and the draft already named the uploaded photo when it happened.
    await waitFor(() => expect(drafts).toEqual([expect.stringContaining("Nord's note")]));
    removing.mockRestore();
  });

  // The reading after the receipt fails, so the list must drop Nord by itself; Sud's button is the
  // one that remains.
  test('what was received leaves the list, also where that cannot be read again', async () => {
    loadDeliveries.mockRejectedValue(networkLoss('silent', 'ETIMEDOUT'));
    await open('Nord');
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(screen.getAllByRole('button', { name: /^Am primit/ })).toHaveLength(1);
  });

  // Confirming a request happens outside this section, which learns of it through `counted`. The
  // count falls from 3 to 2 although the reading fails. At the next successful reading the list
  // shows what the server says, and so 3 again.
  test('a delivered request that was confirmed leaves the list until the next reading', async () => {
    const request = { requestId: 'r', requestNumber: 'CM-1', items: [], snapshotSemanticFingerprint: 's', mine: false };
    const withRequest = { ...deliveries, requests: [request] } as unknown as SiteDeliveries;
    loadDeliveries.mockResolvedValue(withRequest);
    screen.rerender(section(1));
    await sees('De primit pe șantier · 3');
    // Fails one reading alone; the one after it answers with the request still on the list.
    loadDeliveries.mockRejectedValueOnce(networkLoss('silent', 'ETIMEDOUT'));
    const counted = siteRequestAsWorkerRequest(withRequest.requests[0]!);
    screen.rerender(cloneElement(section(2), { counted }));
    await sees('De primit pe șantier · 2');
    screen.rerender(cloneElement(section(3), { counted }));
    await sees('De primit pe șantier · 3');
  });

  // The list is read again and comes back empty, so its heading goes. The form holds its own copy
  // of the order and can still be confirmed.
  test('an open form stays when the list behind it cannot be read again, or has nothing left', async () => {
    await open('Nord');
    fireEvent.changeText(screen.getByLabelText('Cantitate primită Nisip'), '2,5');
    loadDeliveries.mockResolvedValueOnce({ ...deliveries, orders: [] });
    screen.rerender(section(1));
    await act(async () => undefined);
    expect(screen.queryByText(/^De primit pe șantier/)).toBeNull();
    expect(screen.getByLabelText('Cantitate primită Nisip')).toHaveProp('value', '2,5');
    await press('Confirm ce a venit');
    // The decimal comma typed by the worker reaches the server as the number 2.5.
    expect(sent).toMatchObject([{ orderId: 'Nord', itemReceipts: [{ quantityReceived: 2.5 }] }]);
  });

  // Also used by a test further up, which works because tests run after the whole describe body
  // has been evaluated.
  const quantity = () => screen.getByLabelText('Cantitate primită Nisip');

  // The amount reads the same in the list, the form and the field: 1500, without a thousands
  // separator that the field would not have.
  test('a delivery tells on its card and in its form how much is left as the field writes it', async () => {
    const lines = [{ ...order('Nord').lines[0]!, unit: 'kg', quantityOrdered: 1500 }];
    loadDeliveries.mockResolvedValue({ ...deliveries, orders: [{ ...order('Nord'), lines }] });
    screen.rerender(section(1));
    await sees('1500 kg');
    await open('Nord');
    expect(quantity()).toHaveProp('value', '1500');
    for (const text of ['Nisip · mai vin 1500 kg', 'Se confirmă 1500 kg.']) screen.getByText(text);
  });

  /** The receipt reaches the server, which is then heard to say this. */
  const fails = (failure: Error) =>
    receiveOrderAtGate.mockImplementationOnce((_, receipt) => {
      // Recorded although the call then fails, since a receipt may arrive even when its answer
      // does not.
      sent.push(receipt);
      return Promise.reject(failure);
    });

  // The typed 2 and the photo are kept for the worker who made them. The photo even arrives after
  // the screen is gone. Carmen opens the same order on the same phone and finds the full 3 and no
  // photo.
  test('what he has counted and photographed is there when he comes back, and only for him', async () => {
    const photo = promise<string>();
    uploadGateReceiptPhoto.mockReturnValueOnce(photo.made);
    await open('Nord');
    fireEvent.changeText(quantity(), '2');
    await photograph();
    screen.unmount();
    await act(async () => photo.resolve("Nord's note"));

    await showSignedIn(section(0));
    act(() => signInAs(CARMEN));
    await open('Nord');
    expect([quantity().props.value, isPhotographed()]).toEqual(['3', false]);
    screen.unmount();

    await showSignedIn(section(0));
    await open('Nord');
    expect([quantity().props.value, isPhotographed()]).toEqual(['2', true]);
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent).toMatchObject([{ invoicePhotoStorageId: "Nord's note", itemReceipts: [{ quantityReceived: 2 }] }]);
    // The stub still lists the order, so the form can be opened once more. It starts from 3 again,
    // as the draft went with the receipt.
    await open('Nord');
    expect(quantity()).toHaveProp('value', '3');
  });

  // An error without a code leaves open whether the server counted the receipt. The form therefore
  // locks: the 3 typed afterwards has no effect, and the retry sends the 2 once more.
  test('a receipt that may have been counted goes out again as it was, also from a new opening of its form', async () => {
    await open('Nord');
    fireEvent.changeText(quantity(), '2');
    fails(new Error('Server Error'));
    await press('Confirm ce a venit');
    await sees(/^Există o confirmare în curs/);
    fireEvent.changeText(quantity(), '3');
    await press('Închide');
    await open('Nord');
    expect(quantity()).toHaveProp('value', '2');
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent).toHaveLength(2);
    // Equal in full, the idempotency key included, which is what lets the server recognise a
    // repetition.
    expect(sent[1]).toEqual(sent[0]);
  });

  // The first receipt was counted but its answer was lost, so the list read after the restart
  // shows 2 of 3 as received. The form has to offer the begun receipt of 2, not the 1 that is
  // left, and send it unchanged.
  test('a receipt whose answer was lost is not counted again by a screen that is opened anew, on the list as it is now', async () => {
    await open('Nord');
    fireEvent.changeText(quantity(), '2');
    fails(new Error('Server Error'));
    await press('Confirm ce a venit');
    await sees(/^Există o confirmare în curs/);
    screen.unmount();

    const lines = [{ ...order('Nord').lines[0]!, quantityReceived: 2 }];
    // The fingerprint has changed as well, so the begun receipt must be found by something other
    // than the current state of the order.
    const counted = { ...order('Nord'), snapshotSemanticFingerprint: 'received in part', lines };
    loadDeliveries.mockResolvedValue({ ...deliveries, orders: [counted] });
    await showSignedIn(section(0));
    await sees('De primit pe șantier · 1');
    await open('Nord');
    expect(quantity()).toHaveProp('value', '2');
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent).toEqual([sent[0], sent[0]]);
  });

  // The reopened form belongs to the same receipt. When the answer arrives it has to close, or the
  // worker could confirm the order a second time.
  test('a form that is opened again while its receipt is on its way closes with it', async () => {
    const answer = promise<{ receipt: { receiptStatus: string; committed: number } }>();
    receiveOrderAtGate.mockReturnValueOnce(answer.made);
    await open('Nord');
    await begin('Confirm ce a venit');
    await press('Închide');
    await open('Nord');
    await act(async () => answer.resolve({ receipt: { receiptStatus: 'success', committed: 1 } }));
    await waitUntilGone(() => screen.queryAllByLabelText('Cantitate primită Nisip'));
  });

  // The first attempt may have been counted. A refusal of the second says nothing about the first,
  // so the form stays locked: the typed 1 is ignored, and the third receipt equals the two before
  // it.
  test.each(['invalid_session', 'not_on_site'])(
    'a receipt that may have been counted stays as it was after the refusal %s of its retry',
    async (code) => {
      await open('Nord');
      fails(new Error('Server Error'));
      await press('Confirm ce a venit');
      await sees(/^Există o confirmare în curs/);
      fails(refusal(code));
      await press('Confirm ce a venit');
      fireEvent.changeText(quantity(), '1');
      await press('Confirm ce a venit');
      await sees(/Biroul face NIR-ul/);
      expect(sent).toEqual([sent[0], sent[0], sent[0]]);
    },
  );

  // Here the refusal answers the very first attempt, so nothing has been counted. The form stays
  // open for changes, and the amounts sent are 3 and then 1.
  test('a receipt that the server refused can be corrected', async () => {
    await open('Nord');
    fails(refusal('not_on_site'));
    await press('Confirm ce a venit');
    await sees(/^Nu mai ești repartizat/);
    fireEvent.changeText(quantity(), '1');
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent.map(({ itemReceipts }) => itemReceipts[0]!.quantityReceived)).toEqual([3, 1]);
  });

  // The server can refuse in two shapes: a normal answer whose receipt says refused, or an error
  // that has the reason in its message and no code. Both have to count as a clear no and leave the
  // form open.
  test.each([
    ['in its answer', { receiptStatus: 'refused', committed: 0, reason: 'over_delivery_unconfirmed' }],
    ['in words alone', new Error('Uncaught Error: over_delivery_unconfirmed')],
  ])('a receipt that the server refused %s does not lock its form', async (_, refused) => {
    await open('Nord');
    // Chooses between a rejected call and a resolved one by the kind of value in the table.
    receiveOrderAtGate.mockImplementationOnce((_, receipt) => {
      sent.push(receipt);
      return refused instanceof Error ? Promise.reject(refused) : Promise.resolve({ receipt: refused });
    });
    await press('Confirm ce a venit');
    await sees(/^Pe un rând a venit mai mult/);
    fireEvent.press(screen.getByRole('checkbox', { name: 'A venit mai mult Nisip' }));
    // With 3 ordered, 4 is more than was due. The ticked box goes along as acceptOverDelivery.
    fireEvent.changeText(quantity(), '4');
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent[1]!.itemReceipts).toEqual([{ itemId: 'nisip', quantityReceived: 4, acceptOverDelivery: true }]);
  });

  // A colleague received 2 of the 3, so the server refuses the old fingerprint. The form reads the
  // order again, shows that 1 is left beside the 3 seen before, and sends the next receipt with
  // the new fingerprint.
  test('an order that a colleague has received in part meanwhile is counted anew, and what is left can be confirmed', async () => {
    await open('Nord');
    fails(refusal('order_snapshot_stale'));
    const lines = [{ ...order('Nord').lines[0]!, quantityReceived: 2 }];
    const fresh = { ...order('Nord'), snapshotSemanticFingerprint: 'received in part', lines };
    loadDeliveries.mockResolvedValueOnce({ ...deliveries, orders: [fresh] });
    await press('Confirm ce a venit');
    await sees('Nisip · mai vin 1 mc');
    await sees('Înainte, rămăsese de primit: 3 mc.');
    // The field is emptied and not filled with 1: the worker has to count again, as his earlier
    // amount rested on the old state.
    expect(quantity()).toHaveProp('value', '');
    fireEvent.changeText(quantity(), '1');
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    expect(sent[1]).toMatchObject({
      snapshotSemanticFingerprint: 'received in part',
      itemReceipts: [{ quantityReceived: 1 }],
    });
  });

  // The colleague's receipts bring the rest down to 2 and then to 1. The comparison still names 3,
  // the amount that this worker saw at first, and not the 2 in between.
  test('an order that changes twice is still held against what the worker first saw', async () => {
    await open('Nord');
    for (const quantityReceived of [1, 2]) {
      fails(refusal('order_snapshot_stale'));
      const lines = [{ ...order('Nord').lines[0]!, quantityReceived }];
      const fresh = { ...order('Nord'), snapshotSemanticFingerprint: `with ${quantityReceived}`, lines };
      loadDeliveries.mockResolvedValueOnce({ ...deliveries, orders: [fresh] });
      await press('Confirm ce a venit');
      await sees(`Nisip · mai vin ${3 - quantityReceived} mc`);
      fireEvent.changeText(quantity(), '1');
    }
    screen.getByText('Înainte, rămăsese de primit: 3 mc.');
  });

  // The refreshed list no longer has the order, which the form takes as nothing left.
  test('an order that a colleague has received whole meanwhile cannot be confirmed again', async () => {
    await open('Nord');
    fails(refusal('order_snapshot_stale'));
    loadDeliveries.mockResolvedValueOnce({ ...deliveries, orders: [] });
    await press('Confirm ce a venit');
    await sees('Nisip · mai vin 0 mc');
    // The query looks for an enabled button, so it finds none whether the button is disabled or
    // gone.
    expect(screen.queryByRole('button', { name: 'Confirm ce a venit', disabled: false })).toBeNull();
  });

  // Receiving also calls onReceived, and the screen answers by raising refreshKey. Together that
  // could make two readings; one is expected. The success message must stay even though the list
  // under it has become empty.
  test('the last delivery is seen to be received, and its list is read once', async () => {
    screen.rerender(section(0, () => screen.rerender(section(1))));
    loadDeliveries.mockResolvedValue({ ...deliveries, orders: [] });
    // Taken before the receipt, so that the difference counts what the receipt caused.
    const reads = loadDeliveries.mock.calls.length;
    await open('Nord');
    await press('Confirm ce a venit');
    await waitUntilGone(() => screen.queryAllByText(/^De primit pe șantier/));
    screen.getByText(/Biroul face NIR-ul/);
    expect(loadDeliveries.mock.calls.length).toBe(reads + 1);
  });

  // Follows the idempotency key over three attempts. After an unclear error the second keeps the
  // key of the first, even from a reopened form. The second is refused as stale, which proves that
  // the order has changed, and the third is then a new receipt with a new key.
  test('a retry is the same receipt, until the order is known to have changed', async () => {
    receiveOrderAtGate.mockImplementationOnce((_, receipt) => {
      sent.push(receipt);
      return Promise.reject(new Error('Server Error'));
    });
    await open('Nord');
    await press('Confirm ce a venit');
    // The worker reads that a repetition will not be counted twice.
    await sees(/nu se numără de două ori/);
    await press('Închide');
    await open('Nord');
    receiveOrderAtGate.mockImplementationOnce((_, receipt) => {
      sent.push(receipt);
      return Promise.reject(refusal('order_snapshot_stale'));
    });
    // The refusal as stale has to lead to exactly one new reading of the list.
    const loads = loadDeliveries.mock.calls.length;
    await press('Confirm ce a venit');
    await sees(/^Altcineva a primit/);
    expect(loadDeliveries.mock.calls.length).toBe(loads + 1);
    await press('Confirm ce a venit');
    await sees(/Biroul face NIR-ul/);
    const [first, second, third] = sent.map(({ idempotencyKey }) => idempotencyKey);
    expect([first === second, second === third]).toEqual([true, false]);
  });

  describe('confirmed while the photo is still on its way', () => {
    // Queues the next upload and keeps it open. It must be called before the picture is taken, or
    // the upload would find no answer.
    const photo = () => {
      const under = promise<string>();
      uploadGateReceiptPhoto.mockReturnValueOnce(under.made);
      return under;
    };
    const close = () => press('Închide');
    const arrive = (taken: ReturnType<typeof photo>, id = "Nord's note") => act(async () => taken.resolve(id));

    // Nord is confirmed with 2 and closed while its photo is on its way; Sud is sent and waits for
    // its answer. Nord's photo arrives just then, and its receipt must neither be dropped because
    // another is running nor be sent twice.
    test('a receipt goes out with it, once, as it was confirmed, also when its form was closed and another is sent just then', async () => {
      const [nord, sud] = [photo(), promise<{ receipt: { receiptStatus: string; committed: number } }>()];
      await open('Nord');
      fireEvent.changeText(quantity(), '2');
      await photograph();
      await begin('Confirm ce a venit');
      await close();
      expect(sent).toEqual([]);
      await open('Sud');
      receiveOrderAtGate.mockImplementationOnce((_, receipt) => {
        sent.push(receipt);
        return sud.made;
      });
      await begin('Confirm ce a venit');
      await arrive(nord);
      // Nord goes out before Sud has been answered.
      await waitFor(() => expect(sent).toHaveLength(2));
      await act(async () => sud.resolve({ receipt: { receiptStatus: 'success', committed: 1 } }));
      await sees(/Biroul face NIR-ul/);
      // toMatchObject compares the length of arrays too, so these two receipts are the whole
      // traffic.
      expect(sent).toMatchObject([
        { orderId: 'Sud' },
        { orderId: 'Nord', invoicePhotoStorageId: "Nord's note", itemReceipts: [{ quantityReceived: 2 }] },
      ]);
    });

    // Changing an amount takes back a confirmation that waits for a photo. The first round changes
    // it in the same form and does not confirm again, so the photo arrives and nothing is sent.
    // The second round changes it in a reopened form and confirms once more, and the receipt then
    // goes out.
    test('a receipt that he has changed since waits for his word, in the same form and in one that he opens again', async () => {
      for (const reopens of [false, true]) {
        const taken = photo();
        await open('Nord');
        await photograph();
        await begin('Confirm ce a venit');
        if (reopens) {
          await close();
          await open('Nord');
          expect(screen.queryByText(/^Poza nu s-a trimis/)).toBeNull();
        }
        // While the confirmation waits for the photo, the button cannot be pressed.
        expect(screen.queryByRole('button', { name: 'Confirm ce a venit', disabled: false })).toBeNull();
        fireEvent.changeText(quantity(), '1');
        if (reopens) await begin('Confirm ce a venit');
        await arrive(taken);
        // The receipt of the second round closes its form, so there is nothing left to close here.
        if (reopens) break;
        await sees(/Avizul e fotografiat/);
        await close();
      }
      await sees(/Biroul face NIR-ul/);
      // A single receipt for both rounds, which shows that the first one sent nothing.
      expect(sent).toMatchObject([{ invoicePhotoStorageId: "Nord's note", itemReceipts: [{ quantityReceived: 1 }] }]);
    });

    // The word says when the receipt is sent: before the camera has returned the picture, or
    // after. In both cases the worker confirms from a reopened form without waiting, and the photo
    // that completes later may not send a second receipt or bring the draft back.
    test.each(['before', 'after'])(
      'a receipt that goes without it %s the camera has handed it over goes once, and leaves no draft',
      async (when) => {
        jest.spyOn(camera, 'takeLeftPhotos').mockResolvedValue([]);
        const removed = jest.spyOn(files, 'remove');
        const [taken, uploaded] = [promise<string>(), photo()];
        const uri = `file:///${when}.jpg`;
        const isSending = () =>
          waitFor(() =>
            expect(uploadGateReceiptPhoto).toHaveBeenLastCalledWith(expect.objectContaining({ fileUri: uri })),
          );
        takeAvizPhoto.mockReturnValueOnce(taken.made);
        await open('Nord');
        await begin('Fotografiază avizul');
        if (when === 'after') {
          taken.resolve(uri);
          await isSending();
        }
        await close();
        await open('Nord');
        fireEvent.changeText(quantity(), '2');
        await press('Confirm ce a venit');
        await sees(/Biroul face NIR-ul/);
        // In the 'after' case the promise is already resolved and this does nothing, so both cases
        // share the lines that follow.
        taken.resolve(uri);
        await isSending();
        await arrive(uploaded);
        // The picture that no receipt needs is deleted from the phone.
        await waitFor(() => expect(removed).toHaveBeenCalledWith(uri));
        expect(sent).toHaveLength(1);
        screen.rerender(section(1));
        await open('Nord');
        // The amount is 3 again and no photo is shown, so the late upload has left nothing behind.
        expect([quantity().props.value, isPhotographed()]).toEqual(['3', false]);
      },
    );

    // The receipt was waiting for its photo when Carmen signed in. It must not go out under her
    // session. Back with the first worker, the form has the 2 and the photo, and the button is
    // enabled.
    test('a receipt stays with its worker when another one signs in meanwhile, and he sees that it has not gone', async () => {
      const taken = photo();
      await open('Nord');
      fireEvent.changeText(quantity(), '2');
      await photograph();
      await begin('Confirm ce a venit');
      await close();
      act(() => signInAs(CARMEN));
      await arrive(taken);
      screen.unmount();
      await showSignedIn(section(0));
      await open('Nord');
      expect([sent, quantity().props.value, isPhotographed()]).toEqual([[], '2', true]);
      screen.getByRole('button', { name: 'Confirm ce a venit', disabled: false });
      // Nothing had been sent, so the form may not speak of a confirmation under way.
      expect(screen.queryByText(/^Există o confirmare în curs/)).toBeNull();
    });

    // The waiting receipt does not depend on the page. The worker leaves, returns to a new copy of
    // the section and finds the order still waiting; when the photo comes, the receipt is sent
    // once and the new form closes.
    test('a receipt goes out once also when he has left the page, where he then finds it on its way, and gone', async () => {
      const taken = photo();
      await open('Nord');
      await photograph();
      await begin('Confirm ce a venit');
      await close();
      // Drawing something else in between unmounts the section, so the second rendering starts
      // without its former state.
      for (const page of [<Fragment key="another" />, section(0)]) screen.rerender(page);
      await open('Nord');
      expect(screen.queryByRole('button', { name: 'Confirm ce a venit', disabled: false })).toBeNull();
      expect(screen.queryByText(/^Poza nu s-a trimis/)).toBeNull();
      // From now on the server lists Sud alone, as it would once Nord is received.
      loadDeliveries.mockResolvedValue({ ...deliveries, orders: [order('Sud')] });
      await arrive(taken);
      await waitFor(() => expect(sent).toMatchObject([{ invoicePhotoStorageId: "Nord's note" }]));
      await sees(/Biroul face NIR-ul/);
      await sees('De primit pe șantier · 1');
      expect(screen.queryAllByLabelText('Cantitate primită Nisip')).toHaveLength(0);
    });

    test('a receipt goes once when he taps twice, to be sure', async () => {
      const taken = photo();
      await open('Nord');
      await photograph();
      const button = screen.getByRole('button', { name: 'Confirm ce a venit' });
      // Both presses fall into one act, before the screen can redraw with the button disabled, so
      // the code behind the button has to hold back the second.
      await act(async () => {
        for (const _ of ['first', 'second']) fireEvent.press(button);
      });
      await arrive(taken);
      await sees(/Biroul face NIR-ul/);
      expect(sent).toHaveLength(1);
    });

    // Opening the camera and closing it again must not store a draft. The order is then received
    // in part by others: a draft kept from the first opening would still say 3, whereas the field
    // must say 1, from 3 ordered less 2 received.
    test('whoever closes the camera without a picture has counted nothing', async () => {
      takeAvizPhoto.mockResolvedValueOnce(null as never);
      await open('Nord');
      await begin('Fotografiază avizul');
      await close();
      const lines = [{ ...order('Nord').lines[0]!, quantityReceived: 2 }];
      loadDeliveries.mockResolvedValue({ ...deliveries, orders: [{ ...order('Nord'), lines }] });
      screen.rerender(section(1));
      await sees('De primit pe șantier · 1');
      await open('Nord');
      expect(quantity()).toHaveProp('value', '1');
    });

    // The photo fails while the form is closed, so nobody sees the message at that moment. It has
    // to be there at the next opening, and the receipt must not have left without the photo.
    test('a receipt whose photo fails stays as it was, and he reads that when he opens it', async () => {
      const taken = photo();
      await open('Nord');
      await photograph();
      await begin('Confirm ce a venit');
      await close();
      await act(async () => taken.reject(new Error('gate_photo_timeout')));
      await open('Nord');
      await sees(/^Poza nu s-a trimis/);
      expect(sent).toEqual([]);
    });
  });
});

// Goes through a withdrawal that is refused three times and then accepted. The first press asks,
// the second sends. The refusal means that the request changed meanwhile, so the list is read
// again.
test('a request is withdrawn at the second press, as it was seen, and a refusal reads the list again', async () => {
  const row: MyRequestRow = {
    ...{ requestId: 'r', requestNumber: 'CM-1', updatedAt: 7, status: 'pending', urgency: 'normal', taskId: null },
    ...{ lines: [], canCancel: true },
  };
  const loadMyRequests = jest.fn(() => Promise.resolve({ rows: [row], isDone: true, cursor: null }));
  const cancelMyRequest = jest.fn(() => Promise.reject(refusal('request_not_cancellable')));
  const onState = jest.fn();
  await showSignedIn(<MyRequestsSection refreshKey={0} {...{ loadMyRequests, cancelMyRequest, onState }} />);
  await press('Retrage cererea CM-1');
  expect(cancelMyRequest).not.toHaveBeenCalled();
  await press('Sigur retrag cererea CM-1');
  await sees(/^Cererea s-a schimbat/);
  // The request is passed as the worker saw it, with the updatedAt of that moment.
  expect(cancelMyRequest.mock.calls).toEqual([[captureSession(), row]]);
  // Once when the section appeared and once because of the refusal.
  expect(loadMyRequests).toHaveBeenCalledTimes(2);
  expect(onState).toHaveBeenLastCalledWith('requests', 'ready');

  // On a silent network the list takes its time, and the button works meanwhile.
  loadMyRequests.mockReturnValue(new Promise(() => undefined));
  // The question stays up after a refusal, so one press is enough for each further try, even with
  // the reading unanswered.
  for (const tries of [2, 3]) {
    await press('Sigur retrag cererea CM-1');
    expect(cancelMyRequest).toHaveBeenCalledTimes(tries);
  }
  cancelMyRequest.mockResolvedValue(undefined as never);
  await press('Sigur retrag cererea CM-1');
  // The reading is still open, so this text comes from the change that the hook makes to its own
  // list.
  await sees('Retrasă');
  await waitUntilGone(() => screen.queryAllByRole('button', { name: /cererea CM-1$/ }));
});

const UNHEARD = /^Nu avem încă confirmarea/;
/**
 * Makes a new error at each call, as for a server that took the call and did not answer.
 */
const lost = () => networkLoss('silent', 'ETIMEDOUT');

// Losing the answer is told differently from a refusal, because the withdrawal may have worked. At
// the second try the answer is lost again, but the list now shows the request as cancelled, and so
// neither message may remain.
test('a withdrawal whose answer was lost is told as unconfirmed, and no longer once the list has it', async () => {
  const row = {
    ...{ requestId: 'r', requestNumber: 'CM-1', updatedAt: 7, status: 'pending', urgency: 'normal', taskId: null },
    ...{ lines: [], canCancel: true },
  };
  const page = (...rows: MyRequestRow[]) => ({ rows, isDone: true, cursor: null });
  // Answers with the open request at first; the later stub replaces it with the cancelled one.
  const loadMyRequests = jest.fn(async () => page(row));
  const cancelMyRequest = () => Promise.reject(lost());
  await showSignedIn(<MyRequestsSection refreshKey={0} {...{ loadMyRequests, cancelMyRequest }} />);
  await press('Retrage cererea CM-1');
  await press('Sigur retrag cererea CM-1');
  await sees(UNHEARD);
  loadMyRequests.mockResolvedValue(page({ ...row, status: 'cancelled', canCancel: false }));
  await press('Sigur retrag cererea CM-1');
  await sees('Retrasă');
  expect([UNHEARD, /nu a fost retrasă/].map((text) => screen.queryByText(text))).toEqual([null, null]);
});

// The first reading works and the later ones fail. After a lost answer the request has to stay, as
// nobody knows whether it was decided. After a clear answer it has to go, although the list cannot
// confirm that.
test('a request that was decided leaves the list where that cannot be read again, and an unheard one stays', async () => {
  const row = { requestId: 'r', updatedAt: 7, requesterName: 'Ion', urgency: 'normal', lines: [], yours: false };
  const loadRows = jest
    .fn()
    .mockRejectedValue(lost())
    .mockResolvedValueOnce({ rows: [row], partial: false });
  // The first decision loses its answer; the ones after it succeed.
  const decideRequest = jest.fn().mockResolvedValue(undefined).mockRejectedValueOnce(lost());
  await showSignedIn(<ApproveRequestsSection {...{ decideRequest, loadRows }} />);
  await sees('De aprobat · 1');
  await press('Aprobă');
  await sees(UNHEARD);
  await press('Aprobă');
  await sees(/^Aprobată/);
  expect(screen.queryByText(/^De aprobat/)).toBeNull();
});

// Passes no stub for the decision, so the real service meets the disconnected phone. The message
// must say that nothing was sent, which is more definite than an unheard answer.
test('a request that is decided without a network reads as not sent', async () => {
  const row = { requestId: 'far', updatedAt: 7, requesterName: 'Ion', urgency: 'normal', lines: [], yours: false };
  await showSignedIn(<ApproveRequestsSection loadRows={async () => ({ rows: [row], partial: false })} />);
  await sees('De aprobat · 1');
  act(() => phone.network.disconnect());
  await press('Aprobă');
  await sees(/^Decizia nu s-a trimis. Ai nevoie de semnal/);
  // Restored for the tests that follow, since the simulated phone is shared.
  act(() => phone.network.connect());
});

// Of two requests one is his own, so one approve button is offered for the two. The plus after the
// count comes from `partial`, which says that there are more than were read.
test('nobody is offered to decide a request of his own, and a rejection carries its reason', async () => {
  const row = { updatedAt: 7, requesterName: 'Ion', urgency: 'urgent', lines: [], yours: false };
  const rows = [
    { ...row, requestId: 'mine', yours: true },
    { ...row, requestId: 'his' },
  ];
  const decideRequest = jest.fn(() => Promise.resolve());
  const loadRows = jest
    .fn()
    .mockResolvedValueOnce({ rows, partial: true })
    .mockResolvedValue({ rows: [], partial: false });
  await showSignedIn(<ApproveRequestsSection {...{ decideRequest, loadRows }} />);
  await sees('De aprobat · 2+');
  screen.getByText('Cererea ta o aprobă altcineva.');
  expect(screen.getAllByRole('button', { name: 'Aprobă' })).toHaveLength(1);
  await press('Respinge');
  const reason = screen.getByLabelText('Motivul respingerii');
  // Blanks at the ends do not count: two letters leave the button disabled, and the four of the
  // next try enable it.
  fireEvent.changeText(reason, ' nu ');
  expect(screen.queryByRole('button', { name: 'Respinge', disabled: false })).toBeNull();
  fireEvent.changeText(reason, ' Avem ');
  await press('Respinge');
  await sees('Respinsă. Ion vede motivul pe telefon.');
  // The reason goes out trimmed, and the updatedAt he saw goes with it.
  const args = { requestId: 'his', expectedUpdatedAt: 7, reason: 'Avem' };
  expect(decideRequest.mock.calls).toEqual([[captureSession(), 'reject', args]]);
});

// The worker is writing a reason for the first request when a refresh replaces it with the second.
// The open field has to close, and the one for the second request has to start empty.
test('a reason that was written for one request never rejects another, when the office decides the first meanwhile', async () => {
  const row = { updatedAt: 7, requesterName: 'Ion', urgency: 'normal', lines: [], yours: false };
  const [first, second] = ['first', 'second'].map((requestId) => ({ ...row, requestId }));
  const loadRows = jest.fn().mockResolvedValueOnce({ rows: [first], partial: false });
  loadRows.mockResolvedValue({ rows: [second], partial: false });
  const section = (refreshKey: number) => <ApproveRequestsSection {...{ refreshKey, loadRows }} />;
  await showSignedIn(section(0));
  await press('Respinge');
  fireEvent.changeText(screen.getByLabelText('Motivul respingerii'), 'Avem în depozit');
  screen.rerender(section(1));
  await waitUntilGone(() => screen.queryAllByLabelText('Motivul respingerii'));
  await press('Respinge');
  // Empty, though the earlier text was never sent.
  expect(screen.getByLabelText('Motivul respingerii')).toHaveProp('value', '');
});

// Starts without a network. The failed reading shows no heading, and connecting is enough to read
// again. A refresh then brings a second request, and a refresh that fails leaves both in place.
test('what waits for approval comes with the connection and with each refresh, and stays when nobody answers', async () => {
  phone.network.disconnect();
  const row = { requestId: 'r', updatedAt: 7, requesterName: 'Ion', urgency: 'normal', lines: [], yours: false };
  const rows = [row];
  // Copies the rows at each reading, so the push below shows up with the next answer and not in an
  // earlier one.
  const loadRows = jest.fn(async () => ({ rows: [...rows], partial: false }));
  const section = (refreshKey: number) => <ApproveRequestsSection {...{ refreshKey, loadRows }} />;
  loadRows.mockRejectedValueOnce(new Error('offline'));
  await showSignedIn(section(0));
  await act(async () => undefined);
  expect(screen.queryByText(/^De aprobat/)).toBeNull();
  act(() => phone.network.connect());
  await sees('De aprobat · 1');
  rows.push({ ...row, requestId: 'later' });
  screen.rerender(section(1));
  await sees('De aprobat · 2');
  loadRows.mockRejectedValueOnce(new Error('silent'));
  screen.rerender(section(2));
  await act(async () => undefined);
  screen.getByText('De aprobat · 2');
});

// Mounts the whole screen over stubbed queries to see how its sections behave together when the
// connection or one of the readings fails.
describe('what the office has for him', () => {
  beforeEach(() => {
    jest.spyOn(convex, 'watchQuery').mockReturnValue({
      // The live queries give no answer, so what the sections show comes from the single queries
      // below.
      onUpdate: () => () => undefined,
      localQueryResult: () => undefined,
    });
    // A quantityMilli of 2000 stands for 2 bags.
    const use = {
      declarationId: 'd',
      materialName: 'Ciment',
      quantityMilli: 2000,
      unit: 'sac',
      occurredAt: 1,
      taskId: null,
    };
    const order = { orderId: 'Nord', orderNumber: '1', supplier: 'Nord', lines: [] };
    jest.spyOn(singleCalls, 'query').mockImplementation(async (name) => {
      // Fails by the stubbed connection state, so a test can have a phone with a network and a
      // server that does not answer.
      if (!convex.isConnected()) throw networkLoss('silent', 'ETIMEDOUT');
      // Matches on the end of the query's name; names that match neither line get null.
      if (name.endsWith('listMyConsumptionForSession')) return { rows: [{ ...use, state: 'pending' }] } as never;
      return (name.endsWith('listSiteDeliveriesForSession') ? { orders: [order] } : null) as never;
    });
  });

  // The lists appear by themselves once the network is there. Sending the app to the background
  // and back without a network must not take them away again.
  test('comes when the network is back, and stays when it goes again', async () => {
    phone.network.disconnect();
    await showSignedIn(<MaterialeScreen />);
    await sees(/^Fără internet. Cererile și livrările/);
    act(() => phone.network.connect());
    await sees('De primit pe șantier · 1');
    await sees('Ce am folosit');
    act(() => phone.network.disconnect());
    await act(async () => {
      phone.application.setState('background');
      phone.application.setState('active');
    });
    screen.getByText('Ce am folosit');
    phone.network.connect();
  });

  // Lets one of three readings fail while the others work. The screen has to say so, as that
  // section alone would simply draw nothing, and one retry must clear the notice.
  test.each(['listSiteDeliveries', 'listRequestsToApprove', 'listMyConsumption'])(
    'is not missed without a word when only %s fails',
    async (name) => {
      // Kept before the stub is replaced, because the new one passes the other names on to it and
      // is itself replaced by it before the retry.
      const answer = jest.mocked(singleCalls.query).getMockImplementation()!;
      const query = jest.mocked(singleCalls.query).mockImplementation(async (...call) => {
        if (call[0].includes(name)) throw new Error('Server Error');
        return answer(...call);
      });
      await showSignedIn(<MaterialeScreen />);
      await sees('Nu putem încărca cererile acum');
      query.mockImplementation(answer);
      await press('Încearcă din nou');
      await waitUntilGone(() => screen.queryAllByText('Nu putem încărca cererile acum'));
    },
  );

  // The phone reports a network, but the server cannot be reached, and the screen must show itself
  // as offline. When the connection comes up no event of the phone tells of it, so the listeners
  // of the server client have to start the readings.
  test('comes as soon as somebody answers on a network that the phone took for a good one', async () => {
    const isConnected = jest.mocked(convex.isConnected).mockReturnValue(false);
    await showSignedIn(<MaterialeScreen />);
    await sees(/^Fără internet. Cererile și livrările/);
    expect(screen.queryByText(/^De primit pe șantier/)).toBeNull();
    isConnected.mockReturnValue(true);
    act(() => {
      // Calls the listeners that the screen registered with the stub, which does not call them on
      // its own.
      for (const [tell] of jest.mocked(convex.onConnectionChange).mock.calls) tell();
    });
    await sees('De primit pe șantier · 1');
    await sees('Ce am folosit');
  });
});

/**
 * The history with nothing waiting on the phone, so an empty answer shows the text about having no
 * requests. The tests choose how a row is drawn.
 */
const history = (renderRequest: ComponentProps<typeof WorkerMaterialHistory>['renderRequest']) => (
  <WorkerMaterialHistory
    hasLocalRequests={false}
    confirmingId={null}
    onConfirm={jest.fn()}
    renderRequest={renderRequest}
  />
);

// Gives three answers in turn: two refusals with different codes, then an empty history. The first
// is retried with the button, the second ends with the new token alone, and the empty text may
// appear only for the third.
test('a refused history says why, and never that there are no requests; a retry asks anew, and so does a renewed session', async () => {
  const report = jest.spyOn(errorReportingService, 'captureException');
  const refused = (code: string) => () => {
    throw refusal(code);
  };
  // Each started query takes the next answer, so a query too many would run out of them.
  const answers: (() => unknown)[] = [
    refused('material_history_scope_partial'),
    refused('material_history_session_required'),
    () => ({ page: [], isDone: true, continueCursor: '' }),
  ];
  jest.spyOn(convex, 'watchQuery').mockImplementation(() => {
    const answer = answers.shift()!;
    return { onUpdate: () => () => undefined, localQueryResult: answer } as never;
  });
  await showSignedIn(history(() => null));
  await sees('Lista nu poate fi încărcată complet');
  // A refusal tells nothing about whether there are requests.
  expect(screen.queryByText('Nicio cerere accesibilă')).toBeNull();
  await press('Încearcă din nou');
  await sees('Intră din nou în cont');
  act(renewToken);
  await sees('Nicio cerere accesibilă');
  // Two refusals, two reports: drawing the same error again must not report it anew.
  expect(report.mock.calls.map(([, context]) => context)).toEqual(Array(2).fill({ source: 'WorkerMaterialHistory' }));
});

// Checks the two boundaries, one inside the other. An error in the items of CM-1 stays within its
// details; an error in drawing a row takes down the list, but not the page around it.
test('a request that cannot be drawn leaves the rest of the history, and a row that cannot the rest of the page', async () => {
  // React logs errors that a boundary catches, which would clutter the output here.
  jest.spyOn(console, 'error').mockImplementation();
  const rows = ['CM-1', 'CM-2'].map((requestNumber) => ({ _id: requestNumber, requestNumber, status: 'pending' }));
  // Left undefined at first, so mapping over the items throws while they are drawn.
  let items: object[] | undefined;
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => {
    // The name of the paged query ends this way; the query for a single request does not.
    const answer = name.endsWith('Page')
      ? { page: rows, isDone: true, continueCursor: '' }
      : { itemsComplete: true, items };
    return { onUpdate: () => () => undefined, localQueryResult: () => answer } as never;
  });
  await showSignedIn(history((_, details) => details));
  await press('Vezi articolele cererii CM-1');
  await sees('Nu putem încărca cererile acum');
  // CM-2 can still be opened while CM-1 shows its failure.
  screen.getByRole('button', { name: 'Vezi articolele cererii CM-2' });
  // The retry reads a record with an empty but complete list, which draws the notice about having
  // no items.
  items = [];
  await press('Încearcă din nou');
  await sees(/^Cererea nu are articole/);

  screen.rerender(
    history(() => {
      // Thrown by the caller's own drawing of a card, outside the inner boundary.
      throw new Error('no such date');
    }),
  );
  await sees('Nu putem încărca cererile acum');
});
