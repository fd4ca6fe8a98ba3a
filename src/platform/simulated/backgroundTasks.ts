import type { BackgroundTask, BackgroundTasksPort } from '../backgroundTasks.types';
import type { PhoneLink } from './phoneLink';

export function simulatedBackgroundTasks(link: () => PhoneLink): BackgroundTasksPort {
  const tasks = new Map<string, BackgroundTask>();
  const waiting = new Map<string, (() => void)[]>();
  let listening = false;

  const register = (name: string, task: BackgroundTask) => {
    tasks.set(name, task);
    for (const go of waiting.get(name) ?? []) go();
    waiting.delete(name);
    if (listening) return;
    listening = true;
    link().answer('runTask', async ({ name: wanted, data }) => {
      if (!tasks.has(wanted)) {
        // The wake may have started the application, which is still registering its tasks.
        await new Promise<void>((go) => waiting.set(wanted, [...(waiting.get(wanted) ?? []), go]));
      }
      return (await tasks.get(wanted)!(data)) ?? null;
    });
  };

  return {
    register,
    async registerForPush(name, task) {
      register(name, task);
      await link().services.application.registerPushTask(name);
    },
  };
}
