/*
 * Opens sign-in links for one worker on a phone that another is using, and checks that nobody is
 * exchanged without being asked and that a running visit stays with its owner. The tests share one
 * phone and build on each other: each begins with the worker, consent and visit that the one
 * before has left. Faults and lost connections at the simulated office create the moments in which
 * phone and server know different things. The results are read from the screen, from the phone's
 * ledger and from the entries at the office.
 */
import { signInLink } from '@simulator/start';
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';

const { ion, andrei } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { part, button } = phone;

/**
 * Each call creates a new link. Tests that need to open the same link twice therefore keep it in a
 * constant.
 */
const linkOf = (workerId: string) => signInLink(phone.office.createSignInLink({ workerId }));

/** The native core sees Ion come. */
async function arrive() {
  // Before the first projection and without a running visit this compares undefined with the id,
  // so `passUntil` goes on.
  const isHere = async () =>
    expect((await phone.control.attendanceCore.projection())?.activeSession?.workerId).toBe(ion);
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  await phone.passUntil(isHere);
  // The core on the phone knows of the visit first; this waits until the office has it as well.
  await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
}

test('opened in mid-shift asks first and names the visit; a no leaves the visit and the link as they were', async () => {
  const shown = (words: string | RegExp) => phone.page.getByText(words).first().waitFor();
  const isOpen = ({ operationalState }: { operationalState?: string }) => operationalState === 'active';
  await phone.beginShift(ion);
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  await phone.pass(10 * MINUTE);
  await phone.entry(ion, isOpen);

  // Kept for two uses: it is declined now and opened again after the kill, so a no must not use it
  // up.
  const link = signInLink(phone.office.createSignInLink({ workerId: andrei }));
  await phone.openLink(link);
  await shown('Linkul este pentru Andrei Dumitru');
  await shown(/^E în tură la .+, din \d\d:\d\d\. Încheie tura înainte/);
  await button('Continuă ca Ion Popescu').click();
  await part('home-ready-anchor').waitFor();
  await phone.entry(ion, isOpen);

  // Also where the link itself starts the application.
  await phone.kill();
  await phone.openLink(link);
  await button('Treci la contul: Andrei Dumitru').click();
  // The yes ends at the new worker's consent, and that is where the next test takes over.
  await part('tracking-consent-screen').waitFor();
});

test('after a yes the visit stays its worker’s: a colleague inherits nothing, and it ends once he himself has left', async () => {
  // Counted back from the simulated time. Visits that began six hours ago or earlier, such as
  // those of former days, stay out.
  const today = (workerId: string) =>
    phone.office.listEntries({ workerId }).filter(({ checkIn }) => checkIn > phone.control.time.now() - 6 * HOUR);
  const [visit] = today(ion);
  await phone.acceptNotices();
  await phone.pass(20 * MINUTE);
  // The whole entry is compared, so twenty minutes in the colleague's hands may not change a
  // single field of the visit.
  expect([today(andrei), today(ion)]).toEqual([[], [visit]]);

  // Only the server knows by now that he has agreed: he leaves before the core may watch him again.
  phone.office.addFault({ target: '/consent/worker/check', fault: { do: 'fail' } });
  await phone.signIn(ion);
  phone.leave();
  await part('tracking-consent-screen').waitFor();
  // Disconnected before the fault is lifted. The other way round, the consent check could get
  // through in between and the application would never ask for the internet.
  phone.control.network.disconnect();
  phone.office.liftFault();
  await phone.consent();
  await phone.page.getByText(/^Ai nevoie de internet/).waitFor();
  await button('OK').click();
  phone.control.network.connect();
  // The visit is closed, but its pay waits for a decision, as the phone was not watching when he
  // left.
  const isLeftToPerson = { operationalState: 'closed', payrollStatus: 'blocked_review' };
  await phone.passUntil(() => expect(today(ion)).toMatchObject([isLeftToPerson]), 5 * MINUTE);
  // The same start as before the exchange shows that this is the old visit and not a new one.
  expect([today(andrei), today(ion)[0]!.checkIn]).toEqual([[], visit!.checkIn]);
});

test('no text from outside signs another worker in or opens an address outside the application', async () => {
  const token = phone.office.createSignInLink({ workerId: andrei });
  const question = part('magic-link-question');
  // The same token goes through four spellings of the path. Each time the answer is no, so it
  // stays valid for the next.
  for (const link of [
    `login?token=${token}`,
    `invite/${token}`,
    `(auth)/login?token=${token}`,
    `/magic-link?token=${token}`,
  ]) {
    await phone.openLink(`kestrane://${link}`);
    await question.waitFor();
    await button('Continuă ca Ion Popescu').click();
    await part('home-ready-anchor').waitFor();
  }
  // Whoever has borrowed the phone reads whose it is, also where nobody knows any more for whom the link was.
  const { backend } = phone.simulator;
  backend.change((db) => {
    // Expires every link at the office, so the token used above is no longer accepted.
    for (const { _id } of db.all('signInLinks')) db.patch('signInLinks', _id, { expiresAt: 0 });
  });
  await phone.openLink(`kestrane://login?token=${token}`);
  await phone.page.getByText(/^Linkul a expirat/).waitFor();
  await button('Continuă ca Ion Popescu').click();
  await part('home-ready-anchor').waitFor();
  for (const link of ['//evil.example/pay', 'https://evil.example', 'pontaj/..//evil.example', 'javascript:alert(1)']) {
    await phone.openLink(`kestrane://${link}`);
    // The address is right from the beginning, and the check would pass at once. The second that
    // passes first gives a wrong navigation the time to happen.
    await phone.pass(1000);
    await until(() => expect(new URL(phone.page.url()).origin).toBe(new URL(phone.simulator.address).origin));
  }
  phone.office.answerWorker({ workerId: ion, kind: 'text', body: 'https://evil.example/pay' });
  await phone.openLink('kestrane://conversatie');
  await phone.page.getByText('https://evil.example/pay').last().click();
  await phone.pass(1000);
  // Three ways out are excluded: a new tab, a link handed to the system, and a change of the page
  // itself.
  expect(phone.page.context().pages()).toHaveLength(1);
  expect(phone.control.records.openedLinks()).toEqual([]);
  expect(await phone.page.evaluate(() => location.origin)).toBe(new URL(phone.simulator.address).origin);
});

test('says what has not reached the office, and sends it first', async () => {
  await phone.page.setViewportSize({ width: 360, height: 640 });
  const visit = () => phone.office.listEntries({ workerId: ion })[0]!;
  await arrive();
  // Attendance cannot be delivered from here on. The departure is thus written in the phone's
  // ledger while the office still shows an open visit.
  phone.office.addFault({ target: 'attendanceMobileIngest:ingestBatch', fault: { do: 'fail' } });
  phone.leave();
  await phone.passUntil(async () => expect((await phone.ledger()).entries[0]!.check_out_ts).toBeTruthy(), 5 * MINUTE);
  await phone.openLink(linkOf(andrei));
  await part('magic-link-unsent').waitFor();
  expect(visit().checkOut).toBeUndefined();
  // The page does not show that it goes on below.
  const answer = (await part('magic-link-take-over-btn').boundingBox())!;
  // The lower edge of the button must lie within the 640 pixels of the window set above.
  expect(answer.y + answer.height).toBeLessThanOrEqual(640);
  // Tapped while the fault still holds: the failure has to be told, and the unsent departure must
  // remain for the second try.
  await part('send-waiting-btn').click();
  await phone.page.getByText('Nu s-a putut trimite. Încearcă din nou.').waitFor();

  phone.office.liftFault();
  await part('send-waiting-btn').click();
  await part('magic-link-unsent').waitFor({ state: 'detached' });
  expect(visit()).toMatchObject({ operationalState: 'closed', checkOut: expect.any(Number) });
  // Declined, so that ion is still signed in when the next test lets him arrive again.
  await button('Continuă ca Ion Popescu').click();
});

test('asks also once the office has signed the worker out in mid-shift, without his name', async () => {
  await arrive();
  phone.office.revokeSession({ workerId: ion });
  // Coming back to the foreground lets the application learn that its session has ended.
  for (const state of ['background', 'active'] as const) phone.control.application.setState(state);
  await part('login-screen').waitFor();
  await phone.pass(30 * MINUTE);

  const link = linkOf(andrei);
  await phone.openLink(link);
  await part('magic-link-running-visit').waitFor();
  // With nobody signed in, the question must not reveal whose visit is running.
  expect(await phone.page.locator('body').innerText()).not.toContain('Popescu');
  await button('Înapoi').click();
  await part('login-screen').waitFor();
  // Asked again after a cold start, where the application knows of the running visit only from
  // what is stored on the phone.
  await phone.kill();
  await phone.openLink(link);
  await part('magic-link-running-visit').waitFor();

  // He himself is asked nothing.
  await phone.openLink(linkOf(ion));
  await part('home-ready-anchor').waitFor();
});
