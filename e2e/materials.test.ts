/*
 * Follows requests for materials through lost answers, lost requests, a closed application and a
 * change of worker, and checks that each is booked once. The tests share one phone and one
 * backend, so they compare with counts and stock read at their own start. Faults and the network
 * switch decide what gets through, the phone is killed or handed over in between, and the office's
 * records tell what really arrived.
 */
import { createRequest } from '@simulator/backend/rules/materials/requests';
import { changeTask } from '@simulator/backend/rules/tasks/task';
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, vasile } = DEMONSTRATION.workers;
const phone = phoneInBrowser({ hasTouch: true });
const { button, press, field } = phone;

const sees = (text: string | RegExp) =>
  phone.page.getByText(text, { exact: true }).locator('visible=true').first().waitFor();
const waiting = () => phone.page.getByRole('heading', { name: 'Pe telefon' });
const openMaterials = () => phone.page.goto(`${phone.simulator.address}/materiale`);

const CEMENT = 'Ciment 42,5 R';
/**
 * The backend function whose calls the faults below drop, named as the fault's target.
 */
const RECEIPTS = 'materialRequests:confirmReceiptForSession';
const materials = () => phone.office.readMaterials();
/**
 * Throws where cement has no stock row, unlike a reading of 0, so a wrong name cannot pass for an
 * empty stock.
 */
const stock = () => materials().stock.find(({ materialName }) => materialName === CEMENT)!.quantityMilli / 1000;
const ofIon = <T extends { workerId: string }>(list: readonly T[]) => list.filter(({ workerId }) => workerId === ion);

/**
 * Clears what earlier steps or the demonstration left pending, so that the one "Aprobă" on the
 * chief's screen belongs to the request under test and counts start from zero.
 */
function rejectWaiting(): void {
  for (const { _id: requestId, status } of materials().requests) {
    if (status === 'pending') phone.office.decideMaterialRequest({ requestId, status: 'rejected', reason: 'Avem' });
  }
}

async function chooseCement(): Promise<void> {
  await field('Ce material?').fill('cim');
  await press(`Alege ${CEMENT}`);
}

/** A tap that meets the session's renewal opens nothing, and the worker taps again. */
const openReceipt = () =>
  until(async () => {
    // Pressed only while the form is closed: a retry after a slow opening then just waits for the
    // form. The short time limit below is what makes a swallowed tap fail soon enough to be
    // repeated.
    if (!(await button('Confirmă cantitățile primite').isVisible())) await press('Confirmă primirea');
    await button('Confirmă cantitățile primite').waitFor({ timeout: 5000 });
  });

async function enterReceipt(quantity: string): Promise<void> {
  await openReceipt();
  await field(`Cantitate primită ${CEMENT}`).fill(quantity);
  await press('Confirmă cantitățile primite');
}
const isConfirmed = () => button('Confirmă cantitățile primite').waitFor({ state: 'hidden' });

beforeAll(async () => {
  await phone.beginShift(ion);
});

test('what a worker asked for is in the stock once, though the phone dies before it hears of the receipt', async () => {
  rejectWaiting();
  await openMaterials();
  await press('Cerere nouă de materiale');
  await chooseCement();
  await field('Cantitate').fill('20');
  await press('Trimite cererea de materiale');
  await press('Gata');
  const request = () => ofIon(materials().requests)[0]!;
  await until(() => expect(request()).toMatchObject({ status: 'pending', items: [{ quantityMilli: 20_000 }] }));
  await sees('Trimisă, așteaptă aprobarea');
  // The second tap falls on the question, and answers nothing.
  await phone.pressTwice(button(/^Retrage cererea/).first(), { afterMs: 50 });
  // The first tap turned the button into this question. That it is still there, and the request
  // still pending after a rest, shows that the second tap did not confirm.
  await button(/^Sigur retrag cererea/).waitFor();
  await phone.rest();
  expect(request().status).toBe('pending');
  // The id and the stock are taken before anything is received; all later amounts are measured
  // from this stock.
  const [{ _id: requestId }, before] = [request(), stock()];

  await phone.handTo(vasile);
  await openMaterials();
  await press('Aprobă');
  await until(() => expect(request().status).toBe('approved'));
  phone.office.decideMaterialRequest({ requestId, status: 'delivered' });

  await phone.handTo(ion);
  await openMaterials();
  // The backend handles the call and its answer is lost, so the stock rises while the phone does
  // not learn of it. The fault is used up after one call.
  phone.office.addFault({ target: RECEIPTS, fault: { do: 'drop', lost: 'answer' }, times: 1 });
  await enterReceipt('15');
  // The kill has to wait for the booking, or the phone could die before the receipt has left it.
  await until(() => expect(stock()).toBe(before + 15));
  await phone.kill();
  await openMaterials();
  await openReceipt();
  await sees(/^Există o confirmare în curs/);
  // Sends again what was already booked. The stock must stay at before + 15; a second booking
  // would make it before + 30.
  await press('Confirmă cantitățile primite');
  await isConfirmed();
  expect(stock()).toBe(before + 15);

  // This one never arrives, and the office changes the delivery meanwhile.
  await until(() => expect(request().items[0]!.receivedMilli).toBe(15_000));
  // This time the call itself is lost: 19 is entered on the phone, but the backend still has 15.
  phone.office.addFault({ target: RECEIPTS, fault: { do: 'drop', lost: 'request' }, times: 1 });
  await enterReceipt('19');
  await sees(/^Există o confirmare în curs/);
  await phone.kill();
  // The quantity goes to 21 and back to 20, so it ends where it began. The kept confirmation is
  // refused all the same, since the delivery was changed after it was written.
  phone.office.changeMaterialQuantity({ id: requestId, quantity: 21 });
  phone.office.changeMaterialQuantity({ id: requestId, quantity: 20 });
  await openMaterials();
  await openReceipt();
  await press('Confirmă cantitățile primite');
  await sees(/^Livrarea s-a schimbat/);
  // 20 is the total received, of which 15 is booked already: the stock gains 5 more and ends at
  // before + 20, which completes the request.
  await enterReceipt('20');
  await isConfirmed();
  await sees('Primită');
  expect([stock(), request().status]).toEqual([before + 20, 'completed']);
});

test('a request whose task went to somebody else while the phone was offline goes out again with all that was written', async () => {
  const task = phone.office.listTasks({ workerId: ion }).at(-1)!;
  await openMaterials();
  await press('Cerere nouă de materiale');
  await phone.page.getByText(task.title).locator('visible=true').last().click();
  await field('Ce material?').fill('Distanțiere');
  await field('Cantitate').fill('200');
  await press('Detalii (opțional)');
  await field('Detalii (opțional)').fill('De 25 mm');
  // Cut off before sending, so that the request waits on the phone while its task changes hands.
  phone.control.network.disconnect();
  await press('Trimite cererea de materiale');
  await press('Gata');
  const now = phone.control.time.now();
  // Changed straight in the backend: the phone is offline and still sends the request with the
  // task as Ion's.
  phone.simulator.backend.change((db) => changeTask({ db, now }, db.get('tasks', task._id)!, { workerId: vasile }));
  phone.control.network.connect();
  await press('Corectează și trimite din nou');
  await press('Trimite cererea de materiale');
  await press('Gata');
  await waiting().waitFor({ state: 'hidden' });
  const requests = ofIon(materials().requests).filter(({ items }) => items[0]!.materialName === 'Distanțiere');
  // An array must match in length too, so a second copy would fail here. 200 pieces are kept as
  // 200,000 thousandths.
  expect(requests).toMatchObject([{ notes: 'De 25 mm', items: [{ quantityMilli: 200_000, unit: 'buc' }] }]);
});

test('without a network nothing is lost or sent twice, and the next worker sees and sends none of it', async () => {
  const counts = () => [ofIon(materials().requests).length, ofIon(materials().uses).length];
  const [requests, uses] = counts() as [number, number];
  const before = stock();
  await openMaterials();
  await press('Cerere nouă de materiale');
  await chooseCement();
  await field('Cantitate').fill('3');
  phone.control.network.disconnect();
  await press('Trimite cererea de materiale');
  await press('Gata');
  await press('Am folosit material');
  await press(`Alege ${CEMENT}`);
  await field('Cantitatea folosită').fill('2,5');
  await press('Salvează ce am folosit');
  await press('Gata');
  await press('Cerere nouă de materiale');
  await field('Ce material?').fill('Sfoară de zid');
  // The unsent draft must have reached the phone's storage before the kill, or there would be
  // nothing to find after it.
  await until(() => expect(phone.keptTexts()).toContain('Sfoară de zid'));
  await phone.kill();

  await openMaterials();
  await sees(/^Fără internet\. Cererile și livrările/);
  await sees('3 sac');
  await sees('2,5 saci');
  await press('Cerere nouă de materiale');
  await until(async () => expect(await field('Ce material?').inputValue()).toBe('Sfoară de zid'));

  // Set before the network returns, so that Ion's waiting entries cannot get through before the
  // phone is Vasile's. Without a number of times it lasts until it is lifted.
  phone.office.addFault({ target: 'mobileAgentControlPlane:ingestFieldActionsForSession', fault: { do: 'fail' } });
  phone.control.network.connect();
  await phone.handTo(vasile);
  await openMaterials();
  await press('Cerere nouă de materiale');
  await sees('Bloc de locuințe Aviației');
  expect(await field('Ce material?').inputValue()).toBe('');
  expect(await button(`Alege ${CEMENT}`).count()).toBe(0);
  expect(await waiting().count()).toBe(0);
  // From here on Ion's entries could go out. Ten minutes with Vasile signed in must still leave
  // the counts as they were.
  phone.office.liftFault();
  await phone.pass(10 * MINUTE);
  expect(counts()).toEqual([requests, uses]);

  await phone.handTo(ion);
  await openMaterials();
  // One more of each, though sending was tried under a fault and the phone was killed and handed
  // over in between.
  await phone.passUntil(() => expect(counts()).toEqual([requests + 1, uses + 1]));
  await waiting().waitFor({ state: 'hidden' });
  await sees('Scăzut din stoc');
  await press('Cerere nouă de materiale');
  await until(async () => expect(await field('Ce material?').inputValue()).toBe('Sfoară de zid'));
  // Only the use touches the stock, by 2.5. The request for 3 adds nothing before it is received,
  // and the draft was not sent.
  expect([counts(), stock()]).toEqual([[requests + 1, uses + 1], before - 2.5]);
});

test('the catalogue offers a material with its whole name, also with a long one', async () => {
  const name = 'Cuie pentru lemn cu cap lat, zincate, 80 mm, cutie de 5 kg';
  phone.simulator.backend.change((db) => db.patch('materials', 'material_nails', { name }));
  await openMaterials();
  await press('Cerere nouă de materiale');
  await field('Ce material?').fill('cuie');
  const { x, width } = (await button(`Alege ${name}`).boundingBox())!;
  // The button's right edge has to lie within the screen, so a long name may not push it out
  // sideways.
  expect(x + width).toBeLessThan(phone.page.viewportSize()!.width);
});

test('each request that a chief presses is approved, and none by the second press of whoever wants to be sure', async () => {
  rejectWaiting();
  phone.simulator.backend.change((db) => {
    const now = phone.control.time.now();
    const asked = { companyId: DEMONSTRATION.company, workerId: ion, projectId: DEMONSTRATION.sites.aviatiei };
    const items = [{ materialName: 'Lavabilă', quantityMilli: 1000, unit: 'l' }];
    // Five equal requests: their buttons look the same, so a tap can land on the next request once
    // the one before has gone.
    for (const _ of Array(5)) createRequest({ db, now }, { ...asked, urgency: 'normal', createdAt: now, items });
  });
  const waitingRequests = () => materials().requests.filter(({ status }) => status === 'pending').length;
  const lookAtNext = async (left: number) => {
    await sees(`De aprobat · ${left}`);
    expect(waitingRequests()).toBe(left);
    // This second sets apart presses that must each count from the quick double press below.
    await phone.pass(1000);
  };
  await phone.handTo(vasile);
  await openMaterials();
  await button('Aprobă').first().click();
  await lookAtNext(4);
  // The second tap comes 400 ms after the next button has taken the place of the first. It must
  // approve nothing: 4 go down to 3, not to 2.
  await phone.pressTwice(button('Aprobă').first(), { afterMs: 400 });
  await phone.rest();
  await lookAtNext(3);
  for (const left of [2, 1]) {
    await button('Aprobă').first().tap();
    await lookAtNext(left);
  }
  // He leaves at once.
  const back = (await button('Înapoi').boundingBox())!;
  await button('Aprobă').tap();
  await phone.page.touchscreen.tap(back.x + back.width / 2, back.y + back.height / 2);
  await phone.page.waitForURL((url) => url.pathname !== '/materiale');
  // Leaving the screen at once must not lose the approval that was under way.
  await until(() => expect(waitingRequests()).toBe(0));
});
