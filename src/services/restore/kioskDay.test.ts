import { HOUR, ION, SITE } from '@/services/offlineSync/testing';
import { exportedRows } from '@/services/recovery/testing';
import { attendanceRestoreForeground } from './runner';
import { withRestores } from './testing';
import type { OldVisit } from './testing/oldPhone.scenario';

const world = withRestores();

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
])('a visit that began at the kiosk is restored once, though the core noticed the worker, too: %j', async (visit) => {
  const { controls } = world.backend();
  for (const { _id } of controls.listEntries({ workerId: ION })) controls.withdrawEntry({ entryId: _id });
  const hoursAgo = 30;
  const checkIn = Date.now() - (hoursAgo + 1) * HOUR;
  const { _id: kioskEntryId } = controls.openEntry({ workerId: ION, projectId: SITE, checkIn });
  await world.liveOnOldPhone([{ by: 'core', hoursAgo, ...visit, kioskEntryId }]);
  const receipt = await world.approvedRestore();
  const options = { isForeground: () => true, onProgress: () => undefined };
  expect(await attendanceRestoreForeground.run(receipt, 'restore', options)).toMatchObject({ stage: 'complete' });
  const visits = Object.values(await exportedRows()).filter((row) => 'hours_worked' in row);
  expect(visits).toMatchObject([{ server_entry_id: kioskEntryId }]);
});
