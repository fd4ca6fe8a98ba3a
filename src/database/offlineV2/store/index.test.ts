/*
 * Commits a check-in through the shared store, destroys the SQLite client, then finds the same
 * visit still open and closes it, so the visit must come back from storage and not from memory.
 */
import { offlineV2SqliteClient } from '../client';
import { offlineV2Store } from './index';
import { checkIn, checkOut, OWNER } from './testing';

test('a visit outlives the connection it was recorded on', async () => {
  const visit = await offlineV2Store.commitCheckIn(checkIn('in'));
  await offlineV2SqliteClient.destroy();
  expect(await offlineV2Store.getOpenEntryForWorker('company', 'worker')).toMatchObject({ entryId: visit.entryId });
  await offlineV2Store.commitCheckOut(checkOut(visit, 'out'));
  expect(await offlineV2Store.getLatestAttendanceHistoryEntry(OWNER)).toMatchObject({ hoursWorked: 8 });
  await offlineV2SqliteClient.destroy();
});
