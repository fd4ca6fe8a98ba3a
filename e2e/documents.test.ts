/*
 * Drives the signing of documents in a browser phone and compares the screens with what the office
 * holds. The tests share one phone and one office and have to run in order. The first signs
 * DOC-0001 and leaves the other document pending, the second signs that one, and the third looks
 * for both signatures in the panel. Network, PDF support, screen reader and saved files are
 * switched or read through phone.control.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { startRenderer } from '@simulator/phone/documentPdf/renderer';
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { button } = phone;

// The first test starts the application three times.

const tab = (name: string) => phone.page.getByRole('tab', { name, exact: true });
/**
 * Playwright refuses to wait on a locator that matches several elements, hence first() for texts
 * that may stand on the page more than once.
 */
const see = (text: string) => phone.page.getByText(text).first().waitFor();
const pad = () => phone.page.getByTestId('document-signature');
const atOffice = () => phone.office.listDocumentsToSign({ workerId: ion });

async function openDocuments(): Promise<void> {
  await phone.open();
  await phone.page.getByTestId('home-ready-anchor').waitFor();
  await phone.page.getByRole('tab', { name: 'Profil' }).click();
  await phone.page.getByText('Documente de confirmat').click();
}

/**
 * Turns a document of three pages to its last one. On pages 1 and 2 the signature pad must be
 * absent. The page counter is awaited first, because count() does not wait and would otherwise
 * look at the page before.
 */
async function pageThrough(): Promise<void> {
  for (const opened of [1, 2]) {
    await see(`Pagini deschise: ${opened} din 3`);
    expect(await pad().count()).toBe(0);
    await button('Pagina următoare').click();
  }
  await see('Pagini deschise: 3 din 3');
}

async function drawAndTick(): Promise<void> {
  // Hovering waits for the pad and scrolls it into view. Without it the box measured next could
  // lie outside the window, and the raw mouse moves would miss it.
  await pad().hover();
  const { x, y } = (await pad().boundingBox())!;
  const { mouse } = phone.page;
  await mouse.move(x + 30, y + 70);
  await mouse.down();
  // Draws a zigzag: step 1 goes to x + 60, y + 20, step 2 to x + 90, y + 80, and step 8 ends at x
  // + 270. The pad has to be wide enough for that.
  for (let step = 1; step <= 8; step += 1) await mouse.move(x + 30 + 30 * step, y + (step % 2 ? 20 : 80));
  await mouse.up();
  await phone.page.getByRole('checkbox').click();
}

test('a PDF is read to its end, signed offline, sent after a restart, and saved with its signature', async () => {
  await phone.page.setViewportSize({ width: 360, height: 640 });
  await phone.beginShift(ion);
  phone.control.documentPdf.setInstalled(false);
  await openDocuments();
  await see('Ai nevoie de versiunea nouă a aplicației pentru acest PDF');
  expect(await pad().count()).toBe(0);
  phone.control.documentPdf.setInstalled(true);
  await button('Încearcă din nou').click();
  await see('Pagini deschise: 1 din 3');
  phone.control.network.disconnect();
  await button('Reîncarcă').click();
  // The tab going away shows that the offline reload has taken effect, so the paging after it runs
  // on what the phone still has of DOC-0001.
  await tab('DOC-0002').waitFor({ state: 'detached' });
  await pageThrough();

  phone.control.screenReader.set(true);
  await see('Acest PDF este afișat ca imagine');
  await pad().waitFor({ state: 'detached' });
  phone.control.screenReader.set(false);
  await drawAndTick();
  // Looking at a page again takes the tick back and keeps the signature.
  await button('Mărește pagina').click();
  // The locator matches only an unticked box, so the click waits until the tick is gone. Clicking
  // earlier would clear the old tick instead of setting a new one.
  await phone.page.getByRole('checkbox', { checked: false }).click();
  await button('Confirmă documentul').click();
  await button('Verifică și retrimite confirmarea').click();
  await see('Serverul nu a confirmat încă semnătura');

  await phone.kill();
  phone.control.network.connect();
  await openDocuments();
  await see('Semnătura este salvată pe telefon');
  // The signature outlived the restart on the phone, but the office has not got it yet. It arrives
  // after the button below is pressed.
  expect(atOffice().map(({ status }) => status)).toEqual(['pending', 'pending']);
  await button('Verifică și retrimite confirmarea').click();
  await see('Documentul DOC-0001 a fost confirmat de server.');
  expect(atOffice().map(({ status }) => status)).toEqual(['signed', 'pending']);

  await tab('Semnate').click();
  await phone.page.getByText('Deschide copia').click();
  await button('Salvează copia PDF').click();
  await button('Deschide PDF-ul').click();
  await until(() => expect(phone.control.savedFiles.list()).toMatchObject([{ wasViewed: true }]));
  await see('Pagini deschise: 1 din 3');
  const viewer = startRenderer();
  try {
    // The signed copy has 4 pages where the document read above had 3. The renderer is ended in
    // finally, so a failed expectation does not leave it running.
    expect(await viewer.open(phone.control.savedFiles.bytesOf('DOC-0001-semnat.pdf'))).toEqual({ pageCount: 4 });
  } finally {
    viewer.end();
  }

  await phone.kill();
  const cache = join(phone.folder, 'cache');
  // The folder may not exist at all, which counts as nothing left behind.
  const left = existsSync(cache) ? readdirSync(cache, { recursive: true, encoding: 'utf8' }) : [];
  expect(left.filter((name) => /\.(pdf|png)$/.test(name))).toEqual([]);
});

test('a form that changed under the signature is refused, signed anew, and a failed list is not hidden', async () => {
  await openDocuments();
  await drawAndTick();
  // Index 1 is the document that the first test left pending. The office changes it after the
  // worker has signed on his screen but before he confirms.
  phone.office.changeDocumentToSign({ signIntentId: atOffice()[1]!._id, notes: 'Și o pereche de ochelari.' });
  await button('Confirmă documentul').click();
  await see('Documentul s-a schimbat sau invitația a expirat');

  await button('Reîncarcă').click();
  await see('Și o pereche de ochelari.');
  // The old strokes must not carry over to the changed text, so he has to draw and tick again.
  expect(await pad().locator('path').count()).toBe(0);
  await drawAndTick();
  await button('Confirmă documentul').click();
  await button('Vezi documentele semnate').waitFor();

  phone.office.addFault({ target: 'forms:listWorkerSignIntentsForSession', fault: { do: 'fail' } });
  await button('Reîncarcă').click();
  await see('Documentele nu au putut fi încărcate');
  phone.office.liftFault();

  phone.control.network.disconnect();
  await button('Vezi documentele semnate').click();
  await phone.page.getByText('Instrucțiuni pentru lucrul la înălțime').click();
  await see('Copie salvată pe telefon');
  await see('Pagini deschise: 1 din 3');
  phone.control.network.connect();
});

test('the panel shows the signatures, and sends and withdraws a document', async () => {
  const { page } = phone;
  await page.setViewportSize({ width: 1400, height: 1100 });
  await page.goto(phone.simulator.panelAddress);
  await button('The office').click();
  const card = page.getByRole('region', { name: 'Documents to sign' });
  // nth(1) is the second signature, so this waits until the documents of both earlier tests show
  // theirs.
  await card.getByAltText('Signature').nth(1).waitFor();
  await card.getByLabel('A PDF of your own').setInputFiles('simulator/backend/demonstration/workAtHeight.pdf');
  await card.getByText('DOC-0003 workAtHeight').waitFor();
  await card.getByRole('button', { name: 'Withdraw' }).click();
  await card.getByText('withdrawn').waitFor();
});
