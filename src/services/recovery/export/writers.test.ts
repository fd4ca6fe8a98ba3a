/*
 * Drives the phone's real writers through a check-in with a photo, a check-out, a visit recorded
 * after the fact, an identity repair and an adopted session, then looks at what they left in the
 * outbox. The steps share one mocked clock and one database, and the later ones work on what the
 * earlier ones stored. The end result is held against the recovery rules: no pack may be refused,
 * and the exported copy of the photo's row must hash like the stored one.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, MORNING, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { publishedPolicy, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { capturedReceiptOperation } from '@/services/offlineSync/attendanceReceiptChecks';
import { offlineSyncService, replaceOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { recordVisit } from '@/services/offlineSync/withoutCore/ledgerEntries';
import { adoptSessionIntoOfflineV2 } from '@/services/sessionAuthority/sessionAuthorityResolver/linkage';
import { TimeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { replaceTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService/partners';
import { exportedRows } from '../testing/onPhone';
import { findRefusedPacks } from '../testing/refusedPacks';

// The writers that need the native core are driven by the stories of disorder, which end with the same check.
afterAll(() => offlineV2SqliteClient.destroy());

test('what the writers of the outbox store can be restored, and a photo stays behind without changing its operation’s hash', async () => {
  const { workerId } = WORKER;
  let now = MORNING + HOUR;
  // The mock reads the variable at each call, so `now += HOUR` below moves the clock for the
  // services too.
  jest.spyOn(Date, 'now').mockImplementation(() => now);
  await sessionStoreStarted();
  signIn();
  // The policy covers twelve hours from MORNING, and the check-in at one hour and the check-out at
  // two both fall inside it.
  await pontajModeService.setConfig({ privacyPolicy: publishedPolicy([{ from: MORNING, to: MORNING + 12 * HOUR }]) });
  phone.permissions.set('locationForeground', 'granted');
  phone.position.place(SITE_A);
  replaceTimeTrackingPartners({ offlineSyncService });
  replaceOfflineSyncPartners({ offlineDb });

  const service = new TimeTrackingService();
  await service.checkIn(SITE_A.id, SITE_A.name, workerId, undefined, { manualPhotoUri: 'file:///poartă.jpg' });
  now += HOUR;
  await service.checkOut('gata');
  // Five to four hours before MORNING is one hour, which agrees with hoursWorked.
  const past = { checkIn: MORNING - 5 * HOUR, checkOut: MORNING - 4 * HOUR, hoursWorked: 1, date: '2026-06-15' };
  const legacyKey = `${SITE_A.id}:worksite`;
  await recordVisit(offlineSyncService, {
    ...past,
    workerId,
    projectId: legacyKey,
    source: 'mobile',
    idempotencyKey: 'past',
  });
  await offlineV2Store.repairWorksiteRuntimeProjectIdentity();
  await adoptSessionIntoOfflineV2(
    { workerId, projectId: SITE_A.id, projectName: SITE_A.name, checkInTime: now } as never,
    'async_storage',
  );

  const stored = await (await offlineV2SqliteClient.getDb()).all<StoredRow>('SELECT * FROM outbox_v2');
  // Finds the first row whose payload holds a truthy member of that name; a null member does not
  // count as found.
  const naming = (name: string) => stored.find((row) => JSON.parse(String(row.payload_json))[name]);
  // Each name is a trace in some payload that its writer really ran. Without this loop the check
  // for refused packs could pass on an outbox that lacks those rows.
  for (const name of ['manual_photo_uri', 'recovered', 'targetProjectId', 'recovery_adopted_at']) {
    // The name stands on both sides so that a failure tells which trace is absent.
    expect([name, naming(name)]).toEqual([name, expect.anything()]);
  }
  expect(await findRefusedPacks()).toEqual([]);

  const withPhoto = naming('manual_photo_uri')!;
  // Exported rows are looked up by table and record id, here the outbox id of the row with the
  // photo.
  const copied = (await exportedRows(workerId))[`outbox_v2/${withPhoto.outbox_id}`] as StoredRow;
  expect(copied.payload_json).not.toContain('poartă');
  // Both hashes are computed from the payloads as they stand, so leaving out the photo's path must
  // not alter what the hash covers.
  expect(capturedReceiptOperation(copied, WORKER).payloadHash).toBe(
    capturedReceiptOperation(withPhoto, WORKER).payloadHash,
  );
});
