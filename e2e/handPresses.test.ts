/*
 * Checks arriving and leaving by hand on a small touch screen, where the place of the phone, its
 * permissions and the office's rules decide what a press does. The tests share one worker and run
 * in order: each begins with `finish`, which needs the shift that the one before left running.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { mihai } = DEMONSTRATION.workers;
const { aviatiei, titan } = DEMONSTRATION.sites;

const phone = phoneInBrowser({ hasTouch: true });
const { part, button } = phone;

/**
 * The way of pressing can be replaced, the rest stays the same. The message is closed at the end,
 * so that it does not stand in the way of the next press.
 */
const start = async (press: () => Promise<unknown> = () => part('check-in-btn').click()) => {
  await press();
  await phone.waitForCheckIn('Check-in reușit!');
  await button('OK').click();
};
const finish = () => button('Am terminat').tap();

beforeAll(async () => {
  await phone.page.setViewportSize({ width: 360, height: 640 });
  phone.office.publishShift({ workerId: mihai, projectId: titan, weekdays: [2], startTime: '07:00', endTime: '16:00' });
  phone.standOn(aviatiei);
  await phone.beginShift(mihai);
  await part('tab-pontaj').click();
  await phone.page.getByText('Ești la Bloc de locuințe Aviației').first().waitFor();
});

test('whoever forgets to leave his first site is at work at the second one by two presses in a row', async () => {
  await start();
  await phone.pass(10 * MINUTE);
  phone.standOn(titan);
  await phone.pass(5 * MINUTE);
  // Taken before the two presses, so that the entry of the first site, which began earlier, cannot
  // be mistaken for the new one.
  const arrivedAt = phone.control.time.now();
  await finish();
  // The selector matches the button only while it is not disabled, so the tap goes to the first
  // moment at which it can count.
  await start(() => phone.tapAsItComes('[data-testid=check-in-btn]:not([aria-disabled=true])'));
  const { projectId } = await phone.entry(mihai, ({ checkIn }) => checkIn >= arrivedAt);
  expect(projectId).toBe(titan);
});

test('whoever allowed his location "only this time" is asked by his press, and needs no review', async () => {
  await finish();
  phone.control.permissions.takeBack('locationForeground');
  // Where he was seen a moment ago is believed for as long.
  await phone.pass(2 * MINUTE);
  await button('Activează locația').waitFor();
  await start();
});

test('who needs an approval reads that his chief was sent his arrival', async () => {
  await finish();
  phone.office.setAttendanceRules({ workerId: mihai, attendanceMode: 'supervisor_approval' });
  await phone.page.getByText('Pontajul necesită aprobarea responsabilului.').waitFor();
  // A busy machine can take longer to send one than he is kept waiting.
  await until(async () => {
    await part('check-in-btn').click();
    const told = await phone.page.getByText(/^(Pontaj (trimis|salvat)|Acțiune în)/).textContent();
    await button('OK').click();
    await finish();
    // Compared only after the message is closed and the shift ended, so a failed try leaves the
    // phone ready for another check-in.
    expect(told).toBe('Pontaj trimis pentru aprobare');
  });
});
