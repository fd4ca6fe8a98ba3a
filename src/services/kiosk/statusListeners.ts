/** Those who follow a status. One that throws keeps nobody else from hearing. */
export class StatusListeners<Status> {
  private readonly listeners = new Set<(status: Status) => void>();

  constructor(
    private readonly tag: string,
    private readonly read: () => Status,
  ) {}

  /** Calls the listener at once, and answers the function that removes it. */
  readonly subscribe = (listener: (status: Status) => void): (() => void) => {
    this.tell(listener);
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  notify(): void {
    for (const listener of [...this.listeners]) this.tell(listener);
  }

  private tell(listener: (status: Status) => void): void {
    try {
      listener(this.read());
    } catch (error) {
      console.error(`[${this.tag}] Status listener failed:`, error);
    }
  }
}
