/*
 * Follows one worker's hours on one site through several shifts, with a backend whose clock the
 * tests move by hand. Visits are made with work and task reports with report, and hours then reads
 * what a task is proposed at that moment. The backend and its entries are shared, so each test
 * takes a later stretch of days and sets now before it asks. The expected minutes depend on which
 * shift a moment belongs to, which need not be its calendar day.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { type Backend, createBackend, DEMONSTRATION } from '../../index';
import type { TimeEntry } from '../../schema';
import { closeEntry, openEntry } from '../toldVisits';
import { fieldContextOf } from './fieldContext';
import { changeTask } from './task';
import { takeWorkerStep } from './workerSteps';

const { ion: workerId } = DEMONSTRATION.workers;
const { aviatiei: projectId } = DEMONSTRATION.sites;
/** Hours from Monday's midnight on. */
const at = (hours: number) => romaniaWallTimeToInstant('2026-06-15') + hours * 3_600_000;
const folder = mkdtempSync(join(tmpdir(), 'tasks-'));
/**
 * The backend's clock reads this variable at each call, so assigning it moves the backend's time
 * as well.
 */
let now = at(0);
let backend: Backend;

beforeAll(async () => {
  backend = await createBackend({ folder, clock: { now: () => now } });
});
afterAll(async () => {
  await backend.close();
  rmSync(folder, { recursive: true });
});

/**
 * Without until the visit stays open and its hours run up to now. The operation ids are made from
 * the hours, so two visits must not begin at the same one.
 */
function work(from: number, until?: number): void {
  backend.change((db) => {
    const place = { worker: db.get('workers', workerId)!, project: db.get('projects', projectId)! };
    const entry = openEntry(db, { ...place, at: at(from), source: 'manual', operationId: `in-${from}` });
    if (until) closeEntry(db, entry, { at: at(until), operationId: `out-${until}` });
  });
}

const newTask = () => backend.controls.createTask({ workerId, projectId, title: 'Zid' });
const hours = (taskId: string) => backend.change((db) => fieldContextOf(db, db.get('tasks', taskId)!, now).hours);
/**
 * A task has to be started before its completion is submitted. The minutes are booked on the shift
 * that holds begunAt, which may be long before now, as with a report that waited in a queue.
 */
function report(taskId: string, workMinutes: number, begunAt = now): void {
  backend.change((db) => {
    const context = { db, now, worker: db.get('workers', workerId)! } as Parameters<typeof takeWorkerStep>[0];
    takeWorkerStep(context, { taskId, step: 'started' }, 'online');
    const completion = { workMinutes, evidenceIds: [], occurredAt: begunAt };
    takeWorkerStep(context, { taskId, step: 'completion_submitted', ...completion }, 'queued');
  });
}

test('a report is proposed the hours of its own shift, also by night, and what was reported of another one stays', () => {
  const [wall, roof] = [newTask(), newTask()];
  // Monday 22:00 to 01:00 is three hours. The visit opened at 02:00 has run three more by 05:00,
  // and all 360 minutes belong to Monday's shift.
  work(22, 25);
  work(26);
  now = at(29);
  expect(hours(wall)).toEqual({ pontajMinutes: 360, confirmedMinutes: undefined, proposedMinutes: 360 });

  // Before midnight he had reported two hours for another task.
  report(roof, 120, at(23));
  // The 120 minutes reported for the roof are taken off: 360 - 120 = 240.
  expect(hours(wall)).toMatchObject({ pontajMinutes: 360, proposedMinutes: 240 });

  // The next night; the report of the last one arrives only now.
  backend.change((db) => {
    // The visit open since 02:00 is ended at 06:00 before the next night's visit begins.
    const [entry] = db.all('timeEntries', (one) => one.workerId === workerId && one.checkIn === at(26));
    closeEntry(db, entry!, { at: at(30), operationId: 'out-30' });
  });
  work(46);
  now = at(49);
  // Hour 29.5 is 05:30 on Tuesday, still Monday's shift. The 300 minutes therefore neither reduce
  // the roof's 180 nor count as confirmed for the wall in the new night.
  report(wall, 300, at(29.5));
  expect([hours(roof), hours(wall)]).toMatchObject([
    { pontajMinutes: 180, proposedMinutes: 180 },
    { pontajMinutes: 180, confirmedMinutes: undefined, proposedMinutes: 180 },
  ]);

  // Sent back, and done in this night.
  backend.change((db) => changeTask({ db, now }, db.get('tasks', wall)!, { completionState: 'rework_requested' }));
  // The second report falls in Tuesday's shift and gets a key of its own, so the earlier 300
  // minutes are not overwritten.
  report(wall, 30);
  expect(hours(wall)).toMatchObject({ confirmedMinutes: 30 });
  const [told] = backend.controls.listTasks({ workerId }).filter(({ _id }) => _id === wall);
  expect(told!.reportedMinutes).toEqual({ '2026-06-15': 300, '2026-06-16': 30 });
});

test('its minutes are those that home tells, whatever the seconds were', () => {
  const [door, evening] = [newTask(), 5 * 24 + 20];
  const second = 1 / 3600;
  // This visit lasts 60 minutes 40 seconds and the next one 30 minutes 50 seconds by now. Added
  // with their seconds they would round to 92, but 60 + 30 = 90 is expected.
  work(evening + 10 * second, evening + 1 + 50 * second);
  work(evening + 1.5);
  now = at(evening + 2 + 50 * second);
  expect(hours(door)).toMatchObject({ pontajMinutes: 90, proposedMinutes: 90 });
});

test('whoever came in the afternoon and works past midnight is proposed the hours of all of it', () => {
  const [door, window] = [newTask(), newTask()];
  work(7 * 24 + 15);
  // From 15:00 to 01:00 is ten hours, or 600 minutes, though midnight lies between.
  now = at(7 * 24 + 25);
  expect(hours(door)).toMatchObject({ pontajMinutes: 600, proposedMinutes: 600 });
  report(door, 240);
  // The door keeps its own 240 as confirmed, and the window is offered the remaining 600 - 240 =
  // 360.
  expect([hours(door), hours(window)]).toMatchObject([{ confirmedMinutes: 240 }, { proposedMinutes: 360 }]);
});

test('whoever forgot to leave is proposed nothing of that night, whether his phone has given him up or he has pressed in the morning', () => {
  const door = newTask();
  const evening = 14 * 24 + 19;
  work(evening);
  const tell = (told: Partial<TimeEntry>) =>
    backend.change((db) => {
      // The entry is found by its check-in, so both calls of tell patch the same visit, the second
      // on top of the first.
      const entry = db.first('timeEntries', ({ checkIn }) => checkIn === at(evening))!;
      db.patch('timeEntries', entry._id, told);
    });
  now = at(evening + 17);
  tell({ operationalState: 'interrupted', interruptedAt: at(evening + 16) });
  expect(hours(door)).toMatchObject({ pontajMinutes: 0, proposedMinutes: 0 });
  // He pressed 15 hours after coming but was last seen after two, and the entry is blocked for
  // review. Its end counts as unknown, so not even the two hours are proposed.
  const pressed = { checkOut: at(evening + 15), lastSeenAt: at(evening + 2), payrollStatus: 'blocked_review' } as const;
  tell({ operationalState: 'closed', ...pressed });
  expect(hours(door)).toMatchObject({ pontajMinutes: 0, proposedMinutes: 0 });
});
