/*
 * Holds the count in memory and writes changes to storage under the worker's key; a failed write
 * is ignored and the memory goes on counting.
 */
import { keyValue } from '#platform/keyValue';
import { getScopedPontajStorageKey } from './storedValue';

const BASE = '@geofence_consecutive_outside';

/** Counts the readings outside every site since the last one inside, across departures and restarts. */
export class OutsideReadings {
  private count = 0;

  async restore(workerId: string): Promise<void> {
    const text = await keyValue.getItem(getScopedPontajStorageKey(BASE, workerId)).catch(() => null);
    // Text that is no number gives NaN, which `|| 0` turns into 0, and '-3' becomes 0 too.
    if (text !== null) this.count = Math.max(0, Number.parseInt(text, 10)) || 0;
  }

  /**
   * Clears the memory alone; the stored count stays for a later `restore`.
   */
  forget(): void {
    this.count = 0;
  }

  add(workerId: string | null): number {
    return this.store(this.count + 1, workerId);
  }

  reset(workerId: string | null): void {
    if (this.count > 0) this.store(0, workerId);
  }

  private store(count: number, workerId: string | null): number {
    this.count = count;
    keyValue.setItem(getScopedPontajStorageKey(BASE, workerId), String(count)).catch(() => undefined);
    return count;
  }
}
