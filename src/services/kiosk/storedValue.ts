import { keyValue } from '#platform/keyValue';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';

/** Lives in memory and is stored whole under one key, but never over something that could not be read. */
export class StoredValue<Value> {
  value: Value;

  private isRead = false;
  private readonly inTurn = createChain();

  /** `revive` makes the empty value of whatever is absent or damaged. */
  constructor(
    private readonly key: string,
    private readonly revive: (stored: unknown) => Value,
  ) {
    this.value = revive(undefined);
  }

  /** Reads until it has succeeded once. Rejects when the store does. */
  load(): Promise<void> {
    return this.inTurn(async () => {
      if (this.isRead) return;
      const text = await keyValue.getItem(this.key);
      this.value = this.revive(attempt<unknown>(() => JSON.parse(text ?? 'null')));
      this.isRead = true;
    });
  }

  /** Answers whether it is stored. */
  save(): Promise<boolean> {
    return this.inTurn(async () => {
      if (!this.isRead) return false;
      await keyValue.setItem(this.key, JSON.stringify(this.value instanceof Map ? [...this.value] : this.value));
      return true;
    }).catch(() => false);
  }

  /** Rejects, and changes nothing, when the store does. */
  clear(): Promise<void> {
    return this.inTurn(async () => {
      await keyValue.removeItem(this.key);
      this.value = this.revive(undefined);
      this.isRead = true;
    });
  }
}

/** Stored as pairs of key and record, in their order. `resume` says what a start makes of a record, if anything. */
export function storedTable<Row>(key: string, resume: (row: Row) => Row | undefined = (row) => row) {
  const isPair = (pair: unknown): pair is [string, Row] =>
    Array.isArray(pair) && typeof pair[0] === 'string' && isRecord(pair[1]);
  return new StoredValue(key, (stored) => {
    const rows = new Map<string, Row>();
    for (const [name, row] of Array.isArray(stored) ? stored.filter(isPair) : []) {
      const resumed = resume(row);
      if (resumed) rows.set(name, resumed);
    }
    return rows;
  });
}
