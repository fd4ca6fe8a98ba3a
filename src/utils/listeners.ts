/** Those who want to hear of something. One that fails keeps nobody else from hearing of it. */
export class Listeners<Told extends unknown[] = []> {
  private readonly all = new Set<(...told: Told) => unknown>();

  /** Answers its end. */
  readonly add = (listener: (...told: Told) => unknown): (() => void) => {
    this.all.add(listener);
    return () => void this.all.delete(listener);
  };

  readonly tell = (...told: Told): void => {
    // Whoever stops listening at this moment, or begins to, changes nothing for the others.
    for (const listener of [...this.all]) {
      try {
        listener(...told);
      } catch (error) {
        console.warn('A listener failed:', error);
      }
    }
  };

  get isEmpty(): boolean {
    return this.all.size === 0;
  }

  clear(): void {
    this.all.clear();
  }
}
