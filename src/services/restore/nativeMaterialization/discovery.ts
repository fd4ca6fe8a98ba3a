/*
 * Sorts the native records of a restore, batch by batch, by whether the server knows their
 * operations. A call prepares a batch in one transaction, asks the server outside of any
 * transaction, and stores the answers in a second one. The job row holds the cursor, the counts
 * and a revision that links the two transactions. As the data can change during the question, the
 * second transaction reads and inspects everything again before it writes. Callers repeat the call
 * until the phase is "checked".
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { findRow, insertRow, updateRow } from '@/database/sql';
import { NATIVE_ROW_STATES } from '@/services/attendanceCore/states';
import { demand, importInteger, isPositive, type RestoreScope, utf8Bytes } from '@/services/recovery/formats';
import { createRestoreRecordReader, findRecordRef, type RestoreRecordReader } from '../records/recordReader';
import { countOf, RESTORE_LINK_VALIDATION_VERSION, sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type {
  NativeIdentityLookup,
  NativeIdentityProgress,
  NativeReceiptIdentity,
  RestoreRecordRef,
  RestoreStageContext,
} from '../types';
import { countNativeRecords, identityOf, JOB_CHARGE, listNativeRecords } from './nativeRecords';
import { checkedNativeReceiptIdentityHints, INVALID_IDENTITY, type NativeIdentityHint } from './receiptIdentity';

/**
 * These names are also the count columns of the job row, and both the soundness check and the
 * final count run over them.
 */
const OUTCOMES = ['available', 'missing', 'review', 'represented', 'tombstones'] as const;
const STATE = 'recovery_restore_native_identity_state';
const ROW_BYTES = 1024;

type Outcome = (typeof OUTCOMES)[number];

/**
 * The cursor after_id is the last record stored, and the revision grows by one with each batch.
 */
interface Job extends Record<Outcome, number> {
  phase: NativeIdentityProgress['phase'];
  after_id: string;
  revision: number;
  processed: number;
  discovery_version: number;
}

/** A record as far as it can be judged without the server. */
interface Inspected {
  /**
   * Compared as JSON text between prepare and commit, so a field added here takes part in that
   * comparison.
   */
  ref: RestoreRecordRef;
  outcome: Outcome;
  hint: { errorCode: string } | null;
  /** What is left to ask. */
  request: NativeReceiptIdentity | null;
  state: unknown;
}

type Judged = Pick<Inspected, 'outcome'> & { hint: NativeIdentityHint | Inspected['hint'] };

const OUTCOME_OF_HINT: Record<NativeIdentityHint['status'], Outcome> = {
  identity_available: 'available',
  not_found: 'missing',
  needs_review: 'review',
};

/** Learns of the next records of the native core whether the server knows their operations. */
export async function discoverRestoreNativeIdentities(
  db: SqliteConnection,
  scope: RestoreScope,
  lookup: NativeIdentityLookup,
  context: RestoreStageContext<number>,
): Promise<NativeIdentityProgress> {
  const key = { restore_id: scope.restoreId };
  const { current, charge, digest } = context;

  // The number of expected records is asked for anew on each read. A missing job is allowed, but
  // one that contradicts this number is not.
  async function readJob(): Promise<{ job: Job | null; expected: number }> {
    const expected = await context.requireReady();
    demand(importInteger(expected) && expected <= MOST_RESTORE_RECORDS, STATE);
    const job = await findRow<Job>(db, 'restore_native_jobs_v1', key);
    demand(!job || isSound(job, expected), STATE);
    return { job, expected };
  }

  // Without any records the job is born finished, as no batch would come to finish it.
  async function begin(expected: number): Promise<void> {
    await charge(JOB_CHARGE);
    current();
    const counts = { processed: 0, available: 0, missing: 0, review: 0, represented: 0, tombstones: 0 };
    const start = { phase: expected === 0 ? 'checked' : 'checking', after_id: '', revision: 0, discovery_version: 1 };
    await insertRow(db, 'restore_native_jobs_v1', { ...key, ...start, ...counts });
  }

  // Compares three sources: the stored outcomes by group, the native records themselves and the
  // totals in the job. The limit bounds how many rows are counted.
  async function requireAllCounted(job: Job, expected: number): Promise<void> {
    const groups = await db.all<{ outcome: Outcome; found: number }>(
      `SELECT outcome, count(*) AS found FROM (SELECT outcome FROM restore_native_identities_v1
        WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS}) GROUP BY outcome`,
      [scope.restoreId],
    );
    demand(
      OUTCOMES.every((outcome) => countOf(groups, outcome) === job[outcome]),
      STATE,
    );
    demand((await countNativeRecords(db, scope)) === expected && job.processed === expected, STATE);
  }

  async function inspect(reader: RestoreRecordReader, ref: RestoreRecordRef): Promise<Inspected> {
    const record = await reader.read(ref);
    const link = await findRow<{ outcome: string }>(db, 'restore_links_v1', {
      ...key,
      source_table: ref.source_table,
      record_id: ref.record_id,
      pack_id: ref.pack_id,
      record_offset: ref.record_offset,
      validation_version: RESTORE_LINK_VALIDATION_VERSION,
    });
    // A deleted record must be linked as a tombstone, a living one as valid or pending. No link
    // under the present validation version is an error as well.
    const allowed = record.deleted ? ['tombstones'] : ['valid', 'nativePending'];
    demand(link && allowed.includes(link.outcome), STATE);
    const known = { ref, hint: null, request: null, state: record.row.state };
    if (record.deleted) return { ...known, outcome: 'tombstones' };
    if (link.outcome === 'valid') return { ...known, outcome: 'represented' };
    // Only a pending record with a readable identity leads to a question. Its outcome "missing" is
    // provisional until commit applies the server's answer.
    const request = identityOf(record, scope);
    return request
      ? { ...known, outcome: 'missing', request }
      : { ...known, outcome: 'review', hint: { errorCode: INVALID_IDENTITY } };
  }

  async function prepare(): Promise<{ job: Job; records: Inspected[] }> {
    let { job, expected } = await readJob();
    if (!job) {
      await begin(expected);
      // Read back after the insert, so a new job passes the same check as an old one.
      ({ job, expected } = await readJob());
    }
    demand(job, STATE);
    if (job.phase === 'checked') {
      await requireAllCounted(job, expected);
      current();
      return { job, records: [] };
    }
    const refs = await listNativeRecords(db, scope, job.after_id);
    // An unfinished job must have records left, and no more than are outstanding: with 120
    // expected and 100 processed, between 1 and 20.
    demand(refs.length > 0 && refs.length <= expected - job.processed, STATE);
    const reader = createRestoreRecordReader(db, scope, digest);
    const records: Inspected[] = [];
    for (const ref of refs) {
      records.push(await inspect(reader, ref));
      current();
    }
    return { job, records };
  }

  async function commit(prepared: Job, records: Inspected[], hints: NativeIdentityHint[]): Promise<Job> {
    const { job, expected } = await readJob();
    demand(job && job.revision >= prepared.revision, STATE);
    // Another run has stored a batch in the meantime. Its job is returned and the answers held
    // here are dropped, so no record is counted twice.
    if (job.revision > prepared.revision) {
      if (job.phase === 'checked') await requireAllCounted(job, expected);
      current();
      return job;
    }
    const checkedAt = context.now();
    // At the same revision the job must be unchanged in every field.
    demand(JSON.stringify(job) === JSON.stringify(prepared) && isPositive(checkedAt), STATE);

    const next = { ...job, revision: job.revision + 1 };
    const reader = createRestoreRecordReader(db, scope, digest);
    for (const record of records) {
      const { ref, request } = record;
      const stored = await findRecordRef(db, scope, ref.source_table, ref.record_id);
      // Inspected a second time, because the answer applies to the record as it was when the
      // question was asked.
      const isUnchanged = stored && JSON.stringify(await inspect(reader, stored)) === JSON.stringify(record);
      demand(isUnchanged, STATE);
      // A record without a question finds no answer here and keeps the outcome of its inspection.
      const answer = hints.find(({ operationId }) => operationId === request?.operationId);
      const { outcome, hint } = answer ? judge(record, answer) : record;
      const hint_json = JSON.stringify(hint);
      // Charged before the row is written. A null hint is 4 bytes of JSON, so it costs 3 * (4 +
      // 1024) = 3084.
      await charge(3 * (utf8Bytes(hint_json) + ROW_BYTES));
      current();
      const { record_id, pack_id, record_offset } = ref;
      const identity = { record_id, pack_id, record_offset, outcome, hint_json, checked_at: checkedAt };
      await insertRow(db, 'restore_native_identities_v1', { ...key, ...identity });
      next[outcome] += 1;
      next.processed += 1;
      next.after_id = record_id;
    }
    // Comes after the loop, since the count has to include the rows just inserted. A mismatch
    // throws before the job is marked as finished.
    if (next.processed === expected) {
      next.phase = 'checked';
      await requireAllCounted(next, expected);
    }
    await updateRow(db, 'restore_native_jobs_v1', key, { ...next });
    current();
    return next;
  }

  const { job, records } = await runAtomicTransaction(db, 'restore_native_identity_prepare', prepare);
  if (job.phase === 'checked') return toProgress(job);
  const requests = records.flatMap(({ request }) => request ?? []);
  // Tombstones and represented records need no answer, so a batch made up of them does not reach
  // the server.
  const hints = requests.length > 0 ? checkedNativeReceiptIdentityHints(requests, await lookup(requests)) : [];
  current();
  return toProgress(
    await runAtomicTransaction(db, 'restore_native_identity_commit', () => commit(job, records, hints)),
  );
}

/**
 * What the core had handed over was in the old phone's ledger, which forgets only what was sent: when the server knows
 * it there is nothing left to restore. When it does not, the copy ends before the ledger's own rows, and the core's
 * record stands for them. What that ledger had refused for good a person has to look at.
 */
function judge({ state }: Inspected, hint: NativeIdentityHint): Judged {
  // A settled record that the server knows is "represented". If the server does not know it, the
  // state "done" gives "missing" and any other settled state "review". A record that is not
  // settled follows the hint alone.
  const isSettled = NATIVE_ROW_STATES.settled.includes(state as string);
  if (isSettled && hint.status === 'identity_available') return { outcome: 'represented', hint: null };
  const isRefused = isSettled && state !== 'done' && hint.status === 'not_found';
  if (isRefused) return { outcome: 'review', hint: { errorCode: 'native_terminal_without_ledger' } };
  return { outcome: OUTCOME_OF_HINT[hint.status], hint };
}

/**
 * The counts must add up to the processed records, and the cursor is empty exactly while none is
 * processed. With 2 available and 1 missing, processed must be 3 and after_id must be set.
 */
function isSound(job: Job, expected: number): boolean {
  const { phase, after_id, revision, processed, discovery_version } = job;
  const counts = OUTCOMES.map((outcome) => job[outcome]);
  return (
    (phase === 'checking' || (phase === 'checked' && processed === expected)) &&
    discovery_version === 1 &&
    typeof after_id === 'string' &&
    [revision, processed, ...counts].every(importInteger) &&
    sumOf(counts) === processed &&
    processed <= expected &&
    processed > 0 === (after_id !== '')
  );
}

/**
 * Leaves out the cursor, the revision and the version, which serve the job alone.
 */
function toProgress(job: Job): NativeIdentityProgress {
  const { phase, processed, available, missing, review, represented, tombstones } = job;
  return { phase, processed, available, missing, review, represented, tombstones };
}
