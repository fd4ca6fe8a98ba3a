import { registerTaskAsync } from 'expo-notifications';
import { defineTask } from 'expo-task-manager';
import { AppRegistry } from 'react-native';
import type { BackgroundTasksPort } from './backgroundTasks.types';

export type * from './backgroundTasks.types';

export const backgroundTasks: BackgroundTasksPort = {
  register(name, task) {
    AppRegistry.registerHeadlessTask(name, () => async (data) => {
      await task(data ?? {});
    });
  },
  async registerForPush(name, task) {
    defineTask<Record<string, unknown>>(name, ({ data }) => task(data ?? {}));
    await registerTaskAsync(name);
  },
};
