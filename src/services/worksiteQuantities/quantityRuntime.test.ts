/*
 * Runs the worksite quantity queue from end to end against a simulated office. A test saves
 * quantities through `saveQuantityOnPhone`, drains the queue, then compares the rows left on the
 * phone (`statesOf`) with what the office has recorded (`arrived`). In between it adds faults,
 * changes the office's tables or breaks a phone module, to see which rows are retried, refused or
 * held back. The signed-in worker lives in the shared auth store and decides whose rows are seen
 * and sent, so `become` has to run before a save or a drain. Phone database and backend are shared
 * by the whole suite, and a test that changes more than quantities undoes that itself.
 */
import type { Fault } from '@simulator/backend/faults';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import type { ConvexClient } from 'convex/browser';
import { camera } from '#platform/camera';
import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { worksiteQuantitiesV1SqliteClient } from '@/database/worksiteQuantities/client';
import { readSealedFile, sealFile } from '@/platform/sealedFiles';
import { singleCalls } from '@/services/foundation/callNow';
import { keepCapture } from '@/services/foundation/captures';
import { connectToBackend, convex, createBackendClient } from '@/services/foundation/convex';
import { backendIsSilent } from '@/services/foundation/silence';
import { drainPendingSubmissions, pendingSubmissionsService } from '@/services/submissions';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { COMPANY, ION, signIn, startApplication, withBackend } from '@/store/testing';
import { addDaysToKey } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { drainQuantityQueue } from './drain';
import { phoneMilliByLine, todayDayKey } from './quantityRules';
import {
  countPhoneQuantitiesWaiting,
  drainWorksiteQuantities,
  listPhoneQuantities,
  loadMonthEntries,
  loadSiteLines,
  removeRefusedQuantity,
  resendRefusedQuantity,
  saveQuantityOnPhone,
} from './quantityRuntime';
import { pouredConcrete } from './testing';
import { worksiteQuantitiesStore } from './worksiteQuantitiesStore';

const VASILE = 'worker_vasile_munteanu';
const RECORD = 'worksiteQuantitiesSession:recordQuantityForSession';
const LINES = 'worksiteQuantitiesSession:listFieldLinesForSession';
const { projectId } = pouredConcrete();

const backend = withBackend();
const office = () => backend().controls;
/**
 * Assigned in `beforeAll` and read through a getter by the client, so nothing may call the backend
 * before that hook has run.
 */
let connection: ConvexClient;

/**
 * Signs in at the backend for a real session token, then writes the result straight into the auth
 * store, replacing whoever was there. The role goes only into the store's user, and is a chief's
 * unless told otherwise.
 */
async function become(workerId: string, role: 'sef_santier' | 'muncitor' = 'sef_santier') {
  const sessionToken = await signIn(await startApplication(), workerId);
  const user = { id: workerId, workerId, companyId: COMPANY, role } as AuthState['user'];
  useAuthStore.setState({ isLoading: false, isAuthenticated: true, sessionToken, workerId, user });
}
/**
 * `changes` is spread last, so a field given there wins over the fixture's.
 */
const save = (lineCode: string, changes = {}) => saveQuantityOnPhone(pouredConcrete({ lineCode, ...changes }));
const force = () => drainWorksiteQuantities({ force: true });
/**
 * The list comes newest first and is reversed, so states read in the order of saving. The number
 * counts tries that failed or were refused: a quantity that went through at once is "sent 0", one
 * that failed twice before is "sent 2".
 */
const statesOf = async () =>
  (await listPhoneQuantities(projectId)).reverse().map(({ state, attemptCount }) => `${state} ${attemptCount}`);
const arrived = () =>
  office()
    .listSiteQuantities({ projectId })
    .map(({ lineCode }) => lineCode)
    .reverse();
/**
 * Fails one call only, after which the fault is used up. Tests that need a lasting fault call
 * `addFault` without `times` and lift it themselves.
 */
const meets = (fault: Fault, mentioning?: string) => office().addFault({ target: RECORD, fault, times: 1, mentioning });
/**
 * The file's content is its own name, so photos of different names also differ in their hashes.
 */
async function photo(name: string) {
  const uri = `${files.cacheDirectory()}${name}`;
  await files.writeText(uri, name);
  return keepCapture(uri);
}

const linesCountedBy = (unitMultiplier: number) => ({
  answer: { lines: expect.arrayContaining([expect.objectContaining({ lineCode: '01.01', unitMultiplier })]) },
});

// Sends the app's own `convex` calls to a client of the simulated backend, so the code under test
// runs unchanged. `console.error` is silenced because many tests provoke failures. The loop at the
// end lets the auth store finish its own loading before `become` first writes to it;
// `setImmediate` gives that loading its turn.
beforeAll(async () => {
  connection = connectToBackend(backend().address);
  const client = createBackendClient(() => connection);
  jest.spyOn(convex, 'mutation').mockImplementation(client.mutation);
  jest.spyOn(convex, 'query').mockImplementation(client.query);
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
});
// The session is dropped before the connection closes, so the store holds no signed-in worker
// while the backend goes away.
afterAll(async () => {
  useAuthStore.setState({ sessionToken: null });
  await connection.close();
});
// Empties both sides, the phone's outbox with its cached lines and the office's quantities. The
// tests compare whole lists, so one row left over would fail the next of them.
beforeEach(async () => {
  const db = await worksiteQuantitiesV1SqliteClient.getDb();
  await db.exec('DELETE FROM quantity_outbox_v1; DELETE FROM deviz_lines_cache_v1');
  backend().change((tables) => {
    for (const { _id } of tables.all('siteQuantities')) tables.remove('siteQuantities', _id);
  });
  await become(VASILE);
});

test('a worker who is no site chief has no quantities, and sends none', async () => {
  await save('01.01');
  await become(ION, 'muncitor');
  await expect(save('01.02')).rejects.toThrow('session_not_found');
  expect(await loadSiteLines(projectId)).toMatchObject({
    source: 'refused',
    message: expect.stringContaining('șeful'),
  });
  // Vasile's row is still in the outbox here, yet Ion neither counts nor sees it. His drain gives
  // null instead of a result with counts. The row leaves once Vasile is back, which shows that it
  // was hidden and not deleted.
  expect([await countPhoneQuantitiesWaiting(), await listPhoneQuantities(projectId), await force()]).toEqual([
    0,
    [],
    null,
  ]);
  await become(VASILE);
  await drainPendingSubmissions();
  expect(arrived()).toEqual(['01.01']);
});

// The failed read still reaches the caller as a rejection, but it must not keep the quantities
// from being sent in the same drain.
test('quantities leave also when what else waits for the office cannot be read', async () => {
  await save('01.01');
  const reading = jest.spyOn(pendingSubmissionsService, 'list').mockRejectedValue(new Error('SQLITE_IOERR'));
  await expect(drainPendingSubmissions()).rejects.toThrow('SQLITE_IOERR');
  reading.mockRestore();
  expect(arrived()).toEqual(['01.01']);
});

test('one that has just failed is not sent again with the rest before its own time', async () => {
  await save('01.01');
  meets({ do: 'fail', message: 'Server Error' });
  await force();
  // With `force: false` the row's waiting time counts, so its attempts stay at 1. The call without
  // options further down sends it at once.
  await drainPendingSubmissions({ force: false });
  expect([await statesOf(), arrived()]).toEqual([['pending 1'], []]);
  await drainPendingSubmissions();
  expect(arrived()).toEqual(['01.01']);
});

test('whoever takes the phone in the middle of a pass sends nothing of the chief before him', async () => {
  await save('01.01', { photoUris: [await photo('one.jpg'), await photo('two.png')] });
  // The worker changes right after the first of two photos is uploaded. `mockImplementationOnce`
  // matters: the inner call under the same name then reaches the real method, where a lasting mock
  // would call itself without end.
  const uploaded = jest.spyOn(worksiteQuantitiesStore, 'setPhotoUploaded').mockImplementationOnce(async (...args) => {
    await worksiteQuantitiesStore.setPhotoUploaded(...args);
    await become(ION);
  });
  expect(await force()).toMatchObject({ sent: 0, stopped: 'session' });
  uploaded.mockRestore();
  expect(arrived()).toEqual([]);
  await become(VASILE);
  // A pass broken off by a change of worker costs the quantity no attempt.
  expect(await statesOf()).toEqual(['pending 0']);
  await force();
  const [entry] = office().listSiteQuantities({ projectId });
  expect(entry).toMatchObject({ workerId: VASILE, photoStorageIds: [expect.any(String), expect.any(String)] });
  // The files hold plain text, so these types cannot have been read from image bytes; they match
  // the extensions of the names.
  const types = entry!.photoStorageIds.map((id) => backend().change((db) => db.get('storedFiles', id)?.contentType));
  expect(types).toEqual(['image/jpeg', 'image/png']);
});

test('a photo that could not leave the cache is part of no quantity before it has, and is saved with the next try', async () => {
  phone.camera.setPicked(2);
  const photoUris = await camera.pickPhotos({ quality: 0.6, limit: 2 });
  const move = files.move;
  // Only the second photo fails to move. The real `move` was taken beforehand, because the spy
  // replaces it on `files`.
  const moving = jest.spyOn(files, 'move').mockImplementation(async (from, to) => {
    if (from === photoUris[1]) throw new Error('ENOSPC');
    return move(from, to);
  });
  // Both tries use one key, as a form does that is saved again after an error. The second try gets
  // the same two cache paths, although the first may already have moved one of the files.
  const operationKey = 'typed once';
  const saving = () => saveQuantityOnPhone(pouredConcrete({ lineCode: '01.01', photoUris }), operationKey);
  await expect(saving()).rejects.toThrow('quantity_photo_not_kept');
  moving.mockRestore();
  await saving();
  // With the cache gone, both photos can arrive only if saving has brought them out of it.
  await files.remove(files.cacheDirectory()!);
  await force();
  expect(office().listSiteQuantities({ projectId })).toMatchObject([
    { photoStorageIds: [expect.any(String), expect.any(String)] },
  ]);
});

test('photos arrive as they were taken, also those that an earlier version has left in the clear', async () => {
  const [picked] = await camera.pickPhotos({ quality: 0.6, limit: 1 });
  const photoUris = [await keepCapture(picked!), await photo('open.jpg'), await photo('sealed since.jpg')];
  // Hashes are taken of what `readSealedFile` returns, so they do not depend on how a file lies on
  // disk.
  const taken = await Promise.all(photoUris.map(async (uri) => crypto.sha256(await readSealedFile(uri))));
  const { photoUris: kept } = await save('01.01', { photoUris });
  // Sealed after the row has stored its path: the path stays while the bytes on disk change, and
  // the upload must still deliver the original content.
  await sealFile(kept[2]!);
  await force();
  const [entry] = office().listSiteQuantities({ projectId });
  const arrivedAs = entry!.photoStorageIds.map((id) => backend().change((db) => db.get('storedFiles', id)?.sha256));
  expect(arrivedAs).toEqual(taken);
});

// Each row gives a fault for 01.01, the states of both lines after one pass, and why the pass
// stopped. An ended session or a lost role stops it without costing an attempt. A server error
// costs one and also stops the pass, so 01.02 stays "pending 0". A day to come and a refusal
// concern one quantity only, so 01.02 is sent in the same pass.
test.each<[string, Fault, string[], string | null]>([
  [
    'an ended session',
    { do: 'fail', data: { code: 'invalid_session', sessionCode: 'session_expired' } },
    ['pending 0', 'pending 0'],
    'session',
  ],
  [
    'a chief who is none any more',
    { do: 'fail', data: { code: 'worksite_quantity_session_forbidden' } },
    ['pending 0', 'pending 0'],
    'blocked',
  ],
  ['a server error', { do: 'fail', message: 'Server Error' }, ['pending 1', 'pending 0'], 'offline'],
  ['a day to come', { do: 'fail', data: { code: 'worksite_quantity_future' } }, ['pending 1', 'sent 0'], null],
  ['a refusal', { do: 'fail', data: { code: 'line_unknown' } }, ['rejected 1', 'sent 0'], null],
])('a quantity that meets %s is kept as it should be', async (_, fault, states, stopped) => {
  await save('01.01');
  await save('01.02');
  // The quotes belong to the text that is looked for, so it matches 01.01 as a whole string.
  meets(fault, '"01.01"');
  expect(await drainWorksiteQuantities()).toMatchObject({ stopped });
  expect(await statesOf()).toEqual(states);
  await force();
  // The fault is used up by now, so the forced pass delivers whatever is still pending; a rejected
  // row is not tried again. Sorted, because a retried 01.01 arrives after 01.02.
  expect(arrived().sort()).toEqual(states[0]!.startsWith('rejected') ? ['01.02'] : ['01.01', '01.02']);
});

// The same office code is a plain retry in the table above, where the day is not ahead of the
// phone's today. Here the day key is still greater than today's, the case `isDatedAhead`
// describes, and the row ends as rejected with a hint about the phone's date.
test('a quantity that was noted under a clock two days ahead tells so, and can be taken back', async () => {
  await save('01.01', { dayKey: addDaysToKey(todayDayKey(), 2) });
  await force();
  const [row] = await listPhoneQuantities(projectId);
  expect(row).toMatchObject({
    state: 'rejected',
    lastErrorMessage: 'Ziua nu a venit încă. Verifică data telefonului.',
  });
  await removeRefusedQuantity(row!.operationKey);
  expect(await listPhoneQuantities(projectId)).toEqual([]);
});

test('a correction never overtakes what it corrects, and a quantity that always fails stops no other for long', async () => {
  await save('01.02', { quantityDeltaMilli: 5000 });
  meets({ do: 'fail', message: 'Server Error' });
  await force();
  await save('01.02', { quantityDeltaMilli: -2000, note: 'Am măsurat din nou' });
  // Nothing is sent: the 5000 waits for its next try and the correction waits behind it, though
  // its own time has come.
  expect(await drainWorksiteQuantities()).toMatchObject({ sent: 0, rejected: 0 });
  await save('01.03');
  // Matches the call that carries 5000 and lasts until lifted. 01.03 still gets through, and the
  // correction ends with 0 attempts because it was not tried before the 5000 had arrived.
  office().addFault({ target: RECORD, fault: { do: 'fail', message: 'Server Error' }, mentioning: '5000' });
  await force();
  expect(arrived()).toEqual(['01.03']);
  office().liftFault();
  await force();
  expect(await statesOf()).toEqual(['sent 2', 'sent 0', 'sent 0']);
});

test('a correction waits for what it corrects also when the clock was set back between them', async () => {
  // The first row is stamped a day (86,400,000 ms) later than its correction. Sent by time stamp,
  // −2000 would reach the office before there is anything to correct.
  const aDayAhead = jest.spyOn(clock, 'now').mockReturnValue(Date.now() + 86_400_000);
  await save('01.02', { quantityDeltaMilli: 5000 });
  aDayAhead.mockRestore();
  await save('01.02', { quantityDeltaMilli: -2000, note: 'Am măsurat din nou' });
  expect(await force()).toMatchObject({ sent: 2, rejected: 0 });
});

test('what a chief did on a site is taken also after he was moved, and what he notes of later days is not', async () => {
  await save('01.01', { photoUris: [await photo('zid.jpg')] });
  await save('01.02', { dayKey: todayDayKey() });
  const ofVasile = { workerId: VASILE, projectId };
  const earlier = backend().change((db) => {
    const shift = db.first('assignments', (one) => one.workerId === VASILE && one.projectId === projectId)!;
    db.remove('assignments', shift._id);
    // The current assignment becomes a former one that has ended. The fixture's earlier day still
    // falls within it and is taken; the entry dated today is refused.
    db.insert('formerAssignments', { companyId: COMPANY, ...ofVasile, until: Date.parse(todayDayKey()) - 1 });
    return shift;
  });
  expect(await force()).toMatchObject({ sent: 1, rejected: 1 });
  expect(arrived()).toEqual(['01.01']);
  backend().change((db) => {
    // Convex gives `_id` and `_creationTime` itself on insert, so both are left out when the
    // assignment is put back for the tests that follow.
    const { _id, _creationTime, ...shift } = earlier;
    db.insert('assignments', shift);
  });
});

test('a site whose quantities cannot be taken yet does not hold back another', async () => {
  // Twenty-five rows that can only be retried stand ahead of the one that can be sent, and two
  // passes must be enough to reach it. Both lines belong to the same project; the fault tells them
  // apart by line code.
  for (let n = 0; n < 25; n += 1) await save('01.01');
  await save('01.02');
  const data = { code: 'finance_deviz_two_in_force' };
  office().addFault({ target: RECORD, fault: { do: 'fail', data }, mentioning: '"01.01"' });
  await force();
  await force();
  office().liftFault();
  expect(arrived()).toEqual(['01.02']);
});

describe('when the office counts a line by the ten instead of by the hundred', () => {
  const countBy = (unitMultiplier: number) =>
    backend().change((db) => {
      for (const { _id, lines } of db.all('estimates', (one) => one.projectId === projectId)) {
        const changed = lines.map((line) => (line.lineCode === '01.01' ? { ...line, unitMultiplier } : line));
        // A patch replaces the whole `lines` field, so the unchanged lines have to be passed along
        // too.
        db.patch('estimates', _id, { lines: changed });
      }
    });
  afterEach(() => countBy(100));

  // Milli are counted in the line's multiplier, so a changed multiplier changes what a waiting row
  // means: 1000 milli are 100 m by the hundred but only 10 m by the ten. The row is therefore
  // refused instead of sent, while 01.02, whose unit is unchanged, leaves.
  test('a quantity that waits for it is held, and told of', async () => {
    await save('01.01');
    await save('01.02');
    countBy(10);
    // Polls because the client may at first repeat its earlier answer; draining before the new
    // multiplier is visible would test nothing.
    await until(async () => expect(await loadSiteLines(projectId)).toMatchObject(linesCountedBy(10)));
    await force();
    expect([arrived(), await statesOf()]).toEqual([['01.02'], ['rejected 1', 'sent 0']]);
    expect((await listPhoneQuantities(projectId))[1]!.lastErrorMessage).toMatch(/^Biroul a schimbat unitatea/);
  });

  test('a quantity does not leave unchecked where nobody says in time what a line is measured by', async () => {
    await save('01.01');
    countBy(10);
    await until(async () => expect(await loadSiteLines(projectId)).toMatchObject(linesCountedBy(10)));
    // The first question about the line's unit gets no answer, so the row stays on the phone with
    // one attempt. The next pass gets the answer, finds the multiplier changed and refuses the
    // row, which makes two.
    jest.spyOn(singleCalls, 'query').mockRejectedValueOnce(backendIsSilent());
    expect(await force()).toMatchObject({ retrying: 1, stopped: 'offline' });
    await force();
    expect([arrived(), await statesOf()]).toEqual([[], ['rejected 2']]);
  });

  test('one that the office already has, and only its answer was lost, counts as sent', async () => {
    await save('01.01');
    // The office records the quantity, but the phone fails to note it and keeps the row pending.
    // On the second pass the changed unit must not turn it into a refusal, and it must not be
    // recorded twice.
    const sent = jest.spyOn(worksiteQuantitiesStore, 'markSent').mockRejectedValueOnce(new Error('SQLITE_IOERR'));
    await force();
    sent.mockRestore();
    countBy(10);
    await until(async () => expect(await loadSiteLines(projectId)).toMatchObject(linesCountedBy(10)));
    await force();
    expect([arrived(), await statesOf()]).toEqual([['01.01'], ['sent 1']]);
  });
});

test('callers share one run, which also takes what was saved meanwhile', async () => {
  await save('01.01');
  // The call for 01.01 hangs until the fault is lifted, which keeps the first run open while 01.02
  // is saved and a second drain is asked for. `toBe` then demands the very same result object, and
  // `sent: 2` shows that the open run took the late row too.
  meets({ do: 'hold' });
  const drain = () => drainQuantityQueue({ companyId: COMPANY, workerId: VASILE }, true);
  const first = drain();
  await save('01.02');
  const second = drain();
  office().liftFault();
  expect(await first).toBe(await second);
  expect(await first).toMatchObject({ sent: 2, stopped: null });
});

test('a photo that is gone is left out; one that cannot be looked for keeps its quantity waiting', async () => {
  const photoUris = await Promise.all(['one.jpg', 'two.jpg', 'three.jpg'].map(photo));
  const row = await save('01.01', { photoUris });
  await files.remove(row.photoUris[1]!);
  // An error while looking for a file does not mean that it is gone. Taking it so would drop a
  // photo for good, so the pass stops and the quantity waits.
  const broken = jest.spyOn(files, 'exists').mockRejectedValueOnce(new Error('EIO'));
  expect(await force()).toMatchObject({ retrying: 1, stopped: 'offline' });
  broken.mockRestore();
  await force();
  const [sent] = await listPhoneQuantities(projectId);
  // The phone's row keeps three places for its three photos, while the office gets only the two
  // that were found.
  expect(sent).toMatchObject({ state: 'sent', photoStorageIds: [expect.any(String), '', expect.any(String)] });
  expect(office().listSiteQuantities({ projectId })[0]!.photoStorageIds).toHaveLength(2);
});

test('a photo leaves with its quantity, and goes with it, also when an iPhone has moved the files meanwhile', async () => {
  const { photoUris } = await save('01.01', { photoUris: [await photo('one.jpg')] });
  const container = `file:///var/mobile/Containers/Data/Application/${'0'.repeat(36)}/Documents/`;
  // Rewrites the stored path as if the app's container had since changed, while the file stays in
  // today's documents directory. The update needs no WHERE, as the outbox holds only this row.
  const atSaving = photoUris[0]!.replace(files.documentsDirectory()!, container);
  const db = await worksiteQuantitiesV1SqliteClient.getDb();
  await db.run('UPDATE quantity_outbox_v1 SET photo_uris_json = ?', [JSON.stringify([atSaving])]);
  await force();
  expect(office().listSiteQuantities({ projectId })).toMatchObject([{ photoStorageIds: [expect.any(String)] }]);
  expect(await files.exists(photoUris[0]!)).toBe(false);
});

test('photos take no more room once their quantity is saved, also on a nearly full phone', async () => {
  const photoUris = [await photo('one.jpg')];
  phone.storage.setFreeBytes(200 * 1024 * 1024);
  const copy = jest.spyOn(files, 'copy');
  // The paths come back unchanged and nothing is copied, so a saved quantity needs no second set
  // of its photos.
  expect((await save('01.01', { photoUris })).photoUris).toEqual(photoUris);
  expect(copy).not.toHaveBeenCalled();
  phone.storage.setFreeBytes(null);
});

test('a refused quantity gives its photos to its correction, and stays until that is saved', async () => {
  const refused = await save('99.99', { photoUris: [await photo('one.jpg')] });
  await force();
  const [row] = await listPhoneQuantities(projectId);
  expect(row).toMatchObject({ state: 'rejected', lastErrorMessage: 'Articolul nu mai e în devizul în vigoare.' });

  const { operationKey, photoUris } = refused;
  // A resend that fails must leave the refused row's photo in place, or the next try would have
  // nothing to send.
  await expect(resendRefusedQuantity(operationKey, pouredConcrete({ photoUris: ['file:///gone'] }))).rejects.toThrow();
  expect(await files.exists(photoUris[0]!)).toBe(true);
  await resendRefusedQuantity(operationKey, pouredConcrete({ photoUris }));
  await force();
  // A single state is left: the correction has replaced the refused row. Its photo file is deleted
  // only after it was sent.
  expect([await statesOf(), await files.exists(photoUris[0]!)]).toEqual([['sent 0'], false]);
  expect(office().listSiteQuantities({ projectId })).toMatchObject([{ photoStorageIds: [expect.any(String)] }]);
  // The row is already gone, and removing it once more must not throw.
  await removeRefusedQuantity(row!.operationKey);
});

test('a form that is saved a second time, by a late tap or from a second screen, leaves its quantity and photo alone', async () => {
  const refused = await save('99.99', { photoUris: [await photo('one.jpg')] });
  await force();
  const input = pouredConcrete({ photoUris: refused.photoUris });
  // The fixed key makes both calls the same operation. By the second one the refused row has been
  // replaced, so the call has to return what was saved and leave the photo, now the new row's,
  // untouched.
  const resend = () => resendRefusedQuantity(refused.operationKey, input, 'phone:quantity:corrected');
  const saved = await resend();
  expect(await resend()).toEqual(saved);
  await force();
  expect(office().listSiteQuantities({ projectId })).toMatchObject([{ photoStorageIds: [expect.any(String)] }]);
});

test('without a network the lines are those kept at the last visit, at once', async () => {
  phone.network.disconnect();
  expect(await loadSiteLines(projectId)).toEqual({ source: 'none' });
  phone.network.connect();
  const fetched = await loadSiteLines(projectId);
  expect(fetched).toMatchObject({ source: 'server', answer: { kind: 'ready', versionLabel: 'Deviz v3' } });
  phone.network.disconnect();
  // Everything but `source` equals the earlier answer, its time of fetching included, so
  // `phoneMilliByLine` still measures against the moment the figures were true. Months are not
  // kept on the phone, hence null.
  expect(await loadSiteLines(projectId)).toEqual({ ...fetched, source: 'phone' });
  expect(await loadMonthEntries(projectId, '2026-06')).toBeNull();
});

test('a phone that knows the time of the office to the second only counts nothing twice that was just sent', async () => {
  await save('01.06');
  await force();
  // The estimated office time runs two seconds behind. If lines read one second after the sending
  // were stamped with it, they would seem one second older than the sent row, and
  // `phoneMilliByLine` would add a quantity that the office's figure already holds.
  const late = jest.spyOn(serverTimeOffsetService, 'correctedNow').mockImplementation(() => clock.now() - 2000);
  const lines = await loadSiteLines(projectId);
  late.mockRestore();
  expect(lines).toMatchObject({ source: 'server' });
  expect(phoneMilliByLine(await listPhoneQuantities(projectId), 'fetchedAt' in lines ? lines.fetchedAt : null)).toEqual(
    new Map(),
  );
});

test('the estimate shows what was recorded, and the month who recorded it', async () => {
  await save('01.06');
  await save('01.06', { quantityDeltaMilli: -500, note: 'Am măsurat din nou' });
  // Takes away more than was recorded, so the office refuses it, and it shows neither in the
  // executed total nor in the month.
  await save('01.06', { quantityDeltaMilli: -99_000, note: 'Am măsurat din nou' });
  await force();
  expect(await statesOf()).toEqual(['sent 0', 'sent 0', 'rejected 1']);
  const lines = await loadSiteLines(projectId);
  expect('answer' in lines && lines.answer.lines!.find(({ lineCode }) => lineCode === '01.06')).toMatchObject({
    executedMilli: 12_000,
  });
  const month = await loadMonthEntries(projectId, pouredConcrete().dayKey.slice(0, 7));
  expect(month!.page).toMatchObject([{ quantityDeltaMilli: -500 }, { recordedByName: 'Vasile Munteanu' }]);

  office().setSecondEstimate({ projectId, isInForce: true });
  // With two estimates in force the office gives no lines for now, so those kept on the phone are
  // shown. A lost role, below, is a real refusal: the kept lines are withheld and the office's own
  // message is passed on.
  expect(await loadSiteLines(projectId)).toMatchObject({ source: 'phone' });
  office().setSecondEstimate({ projectId, isInForce: false });
  const data = { code: 'worksite_quantity_session_forbidden', message: 'Nu.' };
  office().addFault({ target: LINES, fault: { do: 'fail', data } });
  // The client repeats its last answer to a question that is asked again at once.
  await until(async () => expect(await loadSiteLines(projectId)).toEqual({ source: 'refused', message: 'Nu.' }));
  office().liftFault();
});
