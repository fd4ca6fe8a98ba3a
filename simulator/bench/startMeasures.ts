/*
 * Counts what the application's bundle does from its start to the home screen, in modules, native
 * calls and function calls, and sets the counts beside fixed earlier ones. measureStart first
 * brings a phone to the home screen with a signed-in worker, then kills the application and opens
 * it again. Function calls are counted over that second start alone.
 */
import { Session } from 'node:inspector/promises';
import { BUNDLE_FILE } from '../phoneBundle/engine';
import { DEMONSTRATION, PhoneWithBundle } from '../phoneBundle/phone';
import type { Measure } from './compare';

/** The phone's engine is not at hand. It compiles nothing to speed itself up, so it takes as long as it has much to do. */
const COUNTS = [
  { name: 'From the start until the screens are registered: modules', before: 544, goal: 0.57 },
  { name: 'From the start until the screens are registered: native calls', before: 105, goal: 0.35 },
  { name: 'From the start to the home screen: modules', before: 1840, goal: 0.96 },
  { name: 'From the start to the home screen: native calls', before: 1576, goal: 0.67 },
  { name: 'From the start to the home screen: function calls', before: 861_000, goal: 0.5 },
];

async function countFunctionCalls(run: () => Promise<void>): Promise<number> {
  const inspector = new Session();
  inspector.connect();
  await inspector.post('Profiler.enable');
  // callCount asks for real numbers instead of a mere yes or no for each function. The counters
  // start from zero here, so what ran earlier is left out.
  await inspector.post('Profiler.startPreciseCoverage', { callCount: true });
  await run();
  const { result } = await inspector.post('Profiler.takePreciseCoverage');
  inspector.disconnect();
  // Keeps the functions of the bundle and drops those of the simulator and of Node. A function's
  // first range spans all of it, so the count of that range is the number of its calls.
  return result
    .filter(({ url }) => url === BUNDLE_FILE)
    .flatMap(({ functions }) => functions)
    .reduce((sum, { ranges }) => sum + ranges[0]!.count, 0);
}

/** The application's own bundle, started by a worker who is signed in. */
export async function measureStart(): Promise<Measure[]> {
  const phone = await PhoneWithBundle.switchOn();
  const untilHome = () =>
    phone.until(() => {
      if (!phone.screen.has('home-ready-anchor')) throw new Error('The home screen is not there yet');
    });
  phone.allowEverything();
  await phone.signIn(DEMONSTRATION.workers.ion);
  await phone.consent();
  await untilHome();
  // The sign-in and the consent have to outlast this, as the second start must reach the home
  // screen without repeating them.
  await phone.control.application.kill();

  const functionCalls = await countFunctionCalls(async () => {
    await phone.open();
    await untilHome();
  });
  const { untilRegistered, total } = phone.effort;
  await phone.switchOff();
  // Matched to COUNTS by position: two values until registration, two in total, then the function
  // calls. Object.values follows the order in which the keys were added, so modules must come
  // before native calls in both.
  const counts = [...Object.values(untilRegistered), ...Object.values(total), functionCalls];
  return COUNTS.map(({ name, before, goal }, index) => ({
    name,
    referenceName: 'in December 2026',
    measured: counts[index]!,
    reference: before,
    unit: '',
    goal,
  }));
}
