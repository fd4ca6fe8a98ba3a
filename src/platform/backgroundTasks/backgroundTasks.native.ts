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
    // The package has this one run beside each push, and ends it with the push: without it React Native stops all timers. Its
    // own, which is registered when the package is first used, is over at once.
    AppRegistry.registerHeadlessTask('expo-task-manager', () => () => new Promise(() => undefined));
    await registerTaskAsync(name);
  },
};
