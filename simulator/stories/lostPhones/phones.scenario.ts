/*
 * Plays the two halves of replacing a lost phone. The first lives a story up to a given step and
 * copies everything; the worker and the held time it answers are what the second starts from. That
 * one opens the same backend folder, signs the same worker in, has the copy approved and restored,
 * and then synchronises until nothing is unsent or the passes run out.
 */
import { DEMONSTRATION } from '../../backend/demonstration/ids';
import { holdTime } from '../../testing/heldTime';
import { goOn, MONDAY_MORNING } from '../disorder/life.scenario';
import type { Worker } from '../disorder/story';

/**
 * With the half hour after each pass, sending gets at most five hours of held time.
 */
const MOST_PASSES = 10;
const HALF_AN_HOUR = 1_800_000;

/** The old phone lives through the first steps of a story, with copies made all the while and a last one in the end. */
export async function liveAndCopy(number: number, steps: number) {
  const { life, time, progress, play } = await goOn(number, false);
  process.env.EXPO_PUBLIC_PRODUCTION_CONVEX_URL = process.env.EXPO_PUBLIC_CONVEX_URL;
  await play(steps);
  await life.copyEverything();
  return { worker: progress.worker, visits: progress.visits, now: time.now() };
}

/** A new phone beside the same server takes the copy over. Answers what the office has in the end. */
export async function restore(backendFolder: string, worker: Worker, now: number) {
  for (const way of ['error', 'warn', 'info', 'log'] as const) console[way] = () => undefined;
  const time = holdTime(now);
  const { createBackend } = await import('../../backend');
  const { controls, address } = await createBackend({ folder: backendFolder, clock: time });
  controls.liftFault();
  // Both addresses are set before the phone, application and restore modules are imported, so that
  // one which reads them while loading finds this server.
  process.env.EXPO_PUBLIC_CONVEX_URL = address;
  process.env.EXPO_PUBLIC_PRODUCTION_CONVEX_URL = address;
  const { phone } = await import('../../testing/phone');
  phone.attendanceCore.setInstalled(true);
  phone.network.connect();
  const { startApplication } = await import('../disorder/application');
  const application = await time.until(startApplication('commanded'));
  const workerId = DEMONSTRATION.workers[worker];
  await time.until(application.signIn(controls.createSignInLink({ workerId })));

  const { attendanceRestoreService } = await import('@/services/restore/client');
  const { attendanceRestoreForeground } = await import('@/services/restore/runner');
  const { candidates } = await time.until(attendanceRestoreService.list(null));
  const { restoreId } = await time.until(attendanceRestoreService.request(candidates[0]!));
  // The approval comes before the receipt is read, and the run below relies on a receipt being
  // there.
  controls.decideRestore({ restoreId, outcome: 'approved' });
  const { receipt } = await time.until(attendanceRestoreService.read());
  const watch = { isForeground: () => true, onProgress: () => undefined };
  const restored = await time.until(attendanceRestoreForeground.run(receipt!, 'restore', watch));

  // Entries still unsent after the last pass raise no error here: they are answered with the rest.
  for (let passes = 0; passes < MOST_PASSES && (await application.unsent()).length > 0; passes += 1) {
    await time.until(application.synchronise('forceSync'));
    await time.pass(HALF_AN_HOUR);
  }
  // A visit checked in at exactly Monday morning is kept, an earlier one is left out.
  const onServer = controls.listEntries({ workerId }).filter(({ checkIn }) => checkIn >= MONDAY_MORNING);
  return { restored, onServer, unsent: await application.unsent(), reviews: controls.listReviews() };
}
