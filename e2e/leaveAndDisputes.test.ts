/*
 * Takes one worker's phone through leave requests, disputed days, the profile, withdrawn consent
 * and signing out, often with the network cut and restored on the way. What the phone shows is
 * compared with what the simulated office holds. The tests share one signed-in phone and build on
 * each other: the leave requests add up from two to four, and some tests begin on the page where
 * the one before them ended. Network, faults and language are put back within the tests that
 * change them.
 */
import { until } from '@simulator/testing/until';
import { noonOfDay } from '@/utils/calendarMonth';
import { romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { andrei: workerId } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { button } = phone;

/**
 * Without first, a wait fails when several visible elements match, which is why some callers below
 * add last.
 */
const text = (words: string | RegExp) => phone.page.getByText(words, { exact: true }).filter({ visible: true });
const leave = () => phone.office.listLeave({ workerId });

async function fromProfile(row: string): Promise<void> {
  await phone.page.getByTestId('tab-profile').click();
  // Sought within the profile's own screen, so a button of the same name elsewhere in the document
  // is not pressed.
  await phone.page.getByTestId('profile-screen').getByRole('button', { name: row, exact: true }).click();
}

/** Days of the month that the calendar opens with, so always of the balance's year. */
async function askForLeave(first: number, last: number): Promise<void> {
  await button(/^Prima zi/).click();
  // The month may have any name, but the day must match whole: for 10 the pattern takes a label
  // such as 10 iunie 2026, and for 1 it would not take 11.
  await button(new RegExp(`^${first} \\S+ \\d{4}$`)).click();
  await button(/^Ultima zi/).click();
  await button(new RegExp(`^${last} \\S+ \\d{4}$`)).click();
  await button('Trimite cererea').click();
}

beforeAll(async () => {
  phone.allowEverything();
  await phone.signIn(workerId);
  await phone.consent();
});

test('a worker asks for leave, sees it approved, and withdraws another request', async () => {
  await fromProfile('Concediile mele');
  await text('21 zile disponibile').waitFor();
  await askForLeave(10, 11);
  await text('Cererea a fost trimisă').waitFor();
  // This is the worker's only request so far, so the first of the list is the one just sent.
  phone.office.decideLeave({ absenceId: leave()[0]!._id, status: 'approved' });
  await text('Aprobată').waitFor();
  // The 10th and the 11th are two days, which takes the balance from 21 to 19.
  await text('19 zile disponibile').waitFor();
  const tray = () => phone.control.notifications.state().shown.map(({ content }) => content.title);
  await until(() => expect(tray()).toContain('Cererea ta de concediu a fost aprobată'));

  await askForLeave(20, 22);
  await button('Retrage cererea').click();
  await button('Confirmă retragerea').click();
  await text('Retrasă').waitFor();
});

test('a request made offline arrives once after the application was killed, without its screen', async () => {
  phone.control.network.disconnect();
  await askForLeave(25, 25);
  await text('O cerere pe telefon').waitFor();
  // Leaves the screen for leave before the kill and does not return to it, so the request has to
  // be sent without that screen.
  await button('Înapoi').click();
  await button('Concediile mele').waitFor();
  await phone.kill();
  await phone.open();
  await phone.page.getByTestId('tab-profile').waitFor();
  // Still the approved and the withdrawn request: the third exists on the phone alone.
  expect(leave()).toHaveLength(2);
  phone.control.network.connect();
  await until(() => expect(leave()).toHaveLength(3));
  // Newest first. The exact list also shows that the request did not arrive a second time.
  expect(leave().map(({ status }) => status)).toEqual(['pending', 'withdrawn', 'approved']);
});

test('home leads to a refused request, and that to its form', async () => {
  // The phone would repeat one whose confirmation it has not stored yet.
  await until(() => expect(phone.keptTexts()).not.toMatch(/[\\"]+type[\\"]+:[\\"]+leave_request/));
  const fault = { do: 'fail', data: { code: 'month_locked' } } as const;
  // The server refuses with a reason, unlike a lost network, so the request has to be corrected
  // and is not simply sent later.
  phone.office.addFault({ target: 'absences:createForWorkerSession', fault });
  await phone.openPath('/concedii');
  await askForLeave(26, 26);
  const correct = button('Corectează și trimite din nou');
  await correct.waitFor();
  // Starts from home again, whose line about one unsent request must lead back to it.
  await phone.open();
  await text('1 nu s-a trimis').click();
  await correct.click();
  await text('În locul celei refuzate').waitFor();
  await until(async () => {
    const { y, height } = (await button('Trimite cererea').boundingBox())!;
    // The button's lower edge has to lie above the bottom of the window, so the opened form must
    // have scrolled far enough to show it whole.
    expect(y + height).toBeLessThan(phone.page.viewportSize()!.height);
  });
  phone.office.liftFault();
  await button('Trimite cererea').click();
  // The refused request never joined the office's list, so the corrected one makes four and not
  // five.
  await until(() => expect(leave()).toHaveLength(4));
  await phone.open();
});

test('a day is disputed from the calendar while offline; the office gets its times, and its answer changes no hours', async () => {
  const disputes = () => phone.office.listDisputes({ workerId });
  // Taken before the dispute and compared at the end: even an approved answer must leave the
  // recorded hours as they were.
  const entries = phone.office.listEntries({ workerId });
  await fromProfile('Contestațiile mele');
  await button('Verifică o zi').click();
  await phone.page
    .getByTestId('calendar-screen')
    .getByRole('button', { name: 'Înregistrat pe telefon' })
    .first()
    .click();
  await button('Ceva nu e corect? Contestă ziua').click();
  await button(/^Ore suplimentare\./).click();
  await phone.page.getByLabel('La ce oră ai ajuns? — ore').fill('7');
  await phone.page.getByLabel('Descrie problema').fill('Am venit mai devreme la turnare.');
  // Cut only when the form is filled in, so that sending is the first step without a network.
  phone.control.network.disconnect();
  await button('Trimite contestația').click();
  await button('Vezi statusul contestației').click();
  await text('1 contestație salvată pe telefon așteaptă trimiterea.').waitFor();

  phone.control.network.connect();
  await text('În analiză').last().waitFor();
  const { _id: disputeId, date } = disputes()[0]!;
  const day = toRomaniaDateKey(date);
  // An array matches only at equal length, so exactly one dispute may exist. Its day is stored as
  // noon, and the typed 7 as the instant of seven o'clock by Romanian time on that day.
  expect(disputes()).toMatchObject([{ date: noonOfDay(day), claimedCheckIn: romaniaWallTimeToInstant(day, 7) }]);
  phone.office.answerDispute({ disputeId, status: 'approved', name: 'Elena', text: 'Așa este.' });
  await text('Rezolvate').last().waitFor();
  await text('Așa este.').last().waitFor();
  expect(phone.office.listEntries({ workerId })).toEqual(entries);
});

test('a day of last week that is disputed from the calendar stands in sight among the days to choose', async () => {
  await phone.openPath('/calendar');
  await phone.page.getByTestId(/^day-2026-06-09-/).click();
  await button('Ceva nu e corect? Contestă ziua').click();
  const chosen = phone.page.locator('[aria-modal=true] [aria-selected=true]');
  const { width } = phone.page.viewportSize()!;
  // The chosen day's left edge must lie at least 60 pixels inside the right one: in a window 390
  // wide, x has to be below 330.
  await until(async () => expect((await chosen.boundingBox())!.x).toBeLessThan(width - 60));
});

test("the profile shows the server's month, in a language that survives a restart", async () => {
  await phone.kill();
  await phone.open();
  await phone.page.getByTestId('tab-profile').click();
  await phone.page.getByLabel(/^Zile lucrate luna aceasta: \d+$/).waitFor();
  await phone.page.getByRole('radio', { name: 'English' }).click();
  await text('App language').waitFor();
  await phone.kill();
  await phone.open();
  await phone.page.getByTestId('tab-profile').click();
  await text('App language').waitFor();
  // The tests that follow look for Romanian words, so the language is set back.
  await phone.page.getByRole('radio', { name: 'Română' }).click();
});

test('consent that is withdrawn offline ends at once, and the server learns of it later', async () => {
  const withdrawals = () =>
    phone.simulator.backend.change((db) => db.all('consents', ({ state }) => state === 'withdrawn'));
  const entries = phone.office.listEntries({ workerId });
  await fromProfile('Confidențialitate GPS');
  phone.control.network.disconnect();
  await button('Retrage consimțământul').click();
  await button('Retrage acordul').click();
  // The question for consent returns while the network is still cut, before the server can know of
  // the withdrawal.
  await phone.page.getByTestId('consent-accept-btn').waitFor();
  expect(withdrawals()).toEqual([]);
  phone.control.network.connect();
  await until(() => expect(withdrawals()).not.toEqual([]));
  expect(phone.office.listEntries({ workerId })).toEqual(entries);
});

test('a worker signs out', async () => {
  // The test before this one ended on the question for consent, which has to be answered before
  // the profile can be reached.
  await phone.consent();
  await fromProfile('Ies din cont');
  // The row in the profile and the button that confirms have the same name, so the second is
  // sought in the dialog.
  await phone.page.getByRole('dialog').getByRole('button', { name: 'Ies din cont' }).click();
  await phone.page.getByTestId('login-screen').waitFor();
});
