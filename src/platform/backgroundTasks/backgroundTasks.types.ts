export type BackgroundTask = (data: Record<string, unknown>) => Promise<unknown>;

export interface BackgroundTasksPort {
  /** Work that the phone's native side starts by name, also when no screen is open. A failure only ends it. */
  register(name: string, task: BackgroundTask): void;
  /** Work for push messages that arrive while the application is closed. */
  registerForPush(name: string, task: BackgroundTask): Promise<void>;
}
