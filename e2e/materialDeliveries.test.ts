/*
 * Plays a material delivery through the worker's phone and checks the result in the office's
 * records and in the stock. One phone serves both tests: it starts with Ion, who books an ordered
 * delivery with a photographed note, and is then handed to Vasile, who approves and receives
 * Mihai's request, and at last to Mihai. The screen is driven by its Romanian labels, while
 * quantities are read from the simulated office.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion, mihai, vasile } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { button, press, field } = phone;

const sees = (text: string | RegExp) =>
  phone.page.getByText(text, { exact: true }).locator('visible=true').first().waitFor();
const openMaterials = () => phone.page.goto(`${phone.simulator.address}/materiale`);

/**
 * Quantities are kept in thousandths: 8250 reads as 8.25. A material without a stock row counts as
 * 0, so it can be asked for before its first receipt.
 */
const stockOf = (name: string) =>
  (phone.office.readMaterials().stock.find(({ materialName }) => materialName === name)?.quantityMilli ?? 0) / 1000;

const SMALL_SCREEN = { width: 360, height: 640 };

beforeAll(async () => {
  await phone.page.setViewportSize(SMALL_SCREEN);
  phone.control.permissions.set('camera', 'granted');
  await phone.beginShift(ion);
});

test("at the gate the delivery note's photo gets onto its order, and more than was ordered needs a tick", async () => {
  // Looked up anew at each call, so that the receipt booked further down is seen.
  const order = () => phone.office.readMaterials().deliveries.find(({ kind }) => kind === 'order')!;
  await openMaterials();
  await press(`Am primit comanda de la ${order().fromName}`);
  await field('Cantitate primită Nisip spălat').fill('8,25');
  await field('Cantitate primită Plasă sudată Ø6').fill('30');
  await sees(/^Ai scris mai mult decât mai vine/);
  // 30 is more than was ordered, so the button stays disabled until the tick below.
  expect(await button('Confirm ce a venit').isDisabled()).toBe(true);
  await phone.page.getByRole('checkbox', { name: 'A venit mai mult Nisip spălat' }).click();
  await field('Numărul avizului').fill('AV 1207');
  await press('Fotografiază avizul');
  await sees('Avizul e fotografiat · refă poza');
  await press('Confirm ce a venit');
  // The same card still asks for what is missing: he has to see that this much is booked.
  await until(async () => {
    const { y } = (await phone.page.getByText(/Biroul face NIR-ul/).boundingBox())!;
    expect(y > 0 && y < SMALL_SCREEN.height).toBe(true);
  });

  const [receipt] = order().receipts;
  expect(receipt).toMatchObject({ workerId: ion, deliveryNoteNumber: 'AV 1207' });
  const photo = await fetch(receipt!.photoUrl!);
  expect(photo.headers.get('content-type')).toMatch(/^image\//);
  // Absolute amounts: this holds because neither material has stock before the receipt.
  expect([stockOf('Nisip spălat'), stockOf('Plasă sudată Ø6')]).toEqual([8.25, 30]);
  await sees('10 buc');
});

test('the chief approves on his phone, and what he confirms in two steps is in the stock once', async () => {
  const request = () => phone.office.readMaterials().requests.find(({ workerId }) => workerId === mihai)!;
  const before = stockOf('Cărămidă 290 × 240');
  await phone.handTo(vasile);
  await openMaterials();
  await press('Aprobă');
  await sees('Aprobată. Mihai Radu vede pe telefon că cererea merge mai departe.');
  expect(request().status).toBe('approved');

  phone.office.decideMaterialRequest({ requestId: request()._id, status: 'delivered' });
  const confirm = async (quantity: string) => {
    await openMaterials();
    await press('Confirmă primirea');
    await field('Cantitate primită Cărămidă 290 × 240').fill(quantity);
    await press('Confirmă cantitățile primite');
    await button('Confirmă cantitățile primite').waitFor({ state: 'hidden' });
  };
  // The second entry is a new total and not an addition: 1.5 and then 2 leave the stock at before
  // + 2, not before + 3.5.
  await confirm('1,5');
  expect(stockOf('Cărămidă 290 × 240')).toBe(before + 1.5);
  await confirm('2');
  expect(request().status).toBe('completed');
  expect(stockOf('Cărămidă 290 × 240')).toBe(before + 2);

  await phone.handTo(mihai);
  await openMaterials();
  await sees('Primită');
});
