import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { findRow, insertRow, updateRow } from '@/database/mobileAgentV1/sql';
import { demand, importInteger, NATIVE_OUTBOX_TABLE, type RestoreScope } from '@/services/recovery/formats';
import { createRestoreRecordReader } from '../records/recordReader';
import { LINK_OUTCOMES, type LinkJob, RESTORE_LINK_VALIDATION_VERSION, sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type { LinkOutcome, RestoreLinkProgress, RestoreRecord, RestoreRecordRef, RestoreStageContext } from '../types';
import { createLinkedRecords, LINK_STATE_INVALID as INVALID } from './linkedRecords';
import { factsOfVisit, inspectNativeRecord } from './nativeLinks';
import { inspectClaim, inspectOperation } from './operationLinks';
import { LinkIssue, type LinkVerdict } from './verdict';
import { inspectSession, inspectVisit, WITHOUT_VISIT } from './visitLinks';

const RECORDS_PER_STEP = 10;
const ROW_CHARGE = 4096;
const JOBS = 'restore_link_jobs_v1';
const LINKS = 'restore_links_v1';
const FIRST_VERSION = 1;
const NO_OUTCOMES = { valid: 0, review: 0, interruption: 0, nativePending: 0, tombstones: 0 };

interface StoredLink {
  pack_id: string;
  record_offset: number;
  outcome: LinkOutcome;
  reason: string | null;
  validation_version: number;
}

/**
 * Proves that the next records agree with those that they name. Tables are walked in the order of their names: what is
 * asked of an earlier one stands by the time that a later one needs it.
 */
export function validateRestoreLinks(
  db: SqliteConnection,
  scope: RestoreScope,
  context: RestoreStageContext<number>,
): Promise<RestoreLinkProgress> {
  const { charge, current, digest } = context;
  const key = { restore_id: scope.restoreId };
  const reader = createRestoreRecordReader(db, scope, digest);
  const records = createLinkedRecords(db, scope, reader);

  async function requireTotal(): Promise<number> {
    const total = await context.requireReady();
    const found = await db.first<{ refs: number }>(
      `SELECT count(*) AS refs FROM
        (SELECT 1 FROM restore_record_refs_v1 WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})`,
      [scope.restoreId],
    );
    demand(importInteger(total) && total <= MOST_RESTORE_RECORDS && found?.refs === total, INVALID);
    return total;
  }

  /** From the first record, under the rules of today. */
  function startOf(total: number): LinkJob {
    const validation_version = RESTORE_LINK_VALIDATION_VERSION;
    const phase = total === 0 ? 'checked' : 'checking';
    return { phase, after_table: '', after_id: '', processed: 0, ...NO_OUTCOMES, validation_version };
  }

  async function readJob(total: number): Promise<LinkJob> {
    const counted = await db.all<{ outcome: LinkOutcome; validation_version: number; found: number }>(
      `SELECT outcome, validation_version, count(*) AS found FROM
        (SELECT outcome, validation_version FROM ${LINKS} WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})
        GROUP BY outcome, validation_version`,
      [scope.restoreId],
    );
    const job = await findRow<LinkJob>(db, JOBS, key);
    if (!job) {
      demand(counted.length === 0, INVALID);
      await charge(ROW_CHARGE);
      const begun = startOf(total);
      await insertRow(db, JOBS, { ...key, ...begun });
      return begun;
    }
    const { validation_version: version } = job;
    const isKnownVersion = (one: number) => one === FIRST_VERSION || one === version;
    const areSound = counted.every((row) => isKnownVersion(row.validation_version) && row.outcome in NO_OUTCOMES);
    const isCovered = sumOf(counted.map(({ found }) => found)) <= total;
    demand(isSound(job, total) && areSound && isCovered, INVALID);
    if (version === FIRST_VERSION) {
      // Its counters cover what an interrupted walk had judged anew, and its rows all that there is.
      await charge(0, ROW_CHARGE);
      const again = startOf(total);
      await updateRow(db, JOBS, key, { ...again });
      return again;
    }
    const countOf = (outcome: LinkOutcome) =>
      counted.find((row) => row.outcome === outcome && row.validation_version === version)?.found ?? 0;
    demand(
      LINK_OUTCOMES.every((outcome) => countOf(outcome) === job[outcome]),
      INVALID,
    );
    const hasStale = counted.some((row) => row.validation_version === FIRST_VERSION);
    const passed =
      hasStale &&
      (await db.first(
        `SELECT 1 FROM ${LINKS} WHERE restore_id = ? AND validation_version = ? AND (source_table, record_id) <= (?, ?)
        LIMIT 1`,
        [scope.restoreId, FIRST_VERSION, job.after_table, job.after_id],
      ));
    demand(!passed, INVALID);
    return job;
  }

  async function inspect(record: RestoreRecord): Promise<LinkVerdict> {
    const table = record.ref.source_table;
    if (record.deleted && table !== 'outbox_v2') return { outcome: 'tombstones' };
    switch (table) {
      case 'sessions':
        return inspectSession(record);
      case 'time_entries_v2':
        return inspectVisit(db, scope, records, record);
      case 'outbox_v2':
        return inspectOperation(db, scope, records, record);
      case 'native_checkout_claims_v2':
        return inspectClaim(records, record);
      case NATIVE_OUTBOX_TABLE:
        return inspectNativeRecord(db, scope, records, record);
      default:
        throw new Error(INVALID);
    }
  }

  const judge = (record: RestoreRecord) =>
    inspect(record).catch((error): LinkVerdict => {
      if (error instanceof LinkIssue) return { outcome: 'review', reason: error.message };
      throw error;
    });

  const keyOf = (source_table: string, record_id: string) => ({ ...key, source_table, record_id });

  /** A session counts as unsound until one of its visits is found sound. */
  async function settleSession(job: LinkJob, sessionId: string): Promise<void> {
    const place = keyOf('sessions', sessionId);
    const link = await findRow<StoredLink>(db, LINKS, place);
    demand(link?.validation_version === RESTORE_LINK_VALIDATION_VERSION, INVALID);
    if (link.outcome !== 'review' || link.reason !== WITHOUT_VISIT) return;
    await updateRow(db, LINKS, place, { outcome: 'valid', reason: null });
    job.review -= 1;
    job.valid += 1;
  }

  async function settleNativeRecords(job: LinkJob, { row }: RestoreRecord): Promise<void> {
    const { changes } = await db.run(
      `UPDATE ${LINKS} SET outcome = 'valid', reason = NULL, session_id = NULL
        WHERE restore_id = ? AND source_table = ? AND session_id IN (?, ?, ?) AND validation_version = ?`,
      [scope.restoreId, NATIVE_OUTBOX_TABLE, ...factsOfVisit(row), RESTORE_LINK_VALIDATION_VERSION],
    );
    job.nativePending -= changes;
    job.valid += changes;
  }

  return runAtomicTransaction(db, 'restore_record_links', async () => {
    const total = await requireTotal();
    const job = await readJob(total);
    if (job.phase === 'checked') {
      current();
      return toProgress(job);
    }
    const refs = await db.all<RestoreRecordRef>(
      `SELECT * FROM restore_record_refs_v1 WHERE restore_id = ? AND (source_table, record_id) > (?, ?)
        ORDER BY source_table, record_id LIMIT ${RECORDS_PER_STEP}`,
      [scope.restoreId, job.after_table, job.after_id],
    );
    demand(refs.length > 0 && job.processed + refs.length <= total, INVALID);
    const earlier: (StoredLink | null)[] = [];
    for (const { source_table, record_id, pack_id, record_offset } of refs) {
      const link = await findRow<StoredLink>(db, LINKS, keyOf(source_table, record_id));
      const isSame = link?.pack_id === pack_id && link.record_offset === record_offset;
      demand(!link || (isSame && link.validation_version === FIRST_VERSION), INVALID);
      earlier.push(link);
    }
    const rewritten = earlier.filter((link) => link !== null).length;
    await charge(ROW_CHARGE * (refs.length - rewritten), ROW_CHARGE * rewritten);

    for (const [index, ref] of refs.entries()) {
      current();
      const { source_table, record_id, pack_id, record_offset } = ref;
      const record = await reader.read(ref);
      const verdict = await judge(record);
      const link = {
        outcome: verdict.outcome,
        reason: verdict.reason ?? null,
        entry_id: verdict.entry_id ?? null,
        server_entry_id: verdict.server_entry_id ?? null,
        session_id: verdict.session_id ?? null,
        operation_id: verdict.operation_id ?? null,
        event_type: verdict.event_type ?? null,
        validation_version: RESTORE_LINK_VALIDATION_VERSION,
      };
      const place = keyOf(source_table, record_id);
      if (earlier[index]) await updateRow(db, LINKS, place, link);
      else await insertRow(db, LINKS, { ...place, pack_id, record_offset, ...link });
      job[verdict.outcome] += 1;
      job.processed += 1;
      job.after_table = source_table;
      job.after_id = record_id;
      if (source_table !== 'time_entries_v2') continue;
      // Only a sound visit names its session.
      if (verdict.session_id) await settleSession(job, verdict.session_id);
      // A visit leaves the old phone only once it has been sent.
      if (verdict.session_id || record.deleted) await settleNativeRecords(job, record);
    }
    if (job.processed === total) job.phase = 'checked';
    await updateRow(db, JOBS, key, { ...job });
    current();
    return toProgress(job);
  });
}

function toProgress(job: LinkJob): RestoreLinkProgress {
  const { phase, processed, valid, review, interruption, nativePending, tombstones } = job;
  return { phase, processed, valid, review, interruption, nativePending, tombstones };
}

function isSound(job: LinkJob, total: number): boolean {
  const { phase, processed, validation_version: version } = job;
  const counts = LINK_OUTCOMES.map((outcome) => job[outcome]);
  return (
    (version === FIRST_VERSION || version === RESTORE_LINK_VALIDATION_VERSION) &&
    (phase === 'checking' || phase === 'checked') &&
    [processed, ...counts].every(importInteger) &&
    sumOf(counts) === processed &&
    processed <= total &&
    (phase === 'checked') === (processed === total) &&
    typeof job.after_table === 'string' &&
    typeof job.after_id === 'string'
  );
}
