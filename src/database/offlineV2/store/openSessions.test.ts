/*
 * Checks how the store finds a visit: the open one of a worker, the one that an id or a time
 * refers to, and the one that a check-out names. Most of it runs on one prepared day that holds a
 * closed, an interrupted and an open visit, so that each lookup has wrong answers to avoid. The
 * last test runs lookups in the middle of a failing write and expects them to see nothing of it.
 */
import { isAttendanceOperationallyActive } from './isAttendanceOperationallyActive';
import type { EntryLinkageQuery } from './openSessions';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from './testing';

/** A closed morning, an interrupted noon and an open afternoon of one worker. */
async function openDay() {
  const opened = await openTestStore();
  const { store } = opened;
  const morning = await store.commitCheckIn(checkIn('1'));
  await store.commitCheckOut(checkOut(morning, 'out', { checkOutTs: NINE + HOUR, serverEntryId: 'server-1' }));
  // The noon gets no check-out. It is the afternoon's check-in that interrupts it, which leaves it
  // without an end time but no longer open.
  const noon = await store.commitCheckIn(checkIn('2', { checkInTs: NINE + 3 * HOUR }));
  const payload = { site_name: 'Yard' };
  const afternoon = await store.commitCheckIn(checkIn('3', { checkInTs: NINE + 5 * HOUR, payload }));
  return { ...opened, morning, noon, afternoon };
}

test('the open visit of a worker is the one that runs', async () => {
  const { store, database, afternoon, noon } = await openDay();
  // The blanks around the worker id are trimmed before the lookup.
  expect(await store.hasActiveSessionForWorker('company', ' worker ')).toBe(true);
  const open = await store.getOpenEntryForWorker('company', ' worker ');
  expect(open).toMatchObject({ entryId: afternoon.entryId, runtimeSiteName: 'Yard', checkInTs: NINE + 5 * HOUR });
  expect(await store.listOpenCanonicalSessions('company')).toMatchObject([{ sessionStatus: 'active_local' }]);
  expect(await store.getOpenEntryForWorker('another', 'worker')).toBeNull();
  // A blank worker is answered with null before the company is looked at. Only with a worker given
  // does a blank company throw.
  expect(await store.getOpenEntryForWorker(' ', ' ')).toBeNull();
  await expect(store.getOpenEntryForWorker(' ', 'worker')).rejects.toThrow(
    'offline_v2_open_entry_lookup_company_scope_required',
  );

  // Neither noon nor afternoon has a check-out time, so the state alone must now keep them from
  // counting as open.
  await database.run(`UPDATE time_entries_v2 SET operational_state = 'interrupted' WHERE check_out_ts IS NULL`);
  await database.run(`UPDATE sessions SET status = 'interrupted_local'`);
  expect(await store.hasActiveSessionForWorker('company', 'worker')).toBe(false);
  expect(await store.getOpenEntryForWorker('company', 'worker')).toBeNull();
  // With `requireOpen` off an interrupted visit is still found, but its session status is told as
  // null.
  const interrupted = await store.resolveEntryLinkage({ ...checkIn('2'), entryId: noon.entryId, requireOpen: false });
  expect(interrupted.entry?.sessionStatus).toBeNull();
});

test('a reference to a visit is resolved, or reported as unclear', async () => {
  const { store, morning, noon, afternoon } = await openDay();
  const at = (hours: number) => ({ checkInTs: NINE + hours * HOUR });
  // Each case gives the query, then the expected status, the way of matching and the entry. Two
  // names that lead to different entries are ambiguous, even if the time would fit one of them.
  // Time windows include both ends: four hours after NINE with an hour's tolerance reaches from
  // the noon at three to the afternoon at five and so finds two, while NINE + 1001 with 1000
  // misses the morning by one millisecond.
  const cases: [Partial<EntryLinkageQuery>, string, string | null, string | null][] = [
    [{ entryId: afternoon.entryId }, 'exact', 'entry_id', afternoon.entryId],
    [{ entryId: 'server-1', requireOpen: false }, 'exact', 'entry_id', morning.entryId],
    [{ entryId: 'server-1' }, 'closed', 'entry_id', morning.entryId],
    [{ entryId: noon.entryId }, 'interrupted', 'entry_id', noon.entryId],
    [{ entryId: 'unknown', sessionId: afternoon.sessionId }, 'exact', 'entry_id', afternoon.entryId],
    [{ sessionId: ` ${afternoon.sessionId} ` }, 'exact', 'session_id', afternoon.entryId],
    [{ entryId: noon.entryId, sessionId: afternoon.sessionId, ...at(5) }, 'ambiguous', 'entry_id', null],
    [{ checkInTs: NINE + 800, toleranceMs: 1000 }, 'closed', 'worker_project_time', morning.entryId],
    [
      { checkInTs: NINE - 1000, toleranceMs: 1000, requireOpen: false },
      'single_compatible',
      'worker_project_time',
      morning.entryId,
    ],
    [{ checkInTs: NINE + 1001, toleranceMs: 1000 }, 'missing', null, null],
    [{ ...at(5) }, 'single_compatible', 'worker_project_time', afternoon.entryId],
    [{ ...at(4), toleranceMs: HOUR }, 'ambiguous', 'worker_project_time', null],
    [{ entryId: afternoon.entryId, workerId: 'another' }, 'missing', null, null],
    [{ entryId: afternoon.entryId, checkInTs: Number.NaN }, 'missing', null, null],
  ];
  for (const [query, status, matchedBy, entryId] of cases) {
    // The default time of 1 lies far from every visit, so a case that gives only an id cannot
    // succeed by its time.
    const answer = await store.resolveEntryLinkage({ ...OWNER, projectId: 'site', checkInTs: 1, ...query });
    // The query stands on both sides so that a failure shows which case it was.
    expect([query, answer.status, answer.matchedBy, answer.entry?.entryId ?? null]).toEqual([
      query,
      status,
      matchedBy,
      entryId,
    ]);
  }
});

test('a check-out finds its entry by any of its names, the entry id first', async () => {
  const { store, database, morning, afternoon } = await openDay();
  // Gives one key two meanings: the session of the afternoon and the server entry of the morning.
  // The session has to win.
  await database.run('UPDATE time_entries_v2 SET server_entry_id = ? WHERE entry_id = ?', [
    afternoon.sessionId,
    morning.entryId,
  ]);
  const find = async (key: string) => (await store.getEntryForCheckout('company', key))?.entryId;
  expect(await find(morning.entryId)).toBe(morning.entryId);
  expect(await find(afternoon.sessionId)).toBe(afternoon.entryId);
  expect(await find('unknown')).toBeUndefined();
});

// A missing check-out time may be null or undefined. Either a time or the interrupted state is
// enough to end a visit.
test.each([
  [null, 'active', true],
  [undefined, null, true],
  [null, 'interrupted', false],
  [NINE, null, false],
])('check-out %s in state %s runs: %s', (checkOutTs, state, active) => {
  expect(isAttendanceOperationallyActive(checkOutTs, state)).toBe(active);
});

test('nobody sees a check-in that is about to be refused', async () => {
  const { store, database } = await openTestStore();
  const { entryId } = await store.commitCheckIn(checkIn('1'));
  // Kept and bound before the spy replaces the method, which otherwise would call itself.
  const run = database.run.bind(database);
  const seen: Promise<unknown[]>[] = [];
  // After each statement the lookups start while the write is still under way. Their promises are
  // only collected: awaiting them here could hold up the very write whose end they wait for.
  jest.spyOn(database, 'run').mockImplementation(async (...statement) => {
    const answer = await run(...statement);
    // Other work of the process gets its turn between two statements.
    setImmediate(() => {
      const open = store.getOpenEntryForWorker('company', 'worker');
      const linkage = store.resolveEntryLinkage({ ...checkIn('1'), entryId });
      // The operation by which the second check-in would interrupt the first visit. It must not
      // show, since the refusal takes it back.
      const interruption = store.getOutboxByOperationId('company', `interruption:${entryId}:0`);
      seen.push(
        Promise.all([open.then((entry) => entry?.entryId), linkage.then(({ status }) => status), interruption]),
      );
    });
    await new Promise((next) => setImmediate(next));
    return answer;
  });
  // The same ids a second time break a unique key, so the whole check-in is undone.
  await expect(store.commitCheckIn(checkIn('1'))).rejects.toThrow('UNIQUE');
  // Without this the test would also pass if no lookup had run, as two empty lists are equal.
  expect(seen.length).toBeGreaterThan(0);
  expect(await Promise.all(seen)).toEqual(seen.map(() => [entryId, 'exact', null]));
});
