/*
 * Decides for each storage operation whether it passes, fails, hangs or ends the process. The
 * stores ask before they touch the disk, and the answer follows from the planned faults and from
 * how many fitting operations each has seen. A new plan replaces the old one and starts its counts
 * again.
 */
import type { FaultyStore, StorageFault } from '../simulated/storageFault.types';

const FULL: Record<FaultyStore, string> = {
  keyValue: 'database or disk is full (code 13 SQLITE_FULL)',
  secureStore: 'ENOSPC: no space left on device',
  files: 'ENOSPC: no space left on device',
  databases: 'SQLITE_FULL: database or disk is full',
};
const FAILED: Record<FaultyStore, string> = {
  keyValue: 'disk I/O error (code 10 SQLITE_IOERR)',
  secureStore: 'The keystore does not answer',
  files: 'EIO: i/o error',
  databases: 'SQLITE_IOERR: disk I/O error',
};

/** The faults that a test or a demonstration has put into the phone's storage. */
export class StorageFaults {
  private planned: { fault: StorageFault; seen: number }[] = [];

  constructor(private readonly die: () => void) {}

  set(faults: readonly StorageFault[]): void {
    this.planned = faults.map((fault) => ({ fault, seen: 0 }));
  }

  /** Null lets the operation pass, on the caller's own turn. */
  strike(store: FaultyStore, operation: StorageFault['operation'], subject: string): Promise<never> | null {
    // The first fault that is due wins, and those behind it do not count this operation.
    for (const plan of this.planned) {
      const { fault } = plan;
      const fits = fault.store === store && fault.operation === operation && subject.includes(fault.matching ?? '');
      if (!fits) continue;
      plan.seen += 1;
      // With after 2 and times 1, the third fitting operation fails and the fourth passes; without
      // times, every one from the third on fails.
      const first = (fault.after ?? 0) + 1;
      if (plan.seen < first || plan.seen >= first + (fault.times ?? Number.POSITIVE_INFINITY)) continue;
      if (fault.effect === 'die') this.die();
      // The promise never settles, so the caller does not reach the disk even if die returns.
      if (fault.effect === 'die' || fault.effect === 'hang') return new Promise(() => undefined);
      return Promise.reject(new Error(fault.message ?? (fault.effect === 'full' ? FULL : FAILED)[store]));
    }
    return null;
  }
}

/** Faults of the storage that this process uses directly. */
export const ownStorageFaults = new StorageFaults(() => process.kill(process.pid, 'SIGKILL'));
