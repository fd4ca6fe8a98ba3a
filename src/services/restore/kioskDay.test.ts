/*
 * Both tests open an entry on the backend for the kiosk, let the old phone live through a visit
 * that its core noticed too, and run the foreground restore to its end. The first expects the
 * exported rows to hold one visit tied to the kiosk's entry. The second renames the phone's ids
 * beforehand and checks the counts in the receipt. The kiosk's entry has to be opened first, since
 * its id goes into the phone's scenario.
 */
import { HOUR, ION, SITE } from '@/services/offlineSync/testing';
import { exportedRows } from '@/services/recovery/testing';
import { attendanceRestoreForeground } from './runner';
import { withRestores } from './testing';
import type { OldVisit } from './testing/oldPhone.scenario';

const world = withRestores();
const HOURS_AGO = 30;

/** Answers the office's entry. */
function comeByKiosk(noticedAfter = 1): string {
  const { controls } = world.backend();
  // Entries that the backend already lists for the worker are withdrawn first, so that the new one
  // has no rival.
  for (const { _id } of controls.listEntries({ workerId: ION })) controls.withdrawEntry({ entryId: _id });
  // With the default of 1 the kiosk's check-in lies 31 hours back, an hour before the core's 30;
  // with -0.1 it lies 29.9 hours back, six minutes after the core's.
  const checkIn = Date.now() - (HOURS_AGO + noticedAfter) * HOUR;
  return controls.openEntry({ workerId: ION, projectId: SITE, checkIn })._id;
}

async function restore() {
  const options = { isForeground: () => true, onProgress: () => undefined };
  return attendanceRestoreForeground.run(await world.approvedRestore(), 'restore', options);
}

test.each<Partial<OldVisit>>([
  { hours: 5, next: 'send' },
  { next: 'send' },
  { hours: 5 },
  {},
  { hours: 5, endedByOfficeAfter: 4 },
  { endedByOfficeAfter: 4 },
  { hours: 5, next: 'send', clockAheadBy: 2 },
  { hours: 5, next: 'take', clockAheadBy: -2 },
  { next: 'take', clockAheadBy: -2 },
  { hours: 5, endedByOfficeAfter: 4, clockAheadBy: -2 },
  { hours: 5, noticedAfter: -0.1 },
  { hours: 5, noticedAfter: -0.1, endedByOfficeAfter: 4 },
  { hours: 5, noticedAfter: -0.1, next: 'take' },
])('a visit that began at the kiosk is restored once, though the core noticed the worker, too: %j', async (visit) => {
  const kioskEntryId = comeByKiosk(visit.noticedAfter);
  await world.liveOnOldPhone([{ by: 'core', hoursAgo: HOURS_AGO, ...visit, kioskEntryId }]);
  expect(await restore()).toMatchObject({ stage: 'complete' });
  // Matching against an array of one also fixes the length, so a second visit would fail the case.
  const visits = Object.values(await exportedRows()).filter((row) => 'hours_worked' in row);
  expect(visits).toMatchObject([{ server_entry_id: kioskEntryId }]);
});

test.each<Partial<OldVisit>>([{ hours: 5 }, {}])(
  'a visit by the kiosk is restored, though the core names it as a ledger did that was lost: %j',
  async (visit) => {
    // The prefix goes into the columns and into the payload's text alike, so that a row and its
    // payload still name the same entry: `"entry_id":"x"` becomes `"entry_id":"again_x"`.
    const ids = "entry_id = 'again_' || entry_id, session_id = 'again_' || session_id";
    const statement = `
      PRAGMA foreign_keys = OFF;
      UPDATE sessions SET session_id = 'again_' || session_id WHERE session_id = $session;
      UPDATE native_checkout_claims_v2 SET ${ids} WHERE entry_id = $entry;
      UPDATE outbox_v2 SET ${ids}, payload_json = replace(replace(payload_json, '"entry_id":"', '"entry_id":"again_'),
        '"session_id":"', '"session_id":"again_') WHERE entry_id = $entry;
      UPDATE time_entries_v2 SET ${ids} WHERE entry_id = $entry`;
    await world.liveOnOldPhone(
      [{ by: 'core', hoursAgo: HOURS_AGO, ...visit, kioskEntryId: comeByKiosk(), isArrivalTaken: true, next: 'take' }],
      { damages: [{ visit: 0, statement }] },
    );
    expect(await restore()).toMatchObject({ stage: 'complete', receipt: { entries: 1, operations: 1 } });
  },
);
