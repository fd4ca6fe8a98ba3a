/*
 * Holds one value in memory and writes all of it to a JSON file at each change.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { writeFileAtomically } from '@/platform/node/atomicWrite';

/** A part of the phone's own state, on disk at every change. */
export class Kept<Value> {
  private held: Value;

  constructor(
    private readonly path: string,
    initial: Value,
  ) {
    this.held = initial;
    try {
      this.held = JSON.parse(readFileSync(path, 'utf8')) as Value;
    } catch (error) {
      // Only a missing file leaves the initial value; broken JSON throws.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }

  get value(): Value {
    return this.held;
  }

  set(next: Value): void {
    this.held = next;
    mkdirSync(dirname(this.path), { recursive: true });
    writeFileAtomically(this.path, JSON.stringify(next));
  }

  change(fields: Partial<Value>): void {
    // The merge is shallow: a nested object is replaced whole.
    this.set({ ...this.held, ...fields });
  }
}
