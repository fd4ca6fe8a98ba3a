/*
 * Checks what becomes of visits that the native core hands back after the local ledger was lost.
 * Most cases sign in, mark the ledger as lost, record a visit with a recovery_origin and run the
 * outbox push, then compare the server's visits or the outbox rows. Where the server may already
 * hold the visit, a pull of the official entries comes before the deciding push, because arrivals
 * are looked up in that local copy. The backend and the movable time are shared by the tests
 * through withDrain.
 */
import '../testing/backendAddress';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { SCHEMA_META_KEYS } from '@/database/offlineV2/schemaMeta';
import { connectAttendanceRecords } from '@/startup/attendanceRecords';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { replaceOfflineSyncPartners } from '../partners';
import { createEngine, HOUR, outboxRows, recordVisit } from '../testing';
import { isOpen, replace, withDrain } from './testing';

const { backend, time, signIn, visitsOnServer } = withDrain();

async function loseLedger() {
  await offlineV2Store.clearAllData();
  const database = await offlineV2SqliteClient.getDb();
  // The mark carries the present clock time. Visits whose check-in lies before it may have been
  // sent by the lost ledger; later ones cannot have been.
  const loss = [SCHEMA_META_KEYS.quarantinePath, 'lost', clock.now()];
  await database.run('INSERT OR REPLACE INTO schema_meta (key, value, updated_at) VALUES (?, ?, ?)', loss);
}

/** A visit that only the native core still knew when the ledger was lost. */
async function recordRecovered(details = {}) {
  await loseLedger();
  // Six hours long and wholly before the loss. The details are spread last, so a test can add to
  // the payload or override its origin.
  const times = { checkIn: clock.now() - 9 * HOUR, checkOut: clock.now() - 3 * HOUR };
  return recordVisit(times, { recovery_origin: 'native_outbox', ...details });
}

test('the clock of today corrects no arrival whose departure nobody can correct', async () => {
  await signIn();
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(2 * HOUR);
  // Null stands for certainty that the server lacks the arrival, so it goes out in the first pass
  // instead of waiting. A shift by the two hours mocked above would break the equality below.
  jest.spyOn(offlineV2Store, 'findInOfficialCopy').mockResolvedValue(null);
  const visit = await recordRecovered();
  await createEngine().pushOfflineV2Outbox();
  expect(visitsOnServer([visit])).toEqual([visit]);
});

test('one that was taken back without a network is corrected by what the core has kept of the office’s time', async () => {
  await signIn();
  await loseLedger();
  jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(-2 * HOUR);
  jest.spyOn(offlineV2Store, 'findInOfficialCopy').mockResolvedValue(null);
  const visit = await recordVisit(
    { checkIn: clock.now() - HOUR, checkOut: null },
    { recovery_origin: 'native_outbox' },
  );
  await createEngine().pushOfflineV2Outbox();
  // The check-in was recorded one hour ago and the likely offset is minus two hours, so the server
  // has to show it three hours ago.
  const corrected = { ...visit, checkIn: visit.checkIn - 2 * HOUR };
  expect(visitsOnServer([corrected])).toEqual([corrected]);
});

test('waiting for the official entries uses up no try of a recovered arrival, nor of its departure', async () => {
  await signIn();
  const visit = await recordRecovered();
  const engine = createEngine();
  replace(engine, 'prepareOfflineV2ReceiptItem', async () => null);
  const send = jest.spyOn(engine, 'sendAttendanceReceiptOperations');
  // Fails the first real send, to show that an arrival still has its further tries after all the
  // waiting.
  send.mockRejectedValueOnce(new Error('Network request failed'));
  const pass = async () => {
    await engine.pushOfflineV2Outbox();
    // An hour is far beyond the five seconds that an arrival is put off, so it is due again in the
    // next pass.
    time.passed += HOUR;
  };

  // No pull takes place, so the lookup stays undecided. Ten waits raise retryCount from 1 to 10;
  // the eleventh pass finds the limit reached and sends the arrival with its count set back to 0.
  for (let wait = 1; wait <= 10; wait += 1) {
    await pass();
    expect(await outboxRows()).toMatchObject([
      { errorCode: 'arrival_may_be_known', retryCount: wait },
      { state: 'pending', retryCount: 0 },
    ]);
  }
  // Once it has been tried, it is tried like any other.
  for (let more = 0; more < 3 && (await outboxRows()).some(isOpen); more += 1) await pass();
  expect(visitsOnServer([visit])).toEqual([visit]);
});

test('a departure does not go ahead of its arrival, which waits for the official entries', async () => {
  await signIn();
  await recordRecovered();
  const engine = createEngine();
  // No time is added in between, so the second pass may come before the arrival is due again. Its
  // departure has to be held back then too.
  for (let pass = 0; pass < 2; pass += 1) await engine.pushOfflineV2Outbox();
  expect(await outboxRows()).toMatchObject([
    { errorCode: 'arrival_may_be_known' },
    { state: 'pending', retryCount: 0 },
  ]);
});

test.each([0, 2])(
  'one that the core noticed during a visit by the kiosk is not paid beside it (%i hours behind)',
  async (behind) => {
    replaceOfflineSyncPartners(connectAttendanceRecords());
    await signIn();
    const engine = createEngine();
    // With 0 the kiosk visit runs from 9.5 to 2.9 hours ago and encloses the recovered one, from 9
    // to 3. With 2 it runs from 7.5 to 0.9 hours ago, and the recovered one, corrected by two
    // hours, from 7 to 1.
    const [checkIn, checkOut] = [9.5, 2.9].map((ago) => clock.now() + (behind - ago) * HOUR);
    await recordVisit({ checkIn: checkIn!, checkOut: checkOut! }, { source: 'kiosk' });
    await engine.pushOfflineV2Outbox();
    // Withdrawn entries are left out, so the comparison is about the hours that count in the end.
    const paid = () =>
      backend()
        .controls.listEntries()
        .flatMap(({ withdrawn, checkIn, checkOut }) => (withdrawn ? [] : [[checkIn, checkOut]]));
    const before = paid();

    await recordRecovered({ device_clock_offset_ms: behind * HOUR });
    await engine.pullOfficialAttendanceChanges();
    await engine.pushOfflineV2Outbox();
    expect(await outboxRows()).toMatchObject([{ state: 'done' }, { state: 'done' }]);
    expect(paid()).toEqual(before);
  },
);

test('one of after the loss is no part of a visit that he has left since, though the copy still shows that', async () => {
  replaceOfflineSyncPartners(connectAttendanceRecords());
  await signIn();
  const engine = createEngine();
  await recordVisit({ checkIn: clock.now() - 2 * HOUR, checkOut: null }, { source: 'kiosk' });
  await engine.pushOfflineV2Outbox();
  await loseLedger();
  await engine.pullOfficialAttendanceChanges();
  const { _id: entryId } = backend().controls.listEntries()[0]!;
  // Corrected after the pull on purpose: the local copy goes on showing an open visit that the
  // server has already closed.
  backend().controls.correctEntry({ entryId, checkOut: clock.now() });
  time.passed += HOUR;
  // Checked in half an hour after the loss. recordRecovered would not do here, as it loses the
  // ledger anew and records a check-in before that.
  const times = { checkIn: clock.now() - HOUR / 2, checkOut: clock.now() };
  const visit = await recordVisit(times, { recovery_origin: 'native_projection' });
  await engine.pushOfflineV2Outbox();
  expect(visitsOnServer([visit])).toEqual([visit]);
});

test('one that the core noticed during a visit by the kiosk ends that', async () => {
  replaceOfflineSyncPartners(connectAttendanceRecords());
  await signIn();
  const engine = createEngine();
  const atKiosk = await recordVisit({ checkIn: clock.now() - 9.5 * HOUR, checkOut: null }, { source: 'kiosk' });
  await engine.pushOfflineV2Outbox();
  const recovered = await recordRecovered();
  await engine.pullOfficialAttendanceChanges();
  await engine.pushOfflineV2Outbox();
  // A single entry remains, from the kiosk's check-in 9.5 hours ago to the recovered check-out 3
  // hours ago.
  expect(visitsOnServer([atKiosk, recovered])).toEqual([{ ...atKiosk, checkOut: recovered.checkOut }]);
});

test('one that the core noticed during a visit that the office opened ends that', async () => {
  replaceOfflineSyncPartners(connectAttendanceRecords());
  await signIn();
  const engine = createEngine();
  const recovered = await recordRecovered();
  const { projectId } = (await outboxRows())[0]!;
  const checkIn = recovered.checkIn - HOUR / 2;
  // Opened half an hour before the recovered check-in and on the same project, so that the
  // recovered visit falls within it.
  backend().controls.openEntry({ workerId: recovered.workerId, projectId, checkIn });
  await engine.pullOfficialAttendanceChanges();
  await engine.pushOfflineV2Outbox();
  expect(visitsOnServer([{ ...recovered, checkIn }, recovered])).toEqual([{ ...recovered, checkIn }]);
});

test('one of who had left and come back is no part of his own earlier visit, whose end was lost', async () => {
  replaceOfflineSyncPartners(connectAttendanceRecords());
  time.passed += 24 * HOUR;
  await signIn();
  const engine = createEngine();
  // Recorded without the kiosk as its source, unlike the visits above that get merged. The
  // recovered check-in follows an hour later, yet this entry must stay open and unchanged.
  const earlier = await recordVisit({ checkIn: clock.now() - 10 * HOUR, checkOut: null });
  await engine.pushOfflineV2Outbox();
  await recordRecovered();
  await engine.pullOfficialAttendanceChanges();
  await engine.pushOfflineV2Outbox();
  // How long he was away is for people to say.
  expect(await outboxRows()).toMatchObject([{ errorCode: 'open_entry_conflict' }, { state: 'dead_letter' }]);
  expect(visitsOnServer([earlier])).toEqual([earlier]);
});
