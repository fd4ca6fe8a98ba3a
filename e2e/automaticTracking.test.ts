/*
 * Checks that attendance is recorded without a button while the application is closed, in the
 * background, killed in the middle of a write or cut off from the network. Each group has a phone
 * of its own and follows the same course: begin the shift, move the worker, let simulated time
 * pass, then compare the office's entry with the moment of the move. Times are read next to the
 * move, before any time is skipped, and may differ by less than a minute. One group also follows
 * the evidence of a shift until its chunks are verified and linked.
 */
import { loseEverySecondReceipt } from '@simulator/testing/lostReceipts';
import { type BrowserPhone, DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';

const { ion } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;

/**
 * Waits for the home screen, which shows that the application has started far enough to go on.
 */
const hasArrived = ({ page }: BrowserPhone) => page.getByTestId('home-ready-anchor').waitFor();

describe('with a network', () => {
  const phone = phoneInBrowser();

  test('a day at work is recorded without a button, while the application is closed as well', async () => {
    await phone.beginShift(ion);
    // Killed before the arrival, so the arrival has to be noticed without an open application.
    await phone.kill();
    phone.standOn(aviatiei);
    const arrivedAt = phone.control.time.now();
    await phone.pass(20 * MINUTE);
    await phone.open();
    await hasArrived(phone);
    const { _id } = await phone.entry(ion, ({ operationalState }) => operationalState === 'active');

    await phone.pass(2 * HOUR);
    phone.leave();
    const leftAt = phone.control.time.now();
    await phone.pass(10 * MINUTE);
    // Looks for the same entry again. A departure recorded in a second entry would not satisfy it.
    const { checkIn, checkOut } = await phone.entry(ion, (entry) => entry._id === _id && entry.checkOut !== undefined);
    expect(Math.abs(checkIn - arrivedAt)).toBeLessThan(MINUTE);
    expect(Math.abs(checkOut! - leftAt)).toBeLessThan(MINUTE);
  });
});

// Each row gets its own phone. The buttons listed are pressed after the permissions were granted:
// none leaves the worker on that page, one takes him to the next.
describe.each([
  ['that asks for permissions', []],
  ['that says how it works', ['Continuă']],
])('who puts his phone away on his first morning, on the page %s,', (_, pressed) => {
  const phone = phoneInBrowser();

  test('is recorded', async () => {
    phone.simulator.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: false }));
    await phone.passUntilShift(ion);
    await phone.signIn(ion);
    await phone.consent();
    await phone.press('OK');
    await phone.part('permissions-enable-all-btn').click();
    await phone.button('Continuă').waitFor();
    for (const name of pressed) await phone.press(name);
    await phone.rest();
    // Put away, not killed: the process lives on with its setup unfinished, and the arrival must
    // still be recorded.
    phone.control.application.setState('background');
    phone.standOn(aviatiei);
    const arrivedAt = phone.control.time.now();
    await phone.pass(20 * MINUTE);
    const { checkIn } = await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
    expect(Math.abs(checkIn - arrivedAt)).toBeLessThan(MINUTE);
  });
});

describe('who puts his phone away as soon as he sees his home screen', () => {
  const phone = phoneInBrowser();

  test('is recorded', async () => {
    // Granted before signing in, so that no page about permissions stands between the consent and
    // the home screen.
    phone.allowEverything();
    await phone.passUntilShift(ion);
    await phone.signIn(ion);
    await phone.consent();
    await hasArrived(phone);
    await phone.rest();
    await phone.kill();
    phone.standOn(aviatiei);
    const arrivedAt = phone.control.time.now();
    await phone.pass(20 * MINUTE);
    await phone.open();
    const { checkIn } = await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
    expect(Math.abs(checkIn - arrivedAt)).toBeLessThan(MINUTE);
  });
});

describe('the evidence of a shift', () => {
  const phone = phoneInBrowser();

  test('shows the office where the worker is, and ends in a chain of verified chunks', async () => {
    const { control, office } = phone;
    // A second page in the same browser, for the office's panel. It is wide because the panel is
    // not made for a phone's screen.
    const panel = await phone.browser.newPage({ viewport: { width: 1500, height: 1400 } });
    const evidence = () => office.readEvidence({ workerId: ion });
    /** Time that passes at once would end the calls of an open application; a closed one is woken, and waited for. */
    const whileClosed = async (move: () => void, ms: number) => {
      await phone.kill();
      move();
      await phone.pass(ms);
      await phone.open();
      await hasArrived(phone);
    };
    const flags = { EXPO_PUBLIC_ATTENDANCE_EVIDENCE_SYNC: 'true', EXPO_PUBLIC_ATTENDANCE_DIAG_SYNC: 'true' };
    // The environment is kept without the flags, so that it can be put back before the departure.
    const { environment } = control.device.state();
    control.device.set({ environment: { ...environment, ...flags } });
    await phone.beginShift(ion);
    await whileClosed(() => phone.standOn(aviatiei), 25 * MINUTE);
    await phone.wakeUntil(() => {
      expect(evidence().received.decision).toBeGreaterThan(1);
      expect(evidence().chunks).not.toEqual([]);
      expect(evidence().livePosition).not.toBeNull();
    });
    const kinds = office.listEvidenceRecords({ workerId: ion, kind: 'decision' }).map(({ eventType }) => eventType);
    expect(kinds).toEqual(expect.arrayContaining(['ATTENDANCE_CHECKIN', 'DWELL_PROOF_SUMMARY']));
    // The copy of the check-out's own fix would follow the last proof, in a chunk of its own.
    control.device.set({ environment });

    // Read before the phone is closed and moved, so it is the earliest moment at which the
    // departure can lie.
    const leftAt = control.time.now();
    await whileClosed(() => phone.leave(), 10 * MINUTE);
    // Verified chunks alone would not do, since those from before the departure may be all there
    // is. The last one must also reach to within five minutes of it.
    await phone.wakeUntil(() => {
      expect(evidence().chunks.filter(({ status }) => status !== 'verified')).toEqual([]);
      expect(evidence().chunks.at(-1)!.recordedTo).toBeGreaterThan(leftAt - 5 * MINUTE);
    });
    const { chunks } = evidence();
    // Each chunk names the hash of the one before it. Of three chunks, the second and third are
    // compared with the first and second; what the first one names is left out.
    expect(chunks.slice(1).map((chunk) => chunk.previousChunkHash)).toEqual(
      chunks.slice(0, -1).map((chunk) => chunk.objectSha256),
    );
    expect(control.attendanceCore.waitingEvidence(ion)).toMatchObject({ proofs: 0 });

    await panel.goto(phone.simulator.panelAddress);
    await panel.getByRole('button', { name: 'The office' }).click();
    const card = panel.getByRole('region', { name: 'Evidence' });
    await card
      .getByText(/closed by (checkout|age)/)
      .first()
      .waitFor();
  });
});

describe('without a network', () => {
  const phone = phoneInBrowser();

  /** The phone ends the application at its first statement of this kind, and the worker opens it again. */
  async function dieAt(statement: string): Promise<void> {
    // Strikes once, at the first write that contains the statement. The reopened application can
    // then repeat the same write and succeed.
    phone.control.storage.setFaults([
      { store: 'databases', operation: 'write', matching: statement, effect: 'die', times: 1 },
    ]);
    // The page moves to this address when the application has died. Time passes until then, as the
    // statement may come minutes after the move.
    await phone.passUntil(() => expect(phone.page.url()).toMatch(/closed\.html$/), 10 * MINUTE);
    await phone.open();
    await hasArrived(phone);
  }

  test('a day arrives whole and once, although the application is killed and receipts get lost', async () => {
    const { control, office } = phone;
    await phone.beginShift(ion);
    const beginning = control.time.now();
    // Keeps older entries of the demonstration out, with a minute of slack for the check-in.
    const onServer = () => office.listEntries({ workerId: ion }).filter(({ checkIn }) => checkIn >= beginning - MINUTE);

    control.network.disconnect();
    phone.standOn(aviatiei);
    // Dies while the entry itself is being written, so the arrival has to be taken up again after
    // the restart.
    await dieAt('INTO time_entries_v2');
    await phone.pass(8 * HOUR);
    phone.leave();
    const leftAt = control.time.now();
    await dieAt('INTO outbox_v2');
    await phone.pass(10 * MINUTE);
    expect(onServer()).toEqual([]);

    // Set up before the network returns, so that it already applies to the first things sent.
    loseEverySecondReceipt(office);
    control.network.connect();
    // Dies while the outbox is being updated, when the office may already have what was sent.
    // Sending it again must not make a second entry.
    await dieAt('UPDATE outbox_v2');
    await phone.passUntil(async () => {
      // Two rows, the check-in and the check-out. A third would mean that one of them was queued
      // twice.
      expect((await phone.ledger()).outbox.map(({ state }) => state)).toEqual(['done', 'done']);
    }, 5 * MINUTE);
    const [visit, ...others] = onServer();
    expect(others).toEqual([]);
    expect(Math.abs(visit!.checkIn - beginning)).toBeLessThan(MINUTE);
    expect(Math.abs(visit!.checkOut! - leftAt)).toBeLessThan(MINUTE);
    // One digit allows less than 0.05 hours, or three minutes, on a visit of more than eight
    // hours.
    expect(visit!.hoursWorked).toBeCloseTo((leftAt - beginning) / HOUR, 1);
  });
});
