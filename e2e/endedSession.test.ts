/*
 * Checks that a worker can end his running visit on the phone after his session, his application
 * version or his employment keeps him from the rest of it, and that the office later gets the time
 * at which he left, not the time of sending. The first four tests share one phone on which the
 * worker checks in by hand, and they lean on the visits before them. The last group has a phone of
 * its own that records attendance by itself, and its tests run in order too.
 */
import { signInLink } from '@simulator/start';
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';

const { mihai, ion } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const phone = phoneInBrowser();
const { part, press } = phone;

const card = () => part('visit-of-ended-session');
/**
 * Leaves out entries from before the first test. The tests take visits()[0] for the newest visit,
 * so they rely on the office listing the newest first.
 */
const visits = () => phone.office.listEntries({ workerId: mihai }).filter(({ checkIn }) => checkIn >= beginning);
/**
 * Set by the first test and read each time visits() is called, so the later tests depend on that
 * one having run.
 */
let beginning = 0;

/** The phone hears of it when its worker looks at it again. */
async function endSession(end: 'revokeSession' | 'supersedeSession') {
  phone.office[end]({ workerId: mihai });
  for (const state of ['background', 'active'] as const) phone.control.application.setState(state);
  await part('login-screen').waitFor();
}

/**
 * The phone has to stand on the site already, because the button is pressed only once the site's
 * name is shown.
 */
async function checkIn() {
  await part('tab-pontaj').click();
  await phone.page.getByText('Ești la Bloc de locuințe Aviației').first().waitFor();
  await part('check-in-btn').click();
  await phone.waitForCheckIn('Check-in reușit!');
  await press('OK');
}

/**
 * Works on the phone alone and so also without a network. The office hears of the departure later,
 * which is why the callers note the time right after it.
 */
async function endVisit() {
  await card()
    .getByText(/^Ești încă pontat la Bloc de locuințe Aviației, din \d\d:\d\d\.$/)
    .waitFor();
  await part('ended-session-check-out-btn').click();
  await press('Confirmă');
  await phone.page.getByText(/^Ai plecat de la Bloc de locuințe Aviației la/).waitFor();
}

test('a worker by hand whose session the office has ended ends his visit before he signs in again', async () => {
  await phone.page.setViewportSize({ width: 360, height: 640 });
  phone.standOn(aviatiei);
  await phone.beginShift(mihai);
  // The minute of slack makes sure that the check-in that follows counts as later than the
  // beginning.
  beginning = phone.control.time.now() - MINUTE;
  await checkIn();
  await phone.pass(2 * HOUR);
  await endSession('revokeSession');
  await phone.kill();
  await phone.open();
  await endVisit();
  const leftAt = phone.control.time.now();
  phone.leave();
  await phone.kill();
  await phone.pass(HOUR);

  // A colleague takes the phone for a while, and reads that the departure would wait.
  await phone.openLink(signInLink(phone.office.createSignInLink({ workerId: ion })));
  await part('magic-link-unsent').waitFor();
  // The visit has been ended on the phone, so the colleague is told of something unsent but not of
  // a running visit.
  expect(await part('magic-link-running-visit').count()).toBe(0);
  await part('magic-link-take-over-btn').click();
  await phone.acceptNotices();
  await phone.pass(10 * MINUTE);
  // The departure that still waits must not turn into an entry of the colleague, and Mihai's visit
  // stays open at the office until he signs in himself.
  expect(phone.office.listEntries({ workerId: ion }).filter(({ checkIn }) => checkIn >= beginning)).toEqual([]);
  expect(visits()).toMatchObject([{ operationalState: 'active' }]);

  await phone.signIn(mihai);
  await phone.passUntil(() => expect(visits()[0]?.checkOut).toBeDefined(), 10_000);
  expect(visits()).toMatchObject([{ projectId: aviatiei, checkOut: expect.any(Number) }]);
  // More than an hour has passed since he left (HOUR, then 10 minutes with the colleague), so a
  // departure stamped on sending would miss this limit of one minute by far.
  expect(Math.abs(visits()[0]!.checkOut! - leftAt)).toBeLessThan(MINUTE);
});

test('so does one who has to sign in again while the phone still holds his session, without a network', async () => {
  phone.standOn(aviatiei);
  await checkIn();
  await phone.pass(HOUR);
  await endSession('supersedeSession');
  phone.control.network.disconnect();
  await endVisit();
  const leftAt = phone.control.time.now();
  await phone.pass(HOUR);
  phone.control.network.connect();

  await phone.signIn(mihai);
  // Two visits are expected: the new one with its departure first, then the one of the test
  // before, of which {} asks nothing.
  await phone.passUntil(() => expect(visits()).toMatchObject([{ checkOut: expect.any(Number) }, {}]), 10_000);
  expect(Math.abs(visits()[0]!.checkOut! - leftAt)).toBeLessThan(MINUTE);
  await part('tab-pontaj').click();
  // Being offered a check-in shows that the phone no longer takes the old visit for a running one.
  await part('check-in-btn').waitFor();
});

test('so does one whom an update keeps from everything else, before he installs it', async () => {
  const company = DEMONSTRATION.company;
  phone.standOn(aviatiei);
  await checkIn();
  await phone.pass(HOUR);
  phone.office.setVersionGate({ companyId: company, gate: { upgradeRequired: true } });
  for (const state of ['background', 'active'] as const) phone.control.application.setState(state);
  await phone.page.getByText('Actualizare obligatorie').waitFor();
  phone.control.network.disconnect();
  await phone.kill();
  await phone.open();
  await endVisit();
  const leftAt = phone.control.time.now();
  await phone.kill();
  await phone.pass(3 * HOUR);

  phone.control.network.connect();
  // The gate goes before the application opens again. His session was not ended here, so the
  // departure has to reach the office without a new sign-in.
  phone.office.setVersionGate({ companyId: company, gate: null });
  await phone.open();
  await phone.passUntil(() => expect(visits()[0]?.checkOut).toBeDefined(), 10_000);
  expect(Math.abs(visits()[0]!.checkOut! - leftAt)).toBeLessThan(MINUTE);
});

test('whoever leaves the firm is signed out once the office has his last departure', async () => {
  phone.standOn(aviatiei);
  await checkIn();
  await phone.pass(10 * MINUTE);
  // A locator is looked up when it is used, so it can be made before the dialog is there.
  const question = phone.page.getByRole('dialog');
  await phone.openPath('/profile');
  await phone.button('Ies din cont').click();
  await question.getByText(/^Ești încă pontat la Bloc de locuințe Aviației, din/).waitFor();
  phone.control.network.disconnect();
  await question.getByRole('button', { name: 'Am terminat' }).click();
  const leftAt = phone.control.time.now();
  await question.getByText(/^Plecarea e salvată pe telefon, dar firma nu a primit-o încă/).waitFor();
  // He stays signed in while the departure is unsent. Once the network is back the login screen
  // has to come without another press.
  expect(await part('login-screen').count()).toBe(0);

  phone.control.network.connect();
  await part('login-screen').waitFor();
  expect(Math.abs(visits()[0]!.checkOut! - leftAt)).toBeLessThan(MINUTE);
});

describe('whom his phone records alone', () => {
  const automatic = phoneInBrowser();

  /** Of the one that he has ended nothing more is recorded. */
  const signInForNextDuty = async () => {
    // The phone is moved on to his next shift before he signs in, since the visit he ended stops
    // the recording for the current one.
    await automatic.passUntilShift(ion);
    await automatic.signIn(ion);
  };

  test.each(['revokeSession', 'supersedeSession'] as const)(
    'ends his visit while his location is off, and is not checked in again when it is back (%s)',
    async (end) => {
      const { control, office } = automatic;
      const core = control.attendanceCore;
      // Both runs share the phone. The first begins the shift, the second finds the state that the
      // first left and needs the next duty.
      if (end === 'revokeSession') await automatic.beginShift(ion);
      else await signInForNextDuty();
      automatic.standOn(aviatiei);
      // Nobody presses a check-in here: standing on the site has to open the session in the
      // attendance core.
      await automatic.passUntil(async () => expect((await core.projection())?.activeSession).toBeTruthy(), 30 * MINUTE);
      office[end]({ workerId: ion });
      for (const state of ['background', 'active'] as const) control.application.setState(state);
      await automatic.part('login-screen').waitFor();
      // With location off the phone cannot see him leave, so the visit can end only by his own
      // confirmation.
      control.permissions.setLocationServices(false);
      await automatic.kill();
      await automatic.open();
      await automatic.part('ended-session-check-out-btn').click();
      await automatic.press('Confirmă');
      await automatic.page.getByText(/^Ai plecat de la Bloc de locuințe Aviației la/).waitFor();

      control.permissions.setLocationServices(true);
      // He still stands on the site when location is back. Twenty minutes give the phone time to
      // check him in again, which it must not do.
      await automatic.pass(20 * MINUTE);
      expect((await core.projection())?.activeSession).toBeNull();
      // Leaves the site so that the next run does not begin on it.
      automatic.leave();
      await automatic.pass(10 * MINUTE);
    },
  );

  test('and who signs out at work is seen to leave, and nobody after him', async () => {
    const { control, office } = automatic;
    const core = control.attendanceCore;
    await signInForNextDuty();
    const thisMorning = control.time.now() - HOUR;
    // Those of the days before may still be on their way to the office.
    const visit = () => office.listEntries({ workerId: ion }).find(({ checkIn }) => checkIn > thisMorning);
    automatic.standOn(aviatiei);
    await automatic.passUntil(() => expect(visit()).toBeDefined(), 5 * MINUTE);
    await automatic.openPath('/profile');
    await automatic.button('Ies din cont').click();
    await automatic.page
      .getByText(/^Ești încă pontat la Bloc de locuințe Aviației, din \d\d:\d\d\. „Am terminat” încheie tura/)
      .waitFor();
    // He signs out without saying that he has finished, so unlike in the test above the visit goes
    // on and the phone has to notice the departure itself.
    await automatic.press('Ies din cont');
    await automatic.part('ended-session-check-out-btn').waitFor();
    await automatic.kill();
    await automatic.pass(HOUR);
    expect((await core.projection())?.activeSession).toBeTruthy();

    automatic.leave();
    const leftAt = control.time.now();
    await automatic.passUntil(async () => {
      const projection = await core.projection();
      // Once the departure is seen tracking has to stop as well. That is why the return to the
      // site below opens no session for whoever carries the phone.
      expect([projection?.activeSession, projection?.trackingEnabled]).toEqual([null, false]);
    }, 5 * MINUTE);
    automatic.standOn(aviatiei);
    await automatic.pass(20 * MINUTE);
    expect((await core.projection())?.activeSession).toBeNull();
    automatic.leave();

    await automatic.signIn(ion);
    await automatic.passUntil(() => expect(visit()?.checkOut).toBeDefined(), 10_000);
    // The phone had to detect this departure, so the limit is the five minutes allowed for that
    // above, not the one minute of a pressed button.
    expect(Math.abs(visit()!.checkOut! - leftAt)).toBeLessThan(5 * MINUTE);
  });
});
