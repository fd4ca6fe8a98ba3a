import { keyValue } from '#platform/keyValue';
import { createChain, singleFlight } from './async';
import { recordsOf } from './plainData';

function parseRecords(text: string | null): object[] {
  try {
    return text ? recordsOf(JSON.parse(text)) : [];
  } catch {
    return [];
  }
}

/**
 * A list that lives in memory and is stored under one key. Storage faults never reach the caller.
 * Records may be added before the stored ones have been read, which then take the older end of the list.
 * A record that changes is replaced by another: all others keep their texts from one write to the next.
 */
export class StoredRecords<T extends object> {
  records: Readonly<T>[] = [];

  private readonly texts = new WeakMap<object, string>();
  private isLoaded = false;
  /** Something was to be written and is not yet. */
  private isOwed = false;
  private waitingWrite: Promise<void> | null = null;
  private readonly inTurn = createChain();
  private readonly key: string;
  private readonly newestFirst: boolean;

  constructor(key: string, { newestFirst = false } = {}) {
    this.key = key;
    this.newestFirst = newestFirst;
  }

  readonly load = singleFlight(async () => {
    if (this.isLoaded) return;
    let stored: string | null;
    try {
      stored = await keyValue.getItem(this.key);
    } catch {
      // A failed read does not mean that nothing is stored: until one succeeds, nothing is written over it.
      return;
    }
    if (this.isLoaded) return;
    const earlier = parseRecords(stored) as T[];
    this.records = this.newestFirst ? [...this.records, ...earlier] : [...earlier, ...this.records];
    this.isLoaded = true;
  });

  async save(): Promise<void> {
    this.isOwed = true;
    if (!this.isLoaded) return;
    // A write that has not begun yet takes this change along.
    this.waitingWrite ??= this.inTurn(async () => {
      this.waitingWrite = null;
      this.isOwed = false;
      try {
        await keyValue.setList(
          this.key,
          this.records.map((record) => this.toText(record)),
        );
      } catch {
        this.isOwed = true;
      }
    });
    await this.waitingWrite;
  }

  /** Its text is wanted anyway, for the next write. */
  readonly copyOf = (record: Readonly<T>): T => JSON.parse(this.toText(record));

  private toText(record: Readonly<T>): string {
    const text = this.texts.get(record) ?? JSON.stringify(record);
    this.texts.set(record, text);
    return text;
  }

  /** Tries once more to write what an earlier save could not. */
  async saveOwed(): Promise<void> {
    if (this.isOwed) await this.save();
  }

  /** Forgets everything; the one operation that reports a storage fault. */
  async clear(): Promise<void> {
    this.records = [];
    this.isLoaded = true;
    await this.inTurn(() => keyValue.removeItem(this.key));
  }
}

/** How many records a reader gets: the default for none or 0, whole, at least 1 and at most the given maximum. */
export function toLimit(limit: number | undefined, whenMissing: number, max: number): number {
  return Math.min(max, Math.max(1, Math.floor(limit || whenMissing)));
}
