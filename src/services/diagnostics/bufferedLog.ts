import { createChain } from '@/utils/async';
import { type TimerHandle, timers } from '@/utils/time';
import { appendChunkFile, LOG_BOUNDS, pruneChunkDirectory } from './files';

interface LogPlace {
  /** Null where the phone has no folder for documents: nothing is kept then. */
  directory(): string | null;
  prefix: string;
  /** How long it has to be quiet before the records are written. */
  delayMs: number;
}

/** A log of records that gather in memory, so that adding one costs no file access, and are written in batches. */
export class BufferedLog<T extends object> {
  private waiting: T[] = [];
  private timer: TimerHandle | null = null;
  private readonly inTurn = createChain();

  constructor(private readonly place: LogPlace) {}

  /** What no write has taken yet, oldest first. */
  get pending(): readonly T[] {
    return this.waiting;
  }

  add(record: T): void {
    this.waiting.push(record);
    if (this.waiting.length > LOG_BOUNDS.maxLines) this.waiting.shift();
    timers.clearTimeout(this.timer);
    this.timer = timers.setTimeout(() => void this.flush(), this.place.delayMs);
  }

  /** Answers when this batch and all earlier ones are settled, and whether this one was kept. Never rejects. */
  flush(): Promise<boolean> {
    timers.clearTimeout(this.timer);
    this.timer = null;
    const batch = this.waiting;
    this.waiting = [];
    return this.inTurn(() => this.write(batch)).then(
      () => true,
      () => false,
    );
  }

  private async write(batch: readonly T[]): Promise<void> {
    const directory = this.place.directory();
    if (!directory || batch.length === 0) return;
    await appendChunkFile(
      directory,
      this.place.prefix,
      batch.map((record) => JSON.stringify(record)),
    );
    await pruneChunkDirectory(directory, LOG_BOUNDS);
  }
}
