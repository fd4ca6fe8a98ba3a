/** Lines that survive the death of the process at once, kept a run at a time. */
export interface StartupTrail {
  /** Synchronous and cheap; never throws. */
  append(line: string): void;
  /** The runs before this one, oldest first, a few at the most; each a list of lines. */
  previousRuns(): string[][];
  /** Begins a new run and forgets the oldest beyond the kept ones. */
  beginRun(): void;
}
