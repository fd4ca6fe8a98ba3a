/*
 * Judges staged records ten at a time and stores one link with an outcome for each. A step reads
 * the records after the job's position, sends each to the inspector of its table, writes the
 * verdict and moves the job's counters. Some verdicts are provisional: a sound visit later settles
 * its session and the native records that belong to it, and the end of the walk settles sessions
 * that no visit names. Every such change moves the counters too, because the next opening compares
 * them with the stored links. All of a step happens in one transaction.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { NOTICED_WITHIN_MS } from '@/database/offlineV2/sameVisit';
import { findRow, insertRow, sqlList, updateRow } from '@/database/sql';
import { demand, NATIVE_OUTBOX_TABLE, type RestoreScope } from '@/services/recovery/formats';
import { createRestoreRecordReader } from '../records/recordReader';
import { type LinkJob, RESTORE_LINK_VALIDATION_VERSION } from '../staging/gates';
import type { LinkOutcome, RestoreLinkProgress, RestoreRecord, RestoreRecordRef, RestoreStageContext } from '../types';
import { createLinkedRecords, LINK_STATE_INVALID as INVALID } from './linkedRecords';
import { createLinkJobs, FIRST_VERSION, LINKS, ROW_CHARGE, toProgress } from './linkJob';
import { factsOfVisit, inspectNativeRecord } from './nativeLinks';
import { inspectClaim, inspectOperation } from './operationLinks';
import { LinkIssue, type LinkVerdict } from './verdict';
import { inspectSession, inspectVisit, mayLackCheckIn, WITHOUT_RUNNING_VISIT, WITHOUT_VISIT } from './visitLinks';

const RECORDS_PER_STEP = 10;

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
  // The linked records are looked up through this same reader, so they come from the staged copy
  // as well.
  const reader = createRestoreRecordReader(db, scope, digest);
  const records = createLinkedRecords(db, scope, reader);
  const jobs = createLinkJobs(db, scope, context);

  async function inspect(record: RestoreRecord): Promise<LinkVerdict> {
    const table = record.ref.source_table;
    // A deleted record has nothing left to prove, except an operation: its row is still inspected.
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

  // Turns a `LinkIssue` into a `review` verdict, so one bad record does not stop the walk. Any
  // other error is passed on and fails the whole step.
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
    // The session must have been judged already under the current rules; `sessions` sorts before
    // `time_entries_v2`, so the walk has passed it.
    demand(link?.validation_version === RESTORE_LINK_VALIDATION_VERSION, INVALID);
    // A second visit of the same session finds it `valid` and returns here, which keeps the
    // counters from moving twice. A session in review for another reason stays there.
    if (link.outcome !== 'review' || ![WITHOUT_VISIT, WITHOUT_RUNNING_VISIT].includes(link.reason ?? '')) return;
    await updateRow(db, LINKS, place, { outcome: 'valid', reason: null });
    job.review -= 1;
    job.valid += 1;
  }

  /** The ledger keeps some sessions for longer than their visits. Where no visit is unsound, none is left for the others. */
  async function settleForgottenSessions(job: LinkJob): Promise<void> {
    const unsoundVisit = { ...key, source_table: 'time_entries_v2', outcome: 'review' };
    if (await findRow(db, LINKS, unsoundVisit)) return;
    // Touches only sessions in review for want of a visit; those marked `WITHOUT_RUNNING_VISIT`
    // remain for review. The ledger import later leaves these tombstones out.
    const { changes } = await db.run(
      `UPDATE ${LINKS} SET outcome = 'tombstones', reason = NULL
        WHERE restore_id = ? AND source_table = 'sessions' AND outcome = 'review' AND reason = ?`,
      [scope.restoreId, WITHOUT_VISIT],
    );
    job.review -= changes;
    job.tombstones += changes;
  }

  // Marks the native records that a visit accounts for as valid. While they wait, their link's
  // `session_id` holds a JSON array of facts, which is what the range and the event type are
  // matched against. Setting it to null takes a record out of reach of later visits, so none is
  // counted twice.
  async function settleNativeRecords(job: LinkJob, visit: RestoreRecord): Promise<void> {
    const { from, to, eventTypes } = factsOfVisit(visit.row);
    const { changes } = await db.run(
      `UPDATE ${LINKS} SET outcome = 'valid', reason = NULL, session_id = NULL
        WHERE restore_id = ? AND source_table = ? AND session_id BETWEEN ? AND ?
          AND json_extract(session_id, '$[2]') IN (${sqlList(eventTypes)}) AND validation_version = ?`,
      [scope.restoreId, NATIVE_OUTBOX_TABLE, from, to, RESTORE_LINK_VALIDATION_VERSION],
    );
    const parts = await settlePartsOfVisit(visit);
    job.nativePending -= changes + parts;
    job.valid += changes + parts;
  }

  /**
   * A visit that the server began has no check-in of the phone's, and the core's own was taken for a part of it: by the
   * core's clock, or by the right one to which the phone's was set afterwards.
   */
  async function settlePartsOfVisit(visit: RestoreRecord): Promise<number> {
    const { operation_id, project_id, check_in_ts, check_out_ts, interrupted_at } = visit.row;
    // The error is returned as a value on purpose: being truthy, it ends the method below just as
    // a found check-in does.
    const checkIn = await records.findOperation(visit, operation_id).catch((error) => {
      // Of a visit that is gone nothing was proven. There is an operation, whatever is wrong with it.
      if (error instanceof LinkIssue) return error;
      throw error;
    });
    if (checkIn || !mayLackCheckIn(visit.row)) return 0;
    // The window opens `NOTICED_WITHIN_MS` before the visit's check-in, as the core may have
    // noticed the worker earlier than the server's entry began. It closes at the check-out, else
    // at the interruption; a visit with neither is still running and has no upper end.
    const from = Number(check_in_ts) - NOTICED_WITHIN_MS;
    const until = check_out_ts ?? interrupted_at ?? Number.MAX_SAFE_INTEGER;
    // Asks for `nativePending`, so records that the update in `settleNativeRecords` has just
    // settled are not counted again. Either of the two times in the facts may fall into the
    // window.
    const { changes } = await db.run(
      `UPDATE ${LINKS} SET outcome = 'valid', reason = NULL, session_id = NULL
        WHERE restore_id = ? AND source_table = ? AND validation_version = ? AND outcome = 'nativePending'
          AND event_type = 'checkin_create' AND json_extract(session_id, '$[0]') = ?
          AND (json_extract(session_id, '$[1]') BETWEEN ? AND ? OR json_extract(session_id, '$[3]') BETWEEN ? AND ?)`,
      [
        ...[scope.restoreId, NATIVE_OUTBOX_TABLE, RESTORE_LINK_VALIDATION_VERSION],
        ...[project_id!, from, until, from, until],
      ],
    );
    return changes;
  }

  return runAtomicTransaction(db, 'restore_record_links', async () => {
    const { job, total } = await jobs.open();
    // A finished walk is reported again without reading any records.
    if (job.phase === 'checked') {
      current();
      return toProgress(job);
    }
    // Compares table and id as a pair: after `('sessions', 's9')` come the later sessions, then
    // the first record of the next table.
    const refs = await db.all<RestoreRecordRef>(
      `SELECT * FROM restore_record_refs_v1 WHERE restore_id = ? AND (source_table, record_id) > (?, ?)
        ORDER BY source_table, record_id LIMIT ${RECORDS_PER_STEP}`,
      [scope.restoreId, job.after_table, job.after_id],
    );
    // The job is not finished, so at least one record must remain, and the step may not run past
    // the total.
    demand(refs.length > 0 && job.processed + refs.length <= total, INVALID);
    const earlier: (StoredLink | null)[] = [];
    for (const { source_table, record_id, pack_id, record_offset } of refs) {
      const link = await findRow<StoredLink>(db, LINKS, keyOf(source_table, record_id));
      const isSame = link?.pack_id === pack_id && link.record_offset === record_offset;
      // A link ahead of the position can only be left from the first version, and must name the
      // same place in the pack.
      demand(!link || (isSame && link.validation_version === FIRST_VERSION), INVALID);
      earlier.push(link);
    }
    const rewritten = earlier.filter((link) => link !== null).length;
    // New rows and rewritten ones are charged separately and before any write: ten records of
    // which three have an old link cost 28672 and 12288.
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
      // An old link is overwritten in place, with nulls for what the new verdict does not name, so
      // no value of the earlier judgement survives.
      const place = keyOf(source_table, record_id);
      if (earlier[index]) await updateRow(db, LINKS, place, link);
      else await insertRow(db, LINKS, { ...place, pack_id, record_offset, ...link });
      // The counters bear the names of the outcomes, so the verdict picks its own.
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
    if (job.processed === total) {
      // Has to wait for the last record, since a visit judged later could still turn out unsound
      // or name the session.
      await settleForgottenSessions(job);
      job.phase = 'checked';
    }
    // Saved after all settling, which has changed the counters since the records were judged.
    await jobs.save(job);
    current();
    return toProgress(job);
  });
}
