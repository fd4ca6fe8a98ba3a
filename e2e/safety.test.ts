/*
 * Checks the safety page and the fall alarm on one phone that the setup has put on shift. The
 * first test breaks the answer behind the page and expects a warning instead of an empty record.
 * The second makes the phone fall while offline, then kills it, ends the session and lends it to
 * another worker before the incident may arrive under the first worker's name.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, andrei } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const phone = phoneInBrowser();
const { openPath: open } = phone;

const text = (words: string | RegExp) => phone.page.getByText(words).locator('visible=true');
const sees = (words: string | RegExp) => text(words).first().waitFor();
const alarms = () =>
  phone.control.notifications.state().shown.filter(({ content }) => content.data?.type === 'fall_detected');

/** After this long the detector has forgotten a blow, and another one no longer counts as movement after it. */
const FORGOTTEN_MS = 12_000;

/** Nothing on the screen tells when the detector has begun to watch, and a busy phone misses a fall. */
async function fallUntilAlarm(): Promise<void> {
  const end = performance.now() + 8 * MINUTE;
  for (;;) {
    phone.control.motion.fall();
    try {
      // Returns at the first alarm. Otherwise the wait throws after 12 seconds and the phone falls
      // again, about 40 times in the 8 minutes before the last complaint is passed on.
      return await until(() => expect(alarms()).not.toEqual([]), FORGOTTEN_MS);
    } catch (complaint) {
      if (performance.now() > end) throw complaint;
    }
  }
}

beforeAll(() => phone.beginShift(ion));

test('the worker sees what his site asks and what is on his record, and a failure is not shown as an empty file', async () => {
  const fault = phone.office.addFault({ target: 'ssm:getMySafetyForSession', fault: { do: 'fail' } });
  await open('/siguranta');
  await sees('Nu presupunem că lipsesc.');
  phone.office.liftFault({ id: fault });
  await sees('Lucru la înălțime');
  phone.office.addSafetyTraining({ workerId: ion, type: 'suplimentar', isPassed: false });
  await sees('Rezultat: Respins');

  // This time the call succeeds but its body has the wrong shape, and the page must treat that
  // like a failure.
  phone.office.addFault({ target: 'ssm:getMySafetyForSession', fault: { do: 'answer', body: { training: 7 } } });
  await sees('Nu presupunem că lipsesc.');
  phone.office.liftFault();
  await phone.page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await sees('Lucru la înălțime');
});

test('a fall offline outlives a kill, an ended session and another worker, and reaches the office once', async () => {
  await phone.open();
  await phone.part('home-ready-anchor').waitFor();
  phone.standOn(aviatiei);
  await phone.pass(15 * MINUTE);
  await phone.entry(ion);

  // There are no tabs beneath a screen that was opened by its address.
  await open('/siguranta');
  await sees('Lucru la înălțime');
  phone.control.network.disconnect();
  await fallUntilAlarm();
  expect(alarms()).toMatchObject([{ content: { body: expect.stringContaining('a fost salvat pentru transmitere') } }]);
  await phone.kill();
  phone.office.expireSession({ workerId: ion });
  await phone.pass(2 * MINUTE);
  phone.control.network.connect();

  await phone.handTo(andrei);
  await phone.pass(2 * MINUTE);
  // The fall must not be sent while someone else is signed in.
  expect(phone.office.listSafetyIncidents()).toEqual([]);

  await phone.handTo(ion);
  // Matching against a list of one also checks its length, so an incident delivered twice would
  // fail.
  await phone.passUntil(() => {
    expect(phone.office.listSafetyIncidents()).toMatchObject([
      { workerId: ion, projectId: aviatiei, type: 'fall_detected', accelerometerData: { impactMagnitude: 5 } },
    ]);
  }, 10_000);
});
