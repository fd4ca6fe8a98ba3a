/*
 * Keeps rows until the application has uploaded them, in a map for reading and in one JSON file
 * each so that they survive a restart. Opening the outbox loads the files; after that each change
 * goes to both places. Every listing starts from one sweep that drops expired rows and sorts the
 * rest by age, and then narrows that down by kind, failure, retry time or owner.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type {
  ActivityPendingPage,
  ActivitySyncAck,
  NativeActivityPageEntry,
  NativeActivityPendingRow,
} from '@/platform/activityRecognitionCore/activityRecognitionCore.types';
import { writeFileAtomically } from '@/platform/node/atomicWrite';

export type RowKind = 'snapshot' | 'segment';

interface Stored {
  kind: RowKind;
  row: NativeActivityPendingRow;
  isFailed?: boolean;
  /**
   * Until this time the row is held back from due, and a page shows only its position.
   */
  nextRetryAt?: number;
}

type Position = NonNullable<ActivityPendingPage['after']>;

/**
 * Orders by creation time and then by id. Without the id, rows of the same millisecond would have
 * no fixed order, and a page that starts after one of them could repeat or miss the others.
 */
const isAfter = (one: Position, other: Position) =>
  one.createdAt === other.createdAt ? one.outboxId > other.outboxId : one.createdAt > other.createdAt;

/** What waits for the application to upload it, one file a row. */
export function openOutbox(folder: string, now: () => number) {
  mkdirSync(folder, { recursive: true });
  const pathOf = (outboxId: string) => join(folder, `${outboxId}.json`);
  const stored = readdirSync(folder)
    .filter((name) => name.endsWith('.json'))
    .map((name) => JSON.parse(readFileSync(join(folder, name), 'utf8')) as Stored);
  // The id in the row is the key, and it also names the file, so the two have to agree for a later
  // removal to find its file.
  const rows = new Map(stored.map((one) => [one.row.outboxId, one]));

  const put = (one: Stored) => {
    // The file comes first: if writing fails, the map still matches the disk.
    writeFileAtomically(pathOf(one.row.outboxId), JSON.stringify(one));
    rows.set(one.row.outboxId, one);
  };
  const remove = (outboxId: string) => {
    // An unknown id is ignored, and no file is looked for.
    if (rows.delete(outboxId)) rmSync(pathOf(outboxId));
  };
  const all = () => {
    // Expired rows go whether they wait or have failed; one without an expiry stays until it is
    // acknowledged as done. A Map allows removal while it is being walked.
    for (const { row } of rows.values()) if ((row.rawExpiresAtUtc ?? Infinity) <= now()) remove(row.outboxId);
    return [...rows.values()].sort((one, other) => (isAfter(one.row, other.row) ? 1 : -1));
  };
  const waiting = (kind: RowKind) => all().filter((one) => one.kind === kind && !one.isFailed);
  const isDue = ({ nextRetryAt = 0 }: Stored) => nextRetryAt <= now();
  const rowsOf = (list: Stored[]) => list.map(({ row }) => row);

  return {
    add: (kind: RowKind, row: Omit<NativeActivityPendingRow, 'outboxId'>) =>
      put({ kind, row: { ...row, outboxId: `${kind}_${randomUUID()}`, updatedAt: row.createdAt, retryCount: 0 } }),
    waiting: (kind: RowKind) => rowsOf(waiting(kind)),
    failed: () => rowsOf(all().filter((one) => one.isFailed)),
    // The limit counts due rows only, so a row that waits for its retry does not take up a place.
    due: (kind: RowKind, limit: number) => rowsOf(waiting(kind).filter(isDue).slice(0, limit)),
    // Here a row that is not yet due does count towards the limit. With limit 2, a first row that
    // retries later and a second that is due, the page holds a mere position and then a full row,
    // so the reader can continue after either.
    page: (kind: RowKind, limit: number, { companyId, workerId, after }: ActivityPendingPage) =>
      waiting(kind)
        .filter(({ row }) => row.companyId === companyId && row.workerId === workerId)
        .filter(({ row }) => !after || isAfter(row, after))
        .slice(0, limit)
        .map((one): NativeActivityPageEntry => {
          const { outboxId, createdAt } = one.row;
          return isDue(one) ? one.row : { outboxId, createdAt, scanSkipOnly: true };
        }),
    /** False for a row that it does not hold. */
    acknowledge({ outboxId, status, nextRetryAt }: ActivitySyncAck): boolean {
      const one = rows.get(outboxId);
      if (!one) return false;
      // The creation time stays as it was, so a retried row keeps its place in the order.
      const row = { ...one.row, updatedAt: now(), retryCount: (one.row.retryCount ?? 0) + 1 };
      // A row that is not done is written again. A failed one no longer counts as waiting, and one
      // without a new retry time is due at once.
      if (status === 'done') remove(outboxId);
      else put({ kind: one.kind, row, isFailed: status === 'failed', nextRetryAt });
      return true;
    },
  };
}
