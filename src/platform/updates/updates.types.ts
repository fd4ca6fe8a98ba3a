/** Over-the-air updates. All of it may fail; nothing happens where updates are off. */
export interface UpdatesPort {
  isEnabled(): boolean;
  check(): Promise<{ isAvailable: boolean }>;
  fetch(): Promise<{ isNew: boolean }>;
  /** Starts the application anew. */
  reload(): Promise<void>;
}
