/*
 * Fills a phone with forty finished visits, replaces the handset and checks that a recovery copy
 * brings the visits back. The setup writes them straight into the phone's database, waits until
 * their rows have been copied, and keeps a snapshot in a shared variable. Both tests then use the
 * same phone and depend on their order: the first ends with an approved request for the newest
 * copy, and the second starts from that screen, moves the data and compares the result with the
 * snapshot.
 */
import { join } from 'node:path';
import { until } from '@simulator/testing/until';
import type { Locator } from 'playwright-core';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { MobileAgentV1EncryptedDatabaseOpener } from '@/database/encryptedDatabaseOpener';
import { OFFLINE_V2_ENCRYPTION_PROFILE } from '@/database/offlineV2/client/attendanceOpener';
import { commitCheckInTx, commitCheckOutTx } from '@/database/offlineV2/store/commits';
import { storageOf } from '@/platform/node/storageOf';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';
import { copiedRows } from './recoveryCopy';

const { ion, andrei } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const VISITS = 40;
/** Preparing and moving forty visits takes a busy browser minutes. */
const PATIENCE_MS = 480_000;

const phone = phoneInBrowser();
const part = (id: string) => phone.page.getByTestId(id);
const reads = (text: string) => phone.page.getByText(text, { exact: true }).waitFor({ timeout: PATIENCE_MS });
let visits: unknown[][];

/** Writes finished visits of odd lengths down as the application does. To live through them would take an hour. */
async function writeVisits(first: number, last: number): Promise<void> {
  const storage = storageOf(join(phone.folder, 'phone'));
  const opener = new MobileAgentV1EncryptedDatabaseOpener(() => storage, OFFLINE_V2_ENCRYPTION_PROFILE);
  const { db } = await opener.open({ migratePlaintext: false });
  const now = phone.control.time.now();
  for (let number = first; number <= last; number += 1) {
    // The first visit is the oldest: number 1 gives 40 here and begins 82 hours ago, number 40
    // gives 1 and begins 4 hours ago. The longest lasts an hour and 40 * 7001 ms, about 1 h 4 min
    // 40 s, so visits that begin two hours apart cannot overlap.
    const before = VISITS - number + 1;
    const checkIn = now - (before + 1) * 2 * HOUR;
    const checkOut = checkIn + HOUR + before * 7001;
    const site = { companyId: DEMONSTRATION.company, workerId: ion, projectId: aviatiei };
    // The number behind these ids falls from 40 to 1 across both batches and never repeats, so no
    // visit takes the ids of another. The departure spreads the same ids, which ties both commits
    // to one entry.
    const ids = { sessionId: `session_${before}`, entryId: `entry_${before}`, outboxId: `outbox_in_${before}` };
    const payload = { worker_id: ion, company_id: site.companyId, project_id: aviatiei, check_in: checkIn };
    const arrival = {
      ...site,
      projectName: 'Aviației',
      operationId: `checkin_${before}`,
      idempotencyKey: `checkin_${before}`,
      checkInTs: checkIn,
      dateKey: toRomaniaDateKey(checkIn),
      payload,
    };
    const departure = {
      ...site,
      ...ids,
      operationId: `checkout_${before}`,
      idempotencyKey: `checkout_${before}`,
      checkOutTs: checkOut,
      hoursWorked: (checkOut - checkIn) / HOUR,
      payload: { ...payload, check_out: checkOut },
    };
    // Arrival and departure share one transaction, so a failure between them cannot leave a visit
    // that has begun and not ended.
    await runAtomicTransaction(db, 'visit', async () => {
      await commitCheckInTx(db, arrival, ids, checkIn);
      await commitCheckOutTx(db, departure, `outbox_out_${before}`, checkOut);
    });
  }
  // The setup starts the application on the same folder right after this, so the connection must
  // not stay open.
  await db.close();
}

/**
 * Keeps the id and both times of an entry, so that the comparison after the restore does not hang
 * on other columns.
 */
async function readVisits(): Promise<unknown[][]> {
  const { entries } = await phone.ledger();
  return entries.map((entry) => [entry.entry_id, entry.check_in_ts, entry.check_out_ts]);
}

/** On a busy machine an answer can come too late. The worker then asks again. */
async function pressWhenOffered(button: Locator): Promise<void> {
  // The expectation throws while the button is missing, which makes the loop try again; the
  // refresh is pressed just in those rounds where the page says it has no answer.
  await until(async () => {
    const isUnanswered = await phone.page.getByText('Nu avem confirmarea acum').isVisible();
    if (isUnanswered) await part('restore-refresh').click();
    expect(await button.isVisible()).toBe(true);
  });
  await button.click();
}

/** So can an answer in the middle of a run, which then goes on from where it was. */
async function runUntilItReads(button: Locator, text: string): Promise<void> {
  const end = phone.page.getByText(text, { exact: true });
  while (!(await end.isVisible())) {
    await pressWhenOffered(button);
    // Waits for either outcome. With the wanted text alone, an unanswered run would sit here until
    // the patience ran out instead of being pressed again.
    await end.or(phone.page.getByText('Nu avem confirmarea acum')).waitFor({ timeout: PATIENCE_MS });
  }
}

async function openRestore(): Promise<void> {
  await part('tab-profile').click();
  await phone.page.getByRole('button', { name: 'Copie de recuperare' }).click();
  await part('recovery-restore').click();
}

/** Asks for the newest copy but so many, which the office then approves. */
async function requestCopy(newer: number): Promise<void> {
  await pressWhenOffered(phone.page.getByRole('button', { name: /^Alege copia din/ }).nth(newer));
  await part('restore-request-confirm').click();
  await reads('Așteaptă aprobarea firmei');
  // Takes the first request in the list. When the first test asks a second time there is a
  // cancelled one too, so the new request has to be listed first.
  const [request] = phone.office.listRestoreRequests({ workerId: ion });
  phone.office.decideRestore({ restoreId: request!.restoreId, outcome: 'approved' });
  await part('restore-refresh').click();
  await reads('Aprobată, încă nerestaurată');
}

beforeAll(async () => {
  await phone.beginShift(ion);
  // Nobody works twice at once: the sample hours of these days would count against the visits.
  for (const { _id: entryId } of phone.office.listEntries({ workerId: ion })) phone.office.withdrawEntry({ entryId });
  // Two batches, each copied before the next is written, because the first test picks the second
  // newest copy and so needs more than one to choose from.
  for (const [first, last] of [
    [1, 15],
    [16, VISITS],
  ] as const) {
    // The application must not be running while its database is written from outside.
    await phone.kill();
    await writeVisits(first, last);
    await phone.open();
    await part('home-ready-anchor').waitFor();
    await phone.wakeUntil(() => expect(copiedRows(phone, ion, 'time_entries_v2')).toHaveLength(last));
  }
  // The snapshot has to be taken from the old handset, before it is replaced.
  visits = await readVisits();
  await phone.kill();
  await phone.control.handsets.replace();
  await phone.handTo(ion);
});

test('a copy that was asked for stays its worker’s affair, and can be given up for another until it moves', async () => {
  await openRestore();
  await requestCopy(1);
  // Too little room must stop the preparation with a message and leave the request usable: after
  // the limit is lifted, the same approved request is prepared further down.
  phone.control.storage.setFreeBytes(1000);
  await part('restore-prepare').click();
  await reads('Este nevoie de spațiu');
  phone.control.storage.setFreeBytes(null);

  await phone.handTo(andrei);
  await phone.acceptNotices();
  await openRestore();
  await reads('Nu am găsit copii disponibile');

  await phone.handTo(ion);
  await openRestore();
  // No new request is made here, so the approval must have outlasted the lack of space and the
  // other worker's turn with the phone.
  await runUntilItReads(part('restore-prepare'), 'Copia este pregătită');
  await part('restore-cancel').click();
  await part('restore-cancel-confirm').click();
  await reads('Cerere anulată');
  await part('restore-browse').click();
  // Leaves an approved request behind, which the next test prepares without asking again.
  await requestCopy(0);
});

test('forty visits of odd lengths are back after one tap and one confirmation, although the phone died on the way', async () => {
  await runUntilItReads(part('restore-prepare'), 'Copia este pregătită');
  await part('restore-transfer').click();
  await part('restore-transfer-confirm').click();
  await reads('Verificăm datele recuperate');
  // Dies after the transfer was confirmed, while the data is being checked. The restore must then
  // offer to continue.
  await phone.kill();
  await phone.open();
  await openRestore();
  await runUntilItReads(part('restore-continue'), 'Pontaj recuperat');
  // Without the count, two empty lists would also be equal and the test would prove nothing.
  expect(visits).toHaveLength(VISITS);
  expect(await readVisits()).toEqual(visits);

  const { office } = phone;
  // Entries without a segment id are dropped. The rest must match the phone's entry ids one to
  // one, so a visit that is missing or sent twice fails; sorting takes the order out of it.
  const received = () => office.listEntries({ workerId: ion }).flatMap(({ mobileSegmentId }) => mobileSegmentId ?? []);
  await phone.wakeUntil(() => expect(received().sort()).toEqual(visits.map(([id]) => id).sort()));

  await phone.kill();
  // A restored phone must also still record: standing on the site has to give a new active entry.
  phone.standOn(aviatiei);
  await phone.pass(20 * MINUTE);
  await phone.open();
  await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
});
