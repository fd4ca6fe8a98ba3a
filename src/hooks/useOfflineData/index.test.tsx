/*
 * Checks how the offline hooks for projects, time entries and daily logs join what the phone keeps
 * with what the server says. The phone's databases and key-value storage are the ones the app
 * uses, while `convex.watchQuery` is replaced by a table of answers that a test fills by query
 * name. `answer` fills the table and wakes the listeners; a name without an entry is a query still
 * waiting. The tests go through the states in between: nothing arrived yet, token just renewed,
 * network gone. In each, the rows already shown have to stay or give way to the phone's own.
 */
import { phone } from '@simulator/testing/phone';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { registerFieldActionQueue } from '@/services/fieldWork/workerDailyLogs';
import { convex } from '@/services/foundation/convex';
import { replaceOfflineSyncPartners } from '@/services/offlineSync/partners';
import { geofencedScopeKey, keepOfficeSites } from '@/services/sites/offlineProjects';
import { replaceOfficeFollowers } from '@/services/workerSession/officeAnswer';
import { useAuthStore } from '@/store/authStore';
import { romaniaToday } from '@/utils/dayChange';
import { useOfflineDailyLogs } from './useOfflineDailyLogs';
import { useOfflineProjects } from './useOfflineProjects';
import { useOfflineTimeEntries } from './useOfflineTimeEntries';

jest.mock('expo-router', () => ({ useIsFocused: () => true }));

const HOUR = 3_600_000;
const ana = { companyId: 'firma', workerId: 'ana' };
const answers: Record<string, unknown> = {};
/**
 * Maps each listener to the name of its query, so that a test can also see which queries are being
 * watched.
 */
const listeners = new Map<() => void, string>();
const projectOf = (companyId: string, _id: string) => ({
  _id,
  companyId,
  name: _id,
  geofenceEnabled: true,
  location: { lat: 44.4, lng: 26.1 },
});

/**
 * Adds to the earlier answers and wakes each listener, whatever its query; a hook whose answer is
 * unchanged just reads the same value again.
 */
function answer(next: Record<string, unknown>): void {
  act(() => {
    Object.assign(answers, next);
    for (const listener of listeners.keys()) listener();
  });
}

/** The server renews the token, and has not answered under it yet. */
function renewToken(): void {
  // The listeners are not woken here. The hooks notice through the changed token, and then find no
  // answer, just as with a new subscription.
  for (const name of Object.keys(answers)) delete answers[name];
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
}

beforeAll(async () => {
  jest.spyOn(console, 'log').mockImplementation();
  await sessionStoreStarted();
  await offlineDb.initialize();
  replaceOfflineSyncPartners({ offlineDb });
  // Connects the office's answer with the storing of sites, so that projects arriving through the
  // bootstrap also reach the phone's geofence list.
  replaceOfficeFollowers({ projects: keepOfficeSites });
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => ({
    // Undefined until a test has answered, which the hooks take as not arrived.
    localQueryResult: () => answers[name] as never,
    onUpdate: (listener) => {
      listeners.set(listener, name);
      return () => void listeners.delete(listener);
    },
  }));
});
afterAll(() => offlineV2SqliteClient.destroy());
beforeEach(async () => {
  // Emptied in place, because the replaced `watchQuery` reads this very object.
  for (const name of Object.keys(answers)) delete answers[name];
  act(() => signIn({ ...ana, sessionGeneration: 1 }));
  // Tests that disconnect the phone leave it so, and the next one has to start online.
  phone.network.connect();
  await offlineV2Store.clearAllData();
});

const BOOTSTRAP = 'mobileSessionBootstrap:getMobileSessionBootstrapV2';

test('an empty list that only says that none has arrived leaves the phone’s geofences alone', async () => {
  const key = geofencedScopeKey('ana');
  // The stored list names the geofenced sites by id, and the database holds the matching row. Both
  // are needed before the hook is opened for "a" to be shown.
  await keyValue.setItem(key, '["a"]');
  await offlineDb.bulkUpsertProjects([
    { convex_id: 'a', company_id: 'firma', name: 'a', geofence_enabled: 1, location_lat: 1, location_lng: 1 },
  ]);
  // Sends the hook to the section queries, which have no answers yet. The project list is empty
  // for now, and that must not be stored as "no sites".
  answers[BOOTSTRAP] = { status: 'disabled' };
  const { result, unmount } = renderHook(() => useOfflineProjects());
  const names = () => result.current.geofencedProjects.map(({ name }) => name);
  await waitFor(() => expect(names()).toEqual(['a']));
  expect(await keyValue.getItem(key)).toBe('["a"]');

  const sections = { 'tasks:getTasksByWorkerIdForSession': [], 'secureTimeEntries:getStatsByWorkerId': null };
  // The sections now answer, and null counts as an answer for stats and today's entry. Of the two
  // projects only "b" belongs to the worker's company; "c" is dropped.
  answer({
    ...sections,
    'secureTimeEntries:getMyTodayEntryForSession': null,
    'secureTimeEntries:getMyTimeEntriesForSession': [],
    'secureTimeEntries:getMyProjectsForSession': [projectOf('firma', 'b'), projectOf('alta', 'c')],
  });
  await waitFor(() => expect(names()).toEqual(['b']));
  expect(result.current.projects).toHaveLength(1);
  await waitFor(async () => expect(await keyValue.getItem(key)).toBe('["b"]'));
  // The sites come with the bootstrap or its sections, so no project query of its own may be open
  // beside them.
  expect([...listeners.values()].filter((name) => name.startsWith('projects:'))).toEqual([]);

  act(() => phone.network.disconnect());
  await waitFor(() => expect(result.current.isOnline).toBe(false));
  // Offline the list comes from what was stored a moment ago, so it is still "b" and not the
  // earlier "a".
  expect(names()).toEqual(['b']);
  unmount();
});

test('phone and server tell of each visit once; without a network the phone’s account stays', async () => {
  const checkInTs = Date.now() - HOUR;
  const operation = { operationId: 'op-1', idempotencyKey: 'key-1', payload: {} };
  const visit = { ...ana, projectId: 'bloc', projectName: 'Bloc', checkInTs, dateKey: romaniaToday() };
  // Records a visit on the phone alone. Its operation id is what the server's entry is matched by
  // further down.
  const { entryId } = await offlineV2Store.commitCheckIn({ ...visit, ...operation });
  const { result, unmount } = renderHook(() => useOfflineTimeEntries({ workerId: 'ana' }));
  await waitFor(() => expect(result.current.isLoading).toBe(false));
  expect(result.current).toMatchObject({
    isCheckedIn: true,
    todayEntry: { localEntryId: entryId },
  });

  const entry = { ...ana, projectId: 'bloc', checkIn: checkInTs };
  // "e1" carries the operation id of the phone's visit and takes its place instead of standing
  // beside it. "e2" is an earlier, finished visit that only the server knows, and "e3" belongs to
  // another worker and is left out.
  answer({
    'timeEntries:listTodayForSession': [
      { ...entry, _id: 'e1', checkInOperationId: 'op-1' },
      { ...entry, _id: 'e2', checkIn: checkInTs - HOUR, checkOut: checkInTs },
      { ...entry, _id: 'e3', workerId: 'ion' },
    ],
  });
  const ids = () => result.current.timeEntries.map(({ _id }) => _id);
  expect(ids()).toEqual(['e1', 'e2']);
  renewToken();
  // The server's rows stand although their answer is gone: a renewed token does not make it
  // another worker.
  expect(ids()).toEqual(['e1', 'e2']);
  expect(result.current).toMatchObject({ isLoading: false, localHistory: { state: 'ready' } });
  act(() => phone.network.disconnect());
  // Without a network the server's rows give way to the phone's ledger, so the one visit appears
  // under its local id and "e2" is not shown.
  await waitFor(() => expect(ids()).toEqual([entryId]));
  unmount();
});

test('the journal of a site shows what waits on the phone beside what the server lists', async () => {
  const queued = {
    ...ana,
    actionType: 'daily_log_create',
    subject: { projectId: 'bloc' },
    payload: {},
    state: 'pending',
  };
  // Stands in for the queue of field actions, with two notes for the same site that still wait on
  // the phone.
  registerFieldActionQueue({
    listMobileAgentRelease1FieldActions: async () => [
      { ...queued, operationId: 'op-1', occurredAt: 1 },
      { ...queued, operationId: 'op-2', occurredAt: 3 },
    ],
    recordMobileAgentRelease1FieldAction: async () => ({ status: 'recorded' }),
    handleMobileAgentRelease1Wake: async () => undefined,
  });
  const { result, rerender, unmount } = renderHook(
    (props: { projectId: string | null }) => useOfflineDailyLogs(props),
    {
      initialProps: { projectId: null as string | null },
    },
  );
  // The first render, before the search for old notes has ended; "none" may only be told once it
  // has.
  expect(result.current).toMatchObject({ legacyRecovery: { kind: 'checking' } });
  await waitFor(() => expect(result.current.legacyRecovery).toEqual({ kind: 'none' }));
  rerender({ projectId: 'bloc' });
  const ids = () => result.current.dailyLogs.map(({ _id }) => _id);
  // Newest first by `occurredAt`, 3 before 1. A waiting note has no server id yet and is shown
  // under its operation id with a prefix.
  expect(ids()).toEqual(['local:op-2', 'local:op-1']);
  answer({
    'dailyLogs:listWorkerContributionsForSession': {
      page: [{ _id: 'e1', operationId: 'op-1', projectId: 'bloc', date: 1, createdAt: 1 }],
      isDone: false,
      continueCursor: 'next',
    },
  });
  // The server now lists the note with operation "op-1", so its local row disappears, while "op-2"
  // is still only on the phone.
  expect(ids()).toEqual(['local:op-2', 'e1']);
  // `isDone: false` in the server's page is what becomes `hasMore`.
  expect(result.current).toMatchObject({ hasMore: true, localReadFailed: false });
  renewToken();
  expect(ids()).toEqual(['local:op-2', 'e1']);
  expect(result.current.legacyRecovery).toEqual({ kind: 'none' });
  unmount();
});

test('whoever has the notes of an older version looked for once more sees that it is done', async () => {
  // Not valid JSON, so the notes exist but cannot be read, which is told differently from there
  // being none.
  await keyValue.setItem('@offline_daily_logs', 'damaged');
  const { result, unmount } = renderHook(() => useOfflineDailyLogs());
  const isTold = (kind: string) => expect(result.current.legacyRecovery).toEqual({ kind });
  await waitFor(() => isTold('unreadable'));
  await keyValue.removeItem('@offline_daily_logs');
  // `void` keeps `act` from waiting for the search, so that the "checking" state in between can be
  // seen on the next line.
  act(() => void result.current.refreshLegacyRecovery());
  isTold('checking');
  await waitFor(() => isTold('none'));
  unmount();
});
