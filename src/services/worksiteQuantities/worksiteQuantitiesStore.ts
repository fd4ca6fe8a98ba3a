/*
 * Keeps the quantities that chiefs record in an outbox table, and the last answer about each
 * site's lines in a cache table. A quantity enters as pending; a failed sending leaves it pending
 * with a time for the next attempt, and otherwise it ends as sent or rejected. Sent rows leave by
 * pruning, rejected ones by removal or by a correction that takes their place. Changes run as
 * queued writes, or as an atomic transaction for a correction, while plain reads go straight to
 * the connection. Methods that take a scope see that chief's rows alone; those that record
 * progress go by the operation key.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction, runQueuedWrite } from '@/database/atomicTransaction';
import { findRow, insertRow, updateRow, WRITTEN_AHEAD } from '@/database/sql';
import { worksiteQuantitiesV1SqliteClient } from '@/database/worksiteQuantities/client';
import { inCurrentContainer } from '@/utils/currentContainer';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { MAX_QUANTITY_PHOTOS } from './quantityRules';

/** The site chief whose quantities are meant. */
export interface QuantityScope {
  companyId: string;
  workerId: string;
}

/** What a chief has recorded of one line of a site's estimate. */
export interface QuantityInput {
  projectId: string;
  projectName: string;
  lineCode: string;
  lineLabel: string;
  unitLabel: string;
  /**
   * Saved as a whole number of at least 1, whatever comes in.
   */
  unitMultiplier: number;
  /** The Romanian day on which the work was done. */
  dayKey: string;
  /**
   * Has to be a whole number other than zero; a negative one is accepted.
   */
  quantityDeltaMilli: number;
  /**
   * Trimmed on saving; a blank note becomes null.
   */
  note: string | null;
  /** At most 5 files. */
  photoUris: string[];
}

/** One quantity that this phone keeps. */
export interface QuantityEntry extends QuantityScope, QuantityInput {
  /**
   * Chosen by the caller and looked up across all chiefs. Saving again under the same key is how a
   * repeated attempt is recognised.
   */
  operationKey: string;
  /** One for each photo: null until it is uploaded, `MISSING_PHOTO` when its file was gone. */
  photoStorageIds: (string | null)[];
  /**
   * A row that waits for another attempt is still "pending"; `nextAttemptAt` tells it from one
   * that was never tried.
   */
  state: 'pending' | 'sent' | 'rejected';
  /**
   * Counts the attempts that ended in a retry or a refusal; a success adds nothing.
   */
  attemptCount: number;
  /**
   * Null means that nothing has to be waited for.
   */
  nextAttemptAt: number | null;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
  /**
   * Null, like the time after it, until the quantity is marked as sent.
   */
  serverEntryId: string | null;
  serverRecordedAt: number | null;
  createdAt: number;
  /**
   * Moves with each uploaded photo and each change of state. The age of a sent row is measured
   * from here, not from `createdAt`.
   */
  updatedAt: number;
}

/**
 * Holds for each chief separately and counts pending rows only, so refused or sent ones never
 * block a new saving.
 */
export const MAX_PENDING_QUANTITIES = 500;
export interface SiteOfUnsent {
  id: string;
  name: string;
  hasRefused: boolean;
}

/** The code of a correction whose refused quantity is gone. */
export const NOT_REFUSED = 'quantity_not_refused';
/** What one pass of the sending takes. */
export const READY_ROWS = 25;

const OUTBOX = 'quantity_outbox_v1';
const LINES = 'deviz_lines_cache_v1';

/**
 * A row as SQLite gives it. The two JSON columns hold arrays of equal length, in which the same
 * index means the same photo.
 */
interface OutboxRow {
  operation_key: string;
  company_id: string;
  worker_id: string;
  project_id: string;
  project_name: string;
  line_code: string;
  line_label: string;
  unit_label: string;
  unit_multiplier: number;
  day_key: string;
  quantity_delta_milli: number;
  note: string | null;
  photo_uris_json: string;
  photo_storage_ids_json: string;
  state: QuantityEntry['state'];
  attempt_count: number;
  next_attempt_at: number | null;
  last_error_code: string | null;
  last_error_message: string | null;
  server_entry_id: string | null;
  server_recorded_at: number | null;
  created_at: number;
  updated_at: number;
}

/**
 * The paths are adapted at each reading, and the row keeps the text that was saved. Whoever
 * compares paths should therefore take them from here, not from the column.
 */
const photosOf = ({ photo_uris_json }: Pick<OutboxRow, 'photo_uris_json'>) =>
  (JSON.parse(photo_uris_json) as string[]).map((uri) => inCurrentContainer(uri));

/**
 * A multiplier that is zero or no number is read as 1, so callers can rely on one that is not
 * zero.
 */
const mapRow = (row: OutboxRow): QuantityEntry => ({
  operationKey: row.operation_key,
  companyId: row.company_id,
  workerId: row.worker_id,
  projectId: row.project_id,
  projectName: row.project_name,
  lineCode: row.line_code,
  lineLabel: row.line_label,
  unitLabel: row.unit_label,
  unitMultiplier: Number(row.unit_multiplier) || 1,
  dayKey: row.day_key,
  quantityDeltaMilli: row.quantity_delta_milli,
  note: row.note,
  photoUris: photosOf(row),
  photoStorageIds: JSON.parse(row.photo_storage_ids_json),
  state: row.state,
  attemptCount: row.attempt_count,
  nextAttemptAt: row.next_attempt_at,
  lastErrorCode: row.last_error_code,
  lastErrorMessage: row.last_error_message,
  serverEntryId: row.server_entry_id,
  serverRecordedAt: row.server_recorded_at,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});

/**
 * An empty id fails here, before any SQL runs, instead of matching or creating rows that belong to
 * nobody.
 */
function ownerColumns({ companyId, workerId }: QuantityScope) {
  if (!companyId || !workerId) throw new Error('quantity_scope_required');
  return { company_id: companyId, worker_id: workerId };
}

/**
 * Pulls a value into the range: with 1 and 100, a 0 becomes 1 and 250 becomes 100.
 */
const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/** All that is read and written of the quantities' database. Rows are seen by their own chief only. */
export class WorksiteQuantitiesStore {
  /**
   * The connection is asked for in each call and not held here, so constructing a store opens
   * nothing.
   */
  constructor(private readonly provider: { getDb(): Promise<SqliteConnection> }) {}

  /** A repeated key answers the row that it made, and changes nothing. */
  async enqueue(
    scope: QuantityScope,
    operationKey: string,
    quantity: QuantityInput,
    now: OfficeMoment = officeTime.now(),
  ) {
    // Looking up the key, counting and inserting form one queued write. Apart, two savings could
    // both count 499 waiting rows and both go in.
    return this.write((db) => this.insert(db, scope, operationKey, quantity, now));
  }

  /** Whenever the phone dies, it holds one of the two. Answers the photo files that nothing refers to any more. */
  async replaceRejected(scope: QuantityScope, rejectedKey: string, operationKey: string, quantity: QuantityInput) {
    // Unlike the other changes this one needs a transaction: the insertion must be undone when the
    // refused row turns out to be gone.
    const db = await this.provider.getDb();
    return runAtomicTransaction(db, 'replace_rejected_quantity', async () => {
      // The limits of a new saving apply here too. With a full queue this throws, and the refused
      // row stays as it was.
      const { row } = await this.insert(db, scope, operationKey, quantity, officeTime.now());
      // Null means that there was no such row. A refused quantity without photos gives an empty
      // array, which passes the check below.
      const freedPhotos = await this.takeRejected(db, scope, rejectedKey);
      // Whoever took it away may have sent its correction already.
      if (!freedPhotos) throw new Error(NOT_REFUSED);
      return { row, freedPhotos };
    });
  }

  /**
   * Works on the connection it is given, so that it becomes part of the caller's write or
   * transaction.
   */
  private async insert(
    db: SqliteConnection,
    scope: QuantityScope,
    operationKey: string,
    quantity: QuantityInput,
    now: OfficeMoment,
  ): Promise<{ row: QuantityEntry; created: boolean }> {
    const owner = ownerColumns(scope);
    const { photoUris, quantityDeltaMilli, unitMultiplier } = quantity;
    // These checks come before the lookup, so even a repeated key is turned down when its input
    // breaks a rule.
    if (photoUris.length > MAX_QUANTITY_PHOTOS) throw new Error('quantity_too_many_photos');
    // Fractions, NaN, infinities and integers too large to be exact all fail the first half of the
    // test.
    if (!Number.isSafeInteger(quantityDeltaMilli) || quantityDeltaMilli === 0) throw new Error('quantity_invalid');
    if (operationKey.length < 8 || operationKey.length > 160) throw new Error('quantity_key_invalid');

    // Looked up before the queue is counted: repeating a saving succeeds even when the queue is
    // full.
    const known = await this.find(db, operationKey);
    if (known) {
      // The row was found by its key alone, so its owner has to be compared before anything of it
      // is given out.
      const isOwn = known.companyId === scope.companyId && known.workerId === scope.workerId;
      if (!isOwn) throw new Error('quantity_key_collision');
      return { row: known, created: false };
    }
    // With 499 waiting the new row becomes the 500th; with 500 it is refused.
    if ((await this.countPendingOn(db, scope)) >= MAX_PENDING_QUANTITIES) throw new Error('quantity_queue_full');
    // The multiplier is rounded and then raised to at least 1: 2.5 gives 3, while 0.4, NaN and
    // negative values give 1. Each photo starts with a null in the list of storage ids, which
    // keeps both lists equally long.
    await insertRow(db, OUTBOX, {
      operation_key: operationKey,
      ...owner,
      project_id: quantity.projectId,
      project_name: quantity.projectName,
      line_code: quantity.lineCode,
      line_label: quantity.lineLabel,
      unit_label: quantity.unitLabel,
      unit_multiplier: Math.max(1, Math.round(unitMultiplier) || 1),
      day_key: quantity.dayKey,
      quantity_delta_milli: quantityDeltaMilli,
      note: quantity.note?.trim() || null,
      photo_uris_json: JSON.stringify(photoUris),
      photo_storage_ids_json: JSON.stringify(photoUris.map(() => null)),
      state: 'pending',
      created_at: now,
      updated_at: now,
    });
    // Read back so that the answer includes the columns not set above, such as the count of
    // attempts.
    const row = await this.find(db, operationKey);
    if (!row) throw new Error('quantity_insert_read_failed');
    return { row, created: true };
  }

  /** What was saved under the key, in any state. */
  async read(scope: QuantityScope, operationKey: string): Promise<QuantityEntry | null> {
    // With the owner in the key, another chief's row reads as null, just like a missing one.
    const key = { ...ownerColumns(scope), operation_key: operationKey };
    const row = await findRow<OutboxRow>(await this.provider.getDb(), OUTBOX, key);
    return row && mapRow(row);
  }

  /** Oldest first. `now` is the time by which a row's waiting must be over. */
  async listReady(
    scope: QuantityScope,
    now: OfficeMoment = officeTime.now(),
    limit = READY_ROWS,
  ): Promise<QuantityEntry[]> {
    const { company_id, worker_id } = ownerColumns(scope);
    // `now` is bound twice, once for the due time and once for the placeholder inside
    // `WRITTEN_AHEAD`. Rows created at the same moment keep the order of their insertion through
    // `rowid`.
    const rows = await (await this.provider.getDb()).all<OutboxRow>(
      `SELECT * FROM ${OUTBOX} WHERE company_id = ? AND worker_id = ? AND state = 'pending'
        AND (next_attempt_at IS NULL OR next_attempt_at <= ? OR ${WRITTEN_AHEAD}) ORDER BY created_at, rowid LIMIT ?`,
      [company_id, worker_id, now, now, within(limit, 1, 100)],
    );
    return rows.map(mapRow);
  }

  /** Whether something that was saved before it on the same line has still not left, whatever the clock said. */
  async hasEarlierOfLine({ projectId, lineCode, operationKey, ...scope }: QuantityEntry): Promise<boolean> {
    const { company_id, worker_id } = ownerColumns(scope);
    // The order is taken from `rowid`, not from `created_at`, so a clock that was set back cannot
    // turn it round. Rows whose next attempt lies in the future count as well. If the given row
    // has been deleted, the comparison is with NULL and the answer is false.
    const earlier = await (await this.provider.getDb()).first(
      `SELECT 1 FROM ${OUTBOX} WHERE company_id = ? AND worker_id = ? AND state = 'pending' AND project_id = ?
        AND line_code = ? AND rowid < (SELECT rowid FROM ${OUTBOX} WHERE operation_key = ?) LIMIT 1`,
      [company_id, worker_id, projectId, lineCode, operationKey],
    );
    return earlier !== null;
  }

  /** Newest first. Only the sent ones are limited: whoever missed another would enter it twice. */
  async listForProject(scope: QuantityScope, projectId: string, limit = 50): Promise<QuantityEntry[]> {
    const { company_id, worker_id } = ownerColumns(scope);
    // The fragment is used twice in one statement. Numbered parameters let both uses share the
    // same three values.
    const ofSite = `FROM ${OUTBOX} WHERE company_id = ?1 AND worker_id = ?2 AND project_id = ?3`;
    const newestFirst = 'ORDER BY created_at DESC, rowid DESC';
    // The inner query picks the newest sent rows up to the limit, and the outer one adds every row
    // that is not sent. With a limit of 1, two sent rows, one waiting and one refused give three
    // rows.
    const rows = await (await this.provider.getDb()).all<OutboxRow>(
      `SELECT * ${ofSite} AND (state <> 'sent' OR rowid IN (
        SELECT rowid ${ofSite} AND state = 'sent' ${newestFirst} LIMIT ?4)) ${newestFirst}`,
      [company_id, worker_id, projectId, within(limit, 1, 200)],
    );
    return rows.map(mapRow);
  }

  /** Those where something was refused first. */
  async listSitesOfUnsent(scope: QuantityScope): Promise<SiteOfUnsent[]> {
    const { company_id, worker_id } = ownerColumns(scope);
    // The comparison yields 1 or 0, so the sum counts the refused rows. `refused = 0` is 0 for
    // sites with a refusal, which sorts them first. If a site was saved under several names, MAX
    // settles on the last of them in text order.
    const rows = await (await this.provider.getDb()).all<{ id: string; name: string; refused: number }>(
      `SELECT project_id AS id, MAX(project_name) AS name, SUM(state = 'rejected') AS refused FROM ${OUTBOX}
        WHERE company_id = ? AND worker_id = ? AND state <> 'sent' GROUP BY project_id ORDER BY refused = 0`,
      [company_id, worker_id],
    );
    return rows.map(({ id, name, refused }) => ({ id, name, hasRefused: refused > 0 }));
  }

  /** Those that any chief's quantities may still need. */
  async listPhotosInUse(): Promise<string[]> {
    // There is no filter by owner: a list for one chief would leave out photos that another chief
    // on this phone has yet to send. Sent rows no longer hold on to theirs.
    const rows = await (await this.provider.getDb()).all<Pick<OutboxRow, 'photo_uris_json'>>(
      `SELECT photo_uris_json FROM ${OUTBOX} WHERE state <> 'sent'`,
    );
    return rows.flatMap(photosOf);
  }

  /**
   * Includes the rows that wait for a later attempt.
   */
  async countPending(scope: QuantityScope): Promise<number> {
    return this.countPendingOn(await this.provider.getDb(), scope);
  }

  async setPhotoUploaded(
    operationKey: string,
    index: number,
    storageId: string,
    now: OfficeMoment = officeTime.now(),
  ): Promise<void> {
    // The whole array is read, changed and written back inside one queued write. Otherwise two
    // uploads that end together could each write an array without the other's id.
    await this.write(async (db) => {
      const row = await this.find(db, operationKey);
      if (!row) throw new Error('quantity_not_found');
      // `in` asks whether the place exists, not whether it is filled, so a null entry passes and
      // an index past the end does not.
      if (!(index in row.photoStorageIds)) throw new Error('quantity_photo_index_invalid');
      // Index 1 of [null, null] gives [null, id]; an id that is already in that place is
      // overwritten.
      const storageIds = row.photoStorageIds.map((known, at) => (at === index ? storageId : known));
      const photo_storage_ids_json = JSON.stringify(storageIds);
      await updateRow(db, OUTBOX, { operation_key: operationKey }, { photo_storage_ids_json, updated_at: now });
    });
  }

  async markSent(
    operationKey: string,
    { entryId, recordedAt }: { entryId: string; recordedAt: number },
    now: OfficeMoment = officeTime.now(),
  ): Promise<void> {
    // Clears what an earlier failure left behind, so a sent row shows no error. The count of
    // attempts stays as a trace of them.
    const changes = {
      state: 'sent',
      server_entry_id: entryId,
      server_recorded_at: recordedAt,
      next_attempt_at: null,
      last_error_code: null,
      last_error_message: null,
      updated_at: now,
    };
    await this.write((db) => updateRow(db, OUTBOX, { operation_key: operationKey }, changes));
  }

  async markRejected(
    operationKey: string,
    code: string,
    message: string,
    now: OfficeMoment = officeTime.now(),
  ): Promise<void> {
    // The code is cut to 80 characters and the message to 300. The waiting time is cleared,
    // because a refused row is not tried again by itself.
    await this.write((db) =>
      db.run(
        `UPDATE ${OUTBOX} SET state = 'rejected', last_error_code = ?, last_error_message = ?, next_attempt_at = NULL,
          attempt_count = attempt_count + 1, updated_at = ? WHERE operation_key = ?`,
        [code.slice(0, 80), message.slice(0, 300), now, operationKey],
      ),
    );
  }

  async markRetry(
    operationKey: string,
    code: string,
    nextAttemptAt: number,
    now: OfficeMoment = officeTime.now(),
  ): Promise<void> {
    // The condition on the state keeps a late failure from touching a row that has been sent or
    // refused meanwhile. The row remains pending and becomes ready again at `nextAttemptAt`.
    await this.write((db) =>
      db.run(
        `UPDATE ${OUTBOX} SET last_error_code = ?, next_attempt_at = ?, attempt_count = attempt_count + 1,
          updated_at = ? WHERE operation_key = ? AND state = 'pending'`,
        [code.slice(0, 80), nextAttemptAt, now, operationKey],
      ),
    );
  }

  /** Answers the photo files that nothing refers to any more. */
  async removeRejected(scope: QuantityScope, operationKey: string): Promise<string[]> {
    // No matching row gives an empty list, so removing twice does no harm.
    return (await this.write((db) => this.takeRejected(db, scope, operationKey))) ?? [];
  }

  private async takeRejected(
    db: SqliteConnection,
    scope: QuantityScope,
    operationKey: string,
  ): Promise<string[] | null> {
    // The state belongs to the key: a waiting or sent row, or another chief's, is not found and so
    // not deleted.
    const key = { ...ownerColumns(scope), operation_key: operationKey, state: 'rejected' };
    const row = await findRow<OutboxRow>(db, OUTBOX, key);
    if (!row) return null;
    // The key alone is enough, since the lookup just above has established the owner within the
    // same write.
    await db.run(`DELETE FROM ${OUTBOX} WHERE operation_key = ? AND state = 'rejected'`, [operationKey]);
    return mapRow(row).photoUris;
  }

  /**
   * Only sent rows go, and only those changed strictly before the given moment. Waiting and
   * refused ones stay, however old they are.
   */
  async pruneSent(scope: QuantityScope, changedBefore: number): Promise<void> {
    const { company_id, worker_id } = ownerColumns(scope);
    await this.write((db) =>
      db.run(`DELETE FROM ${OUTBOX} WHERE company_id = ? AND worker_id = ? AND state = 'sent' AND updated_at < ?`, [
        company_id,
        worker_id,
        changedBefore,
      ]),
    );
  }

  async cacheLines(
    scope: QuantityScope,
    projectId: string,
    answer: object,
    fetchedAt: OfficeMoment = officeTime.now(),
  ): Promise<void> {
    const { company_id, worker_id } = ownerColumns(scope);
    // REPLACE lets a newer answer take the place of a row with the same unique key, without a
    // lookup first.
    await this.write((db) =>
      db.run(
        `INSERT OR REPLACE INTO ${LINES} (company_id, worker_id, project_id, payload_json, fetched_at)
          VALUES (?, ?, ?, ?, ?)`,
        [company_id, worker_id, projectId, JSON.stringify(answer), fetchedAt],
      ),
    );
  }

  /** The last answer that the backend gave of a site's lines. */
  async readLines<Answer>(
    scope: QuantityScope,
    projectId: string,
  ): Promise<{ payload: Answer; fetchedAt: number } | null> {
    // Null when nothing was cached for this chief and site. The type `Answer` is the caller's
    // word: the parsed JSON is not checked against it.
    const key = { ...ownerColumns(scope), project_id: projectId };
    const row = await findRow<{ payload_json: string; fetched_at: number }>(await this.provider.getDb(), LINES, key);
    return row && { payload: JSON.parse(row.payload_json), fetchedAt: Number(row.fetched_at) };
  }

  /**
   * Changes outside a correction pass through here. The helpers below take the connection as an
   * argument so that they can run inside a write already under way.
   */
  private async write<T>(work: (db: SqliteConnection) => Promise<T>): Promise<T> {
    return runQueuedWrite(await this.provider.getDb(), work);
  }

  /**
   * Ignores the owner on purpose, because a key used by another chief must be noticed. A caller
   * that hands the row to a chief has to compare the owner itself.
   */
  private async find(db: SqliteConnection, operationKey: string): Promise<QuantityEntry | null> {
    const row = await findRow<OutboxRow>(db, OUTBOX, { operation_key: operationKey });
    return row && mapRow(row);
  }

  /**
   * Takes the connection so that `insert` can count within its own write, where no other queued
   * saving comes between the count and the new row.
   */
  private async countPendingOn(db: SqliteConnection, scope: QuantityScope): Promise<number> {
    const { company_id, worker_id } = ownerColumns(scope);
    const row = await db.first<{ count: number }>(
      `SELECT COUNT(*) AS count FROM ${OUTBOX} WHERE company_id = ? AND worker_id = ? AND state = 'pending'`,
      [company_id, worker_id],
    );
    return row?.count ?? 0;
  }
}

/**
 * The instance that the app's modules share; tests build their own around another client.
 */
export const worksiteQuantitiesStore = new WorksiteQuantitiesStore(worksiteQuantitiesV1SqliteClient);
