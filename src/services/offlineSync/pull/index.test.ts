/*
 * Runs whole pulls of a sync engine against a simulated backend and checks what reaches the
 * phone's storage, the auth state and the result. Before each test the engine is new, the database
 * is emptied and one worker is signed in. Faults, corrected entries and the journal of questions
 * go through the backend's controls, while convex.query is replaced where an answer must be shaped
 * or timed. The first tests deal with the one answer that brings worker, sites and configuration,
 * the later ones with visits that the office or the kiosk has opened or ended.
 */
import '../testing/backendAddress';
import { changeEntry } from '@simulator/backend/rules/entries';
import { closeEntry } from '@simulator/backend/rules/toldVisits';
import { until } from '@simulator/testing/until';
import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { TABLES } from '@/database/asyncStorageDb/tables';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { publishedPolicy } from '@/services/attendanceCore/testing';
import { manualAttendanceScopeCache } from '@/services/attendanceMode/manualAttendanceScopeCache';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { toastService } from '@/services/feedback/toastService';
import { convex } from '@/services/foundation/convex';
import { readHomeDashboard } from '@/services/hours/homeDashboard';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { BOOTSTRAP_QUERY } from '@/services/workerSession/mobileSessionBootstrap';
import { clearBootstrapCache } from '@/services/workerSession/mobileSessionBootstrapCache';
import { connectServices } from '@/startup/connectServices';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { type OfflineSyncService, offlineSyncService } from '../offlineSyncService';
import { replaceOfflineSyncPartners } from '../partners';
import { ANDREI, COMPANY, createEngine, HOUR, ION, recordVisit, SITE, VASILE, withSyncEngine } from '../testing';

const { backend, signIn } = withSyncEngine();
const OFFICIAL = 'officialAttendanceChanges:getOfficialAttendanceChangesForSession';
const LOOKUP = 'attendanceMobileIngest:lookupExactReceipts';
let engine: OfflineSyncService;
let applyServerPayload: jest.SpyInstance;

beforeAll(async () => {
  connectServices();
  await offlineDb.initialize();
});
beforeEach(async () => {
  engine = createEngine();
  // Stubbed so that whatever calls the shared service starts no sync beside that of the test's own
  // engine.
  jest.spyOn(offlineSyncService, 'startAndForceSync').mockResolvedValue({ success: true } as never);
  // The memory of sections belongs to a module and outlives the new engine: kept, it could make a
  // test's first question carry revisions that an earlier test has learned.
  clearBootstrapCache();
  await offlineDb.clearAllData();
  // The configuration is merely observed here. The test that needs it applied restores the method
  // and signs in again.
  applyServerPayload = jest.spyOn(pontajModeService, 'applyServerPayload').mockResolvedValue(true);
  await signIn(ION);
});

/** What was asked of the backend meanwhile. The sign-in may still be asking for its consent, by a request of its own. */
async function questionsOf(work: () => Promise<unknown>) {
  // The journal keeps growing, so its length beforehand marks where the new questions begin: with
  // 12 entries before and 15 after, the slice holds the last three.
  const before = backend().controls.readJournal().length;
  await work();
  const asked = backend().controls.readJournal().slice(before);
  return asked.filter(({ name }) => !name.startsWith('POST '));
}

const names = async () => (await offlineDb.getProjects(COMPANY)).map(({ id }) => id);

test('the worker, his sites and his configuration come with one answer, which costs little while nothing changes', async () => {
  const { errors, pulled } = await engine.pullData();
  // The count adds up official rows, review decisions, projects and workers, hence a lower bound
  // instead of an exact number.
  expect([errors, pulled > 2]).toEqual([[], true]);
  expect(await offlineDb.getWorkers(COMPANY)).toMatchObject([{ convex_id: ION, is_active: 1, synced: 1 }]);
  expect(await names()).toContain('site_bloc_aviatiei');
  expect(applyServerPayload).toHaveBeenCalledWith(expect.objectContaining({ success: true }));

  // Spied on after the first pull, which has to write. In the second one changedRecords should
  // find each row both in the table and in the list last stored, with updated_at left out of the
  // comparison, so that nothing remains to be written.
  const write = jest.spyOn(offlineDb, 'saveToStorage');
  const questions = await questionsOf(() => engine.pullData());
  expect(write).not.toHaveBeenCalled();
  // Compared as a set, because a question may be asked more than once. What matters is that no
  // separate question for projects, workers or configuration is among them.
  expect(new Set(questions.map(({ name }) => name))).toEqual(new Set([BOOTSTRAP_QUERY, OFFICIAL]));
  // pullData asks for the bootstrap before anything else, so the first question is the one that
  // has to carry the revisions learned from the first pull.
  expect(questions[0]!.arguments).toMatchObject({ knownRevisions: { assignmentRev: expect.any(String) } });
  expect(await names()).toContain('site_bloc_aviatiei');
});

test('what a full disk kept from being stored is stored by the next pull, though the server has nothing new', async () => {
  const worker = { _id: ION, companyId: COMPANY, name: 'Ion cel nou' };
  const projects = { rows: [{ _id: 'p1', companyId: COMPANY, name: 'Bloc nou' }], authoritativeForPrune: true };
  const body = { status: 'ok', worker, projects };
  // Without a number of times the fault stays in place, so both pulls get the very same answer.
  backend().controls.addFault({ target: BOOTSTRAP_QUERY, fault: { do: 'answer', body } });
  // The rows still reach the table's memory, and just the write beneath it fails. If that memory
  // alone decided what the phone holds, the second pull would find nothing new and the rows would
  // be gone after a restart.
  const write = jest.spyOn(offlineDb, '_doSaveToStorage').mockRejectedValue(new Error('database or disk is full'));
  expect((await engine.pullData()).errors).toEqual(['Failed to pull projects', 'Failed to pull workers']);

  write.mockRestore();
  expect((await engine.pullData()).errors).toEqual([]);
  // Read from the key-value store itself: the table's memory would show the row even if it had
  // never been written.
  expect(await keyValue.getItem(TABLES.projects.key)).toContain('Bloc nou');
  expect(await keyValue.getItem(TABLES.workers.key)).toContain('Ion cel nou');
});

test('nothing of an answer is lost when the token is renewed meanwhile', async () => {
  const { sessionToken, refreshSession } = useAuthStore.getState();
  const ask = convex.query;
  // The token changes after the backend has answered and before the pull sees the answer. The
  // captured session has to stay current across a renewal, or fetchBootstrap would throw the
  // answer away.
  jest.spyOn(convex, 'query').mockImplementationOnce(async (name, question) => {
    const answer = await ask(name, question);
    backend().controls.rotateToken({ workerId: ION });
    await refreshSession();
    return answer;
  });
  // Official attendance is asked for only with a usable bootstrap answer that names the worker's
  // own session, so its presence in the result shows that the answer was kept.
  const official = { pages: 1, rows: expect.any(Number), complete: true };
  expect(await engine.pullData()).toMatchObject({ errors: [], officialAttendanceDisplay: official });
  // Makes sure that the renewal did take place, without which the rest would prove nothing.
  expect(useAuthStore.getState().sessionToken).not.toBe(sessionToken);
  expect(await names()).toContain('site_bloc_aviatiei');
  expect(applyServerPayload).toHaveBeenCalledTimes(1);
});

test('a section that the phone no longer remembers is asked for by itself, and whole the next time', async () => {
  // The phone has just been made to forget its sections, yet this answer calls the projects
  // unchanged. They cannot be filled in, so fetchBootstrap clears its memory and hands the answer
  // on as it came.
  const body = { status: 'ok', projects: { unchanged: true, revision: 'r' }, sectionRevisions: { assignmentRev: 'r' } };
  backend().controls.addFault({ target: BOOTSTRAP_QUERY, times: 1, fault: { do: 'answer', body } });
  const questions = await questionsOf(() => engine.pullData());
  // The site list is missing from the answer and has to come by a question of its own within the
  // same pull.
  expect(questions.map(({ name }) => name)).toContain('projects:listForSession');
  expect(await names()).toContain('site_bloc_aviatiei');
  const [next] = await questionsOf(() => engine.pullData());
  // An empty memory has no revisions to offer, and the property is then left out altogether. The
  // backend has no ground to answer with unchanged again.
  expect(next!.arguments).not.toHaveProperty('knownRevisions');
});

test('what the phone keeps for the time without a network outlives an answer that it cannot complete', async () => {
  await engine.pullData();
  // Three things that are read without a network: the worker's figures and his schedule on the
  // home screen, and the sites where he may record by hand.
  const kept = async () => {
    const home = await readHomeDashboard(COMPANY, ION);
    return [home?.myStats, home?.schedule, manualAttendanceScopeCache.get(captureSession(), null)?.projectIds];
  };
  const before = await kept();
  // Without this check the comparison at the end would also succeed if nothing had been kept in
  // the first place.
  expect(before).toEqual([expect.any(Object), expect.any(Object), expect.arrayContaining(['site_bloc_aviatiei'])]);
  const unchanged = { unchanged: true, revision: 'r' };
  const ask = convex.query;
  // A real answer in which three sections claim to be unchanged at a revision that the phone does
  // not know. hasWholeSections has to refuse it, so that pullData skips takeOfficeAnswer and
  // nothing kept is overwritten with gaps.
  jest.spyOn(convex, 'query').mockImplementationOnce(async (...question) => ({
    ...((await ask(...question)) as object),
    dashboardStats: unchanged,
    schedule: unchanged,
    projects: unchanged,
  }));
  await engine.pullData();
  expect(await kept()).toEqual(before);
});

test('the settings are known again after the screens have gone, though the office has changed none', async () => {
  // Here the configuration really has to be applied, so the stub from beforeEach is taken away
  // before signing in again.
  applyServerPayload.mockRestore();
  await signIn(ION);
  const known = async () => {
    await engine.pullData();
    return pontajModeService.getConfig().runtimeConfigHydration;
  };
  expect(await known()).toBe('resolved');
  // The service is torn down while the memory of sections stays. Even if the next answer calls the
  // configuration unchanged, it has to be filled in and applied again, or the service would remain
  // without settings.
  await pontajModeService.destroy();
  expect(await known()).toBe('resolved');
});

test('a project leaves the phone only when a whole list no longer names it', async () => {
  const site = { _id: 'p1', companyId: COMPANY, name: 'Bloc' };
  // By default the answer names p1 alone, and a case may replace the rows through the spread.
  // Whether the stored project called old survives then depends on the flags that come with the
  // list.
  const listed = async (projects: object, others: object = {}) => {
    await signIn(ION);
    const body = { status: 'ok', projects: { rows: [site], ...projects }, ...others };
    backend().controls.addFault({ target: BOOTSTRAP_QUERY, times: 1, fault: { do: 'answer', body } });
    await engine.pullData();
    return names();
  };
  await offlineDb.bulkUpsertProjects([{ convex_id: 'old', company_id: COMPANY, name: 'Vechi' }]);
  const lost = { unchanged: true, revision: 'lost' };
  // The lost dashboard section makes the whole answer one that cannot be completed. Its projects
  // are still added, but nothing is removed.
  expect(await listed({ authoritativeForScope: true }, { dashboardStats: lost })).toEqual(['old', 'p1']);
  // The same flag in an answer without gaps: being authoritative for the scope does not allow a
  // project to be removed either.
  expect(await listed({ authoritativeForScope: true })).toEqual(['old', 'p1']);
  // A list with more to follow is just a part, so even the permission to prune must not count.
  expect(await listed({ authoritativeForPrune: true, authoritativeForScope: true, hasMore: true })).toEqual([
    'old',
    'p1',
  ]);
  // Now the list is complete and may prune: p1 is named and stays, old is not and goes.
  expect(await listed({ authoritativeForPrune: true })).toEqual(['p1']);
  // An empty list without the permission to prune leaves p1 alone, while the next case, empty and
  // with it, clears the phone.
  expect(await listed({ authoritativeForScope: true, rows: [] })).toEqual(['p1']);
  expect(await listed({ authoritativeForPrune: true, rows: [] })).toEqual([]);

  // A session of the first versions gets a plain list: an empty one may as well come from a server that does not know him.
  await offlineDb.bulkUpsertProjects([{ convex_id: 'old', company_id: COMPANY, name: 'Vechi' }]);
  // With no session token pullData does not ask for the bootstrap, and it goes on at all because
  // the store still holds the older token.
  useAuthStore.setState({ sessionToken: null, token: 'first versions' });
  jest.spyOn(convex, 'query').mockImplementation(async (name) => (name === 'projects:list' ? [] : null) as never);
  await engine.pullData();
  expect(await names()).toEqual(['old']);
  useAuthStore.setState({ token: null });
});

test('what was asked for one worker is not kept for the next', async () => {
  // Worker and projects are missing from this answer, so the projects need a second question, and
  // it is during that one that the worker changes.
  const body = { status: 'ok', config: { success: true, config: {} } };
  backend().controls.addFault({ target: BOOTSTRAP_QUERY, times: 1, fault: { do: 'answer', body } });
  const { query } = convex;
  const asked = jest.spyOn(convex, 'query').mockImplementation(async (name, ...rest) => {
    const answer = await query(name, ...rest);
    if (name === 'projects:listForSession') await signIn(ANDREI);
    return answer;
  });
  // A change of worker halfway is no failure: the remaining steps are skipped without an error.
  expect((await engine.pullData()).errors).toEqual([]);
  expect(asked).toHaveBeenCalledWith('projects:listForSession', expect.anything());
  // Neither the list that was on its way nor the configuration that had already arrived may be
  // kept, since both belong to Ion and the phone is now Andrei's.
  expect([await names(), await offlineDb.getWorkers(COMPANY)]).toEqual([[], []]);
  expect(applyServerPayload).not.toHaveBeenCalled();
});

test('a backend that does not answer holds a pass for its time limit, and asks nobody to sign in again', async () => {
  // The request never gets its answer, so withTimeout has to end the wait. fetchBootstrap then
  // gives null, and the worker's record has to come by another question.
  backend().controls.addFault({ target: BOOTSTRAP_QUERY, fault: { do: 'drop' } });
  expect(await engine.pullData()).toMatchObject({ errors: [] });
  expect(await offlineDb.getWorkers(COMPANY)).toMatchObject([{ convex_id: ION, name: 'Ion Popescu' }]);
  // Silence says nothing about the session, unlike an answer with the status expired.
  expect(useAuthStore.getState().needsReLogin).toBe(false);
});

test('a session that the backend has ended is renewed, or else the worker has to sign in again', async () => {
  const { addFault, liftFault, revokeSession } = backend().controls;
  const noted = jest.spyOn(authTransitionTelemetryService, 'captureEvent');
  const status = async () => {
    await engine.pullData();
    return useAuthStore.getState().needsReLogin;
  };
  const isOver = { target: BOOTSTRAP_QUERY, fault: { do: 'answer', body: { status: 'expired' } } } as const;
  // Expired just once: the renewal succeeds, the question is asked again, and the sites arrive
  // within the same pull.
  addFault({ ...isOver, times: 1 });
  expect([await status(), await names()]).toEqual([false, expect.arrayContaining(['site_bloc_aviatiei'])]);

  // Whether it can be renewed is not known yet.
  addFault(isOver);
  // The renewal itself gets no answer. That is no refusal, so the worker must not be sent to the
  // sign-in screen.
  addFault({ target: '/auth/worker/refresh', fault: { do: 'drop' } });
  expect(await status()).toBe(false);
  // Lifts both faults. From here on the backend itself refuses the session, which settles the
  // matter.
  liftFault();
  revokeSession({ workerId: ION });
  expect(await status()).toBe(true);
  const events = noted.mock.calls.map(([{ eventCode }]) => eventCode);
  // One event for each of the three pulls. The second and third are noted alike, though only the
  // third asks the worker to sign in again.
  expect(events.filter((code) => code.startsWith('mobile_bootstrap_'))).toEqual([
    'mobile_bootstrap_session_refresh_recovered',
    'mobile_bootstrap_session_invalid',
    'mobile_bootstrap_session_invalid',
  ]);
});

test('a worker whom the company removed is signed out, unless his attendance could not be sent', async () => {
  const markSessionInvalid = jest.fn(async () => undefined);
  const clearStaleNativeProjection = jest.fn(async () => undefined);
  replaceOfflineSyncPartners({ sessionAuthorityResolver: { clearStaleNativeProjection } });
  // Pulled with the normal session first, so that Ion is stored on the phone and can later be
  // missing from the list.
  await engine.pullData();
  useAuthStore.setState({ sessionToken: null, token: 'first versions', markSessionInvalid });
  // The older lists, asked for without a session token. The one of workers names somebody else,
  // which is how the phone learns that Ion was removed.
  const answers: Record<string, unknown> = {
    'projects:list': [],
    'workers:list': [{ _id: VASILE, companyId: COMPANY }],
  };
  jest.spyOn(convex, 'query').mockImplementation(async (name) => answers[name] as never);
  const purge = jest.spyOn(engine.offlineV2Store!, 'purgeWorkers').mockResolvedValue(undefined as never);

  const [ion] = await offlineDb.getWorkers(COMPANY);
  // Stands for attendance that could not be sent. Purging him now would destroy the sole copy of
  // his hours, so neither the purge nor the sign-out may happen.
  engine.offlineV2AttendancePushFailedWorkerIds.add(ION);
  await engine.pullData();
  expect([purge.mock.calls, markSessionInvalid.mock.calls]).toEqual([[], []]);

  engine.offlineV2AttendancePushFailedWorkerIds.clear();
  // Puts his row back, so that the next pull again finds a worker on the phone whom the list does
  // not name.
  await offlineDb.bulkUpsertWorkers([ion!]);
  await engine.pullData();
  expect(purge).toHaveBeenCalledWith(COMPANY, [ION]);
  expect(clearStaleNativeProjection).toHaveBeenCalledWith('worker_removed_from_server');
  expect(markSessionInvalid).toHaveBeenCalledWith('worker_removed_from_server');

  // The next worker, who signs in while the core is being told, keeps his session.
  clearStaleNativeProjection.mockImplementationOnce(async () => void (await signIn(ANDREI)));
  await offlineDb.bulkUpsertWorkers([ion!]);
  await engine.pullData();
  // Both counts run over the whole test. The core was told a second time, but the sign-out stays
  // at one, so the session has to be checked again after the core has been waited for.
  expect(clearStaleNativeProjection).toHaveBeenCalledTimes(2);
  expect(markSessionInvalid).toHaveBeenCalledTimes(1);
  useAuthStore.setState({ token: null });
});

test('one visit that contradicts itself does not keep the decisions on the others from the phone', async () => {
  await recordVisit({ checkIn: Date.now() - HOUR, checkOut: null });
  const db = await offlineV2SqliteClient.getDb();
  // A payload cut off after its first brace cannot be parsed, while the two states make the row
  // one whose review decision is looked up.
  await db.run(
    "UPDATE outbox_v2 SET state = 'dead_letter', server_receipt_status = 'needs_review', payload_json = '{'",
  );
  const result = await engine.pullData();
  // The skipped row is reported by its id among the errors that are not fatal, so the pull as a
  // whole still counts as successful.
  expect(result).toMatchObject({
    errors: [],
    nonFatalErrors: [expect.stringMatching(/^attendance_review_recovery: .+:outbox_/)],
  });
  // The cursor has to be saved although the row was skipped, or later pulls could stop at the same
  // row again and never reach the ones behind it.
  const { value } = (await db.first<{ value: string }>(
    "SELECT value FROM schema_meta WHERE key LIKE 'attendance_review_recovery_v2:%'",
  ))!;
  expect(JSON.parse(value)).toMatchObject({ revision: 1, cursor: { outboxId: expect.any(String) } });
});

test('a failure of the backend is told without the token that it repeats', async () => {
  const { sessionToken } = useAuthStore.getState();
  // Imitates a backend whose validation error quotes the arguments it was given, the session token
  // among them.
  const message = `ArgumentValidationError: ${JSON.stringify({ sessionToken })}`;
  await recordVisit({ checkIn: Date.now() - HOUR, checkOut: null });
  const db = await offlineV2SqliteClient.getDb();
  // A row waiting for review is needed, as otherwise the lookup would have nothing to ask and its
  // fault would never be met.
  await db.run("UPDATE outbox_v2 SET state = 'dead_letter', server_receipt_status = 'needs_review'");
  for (const target of [OFFICIAL, LOOKUP]) backend().controls.addFault({ target, fault: { do: 'fail', message } });
  const result = await engine.pullData();
  // The two failures go to different lists: a missing decision is an error of the pull, while the
  // official display merely falls back to zero rows and is noted as not fatal.
  expect(result).toMatchObject({
    errors: [expect.stringMatching(/^attendance_review_recovery: .*ArgumentValidationError/s)],
    nonFatalErrors: [expect.stringMatching(/^official_attendance_display: .*ArgumentValidationError/s)],
    officialAttendanceDisplay: { pages: 0, rows: 0, complete: false },
  });
  // The whole result is searched, so the token may not turn up in any of its fields.
  expect(JSON.stringify(result)).not.toContain(sessionToken);
});

test('decisions that do not fit into one question are asked for by the next pull', async () => {
  await recordVisit({ checkIn: Date.now() - 2 * HOUR, checkOut: Date.now() - HOUR });
  const db = await offlineV2SqliteClient.getDb();
  // Each ă takes two bytes in UTF-8, so the notes alone make 600,000 bytes per row. Arrival and
  // departure together exceed 1.2 million, which has to be split over two questions.
  await db.run(
    `UPDATE outbox_v2 SET state = 'dead_letter', server_receipt_status = 'needs_review',
      payload_json = json_set(payload_json, '$.notes', ?)`,
    ['ă'.repeat(300_000)],
  );
  const query = jest.spyOn(convex, 'query');
  // The array waits for the first pull before it starts the second, so the two run one after the
  // other.
  expect([(await engine.pullData()).errors, (await engine.pullData()).errors]).toEqual([[], []]);
  // One operation for each question, the arrival before the departure: the second pull has to go
  // on where the first one stopped.
  const asked = query.mock.calls.filter(([name]) => name === LOOKUP).map(([, question]) => question!.operations);
  expect(asked).toMatchObject([[{ eventType: 'checkin_create' }], [{ eventType: 'checkout_update' }]]);
});

test('the office is asked about an old visit whose departure it has not taken yet', async () => {
  const checkIn = Date.now() - 40 * 24 * HOUR;
  await recordVisit({ checkIn, checkOut: checkIn + HOUR });
  const store = engine.offlineV2Store!;
  const rows = await store.listReadyOutboxForWorker(COMPANY, ION);
  const departure = rows.find(({ eventType }) => eventType === 'checkout_update')!;
  // The arrival counts as known to the server under this id, while the departure is still in the
  // outbox.
  await store.setServerEntryId(departure.entryId, 'old_entry');
  const refusal = { errorCode: 'network_offline', errorMessage: null, nextRetryAt: Date.now() + HOUR };
  // Puts the next attempt off by an hour, so that the departure is still unsent when the pull asks
  // about the visit.
  await store.markOutboxRetry({ ...departure, ...refusal });
  const [first] = (await questionsOf(() => engine.pullData())).filter(({ name }) => name === OFFICIAL);
  expect(first!.arguments).toMatchObject({ referenceEntryIds: ['old_entry'] });
});

// The number is how many hours ago the visit ended, and the last value is the operation id of the
// check-out. Without an id the end counts as the office's, with one as the worker's own at the
// kiosk.
test.each([
  ['the office has ended it since', 2 * HOUR, undefined],
  ['he has left by the kiosk', 0, 'by-kiosk'],
])(
  'a visit that its worker has not ended on his phone is over once %s, and he is told',
  async (_, agoMs, operation) => {
    const told: string[] = [];
    const stop = toastService.subscribe(({ message }) => told.push(message));
    await recordVisit({ checkIn: Date.now() - 10 * HOUR, checkOut: null });
    await engine.pushOfflineV2Outbox();
    // A core in manual mode does not end visits by itself, which is why followVisits goes on to
    // end this one. Several tests below rely on the same answer.
    jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue({ mode: 'manual' });
    const openVisit = () => engine.offlineV2Store!.getOpenEntryForWorker(COMPANY, ION);
    // This pull sees the visit while it is still open on the server and must leave it open here as
    // well.
    await engine.pullData();
    const { serverEntryId } = (await openVisit())!;
    const { controls, change } = backend();
    controls.correctEntry({ entryId: serverEntryId!, checkOut: Date.now() - agoMs });
    change((db) => changeEntry(db, db.get('timeEntries', serverEntryId)!, { checkOutOperationId: operation }));
    await engine.pullData();
    expect(await openVisit()).toBeNull();
    // Exactly one message in either case, and it tells him to check in again if he is still at
    // work.
    expect(told).toEqual([expect.stringContaining('Dacă ești încă la lucru, pontează-te din nou.')]);
    stop();
  },
);

test.each([
  ['has left by the kiosk', true],
  ['forgot to leave', false],
])('whoever %s, and is back by the kiosk, is at work by his phone as well', async (_, hasLeft) => {
  // Its listeners hear of the same words only once.
  const tell = jest.spyOn(toastService, 'show');
  await recordVisit({ checkIn: Date.now() - 8 * HOUR, checkOut: null });
  await engine.pushOfflineV2Outbox();
  jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue({ mode: 'manual' });
  const openVisit = () => engine.offlineV2Store!.getOpenEntryForWorker(COMPANY, ION);
  const { serverEntryId } = (await openVisit())!;
  const { controls, change } = backend();
  const at = Date.now() - 4 * HOUR;
  // Both branches end the visit four hours ago. With an operation id it is the worker's own
  // departure, without one a correction by the office.
  if (hasLeft) change((db) => closeEntry(db, db.get('timeEntries', serverEntryId)!, { at, operationId: 'left' }));
  else controls.correctEntry({ entryId: serverEntryId!, checkOut: at });
  const back = controls.openEntry({ workerId: ION, projectId: 'site_bloc_aviatiei' });
  await engine.pullData();
  // followVisits does not wait for the new visit to be taken over, so pullData may return before
  // it is stored.
  await until(async () => expect(await openVisit()).toMatchObject({ serverEntryId: back._id }));
  // He is at work again, so being told that his earlier visit has ended would only mislead him.
  expect(tell).not.toHaveBeenCalled();
  controls.withdrawEntry({ entryId: back._id });
});

test.each<[string, AttendanceCoreUiProjection, hasFinished: boolean]>([
  ['forgot to check in, and was booked by the office', { mode: 'manual' }, false],
  ['has finished, and is back by the kiosk', { mode: 'full_auto' }, true],
])('whoever %s, is at work by his phone as well', async (_, core, hasFinished) => {
  jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue(core);
  useAuthStore.setState({ trackingConsentAccepted: true });
  const ion = { companyId: COMPANY, workerId: ION };
  // The authorised window runs from ten hours ago until an hour from now. The duty was stopped
  // four hours ago, an hour before the visit below begins.
  const [from, to, stoppedAt] = [-10, 1, -4].map((hours) => Date.now() + hours * HOUR) as [number, number, number];
  // A stopped duty is what lets followVisits act in the second case: the core is fully automatic,
  // but does not look for this worker until his next duty. In the first case the manual mode is
  // enough.
  await pontajModeService.setConfig({
    privacyPolicy: { ...publishedPolicy([{ from, to }]), ...ion, validUntil: to },
    privacyDutyStop: hasFinished ? { ...ion, dutyId: 'duty-0', stoppedAt } : null,
  });
  const { controls } = backend();
  const checkIn = Date.now() - 3 * HOUR;
  const { _id: serverEntryId } = controls.openEntry({ workerId: ION, projectId: 'site_bloc_aviatiei', checkIn });
  const openVisit = () => engine.offlineV2Store!.getOpenEntryForWorker(COMPANY, ION);
  // An older, finished visit has to be on the phone. With an empty history it would count as a new
  // phone, and the visit from the server would not be taken over.
  await recordVisit({ checkIn: Date.now() - 30 * HOUR, checkOut: Date.now() - 22 * HOUR });
  await engine.pullData();
  await until(async () => expect(await openVisit()).toMatchObject({ serverEntryId }), 5_000);
  // Settings outlive the test's engine, so the policy and the stop are taken back by hand.
  await pontajModeService.setConfig({ privacyPolicy: null, privacyDutyStop: null });
  controls.withdrawEntry({ entryId: serverEntryId });
});

// Hours before now at which he came and left: in the first case he arrived 15 hours ago and the
// office ended the visit 10 hours ago.
test.each([
  ['the next morning', 15, 10],
  ['for his second shift', 10, 6],
])(
  'who is at the site again %s has left when the office says so, whatever the core has open',
  async (_, came, left) => {
    const now = Date.now();
    await recordVisit({ checkIn: now - came * HOUR, checkOut: null });
    await engine.pushOfflineV2Outbox();
    // The core has a session open at the site and sees him there at this moment. Neither may keep
    // a visit open that the office ended hours ago.
    const seen = { mode: 'manual', activeSession: { siteId: SITE }, liveGpsCandidateSiteId: SITE };
    jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue(seen);
    const openVisit = () => engine.offlineV2Store!.getOpenEntryForWorker(COMPANY, ION);
    backend().controls.correctEntry({ entryId: (await openVisit())!.serverEntryId!, checkOut: now - left * HOUR });
    await engine.pullData();
    expect(await openVisit()).toBeNull();
  },
);

test('whose visit the office ends while his phone is asking is told so', async () => {
  const tell = jest.spyOn(toastService, 'show');
  await recordVisit({ checkIn: Date.now() - 8 * HOUR, checkOut: null });
  await engine.pushOfflineV2Outbox();
  jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue({ mode: 'manual' });
  const { serverEntryId } = (await engine.offlineV2Store!.getOpenEntryForWorker(COMPANY, ION))!;
  // Bound before the spy is installed, so that the replacement can still run the real method.
  const pull = engine.pullOfficialAttendanceChanges.bind(engine);
  // The office ends the visit between two questions of one pull. The bootstrap answer still shows
  // it as open, but the official changes already bring its end, so followVisits has to trust the
  // phone's updated entry over the older answer and tell him.
  jest.spyOn(engine, 'pullOfficialAttendanceChanges').mockImplementationOnce(() => {
    backend().controls.correctEntry({ entryId: serverEntryId!, checkOut: Date.now() - 4 * HOUR });
    return pull();
  });
  await engine.pullData();
  expect(tell).toHaveBeenCalledTimes(1);
});

test.each([
  ['again', true],
  ['only then', false],
])(
  'a visit that the office has ended too early goes on here, also when its hours are approved later: %s',
  async (_, isApproved) => {
    await recordVisit({ checkIn: Date.now() - 4 * HOUR, checkOut: null });
    await engine.pushOfflineV2Outbox();
    jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue({ mode: 'manual' });
    const openVisit = () => engine.offlineV2Store!.getOpenEntryForWorker(COMPANY, ION);
    const { serverEntryId } = (await openVisit())!;
    const { controls, change } = backend();
    const approve = (at: number | undefined) =>
      change((db) => changeEntry(db, db.get('timeEntries', serverEntryId)!, { approvedAt: at }));
    // The end is set to this very moment, while he is still at work, which is what makes it too
    // early.
    controls.correctEntry({ entryId: serverEntryId!, checkOut: Date.now() });
    // Takes the time of approval away again, so that in this case it first appears before the
    // second pull.
    if (!isApproved) approve(undefined);
    await engine.pullData();
    // An approval dated two hours after the end must not be read as if the office had entered the
    // end two hours late, or the second pull would close a visit that the first one left open.
    approve(Date.now() + 2 * HOUR);
    await engine.pullData();
    expect(await openVisit()).not.toBeNull();
  },
);

test.each([
  ['goes on where the office has ended it at that moment', 0, true],
  ['is over where the office has ended it the next morning', 14, false],
])('a visit whose hours are approved again before its phone hears of the end %s', async (_, toldLater, goesOn) => {
  // He came 24 hours ago and is booked as having left 20 hours ago.
  const leftAt = Date.now() - 20 * HOUR;
  await recordVisit({ checkIn: leftAt - 4 * HOUR, checkOut: null });
  await engine.pushOfflineV2Outbox();
  jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue({ mode: 'manual' });
  const openVisit = () => engine.offlineV2Store!.getOpenEntryForWorker(COMPANY, ION);
  const entryId = (await openVisit())!.serverEntryId!;
  const { controls, change } = backend();
  controls.correctEntry({ entryId, checkOut: leftAt });
  // With 0 the end was entered as it happened. With 14 it was entered six hours ago for a
  // departure 20 hours ago, long after the fact.
  change((db) => changeEntry(db, db.get('timeEntries', entryId)!, { approvedAt: leftAt + toldLater * HOUR }));
  // Approved once more before the phone has asked even once. The result must still follow from
  // when the end was first entered, so the two cases have to differ in spite of the same last
  // approval.
  controls.judgeEntry({ entryId, verdict: 'approved' });
  await engine.pullData();
  expect((await openVisit()) !== null).toBe(goesOn);
});

test.each<[string, Partial<AttendanceCoreUiProjection>, hasRefused: boolean]>([
  ['his worker does', { mode: 'manual' }, false],
  [
    'nobody does, outside of his hours',
    { mode: 'full_auto', privacySensingPermission: { reason: 'outside_authorized_window' } },
    false,
  ],
  ['its worker has refused that, which the closed application has yet to read', { mode: 'full_auto' }, true],
])('a visit that the server has ended ends here, too, unless the core does: %s', async (_, projection, hasRefused) => {
  const store = engine.offlineV2Store!;
  const openVisit = () => store.getOpenEntryForWorker(COMPANY, ION);
  const { openEntry, correctEntry } = backend().controls;
  const [projectId, projectName] = ['site_bloc_aviatiei', 'Bloc'];
  const atKiosk = openEntry({ workerId: ION, projectId });
  const visit = { companyId: COMPANY, workerId: ION, projectId, projectName, dateKey: '2026-06-15' };
  // Puts the visit from the kiosk onto the phone under the server's id, which is how the later end
  // finds it.
  await store.mirrorServerCheckIn({ ...visit, serverEntryId: atKiosk._id, checkInTs: atKiosk.checkIn });
  await engine.pullData();
  expect(await openVisit()).toMatchObject({ serverEntryId: atKiosk._id });

  correctEntry({ entryId: atKiosk._id, checkOut: atKiosk.checkIn + 8 * HOUR });
  // A core that watches for itself ends the visit when he leaves. Ended here first, the visit
  // could be followed by another one that the core begins, so it stays open.
  const mode = jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue({ mode: 'full_auto' });
  await engine.pullData();
  expect(await openVisit()).not.toBeNull();
  mode.mockResolvedValue(projection);
  // A pending row is something the core has told and nobody has read yet. Ending the visit now
  // could book the same hours twice, so it must wait even where the projection would allow the
  // end.
  const arrival = { outboxId: 'arrival', operationId: 'arrival', workerId: ION, state: 'pending', payload: {} };
  const unread = jest.spyOn(attendanceCoreModule, 'listUnresolvedAttendanceOutbox').mockResolvedValue([arrival]);
  await engine.pullData();
  expect(await openVisit()).not.toBeNull();
  // A row that was tried before no longer holds the end back, since it may itself be waiting for
  // it.
  unread.mockResolvedValue([{ ...arrival, state: 'retrying' }]);
  // The store knows of no decision, so the refusal has to be asked of the backend. It then counts
  // as recording by hand, although the core still reports full_auto.
  if (hasRefused) {
    const body = { hasConsent: true, trackingAccepted: false };
    backend().controls.addFault({ target: '/consent/worker/check', fault: { do: 'answer', body } });
    useAuthStore.setState({ trackingConsentAccepted: null });
  }
  await engine.pullData();
  expect(await openVisit()).toBeNull();
  // The end is the server's, eight hours after the check-in, and the entry counts as synced: the
  // phone has nothing of its own to send for it.
  const ended = {
    checkOut: atKiosk.checkIn + 8 * HOUR,
    hoursWorked: 8,
    syncState: 'synced',
    operationalState: 'closed',
  };
  expect(await store.getLatestAttendanceHistoryEntry({ companyId: COMPANY, workerId: ION })).toMatchObject(ended);
});
