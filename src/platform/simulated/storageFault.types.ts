export type FaultyStore = 'keyValue' | 'secureStore' | 'files' | 'databases';

/** A fault of the phone's storage, for tests and demonstrations. */
export interface StorageFault {
  store: FaultyStore;
  /** Android opens its key-value store at the first use in a process. */
  operation: 'open' | 'read' | 'write';
  /** Part of the key, the path or the statement; everything when absent. */
  matching?: string;
  /** How many fitting operations still pass. */
  after?: number;
  /** How many fail then; all when absent. */
  times?: number;
  /** "die" kills the application's process on the spot, as a phone does that needs the memory. */
  effect: 'hang' | 'fail' | 'full' | 'die';
  /** What a failure says, in place of the store's usual words. */
  message?: string;
}
