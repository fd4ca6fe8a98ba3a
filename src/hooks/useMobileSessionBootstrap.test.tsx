/*
 * Runs the bootstrap hook against a simulated backend, with only the socket and the client wiring
 * replaced. A spy on watchQuery sends the app's questions to that backend and counts them, which
 * is how the tests tell a hook that settles from one that goes on asking. Tests change the
 * backend's data, hold or replace its answers through faults, or change the auth store, then
 * compare what was shown with how often was asked. Backend, client and folder are shared by the
 * tests, so the per-test setup has to clear faults, remembered answers and counts.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import { findSession, renewSession, type SignedIn, startSession } from '@simulator/backend/rules/sessions';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { ConvexClient } from 'convex/browser';
import { clock } from '#platform/clock';
import { webSocket } from '#platform/webSocket';
import { convex, createBackendClient } from '@/services/foundation/convex';
import { BOOTSTRAP_QUERY } from '@/services/workerSession/mobileSessionBootstrap';
import { clearBootstrapCache } from '@/services/workerSession/mobileSessionBootstrapCache';
import { replaceOfficeFollowers } from '@/services/workerSession/officeAnswer';
import { useAuthStore } from '@/store/authStore';
import { type MobileSessionBootstrapResult, useMobileSessionBootstrap } from './useMobileSessionBootstrap';

const { company: companyId, workers, sites } = DEMONSTRATION;
const workerId = workers.ion;
const folder = mkdtempSync(join(tmpdir(), 'bootstrap-backend-'));
const watchQuery = jest.spyOn(convex, 'watchQuery');
let backend: Backend;
let client: ConvexClient;

beforeAll(async () => {
  backend = await createBackend({ folder, clock });
  // The client gets the platform's socket constructor because the test runs outside a browser, and
  // it talks to the address that the backend has just been given, so the backend has to be up
  // first.
  client = new ConvexClient(backend.address, {
    webSocketConstructor: webSocket,
    unsavedChangesWarning: false,
    logger: false,
  });
  // From here on whatever the app asks through `convex` reaches the simulated backend. The
  // `mockClear` before each test forgets the calls but keeps this implementation.
  watchQuery.mockImplementation(createBackendClient(() => client).watchQuery);
});
// The client goes before the backend it is connected to, and the folder goes last, when nothing
// uses it any more.
afterAll(async () => {
  await client.close();
  await backend.close();
  rmSync(folder, { recursive: true });
});

beforeEach(() => {
  // A fault without `times` would otherwise go on into the next test, and remembered sections
  // would put known revisions into its first question and change the counts.
  backend.controls.liftFault();
  clearBootstrapCache();
  watchQuery.mockClear();
  const sessionToken = backend.change((db) => startSession(db, db.get('workers', workerId)!, null, clock.now()).token);
  const user = { id: workerId, workerId, companyId, name: 'Ion', email: '', role: 'muncitor' };
  const session = { sessionToken, workerId, user, sessionGeneration: 1 };
  act(() => useAuthStore.setState({ ...session, isAuthenticated: true, isLoading: false, needsReLogin: false }));
});

/**
 * Inserts straight into the backend's data, so the hook can learn of the task only through its
 * watched query. The title is what the tests look for.
 */
const addTask = (title: string) =>
  backend.change((db) =>
    db.insert('tasks', {
      companyId,
      workerId,
      title,
      projectId: sites.titan,
      status: 'pending',
      revision: 1,
      updatedAt: 0,
      dueDate: 0,
    }),
  );

/** As the server does it daily. */
const renewToken = () => {
  backend.controls.rotateToken({ workerId });
  const { sessionToken } = useAuthStore.getState();
  const renewed = backend.change((db) => {
    const { session } = findSession(db, sessionToken, clock.now()) as SignedIn;
    return renewSession(db, session, sessionToken!, clock.now()).newToken;
  });
  // Only the token changes in the store; worker, company and generation stay, which is what makes
  // this a renewal and not another sign-in.
  act(() => useAuthStore.setState({ sessionToken: renewed }));
};

/** Long enough for a question that is asked without end to give itself away. */
const settle = () => act(() => new Promise((resolve) => setTimeout(resolve, 400)));

const openScreens = () => {
  // Filled during render and not read afterwards, so a state that lasts for a single render is
  // caught too.
  const seen = new Set<string>();
  const { result, unmount } = renderHook(() => {
    const screens = [
      useMobileSessionBootstrap({ recentEntryLimit: 5, projectLimit: 1 }),
      useMobileSessionBootstrap({ recentEntryLimit: 200 }),
      useMobileSessionBootstrap(),
    ];
    for (const { status, isLoading } of screens) seen.add(isLoading ? `${status}, loading` : status);
    return screens;
  });
  return { result, unmount, seen };
};

test('every screen asks once, and once more after a change, without showing an empty page in between', async () => {
  // The oldest day that the first of them shows has two visits.
  backend.change((db) => {
    const own = db.all('timeEntries', (entry) => entry.workerId === workerId).sort((a, b) => b.checkIn - a.checkIn);
    // The copy of the fifth newest visit checks in one millisecond earlier and so becomes the
    // sixth. A limit of 5 would cut between the two, yet the day is shown whole, hence the 6
    // entries expected below.
    const { _id, ...fifth } = own[4]!;
    db.insert('timeEntries', { ...fifth, checkIn: fifth.checkIn - 1 });
  });
  const { result, unmount, seen } = openScreens();
  // Calls per screen: three screens that each asked twice make 6 calls, which is 2 questions.
  const questions = () => watchQuery.mock.calls.length / result.current.length;
  await waitFor(() => expect(result.current.map(({ status }) => status)).toEqual(['ok', 'ok', 'ok']));
  // The first question knows no revisions. Its answer is remembered, the revisions become part of
  // the question, and so it is asked a second time.
  await waitFor(() => expect(questions()).toBe(2));
  await settle();
  expect(questions()).toBe(2);
  expect([...seen]).toEqual(['loading, loading', 'ok']);

  // Each added task changes the remembered revisions once, so the count goes to 3 and then to 4
  // and must stay there.
  for (const round of [1, 2]) {
    addTask(`Zidărie ${round}`);
    const hasTask = () => result.current.every(({ tasks }) => tasks.some(({ title }) => title === `Zidărie ${round}`));
    await waitFor(() => expect(hasTask()).toBe(true));
    await waitFor(() => expect(questions()).toBe(2 + round));
    await settle();
    expect(questions()).toBe(2 + round);
  }
  const [{ recentEntries, projects }] = result.current as [MobileSessionBootstrapResult];
  // Fields of the store that are not part of the question change here, and the backend's time
  // moves on. Neither may cause another question.
  act(() => useAuthStore.setState({ hasTrackingConsent: true, sessionExpiresAt: clock.now() }));
  backend.timeMoved();
  await settle();
  expect(questions()).toBe(4);
  // `toBe` compares identity: a list whose rows stayed has to be the same array, or whatever
  // depends on it would be drawn again.
  expect(result.current[0]!.recentEntries).toBe(recentEntries);
  expect([recentEntries.length, projects.length]).toEqual([6, 1]);
  expect(result.current[0]).toMatchObject({ session: { workerId }, worker: { name: 'Ion Popescu' } });
  expect([...seen]).toEqual(['loading, loading', 'ok']);
  unmount();

  const next = openScreens();
  // The new screens start with the remembered answer, so not even their first render is a loading
  // one.
  expect([...next.seen]).toEqual(['ok']);
  next.unmount();
});

test('a renewed token is asked for the same worker: the answer stands, also without a network, and goes on', async () => {
  const { result, unmount, seen } = openScreens();
  await waitFor(() => expect(result.current[0]!.status).toBe('ok'));
  await settle();
  const before = result.current;
  // Forgets the states of the first opening, so that the check at the end speaks only of what was
  // shown from the renewal on.
  seen.clear();
  // With the answer under the new token held back, what the screens show can only be what the
  // phone already had.
  backend.controls.addFault({ target: BOOTSTRAP_QUERY, fault: { do: 'hold' } });
  renewToken();
  await settle();
  expect(result.current).toEqual(before);
  backend.controls.liftFault();
  // A task added after the renewal shows that the query under the new token is really being
  // followed, and that the old answer is not just left standing.
  addTask('Tencuială');
  await waitFor(() => expect(result.current[0]!.tasks.some(({ title }) => title === 'Tencuială')).toBe(true));
  expect([...seen]).toEqual(['ok']);
  unmount();
});

test('what the phone cannot stand for is asked again, whole', async () => {
  const { result } = renderHook(() => useMobileSessionBootstrap());
  await waitFor(() => expect(result.current.isBootstrapV2).toBe(true));
  await settle();
  const { bootstrap, tasks } = result.current;
  // Says that the tasks are unchanged since a revision this phone does not hold, so the section
  // cannot be filled in from memory.
  const stale = { ...bootstrap, tasks: { unchanged: true, revision: 'of another phone' } };
  const followed: unknown[] = [];
  const manualScope = async ({ status }: { status?: unknown }) => void followed.push(status);
  replaceOfficeFollowers({ manualScope });
  watchQuery.mockClear();
  // Given once only: the question that follows gets the backend's real answer.
  backend.controls.addFault({ target: BOOTSTRAP_QUERY, fault: { do: 'answer', body: stale }, times: 1 });
  // The failed answer clears the memory, so the next question carries no known revisions and
  // brings everything. Once that is remembered, the revisions are back in the one after it.
  await waitFor(() =>
    expect(watchQuery.mock.calls.map(([, args]) => 'knownRevisions' in args!)).toEqual([false, true]),
  );
  expect(result.current.isBootstrapV2).toBe(true);
  expect(result.current.tasks).toEqual(tasks);
  // The office has said nothing by which he would lose the sites for attendance by hand.
  expect(followed).not.toContain('error');
});

test('the projects for attendance by hand follow the answer', async () => {
  const { result } = renderHook(() => useMobileSessionBootstrap());
  await waitFor(() => expect(result.current.isBootstrapV2).toBe(true));
  const { bootstrap } = result.current;
  expect(result.current.workerProjectScope).toMatchObject({
    workerId,
    projectIds: [sites.aviatiei],
    validUntil: bootstrap!.session!.expiresAt,
  });
  // The scope goes with the usable session, although the answer it came from is still there.
  act(() => useAuthStore.setState({ needsReLogin: true }));
  expect(result.current.workerProjectScope).toBeNull();
});

test('a backend that does not serve the whole picture is asked section by section', async () => {
  backend.controls.addFault({ target: BOOTSTRAP_QUERY, fault: { do: 'answer', body: { status: 'disabled' } } });
  const schedule = jest.fn(async () => undefined);
  replaceOfficeFollowers({ schedule });
  const { result } = renderHook(() => useMobileSessionBootstrap({ recentEntryLimit: 3 }));
  await waitFor(() => expect(result.current).toMatchObject({ status: 'disabled', isFallback: true, isLoading: false }));
  const { myStats, myProjects, myTimeEntries, session, worker } = result.current;
  expect(myStats!.weekDailyHours).toHaveLength(7);
  expect(myProjects.map(({ _id }) => _id)).toEqual([sites.aviatiei]);
  // Entries follow the limit of 3. The session comes only with a whole answer, so it is null here,
  // and the worker is the user of the auth store.
  expect([myTimeEntries.length, session, worker]).toEqual([3, null, useAuthStore.getState().user]);
  const told = { schedule: expect.objectContaining({ datedPlan: expect.anything() }) };
  await waitFor(() => expect(schedule).toHaveBeenCalledWith(expect.objectContaining(told), expect.anything()));
});

// The last column counts questions: six are the sections asked one by one, without the bootstrap
// query, which needs a token. Neither a demonstration worker nor a disabled hook asks anything.
test.each([
  ['a worker without a session token', { workerId }, true, 6],
  ['a demonstration worker', { workerId: 'demo-1' }, true, 0],
  ['a screen in the background', { workerId }, false, 0],
])('%s', async (_who, session, enabled, questions) => {
  act(() => useAuthStore.setState({ ...session, sessionToken: null }));
  const { result } = renderHook(() => useMobileSessionBootstrap({ enabled }));
  await waitFor(() => expect(result.current.isLoading).toBe(false));
  expect(result.current).toMatchObject({ status: 'legacy_clerk', isFallback: questions > 0, projects: [], tasks: [] });
  expect(watchQuery).toHaveBeenCalledTimes(questions);
});
