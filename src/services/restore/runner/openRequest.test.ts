/*
 * Looks at a visit that runs on the server while a request for a copy exists, and expects no
 * answer from the bootstrap. In the first test the request is approved and the restore must still
 * complete; in the second it is rejected, and the visit must appear after a synchronisation.
 */
import { until } from '@simulator/testing/until';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { ION } from '@/services/offlineSync/testing';
import { SITE } from '@/services/offlineSync/testing/visits';
import { bootstrapCanonicalFromServer } from '@/services/sessionAuthority/sessionAuthorityResolver/serverBootstrap';
import { connectServices } from '@/startup/connectServices';
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';

const world = withRestores();

test('whoever looks at his attendance while the office decides about his copy gets it all the same', async () => {
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 3, next: 'send' }]);
  const { controls } = world.backend();
  const [running] = controls.listEntries({ workerId: ION });
  expect(running).toMatchObject({ projectId: SITE, operationalState: 'active' });
  const lookAtAttendance = () => bootstrapCanonicalFromServer({ ...running!, projectName: 'Bloc A' });

  const { restoreId } = await world.requestRestore();
  // Had this look put the visit into the ledger, the phone would have attendance of its own, over
  // which no copy can be laid.
  expect(await lookAtAttendance()).toBeNull();
  controls.decideRestore({ restoreId, outcome: 'approved' });
  const { receipt } = await attendanceRestoreForeground.inspect();
  const options = { isForeground: () => true, onProgress: () => undefined };
  const end = await attendanceRestoreForeground.run(receipt!, 'restore', options);
  expect(end).toMatchObject({ stage: 'complete', receipt: { entries: 1 } });
}, 60_000);

test('whoever is refused his copy has his visit on this phone once it has synchronised', async () => {
  connectServices();
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 3, next: 'send' }]);
  const { controls } = world.backend();
  const [running] = controls.listEntries({ workerId: ION });
  const lookAtAttendance = () => bootstrapCanonicalFromServer({ ...running!, projectName: 'Bloc A' });
  const { restoreId } = await world.requestRestore();
  controls.decideRestore({ restoreId, outcome: 'rejected' });
  // The rejection alone changes nothing here: until it has synchronised, the phone still answers
  // as it does for an open request.
  expect(await lookAtAttendance()).toBeNull();
  offlineSyncService.status.isOnline = true;
  await offlineSyncService.sync();
  // Asks again until the visit is there, since it need not be ready at the moment sync returns.
  await until(async () => expect(await lookAtAttendance()).not.toBeNull());
}, 60_000);
