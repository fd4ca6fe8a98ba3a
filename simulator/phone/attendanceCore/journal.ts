import { appendFileSync, mkdirSync, readFileSync, truncateSync } from 'node:fs';
import { dirname } from 'node:path';
import { writeFileAtomically } from '@/platform/node/atomicWrite';

/** A value under its collection and key; a change without a value removes it. */
type Change = [collection: string, key: string, value?: unknown];

const LINES_BEFORE_REWRITE = 5_000;

export interface Collection<Value> {
  get(key: string): Value | undefined;
  /** In the order in which the keys were first set. */
  all(): Value[];
  set(key: string, value: Value): void;
  delete(key: string): void;
}

export interface Cell<Value> {
  get(): Value;
  set(value: Value): void;
  change(fields: Partial<Value>): void;
}

/**
 * What the core keeps, in one file that only grows: a line is one step, whole or not at all.
 * A process killed in the middle of a line leaves the state before it.
 */
export class Journal {
  private readonly held = new Map<string, Map<string, unknown>>();
  private lines = 0;
  private step: { changes: Change[]; undo: Change[] } | null = null;

  constructor(private readonly path: string) {
    mkdirSync(dirname(path), { recursive: true });
    this.replay();
  }

  /** All changes made inside are kept together; a failure inside leaves nothing of them. */
  atomically<T>(makeChanges: () => T): T {
    if (this.step) return makeChanges();
    const step = { changes: [] as Change[], undo: [] as Change[] };
    this.step = step;
    try {
      const answer = makeChanges();
      this.append(step.changes);
      return answer;
    } catch (error) {
      for (const change of step.undo.reverse()) this.apply(change);
      throw error;
    } finally {
      this.step = null;
    }
  }

  collection<Value>(name: string): Collection<Value> {
    const values = this.valuesOf(name) as Map<string, Value>;
    return {
      get: (key) => values.get(key),
      all: () => [...values.values()],
      set: (key, value) => this.change([name, key, value]),
      delete: (key) => {
        if (values.has(key)) this.change([name, key]);
      },
    };
  }

  cell<Value>(name: string, initial: Value): Cell<Value> {
    const cells = this.collection<Value>('cells');
    const get = () => cells.get(name) ?? initial;
    return {
      get,
      set: (value) => cells.set(name, value),
      change: (fields) => cells.set(name, { ...get(), ...fields }),
    };
  }

  private change(change: Change): void {
    this.atomically(() => {
      const [collection, key] = change;
      const values = this.valuesOf(collection);
      this.step!.undo.push(values.has(key) ? [collection, key, values.get(key)] : [collection, key]);
      this.step!.changes.push(change);
      this.apply(change);
    });
  }

  private apply(change: Change): void {
    const [collection, key, value] = change;
    if (change.length === 2) this.valuesOf(collection).delete(key);
    else this.valuesOf(collection).set(key, value);
  }

  private valuesOf(collection: string): Map<string, unknown> {
    const values = this.held.get(collection) ?? new Map<string, unknown>();
    this.held.set(collection, values);
    return values;
  }

  private append(changes: Change[]): void {
    if (changes.length === 0) return;
    this.lines += 1;
    if (this.lines > LINES_BEFORE_REWRITE) this.rewrite();
    else appendFileSync(this.path, `${JSON.stringify(changes)}\n`);
  }

  private rewrite(): void {
    const all: Change[] = [...this.held].flatMap(([collection, values]) =>
      [...values].map(([key, value]): Change => [collection, key, value]),
    );
    writeFileAtomically(this.path, `${JSON.stringify(all)}\n`);
    this.lines = 1;
  }

  private replay(): void {
    let text = '';
    try {
      text = readFileSync(this.path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
    const end = text.lastIndexOf('\n') + 1;
    // What follows the last line end was never finished; the next line must not be glued to it.
    if (end < text.length) truncateSync(this.path, Buffer.byteLength(text.slice(0, end)));
    for (const line of text.slice(0, end).split('\n')) {
      if (line === '') continue;
      for (const change of JSON.parse(line) as Change[]) this.apply(change);
      this.lines += 1;
    }
  }
}
