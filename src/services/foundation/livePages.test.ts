/*
 * Runs `LivePages` through a real Convex client against a simulated backend in a temporary folder.
 * One list is followed from two rows to its end while a new row arrives, then a list with an
 * unknown session is refused, and a third gets no answer for a while. Each list is driven by
 * `loadMore` and observed through the last state its listener received.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createBackend, DEMONSTRATION } from '@simulator/backend';
import { startSession } from '@simulator/backend/rules/sessions';
import { until } from '@simulator/testing/until';
import { ConvexClient } from 'convex/browser';
import { clock } from '#platform/clock';
import { webSocket } from '#platform/webSocket';
import { timers } from '@/utils/time';
import { isNetworkLoss } from './callFailure';
import { convex, createBackendClient } from './convex';
import { LivePages, type LivePagesState } from './livePages';

type Log = { notes: string };

test('a list that comes page by page grows on request, follows changes, and tells where it is refused', async () => {
  jest.spyOn(console, 'error').mockImplementation();
  const folder = mkdtempSync(join(tmpdir(), 'pages-backend-'));
  const backend = await createBackend({ folder, clock });
  const client = new ConvexClient(backend.address, { webSocketConstructor: webSocket, logger: false });
  // Overwrites the members of the shared `convex` object in place, because `LivePages` imports
  // that same object and takes no client of its own.
  Object.assign(
    convex,
    createBackendClient(() => client),
  );
  const { company: companyId, workers, sites } = DEMONSTRATION;
  const [workerId, projectId] = [workers.ion, sites.titan];
  const write = (day: number) =>
    backend.change((db) => {
      // The text doubles as the operation id, so each day needs its own number.
      const notes = `ziua ${day}`;
      db.insert('dailyLogs', { companyId, workerId, projectId, notes, date: day, createdAt: day, operationId: notes });
    });
  for (const day of [1, 2, 3, 4, 5]) write(day);
  const sessionToken = backend.change((db) => startSession(db, db.get('workers', workerId)!, null, clock.now()).token);

  const ask = (args: Record<string, unknown>) => {
    let shown: LivePagesState<Log> | undefined;
    const list = new LivePages<Log>('dailyLogs:listWorkerContributionsForSession', args, (state) => {
      shown = state;
    });
    list.loadMore(2);
    // Polls until nothing is loading and exactly `rows` rows are shown. A wrong count therefore
    // shows as a test that runs out of time, not as a failed comparison.
    const settled = async (rows: number) => {
      while (shown?.isLoading || shown?.isLoadingMore || shown?.rows.length !== rows) {
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
      // Cuts off 'ziua ' with its five characters, so 'ziua 5' is compared as '5'.
      return { notes: shown.rows.map(({ notes }) => notes.slice(5)).join(' '), hasMore: shown.hasMore };
    };
    return { list, settled, error: () => shown?.error };
  };

  const { list, settled, error } = ask({ sessionToken, projectId });
  expect(await settled(2)).toEqual({ notes: '5 4', hasMore: true });
  list.loadMore(2);
  // Does nothing, since the page before it is still under way: four rows come, not six.
  list.loadMore(2);
  expect(await settled(4)).toEqual({ notes: '5 4 3 2', hasMore: true });
  // The first page keeps its end, so the new row makes it three long and the second page neither
  // shifts nor repeats a row.
  write(6);
  expect(await settled(5)).toEqual({ notes: '6 5 4 3 2', hasMore: true });
  list.loadMore(2);
  // Two more were asked for, but only day 1 was left, which also ends the list.
  expect(await settled(6)).toEqual({ notes: '6 5 4 3 2 1', hasMore: false });

  expect(error()).toBeNull();

  const refused = ask({ sessionToken: 'nobody', projectId });
  // Rows and `hasMore` look just like those of an empty list; only the error tells the two apart.
  expect(await refused.settled(0)).toEqual({ notes: '', hasMore: false });
  expect(refused.error()).toMatchObject({ code: 'session_not_found' });

  // Nobody answers: the list says so, and shows the answer all the same when it comes.
  const turns = jest.spyOn(timers, 'setInterval');
  backend.controls.addFault({ target: 'dailyLogs:listWorkerContributionsForSession', fault: { do: 'hold' } });
  const unanswered = ask({ sessionToken, projectId: sites.aviatiei });
  turns.mock.lastCall![0]();
  await until(() => expect(isNetworkLoss(unanswered.error()?.cause)).toBe(true));
  // The first page is still watched after the silence, so the held answer arrives and takes the
  // error away.
  backend.controls.liftFault();
  await until(() => expect(unanswered.error()).toBeNull());

  // Watches end before the client, the client before the backend, and the folder goes when nobody
  // uses it any more.
  for (const one of [list, refused.list, unanswered.list]) one.stop();
  await client.close();
  await backend.close();
  rmSync(folder, { recursive: true });
});
