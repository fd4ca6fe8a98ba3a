/*
 * Checks what becomes of attendance recording when the firm's notice to workers cannot be read or
 * is taken back. Each case has a phone of its own and first begins a shift with the notice
 * switched off. The backend is then changed behind the application's back, and a restart makes it
 * meet the change.
 */
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';

const { ion } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;

const restart = async (phone: ReturnType<typeof phoneInBrowser>) => {
  await phone.kill();
  await phone.open();
  await phone.part('firm-notice-continue-manual').waitFor();
};

describe('a new notice that cannot be read', () => {
  const phone = phoneInBrowser();

  test('leads whoever withdraws to his tabs, and nobody records him', async () => {
    await phone.beginShift(ion);
    // Must come after the shift has begun, since that switches the notice off for the whole
    // company.
    phone.simulator.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: true }));
    phone.office.addFault({ target: '/consent/worker/notice', fault: { do: 'fail' } });
    await restart(phone);
    await phone.part('firm-notice-continue-manual').click();
    await phone.button('Retrage acordul').click();
    await phone.part('home-ready-anchor').waitFor();
    await phone.rest();
    // Looked at again after a rest: he must stay on his tabs and not be led away by something that
    // finishes later.
    expect(await phone.part('home-ready-anchor').isVisible()).toBe(true);
    phone.standOn(aviatiei);
    await phone.pass(20 * MINUTE);
    await phone.rest();
    // Twenty minutes on the site would otherwise open a visit; one without a check-out would show
    // here.
    expect(phone.office.listEntries({ workerId: ion }).filter(({ checkOut }) => !checkOut)).toEqual([]);
  });
});

describe.each([
  ['reads so', false],
  ['reads so and goes on', true],
])('a notice that the firm withdraws while its worker is at work and %s', (_, goesOn) => {
  const phone = phoneInBrowser();

  test('ends his recording once he has left, also with the application closed', async () => {
    await phone.beginShift(ion);
    phone.standOn(aviatiei);
    await phone.pass(10 * MINUTE);
    // The id is kept so that the departure is looked for on this same visit, not on another one.
    const { _id } = await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
    phone.simulator.backend.change((db) => {
      // Goes through a copy, because rows are removed on the way.
      for (const notice of [...db.all('notices')]) db.remove('notices', notice._id);
      db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: true });
    });
    await restart(phone);
    if (goesOn) {
      await phone.part('firm-notice-continue-manual').click();
      await phone.part('home-ready-anchor').waitFor();
    }
    await phone.rest();
    // Closed before he leaves, so the visit has to be ended without an open screen.
    await phone.kill();
    await phone.pass(HOUR);
    phone.leave();
    await phone.pass(20 * MINUTE);
    await phone.entry(ion, (entry) => entry._id === _id && entry.checkOut !== undefined);
    const { projection } = phone.control.attendanceCore;
    // The office has his departure a moment before the process that sent it stops the core.
    await phone.wakeUntil(async () => expect((await projection())?.trackingEnabled).toBe(false));
    // He comes back to the site, and no new session may start. A missing projection counts as
    // none.
    phone.standOn(aviatiei);
    await phone.pass(20 * MINUTE);
    expect((await projection())?.activeSession ?? null).toBeNull();
  });
});
