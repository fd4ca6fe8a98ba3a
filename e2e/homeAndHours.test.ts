/*
 * Follows one worker's hours from the visit that the phone records to the figures on the home
 * screen, the list and the calendar. Expected values are computed from the office's entries with
 * the same formatting helpers from `@/utils`, while `phone.ledger()` tells what the phone itself
 * has stored and still has to send. Time is moved by the phone's simulated clock, so hours and
 * even a midnight pass within a test. The tests build on each other: the approved shift of the
 * first one is the morning that the next two count on.
 */
import { closeEntry, openEntry } from '@simulator/backend/rules/toldVisits';
import { timeOf } from '@simulator/panel/page/format';
import { until } from '@simulator/testing/until';
import { monthOfDay, shiftMonth } from '@/utils/calendarMonth';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatRomaniaDay } from '@/utils/workerDate';
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';

const phone = phoneInBrowser();
const { press } = phone;
const { ion } = DEMONSTRATION.workers;
const { aviatiei, titan } = DEMONSTRATION.sites;

const part = (id: string) => phone.page.getByTestId(id).filter({ visible: true });
const text = (words: string | RegExp) => phone.page.getByText(words).filter({ visible: true }).first();
const labelled = (label: string | RegExp) => phone.page.getByLabel(label).filter({ visible: true }).first();
const today = () => toRomaniaDateKey(phone.control.time.now());
const heroSays = (words: string | RegExp) => part('home-hero').getByText(words).first().waitFor();

/**
 * Each end of a visit is cut to its minute before subtracting. From 8:00:50 to 9:00:10 this gives
 * 60 minutes, although only 59 minutes and 20 seconds went by.
 */
const minuteOf = (time: number) => Math.floor(time / MINUTE);

/** Of this month, between the minutes that the office reads. */
function approvedHours(): string {
  // Asked anew on each call, so the result follows each verdict of the office and the phone's
  // current month. With nothing approved the sum is 0. An approved entry is taken to have its
  // check-out.
  const approved = phone.office
    .listEntries({ workerId: ion })
    .filter(
      ({ date, payrollStatus }) =>
        payrollStatus === 'approved' && monthOfDay(toRomaniaDateKey(date)) === monthOfDay(today()),
    );
  const minutes = approved.map(({ checkIn, checkOut }) => minuteOf(checkOut!) - minuteOf(checkIn));
  return formatHoursMinutes(minutes.reduce((sum, one) => sum + one, 0) / 60);
}

/**
 * Passes once each row of the phone's outbox is done, an empty outbox included.
 */
const untilSent = () =>
  phone.passUntil(async () => {
    expect((await phone.ledger()).outbox.filter(({ state }) => state !== 'done')).toEqual([]);
  });

/**
 * Makes a whole visit without a press: the phone arrives, stays and leaves. `meanwhile` runs while
 * the shift is still open. The time before the hero is checked counts too, which is why two hours
 * are expected as 2h and some minutes.
 */
async function work(hours: number, meanwhile: () => Promise<unknown>): Promise<void> {
  phone.standOn(aviatiei);
  await phone.pass(10 * MINUTE);
  await heroSays('ÎN TURĂ · BLOC DE LOCUINȚE AVIAȚIEI');
  await phone.pass(hours * HOUR);
  await meanwhile();
  phone.leave();
  await phone.pass(15 * MINUTE);
  // The ledger takes it in with its next look at the core.
  await until(async () => {
    expect((await phone.ledger()).entries.filter((visit) => visit.check_out_ts === null)).toEqual([]);
  });
}

test('a shift is followed on the home screen and in the list, and its approval arrives everywhere by itself', async () => {
  await phone.beginShift(ion);
  await text(/^Bună .+, Ion$/).waitFor();
  await heroSays('LIBER');
  phone.office.sendAgentMessage({ workerId: ion, body: 'Betonul vine la zece' });
  await part('home-updates').getByText('Betonul vine la zece').waitFor();
  // A locator is evaluated at each use, so it can be set up before today has a row.
  const todaysRows = part('hours-row').filter({ hasText: 'AZI' });
  await work(2, async () => {
    await heroSays(/^2h \d+m$/);
    // The office's entry gives the start time, so the hero is compared with what was really
    // received.
    const { checkIn } = await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
    await heroSays(`din ${timeOf(checkIn)}`);
    await part('home-hero').click();
    await part('shift-timer')
      .getByText(/^2h \d+m/)
      .waitFor();
    await part('tab-home').click();
    await press('Ore');
    await todaysRows.getByText('ÎN TURĂ', { exact: true }).waitFor();
  });
  const { _id: entryId } = await phone.entry(
    ion,
    ({ date, checkOut }) => toRomaniaDateKey(date) === today() && !!checkOut,
  );
  await todaysRows.getByText('→').waitFor();
  // The running row has to turn into the finished one; a second row for the same visit would fail
  // here.
  expect(await todaysRows.count()).toBe(1);

  // Nothing on the phone is pressed or reloaded after the verdict; the list and the salary card
  // must change by themselves.
  phone.office.judgeEntry({ entryId, verdict: 'approved' });
  await todaysRows.getByText('Aprobat').waitFor();
  await part('salary-card').getByText(approvedHours(), { exact: true }).waitFor();
  await press('Calendarul lunii — toate zilele colorate');
  await part(`day-${today()}-approved`).waitFor();
  // The demonstration's unapproved day may lie in this month or the last.
  await labelled(new RegExp(`^Luna · aprobate( parțial)?: ${approvedHours()}$`)).waitFor();
  phone.office.judgeEntry({ entryId, verdict: 'blocked_review' });
  await part(`day-${today()}-pending_review`).waitFor();
  // Put back to approved, because the following tests expect today in that colour and these hours
  // in the sum.
  phone.office.judgeEntry({ entryId, verdict: 'approved' });

  await part(`day-${today()}-approved`).click();
  await press('Ceva nu e corect? Contestă ziua');
  await text('Locație greșită').click();
  await phone.page.getByRole('dialog').getByText('Bloc de locuințe Aviației').waitFor();
  await phone.page.keyboard.press('Escape');
  await press('Înapoi');
  await press('Înapoi');
  await heroSays('ZI ÎNCHEIATĂ');
  await part('salary-card').getByText(approvedHours(), { exact: true }).waitFor();
});

test('a refused month is said to be one, and a long month is loaded page by page', async () => {
  await untilSent();
  // Only this one query fails; the rest of the backend goes on answering. The calendar must say
  // that it could not load, not show a month without hours.
  const target = 'secureTimeEntries:getMyMonthEntriesPageForSession';
  const id = phone.office.addFault({ target, fault: { do: 'fail', message: 'Overloaded' } });
  await part('rhythm-card').click();
  await text('Nu putem încărca orele aprobate acum').waitFor();
  // The visit that has just ended may be called so for a moment.
  await text(/Lipsește din istoricul serverului|Pontaj de clarificat/).waitFor({ state: 'hidden' });
  phone.office.liftFault({ id });
  await press('Actualizează istoricul');
  await part(`day-${today()}-approved`).waitFor();

  // Three months back, to match the three presses on the previous month further down.
  const firstDay = `${shiftMonth(monthOfDay(today()), -3)}-01`;
  phone.simulator.backend.change((db) => {
    const place = { worker: db.get('workers', ion)!, project: db.get('projects', aviatiei)!, source: 'manual' };
    // Five visits a day for 24 days, which fit into any month. They start at 6, 8, 10, 12 and 14
    // and last an hour, so none overlap. Visit 7, for example, falls on the second day at 6 + 2 ×
    // 2 = 10.
    for (let visit = 0; visit < 120; visit += 1) {
      const at = romaniaWallTimeToInstant(addDaysToKey(firstDay, Math.floor(visit / 5)), 6 + (visit % 5) * 2);
      // The start time makes each operation id unique, as no two visits share one.
      closeEntry(db, openEntry(db, { ...place, at, operationId: `in-${at}` }), {
        at: at + HOUR,
        operationId: `out-${at}`,
      });
    }
  });
  for (let back = 0; back < 3; back += 1) await press('Luna anterioară');
  // Pressed twice, so the month must need more than two loads before the notice of further entries
  // goes away.
  await press('Încarcă restul lunii');
  await press('Încarcă restul lunii');
  await text('Mai există pontaje în această lună').waitFor({ state: 'detached' });
  await labelled(`${formatRomaniaDay(firstDay)}. Încă neaprobate. —. Primit pe server`).waitFor();
  await press('Înapoi');
});

test('without a network and after a kill nothing is lost, nothing unknown is 0, and tomorrow is a new day', async () => {
  // The day is kept, because `today()` gives another one after midnight.
  const [workedOn, pay] = [today(), approvedHours()];
  phone.control.network.disconnect();
  await work(1, async () => {
    await phone.kill();
    await phone.open();
    // The 2h and some minutes of the morning and the 1h and some of this visit, added up after a
    // kill in the middle of the shift and without the office.
    await heroSays(/^3h \d+m$/);
    await heroSays('ÎN TURĂ');
    await part('salary-card').getByText(pay, { exact: true }).waitFor();
  });
  await heroSays('ZI ÎNCHEIATĂ');
  // Killed again after the end of the visit, while it is still unsent, so the end must come from
  // the phone's storage.
  await phone.kill();
  await phone.open();
  await part('rhythm-card').click();
  await part('calendar-screen').getByText('Salvat pe telefon').waitFor();
  await part(`day-${workedOn}-worked_unverified`).click();
  await labelled(/^Telefon: 3h/).waitFor();
  // What payroll has of the morning is known where the office's last answer told it.
  await labelled(/^Server: (—|2h)/).waitFor();
  await labelled(/^Aprobate pentru plată: (—|2h)/).waitFor();
  await press('Închide');
  await press('Înapoi');

  // Moves the clock by what is left until 0:05 of the next day in Romania, so the application sees
  // the day change while it is running.
  await phone.pass(romaniaWallTimeToInstant(addDaysToKey(workedOn, 1), 0, 5) - phone.control.time.now());
  await text(formatRomaniaDay(today()).toUpperCase()).waitFor();
  await labelled('LIBER. Ore azi: 0 min').waitFor();
  // A day that has only begun must not be called incomplete; texts that speak of the month are
  // left out of the count.
  expect(
    await text(/incomplet[ăe]$/)
      .filter({ hasNotText: 'lunii' })
      .count(),
  ).toBe(0);

  phone.control.network.connect();
  await untilSent();
  await press('Ore');
  await part('salary-card').waitFor();
  const visits = phone.office.listEntries({ workerId: ion }).filter(({ date }) => toRomaniaDateKey(date) === workedOn);
  const newestRows = async () => (await part('hours-row').allInnerTexts()).slice(0, 3);
  expect(visits).toHaveLength(2);
  // Builds a pattern for a row that starts with one word and then the day of the month. `Number`
  // drops the leading zero, so a key that ends in 07 looks for 7.
  const day = new RegExp(`^\\S+\\s+${Number(workedOn.slice(8))}\\s`);
  // Two rows for the two visits and then another day: neither visit is missing, and sending after
  // the kills has not doubled one.
  await until(async () => expect((await newestRows()).map((row) => day.test(row))).toEqual([true, true, false]));
  // The second row is the older visit, the one approved in the first test.
  await part('hours-row').nth(1).getByText('Aprobat').waitFor();
});

test('a check-in that the server refuses is explained, and once the office has settled it nothing asks for it again', async () => {
  const { office, control } = phone;
  await press('Înapoi');
  await phone.passUntilShift(ion);
  control.network.disconnect();
  await work(1, async () => undefined);
  await heroSays('ZI ÎNCHEIATĂ');
  // An entry at another site, begun three hours ago and never closed. It is made while the phone
  // is offline and has finished its visit, so the clash appears only when that visit is sent.
  const forgotten = office.openEntry({ workerId: ion, projectId: titan, checkIn: control.time.now() - 3 * HOUR });
  control.network.connect();
  await phone.passUntil(() => expect(office.listReviews()).not.toEqual([]));
  await heroSays('Responsabilul verifică orele');

  await part('rhythm-card').click();
  await press('Deschide clarificările');
  await part('review-card').getByText('Firma are deja o tură a ta fără ora plecării.').first().waitFor();

  // The open entry goes first, since it is the reason for the refusal, and only then is the
  // phone's version adopted.
  office.withdrawEntry({ entryId: forgotten._id });
  // Each try settles what is under review at that moment, so a receipt that turns up later is
  // caught by the next one. The short timeout ends a try early enough for that.
  await phone.passUntil(async () => {
    for (const { _id: receiptId } of office.listReviews()) office.resolveReview({ receiptId, decision: 'adopt_phone' });
    await text('Nu sunt pontaje blocate').waitFor({ timeout: 3_000 });
  }, 10 * MINUTE);
  await press('Înapoi');
  // Adopted is not approved: the day counts as worked, but payroll has not confirmed it.
  await part(`day-${today()}-worked_unverified`).waitFor();
  await labelled(/Înregistrat pe telefon.*Primit pe server/).waitFor();
  expect(await text(/^Pontaj de (trimis|clarificat)$/).count()).toBe(0);
});

test('who leaves unseen reads at once that a person decides, and then everywhere the same hours', async () => {
  const { office, control } = phone;
  await phone.open();
  await phone.passUntilShift(ion);
  phone.standOn(aviatiei);
  await phone.pass(10 * MINUTE);
  await heroSays('ÎN TURĂ · BLOC DE LOCUINȚE AVIAȚIEI');
  await phone.pass(HOUR);
  // Without location services the phone cannot notice that he leaves, so the shift runs on until
  // he presses. One hour on the site and one after it make the 2h and some minutes.
  control.permissions.setLocationServices(false);
  phone.leave();
  await phone.pass(HOUR);
  await part('tab-pontaj').click();
  await press('Am terminat');
  await text(/·\s2h \d+m la Bloc de locuințe Aviației\nResponsabilul verifică orele$/).waitFor();
  control.permissions.setLocationServices(true);
  await part('tab-home').click();
  await heroSays('Responsabilul verifică orele');

  const { _id: entryId } = await phone.entry(ion, ({ payrollStatus }) => payrollStatus === 'blocked_review');
  // The expected hours come from the entry as it stands after the verdict, not from what the phone
  // had counted.
  const { checkIn, checkOut } = office.judgeEntry({ entryId, verdict: 'rejected' });
  // The ledger hears of it with its next look at the server.
  await phone.passUntil(async () => {
    expect((await phone.ledger()).entries.filter((visit) => visit.needs_review === 1)).toEqual([]);
  });
  const hours = formatHoursMinutes((minuteOf(checkOut!) - minuteOf(checkIn)) / 60);
  // Has to start on the home screen and ends in the list of hours, from which the calendar is
  // opened both times.
  const isListed = async () => {
    await heroSays(hours);
    await press('Ore');
    await part('hours-row').filter({ hasText: 'AZI' }).filter({ hasText: hours }).getByText('Aprobat').waitFor();
  };
  await isListed();
  await press('Calendarul lunii — toate zilele colorate');
  await labelled(`Azi · aprobate: ${hours}`).waitFor();
  await text(/verific|clarific/i).waitFor({ state: 'hidden' });

  control.network.disconnect();
  // Offline and freshly started, the phone has only its own storage to show the settled hours
  // from.
  await phone.kill();
  await phone.open();
  await isListed();
  await press('Calendarul lunii — toate zilele colorate');
  // Approved where the office's last answer told payroll's figures, too.
  await labelled(new RegExp(`^(Ore azi|Azi · aprobate): ${hours}$`)).waitFor();
});
