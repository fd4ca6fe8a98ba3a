import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { clock } from '#platform/clock';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { BACKEND_PORT } from '../testing/backendAddress';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));
const folder = mkdtempSync(join(tmpdir(), 'sync-backend-'));
const HOUR = 3_600_000;
let backend: Backend;

beforeAll(async () => {
  backend = await createBackend({ folder, clock, port: BACKEND_PORT });
});
afterAll(async () => {
  await backend.close();
  rmSync(folder, { recursive: true });
});

/** Every phone has a worker of its own, so that they can be killed side by side. */
function hireWorker(): string {
  return backend.change((db) => {
    const { _id, _creationTime, ...ion } = db.get('workers', DEMONSTRATION.workers.ion)!;
    return db.insert('workers', ion)._id;
  });
}

test('killed between any of its steps, the sending is completed by the next start, and no hour is doubled', async () => {
  let next = 0;
  let undisturbedFrom = Number.POSITIVE_INFINITY;
  const checkIn = clock.now() - 6 * HOUR;

  const killOneAfterTheOther = async () => {
    while (next < undisturbedFrom) {
      const changesBefore = next;
      next += 1;
      const workerId = hireWorker();
      const phoneFolder = newTemporaryPhoneFolder();
      const link = backend.controls.createSignInLink({ workerId });
      const first = await scenario.start(phoneFolder, 'sendAndDie', [link, checkIn, changesBefore]);
      const finished = await first.answer.catch(() => null);
      await first.kill();
      if (finished) undisturbedFrom = Math.min(undisturbedFrom, changesBefore);

      const states = await scenario.run(phoneFolder, 'sendTheRest');
      const visits = backend.controls.listEntries({ workerId }).map((entry) => [entry.checkIn, entry.checkOut]);
      expect({ changesBefore, states, visits }).toEqual({
        changesBefore,
        states: ['done', 'done'],
        visits: [[checkIn, checkIn + HOUR]],
      });
    }
  };
  await Promise.all(Array.from({ length: 5 }, killOneAfterTheOther));
  // Claiming the batch and settling it are a transaction each, of three changes a row.
  expect(undisturbedFrom).toBeGreaterThanOrEqual(2 * (1 + 2 * 3 + 1));
});
