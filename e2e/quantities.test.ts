/*
 * Takes a site chief through quantities, journal notes and a problem form while the network, his
 * session, the estimate and his site change under him. Screens are checked by their visible words,
 * and what arrived is read from the office. The tests share one phone and one office and run in
 * order: the last one looks for the journal note that the one before it saved. The quantity tests
 * use different line codes, so their counts at the office stay apart.
 */
import { join } from 'node:path';
import { until } from '@simulator/testing/until';
import { createKeyValueStore } from '@/platform/keyValue/keyValue.node';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { vasile, mihai } = DEMONSTRATION.workers;
const { aviatiei: projectId } = DEMONSTRATION.sites;
const phone = phoneInBrowser({ hasTouch: true });
const { button, press, field, openPath: open } = phone;

/**
 * Hidden elements are left out, so the counts below speak of what can be seen and not of the same
 * words elsewhere in the page.
 */
const text = (words: string | RegExp) => phone.page.getByText(words).locator('visible=true');
const sees = (words: string | RegExp) => text(words).first().waitFor();
const keyValue = createKeyValueStore(() => join(phone.folder, 'phone', 'keyValue'));
const atOffice = (lineCode: string) =>
  phone.office.listSiteQuantities({ projectId }).filter((one) => one.lineCode === lineCode);

// The chief signs in once for the whole file; a test that hands the phone to someone else has to
// hand it back.
beforeAll(async () => {
  phone.allowEverything();
  await phone.signIn(vasile);
  await phone.consent();
});

test('a site chief records what was done, and the office sees it with both photos', async () => {
  await phone.page.getByTestId('home-quantities-door').click();
  await field('Caută articolul').fill('armatura la radier');
  await press('01.05 Armătură la radier');
  await phone.page.getByLabel('Cantitatea în kg').fill('12,5');
  await press('Fă o poză');
  await button('Scoate poza 1').waitFor();
  await press('Alege din galerie');
  await button('Scoate poza 2').waitFor();
  // The second press, to be sure, opens no other article over the answer.
  await phone.pressTwice(button('Salvează cantitatea'), { afterMs: 400 });
  await sees('Trimisă. O vede și biroul.');
  await sees('12,5 kg din 24.500 kg');
  const [entry] = atOffice('01.05');
  // The office counts in thousandths: 12,5 typed with a decimal comma arrives as 12.5 × 1000 =
  // 12500.
  expect(entry).toMatchObject({ workerId: vasile, quantityDeltaMilli: 12_500 });
  // A set drops duplicates, so the same photo stored under one id twice would give 1 here.
  expect(new Set(entry!.photoStorageIds).size).toBe(2);
});

/** Saves what was done of the chosen line, without waiting for the sending. */
async function record(amount: string): Promise<void> {
  await phone.page.getByLabel(/^Cantitatea în/).fill(amount);
  await press('Alege din galerie');
  // The button to remove the photo appears once the photo is attached; saving before that could
  // leave it out.
  await button('Scoate poza 1').waitFor();
  await press('Salvează cantitatea');
}

test('what a chief saved waits through the end of his session and through another worker, and leaves when he is back', async () => {
  // The phone copies his sites a while after its start. Without a network it has no others.
  await until(async () => expect(await keyValue.getItem('@offline_projects')).toContain(projectId));
  phone.control.network.disconnect();
  // Android has ended the application since the chief was last here.
  await open('/cantitati');
  await sees(/^Fără semnal: articolele de pe /);
  await press(/^01\.02 /);
  await record('3');
  await sees('Salvată pe telefon. Pleacă singură când ai semnal.');
  await sees('1 cantitate pe telefon: pleacă singură când ai semnal.');
  // The session ends while the phone is still offline, so the saved quantity cannot slip out under
  // the old session when the network returns.
  phone.office.expireSession({ workerId: vasile });
  phone.control.network.connect();
  await phone.handTo(mihai);
  await open('/cantitati');
  await sees('Cantitățile din deviz le trece șeful de șantier.');
  // Neither the network nor the other worker's session has sent the chief's quantity.
  expect(atOffice('01.02')).toEqual([]);

  await phone.handTo(vasile);
  await until(() => expect(atOffice('01.02')).toHaveLength(1));
  expect(atOffice('01.02')).toMatchObject([{ workerId: vasile, photoStorageIds: [expect.any(String)] }]);
});

test('a refused quantity tells why, and its correction keeps the photo and counts alone', async () => {
  await open('/cantitati');
  await press(/^01\.03 /);
  // The line is removed after the article has been opened, so the form can still be filled in and
  // the refusal comes only after saving.
  phone.office.removeEstimateLine({ projectId, lineCode: '01.03' });
  await record('7');
  await sees('Articolul nu mai e în devizul în vigoare.');
  await until(async () => expect(await button(/^01\.03 /).count()).toBe(0));

  await press('Corectează și trimite din nou');
  await sees('Articolul nu mai e în deviz: alege articolul potrivit și salvează din nou.');
  await press(/^01\.04 /);
  await phone.page.getByLabel(/^Cantitatea în/).fill('7');
  // No photo is added this time, so the button can only belong to the one kept from the refused
  // quantity.
  await button('Scoate poza 1').waitFor();
  await press('Salvează cantitatea');
  await sees('Trimisă. O vede și biroul.');
  expect(await text('Refuzată').count()).toBe(0);
  // The 7 counts once, as 7000 thousandths under 01.04, and nothing is left under 01.03.
  expect([atOffice('01.03'), atOffice('01.04')]).toMatchObject([
    [],
    [{ quantityDeltaMilli: 7000, photoStorageIds: [expect.any(String)] }],
  ]);
});

test('half a journal note survives the death of the phone, is saved offline, and is received once', async () => {
  const words = 'Am turnat placa peste parter';
  await open('/daily-log');
  await press('Notează ziua de azi');
  await field('Ce ai lucrat').fill(words);
  // This message has to come before the kill, or the application could end before the draft is
  // stored.
  await sees('Ciornă salvată pe telefon · netrimisă');
  await phone.kill();
  phone.control.network.disconnect();

  await open('/daily-log');
  await press('Notează ziua de azi');
  // The draft may fill the field a while after the form opens, so its value is asked for until it
  // matches.
  await until(async () => expect(await field('Ce ai lucrat').inputValue()).toBe(words));
  await sees('Fără net? Se salvează pe telefon și se trimite singur');
  await press('Salvează în jurnal');
  await sees('Salvat local');
  await press('OK');
  await sees('Salvat pe telefon');

  phone.control.network.connect();
  await sees('Primit de server');
  expect(await text(words).count()).toBe(1);
  // The expected array has one element, and a second log at the office would fail the match.
  expect(phone.office.listDailyLogs({ workerId: vasile })).toMatchObject([{ workDescription: words }]);
});

test('whoever is moved to another site still finds his notes, and each form names the site that it is about', async () => {
  const [former, present] = ['Bloc de locuințe Aviației', 'Reabilitare școală Titan'];
  await open('/teren-problema');
  await sees(former);
  await field('Titlu scurt').fill('Gol în placă');
  const { office } = phone;
  office.publishShift({
    ...{ workerId: vasile, projectId: DEMONSTRATION.sites.titan },
    ...{ weekdays: [1, 2, 3, 4, 5], startTime: '07:00', endTime: '16:00' },
  });
  // Each round lists the shifts afresh and withdraws the first one found at the former site; a
  // round that found none would throw at its _id.
  for (const _ of ['its hours', 'the site']) {
    const shift = office.listShifts({ workerId: vasile }).find((one) => one.projectId === projectId)!;
    office.withdrawShift({ shiftId: shift._id });
  }
  await open('/daily-log');
  await press(former);
  await sees('Am turnat placa peste parter');
  await sees('1 înregistrare');
  // A new one is about the site where he is now.
  await open('/daily-log');
  await press('Notează ziua de azi');
  await until(async () => expect(await button(present).last().getAttribute('aria-selected')).toBe('true'));
  await open('/teren-problema');
  await sees(former);
  // The title typed before the move is still there, and so is the name of the site it was typed
  // for.
  expect(await field('Titlu scurt').inputValue()).toBe('Gol în placă');
});
