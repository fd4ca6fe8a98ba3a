import type { BackgroundTask, BackgroundTasksPort } from '../backgroundTasks/backgroundTasks.types';
import { endingTask } from '../backgroundTasks/endingTask';
import type { PhoneLink } from './phoneLink';

export function simulatedBackgroundTasks(link: () => PhoneLink): BackgroundTasksPort {
  const tasks = new Map<string, BackgroundTask>();
  const register = (name: string, task: BackgroundTask) => {
    tasks.set(name, endingTask(name, task));
    link().answer('runTask', async ({ name: wanted, data }) => {
      // Work that came first waits for the first task: those registered right after it must be found, too.
      await null;
      const found = tasks.get(wanted);
      if (!found) throw new Error(`No task registered for key ${wanted}`);
      return (await found(data)) ?? null;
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
