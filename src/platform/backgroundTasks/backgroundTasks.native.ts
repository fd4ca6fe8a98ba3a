import { registerTaskAsync } from 'expo-notifications';
import { defineTask } from 'expo-task-manager';
import { AppRegistry } from 'react-native';
import type { BackgroundTasksPort } from './backgroundTasks.types';
import { endingTask } from './endingTask';

export type * from './backgroundTasks.types';

export const backgroundTasks: BackgroundTasksPort = {
  register(name, task) {
    const run = endingTask(name, task);
    AppRegistry.registerHeadlessTask(name, () => async (data) => {
      await run(data ?? {});
    });
  },
  async registerForPush(name, task) {
    defineTask<Record<string, unknown>>(name, ({ data }) => task(data ?? {}));
    await registerTaskAsync(name);
  },
};
