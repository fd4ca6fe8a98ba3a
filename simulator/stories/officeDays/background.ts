import { attendanceCore } from '#platform/attendanceCore';
import { type BackgroundTask, backgroundTasks } from '#platform/backgroundTasks';
import { clock, type TimerHandle } from '#platform/clock';
import { phoneLink } from '@/platform/node/phoneLink';
import { createTimers } from '../../phoneBundle/native/timers';
import { phone } from '../../testing/phone';

/** The phone lies still for most of a day, and Android then puts off what only comes round again. */
const REST_MS = 3 * 3_600_000;

/** To be called before anything else of the application is loaded: its modules keep the timers that they find. */
export async function beginWithRestingTimers(): Promise<void> {
  letTimersRest();
  await import('@/startup/entry');
}

/** From now on the application's timers rest while it is in the background and none of its tasks runs, as on Android. */
function letTimersRest(): void {
  let running = 0;
  let lastRun = 0;
  const timers = createTimers({ ...clock }, () => running > 0 || phone.application.state() === 'active');
  const during =
    (task: BackgroundTask): BackgroundTask =>
    async (data) => {
      const isPutOff = data.reason === 'periodic' && phone.time.now() < lastRun + REST_MS;
      if (isPutOff) {
        const report = { workId: String(data.workId), status: 'success', errorMessage: null } as const;
        await attendanceCore.module()?.completeBackgroundSyncRun(report);
        return undefined;
      }
      lastRun = phone.time.now();
      running += 1;
      timers.resume();
      try {
        return await task(data);
      } finally {
        running -= 1;
      }
    };
  phoneLink().onState('appState', (state) => state === 'active' && timers.resume());

  const handleOf = (id: number): TimerHandle => ({ id });
  const clear = (handle: TimerHandle | null | undefined) => handle && timers.clear((handle as { id: number }).id);
  Object.assign(clock, {
    setTimeout: (run: () => void, delayMs: number) => handleOf(timers.setTimeout(run, delayMs)),
    setInterval: (run: () => void, everyMs: number) => handleOf(timers.setInterval(run, everyMs)),
    clearTimeout: clear,
    clearInterval: clear,
  });
  const { register, registerForPush } = backgroundTasks;
  Object.assign(backgroundTasks, {
    register: (name: string, task: BackgroundTask) => register(name, during(task)),
    registerForPush: (name: string, task: BackgroundTask) => registerForPush(name, during(task)),
  });
}
