/*
 * Stores evidence rows in the journal and hands them out oldest first, either as a plain list
 * across workers or as pages for one worker. A reader that resumes a scan gets a checkpoint with
 * its page and gives it back when it acknowledges the rows; this deletes them and moves the stored
 * position on in one step. The forms differ in names and in the shape of their cursors, so one
 * class serves them all, with separate collections of rows and scans for each.
 */
import type {
  NativeQueueAckAnswer,
  NativeQueueCursor,
  NativeQueueCursorArguments,
  NativeQueuePage,
  NativeQueueScanCheckpoint,
} from '@/platform/attendanceCore/attendanceCore.types';
import { captureRawRetention, RAW_RETENTION_MS } from '@/utils/rawRetention';
import { type Owner, ownerKey } from './configuration';
import type { Collection, Journal } from './journal';
import type { TrustedTime } from './trustedTime';

interface Entry {
  id: string;
  at: number;
  companyId: string;
  workerId: string;
  row: Record<string, unknown>;
}

interface Scan {
  revision: number;
  after: NativeQueueCursor | null;
}

const MOST_ENTRIES = 5_000;

/** What tells the three queues apart: how a row names itself and its time, and how its cursors are written. */
export interface QueueForm {
  name: string;
  queueKind?: 'decision_evidence' | 'diagnostics';
  rowId: string;
  rowTime: string;
  cursor(entry: { at: number; id: string }): NativeQueueCursor;
}

export const DECISION_EVIDENCE: QueueForm = {
  name: 'decisionEvidence',
  queueKind: 'decision_evidence',
  rowId: 'evidenceId',
  rowTime: 'createdAt',
  cursor: ({ at, id }) => ({ createdAt: at, rowId: id }),
};

export const DIAGNOSTICS: QueueForm = {
  name: 'diagnostics',
  queueKind: 'diagnostics',
  rowId: 'diagnosticId',
  rowTime: 'createdAt',
  cursor: ({ at, id }) => ({ createdAt: at, rowId: id }),
};

export const LOCATION_PROOFS: QueueForm = {
  name: 'locationProofs',
  rowId: 'sampleId',
  rowTime: 'recordedAt',
  cursor: ({ at, id }) => ({ recordedAt: at, sampleId: id }),
};

/**
 * The key `rowId` tells the two shapes of cursor apart; both come down to the pair that `compare`
 * orders by.
 */
function positionOf(cursor: NativeQueueCursor): { at: number; id: string } {
  return 'rowId' in cursor
    ? { at: cursor.createdAt, id: cursor.rowId }
    : { at: cursor.recordedAt, id: cursor.sampleId };
}

/**
 * Time alone would leave rows of the same millisecond without a fixed order, and a page that ends
 * between them could skip or repeat one. The id breaks the tie: (5, 'a') comes before (5, 'b'),
 * and both come before (6, 'a').
 */
function compare(a: { at: number; id: string }, b: { at: number; id: string }): number {
  return a.at - b.at || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);
}

/** Evidence that waits for its upload, page by page for one worker; a scan goes on where its last commit left it. */
export class EvidenceQueue {
  private readonly entries: Collection<Entry>;
  private readonly scans: Collection<Scan>;

  constructor(
    private readonly form: QueueForm,
    private readonly journal: Journal,
    private readonly time: TrustedTime,
  ) {
    this.entries = journal.collection(`${form.name}Rows`);
    this.scans = journal.collection(`${form.name}Scans`);
  }

  add(id: string, at: number, owner: Owner, fields: Record<string, unknown>): void {
    const { companyId, workerId } = owner;
    const retention = captureRawRetention(this.time.retentionClock(), at);
    // The order of the spreads decides which value stays: `fields` can replace the members above
    // it, and the retention replaces both.
    const row = {
      [this.form.rowId]: id,
      [this.form.rowTime]: at,
      captureOwnerVersion: 1,
      companyId,
      workerId,
      ...fields,
      ...retention,
    };
    this.entries.set(id, { id, at, companyId, workerId, row });
  }

  list(limit: number, asked?: NativeQueueCursorArguments, workerContextEpoch = 1): QueueAnswer {
    if (!asked) {
      return this.entries
        .all()
        .sort(compare)
        .slice(0, limit)
        .map(({ row }) => row);
    }
    // A resumed scan starts from the stored position and takes no notice of `after`.
    const scan = asked.resumeScan ? this.scanOf(asked) : { revision: 0, after: asked.after ?? null };
    const scanned = this.entries
      .all()
      .filter((entry) => ownerKey(entry) === ownerKey(asked))
      .filter((entry) => !scan.after || compare(entry, positionOf(scan.after)) > 0)
      .sort(compare)
      .slice(0, limit);
    const last = scanned.at(-1);
    const nextCursor = last ? this.form.cursor(last) : null;
    // A full page is taken as a sign of more, even where it holds the last row. With 20 rows, a
    // limit of 10 and nothing added, the pages hold 10, 10 and 0. The checkpoint of the empty one
    // carries null, so once it is committed the next scan begins again at the oldest row left.
    const hasMore = scanned.length === limit;
    const { queueKind } = this.form;
    const kind = queueKind ? { queueKind } : {};
    const page: NativeQueuePage = {
      version: 1,
      ...kind,
      rows: scanned.map(({ row }) => row),
      scannedCount: scanned.length,
      hasMore,
      nextCursor,
    };
    if (!asked.resumeScan) return page;
    return {
      ...page,
      scanCheckpoint: {
        version: 1,
        ...kind,
        scope: {
          companyId: asked.companyId,
          workerId: asked.workerId,
          workerContextEpoch,
          sessionGeneration: asked.sessionGeneration ?? null,
        },
        revision: scan.revision,
        beforeCursor: scan.after,
        afterCursor: hasMore ? nextCursor : null,
      },
    };
  }

  countOf(workerId: string): number {
    return this.entries.all().filter((entry) => entry.workerId === workerId).length;
  }

  /** Rows and scan move on together, or neither does. */
  acknowledge(ids: string[], asked?: NativeQueueCursorArguments): NativeQueueAckAnswer {
    const checkpoint = asked?.resumeScan ? asked.scanCheckpoint : null;
    // This comes before anything is deleted: a commit sent twice carries revision 0 where 1 is
    // already stored, and is refused as a whole, rows included.
    if (asked?.resumeScan && !this.isCurrent(checkpoint, asked)) {
      return { acked: 0, requested: ids.length, scanCommitted: false, reason: 'scan_checkpoint_superseded' };
    }
    return this.journal.atomically(() => {
      // Ids that are gone or belong to another worker are passed over without an error, so `acked`
      // can be lower than `requested`.
      const known = ids.filter((id) => {
        const entry = this.entries.get(id);
        return entry && (!asked || ownerKey(entry) === ownerKey(asked));
      });
      for (const id of known) this.entries.delete(id);
      if (asked && checkpoint) {
        this.scans.set(ownerKey(asked), { revision: checkpoint.revision + 1, after: checkpoint.afterCursor });
      }
      return { acked: known.length, requested: ids.length, scanCommitted: true };
    });
  }

  /** Raw evidence older than its retention, and what exceeds the room for it, goes unsent. */
  dropOldRows(): void {
    const now = this.time.now();
    const entries = this.entries.all().sort(compare);
    // The limit holds for the whole queue, not for each worker: of 5,003 entries the three oldest
    // go, whoever they belong to.
    const tooMany = entries.slice(0, Math.max(0, entries.length - MOST_ENTRIES));
    // While the time is unknown no age can be told, so nothing is dropped for being old; the limit
    // on the number still applies.
    const tooOld = now === null ? [] : entries.filter(({ at }) => now - at >= RAW_RETENTION_MS);
    this.journal.atomically(() => {
      for (const { id } of new Set([...tooMany, ...tooOld])) this.entries.delete(id);
    });
  }

  private scanOf(owner: Pick<Owner, 'companyId' | 'workerId'>): Scan {
    return this.scans.get(ownerKey(owner)) ?? { revision: 0, after: null };
  }

  private isCurrent(
    checkpoint: NativeQueueScanCheckpoint | null | undefined,
    asked: NativeQueueCursorArguments,
  ): checkpoint is NativeQueueScanCheckpoint {
    return (
      !!checkpoint &&
      ownerKey(checkpoint.scope) === ownerKey(asked) &&
      checkpoint.revision === this.scanOf(asked).revision
    );
  }
}

export type QueueAnswer = Record<string, unknown>[] | NativeQueuePage;
