/*
 * Follows one visit from the phone's ledger into the recovery copy at the office, then replaces
 * the phone and goes back to the first one. The entry read from the ledger before the replacement
 * is the measure for both: the copied row has to carry its times, and the first phone has to hold
 * it unchanged at the end.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';
import { copiedRows } from './recoveryCopy';

const { ion } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

test('a day at work reaches the recovery copy by itself, and the copy outlives the phone', async () => {
  const { control } = phone;
  await phone.beginShift(ion);
  await phone.kill();
  // The application is closed while the worker arrives, stays twenty minutes and leaves, and is
  // opened only after that.
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  await phone.pass(20 * MINUTE);
  phone.leave();
  await phone.pass(10 * MINUTE);
  await phone.open();
  await phone.page.getByTestId('home-ready-anchor').waitFor();

  const sent = expect.objectContaining({ check_out_ts: expect.any(Number), sync_state: 'synced' });
  await phone.wakeUntil(() => expect(copiedRows(phone, ion, 'time_entries_v2')).toContainEqual(sent));
  const [entry] = (await phone.ledger()).entries;
  expect(copiedRows(phone, ion, 'time_entries_v2')).toContainEqual(
    expect.objectContaining({
      check_in_ts: entry!.check_in_ts,
      check_out_ts: entry!.check_out_ts,
      sync_state: 'synced',
    }),
  );
  // copiedRows keeps the newest state for each record id, so these are two outbox records, both
  // done, and not two states of one.
  expect(copiedRows(phone, ion, 'attendance_sync_outbox').map(({ state }) => state)).toEqual(['done', 'done']);

  const panel = await phone.browser.newPage({ viewport: { width: 1500, height: 1400 } });
  await phone.kill();
  await panel.goto(phone.simulator.panelAddress);
  await panel.getByRole('button', { name: 'The office' }).click();
  await panel
    .getByRole('region', { name: 'Recovery copy' })
    .getByText(/^verified/)
    .waitFor();
  await panel.getByRole('button', { name: 'The phone', exact: true }).click();
  await panel.getByRole('button', { name: 'Replace the phone' }).click();
  await until(() => expect(control.handsets.state().inUse).toBe(2));
  await panel.close();
  expect((await phone.ledger()).entries).toEqual([]);
  await phone.signIn(ion);
  await until(() => expect(phone.office.listRecoveryCopies({ workerId: ion })).toHaveLength(2));
  await control.handsets.takeUp(1);
  expect((await phone.ledger()).entries).toContainEqual(entry);
});
