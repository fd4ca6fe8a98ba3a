import type { BackgroundTask } from './backgroundTasks.types';

/** React Native does not tell Android of the end of a task that failed, and so the phone would be kept awake for it. */
export const endingTask =
  (name: string, task: BackgroundTask): BackgroundTask =>
  async (data) => {
    try {
      return await task(data);
    } catch (error) {
      console.error(`[BackgroundTasks] "${name}" failed:`, error);
      return null;
    }
  };
