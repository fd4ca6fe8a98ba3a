/*
 * Walks a confirmed candidate a few rows at a time and records the outcome as a seal in
 * schema_meta. Within one transaction a step checks that the receipt job is complete, loads or
 * restarts the seal, inspects the next rows and stores the cursor, the counts and a new cut. The
 * cut stands for the state of the ledger, so a write from elsewhere between two steps starts the
 * walk again. Reading the finished seal repeats the checks on its binding and counts, and refuses
 * a candidate whose cut has moved or in which an issue was found.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { RECOVERY_EXPORT_SOURCES } from '@/database/offlineV2/schema/recoveryExport';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { findRow, insertRow } from '@/database/sql';
import {
  demand,
  importInteger,
  importObject,
  importScopeJson,
  importText,
  isPositive,
  parsedOrNothing,
  type RestoreScope,
  type RestoreTransfer,
  restorePreparedCandidateHash,
  restoreTransferBoundaryJson,
} from '@/services/recovery/formats';
import { sumOf } from '../staging/gates';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type {
  CandidateReady,
  CandidateRowCounts,
  FinalCandidateSeal,
  FinalValidationProgress,
  RestoreStageContext,
} from '../types';
import { PageFull } from './candidateOperations';
import { CANDIDATE_RECEIPT_JOBS, type CandidateReceiptJob } from './candidateReceiptJob';
import { createCandidateInspection } from './inspection';
import { requirePayloadSize } from './limits';

const SEAL_KEY = 'attendance_restore_final_v1';
const MOST_SEAL_BYTES = 8192;
const ROWS_PER_STEP = 10;
const STATE = 'recovery_restore_final_state';
const INCOMPLETE = 'recovery_restore_candidate_incomplete';
const CHANGED = 'recovery_restore_candidate_changed';

/** In the order in which they are walked. */
const WALKED = [
  { table: 'outbox_v2', key: 'outbox_id', bytes: 'octet_length(payload_json)' },
  { table: 'time_entries_v2', key: 'entry_id', bytes: '4096' },
  { table: 'native_checkout_claims_v2', key: 'claim_key', bytes: '4096' },
] as const;

interface Seal extends FinalValidationProgress {
  version: 1;
  identity: string;
  boundary: string;
  /** Changes with every write to the candidate ledger. */
  cut: string;
  /**
   * Index into WALKED; equal to its length once the walk is done.
   */
  source: number;
  /**
   * Key of the last inspected row in that table, empty at its start.
   */
  after: string;
}

type SealContext = Pick<RestoreStageContext<CandidateReady>, 'digest' | 'current' | 'requireReady'>;

interface Binding {
  identity: string;
  boundary: string;
}

/** What a seal holds for: this restore, under this transfer. */
async function bindingOf(scope: RestoreScope, transfer: RestoreTransfer, { digest }: SealContext): Promise<Binding> {
  const boundary = restoreTransferBoundaryJson(scope.revision, transfer);
  // The hash is worked out anew from the scope, so a transfer prepared for another candidate is
  // refused before a row is read.
  const isPrepared = boundary && transfer.candidateHash === (await restorePreparedCandidateHash(scope, digest));
  demand(isPrepared, 'recovery_restore_preparation_changed');
  return { identity: importScopeJson(scope), boundary };
}

/** The candidate records its own changes for a later copy, as every ledger does: their number tells of any write. */
async function readCut(db: SqliteConnection, scope: RestoreScope, counts: CandidateRowCounts): Promise<string> {
  // Tables and counts are matched by position, so the export sources must keep the order of the
  // counts: sessions, visits, operations, claims.
  for (const [index, { table }] of RECOVERY_EXPORT_SOURCES.entries()) {
    const rows = await db.first<{ found: number }>(
      `SELECT count(*) AS found FROM (SELECT 1 FROM ${table} LIMIT ${MOST_COUNTED_ROWS})`,
    );
    demand(rows?.found === counts[index] && counts[index]! <= MOST_RESTORE_RECORDS, CHANGED);
  }
  // Two streams whose next sequences are 14 and 9 give 23 changes. One more recorded write makes
  // it 24, and the cut differs even if the row counts stay the same.
  const streams = await db.first<{ found: number; changes: number; foreign: number }>(
    `SELECT count(*) AS found, ifnull(sum(next_sequence), 0) AS changes,
        ifnull(sum(company_id <> ? OR worker_id <> ? OR next_sequence < 0), 0) AS "foreign"
      FROM (SELECT * FROM recovery_export_streams_v1 LIMIT ${MOST_COUNTED_ROWS})`,
    [scope.companyId, scope.workerId],
  );
  const isSound = streams && streams.found <= scope.projectCount && streams.foreign === 0;
  demand(isSound && importInteger(streams.changes), STATE);
  return JSON.stringify([counts, streams.found, streams.changes]);
}

/** Whether every operation of the candidate was confirmed under this very transfer. */
async function hasConfirmedOperations(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  { outboxes, nativeBoundary }: CandidateReady,
  boundary: string,
): Promise<boolean> {
  const job = await findRow<CandidateReceiptJob>(db, CANDIDATE_RECEIPT_JOBS, { restore_id: restoreId });
  // The total must still equal the candidate's operations, or one that came later would have
  // escaped the confirmation.
  return (
    nativeBoundary === boundary &&
    job?.phase === 'checked' &&
    job.review === 0 &&
    job.total === outboxes &&
    job.boundary_json === boundary
  );
}

/** Proves the next rows of the candidate. The step that proves the last one completes the seal. */
export async function validateFinalCandidate(
  db: SqliteConnection,
  scope: RestoreScope,
  transfer: RestoreTransfer,
  context: RestoreStageContext<CandidateReady>,
): Promise<FinalValidationProgress> {
  const binding = await bindingOf(scope, transfer, context);
  const { current, charge } = context;

  async function readSeal(ready: CandidateReady): Promise<Seal> {
    const cut = await readCut(db, scope, ready.counts);
    const total = totalOf(ready.counts);
    const stored = await findRow<{ value: string }>(db, 'schema_meta', { key: SEAL_KEY });
    if (!stored) {
      // Charged once for the row, which later steps replace.
      await charge(MOST_SEAL_BYTES);
    } else {
      const seal = parseSeal(stored.value);
      // A seal that is malformed or belongs to another transfer stops the step; only a sound one
      // may be continued or restarted below.
      demand(seal && isSoundSeal(seal, binding, ready.counts), STATE);
      // An update of the application may have migrated the rows, or judge them otherwise. No phone records meanwhile, so
      // neither is the end: the walk begins again.
      if (seal.cut === cut && (seal.phase === 'checking' || seal.review === 0)) return seal;
    }
    return {
      version: 1,
      ...binding,
      cut,
      phase: 'checking',
      source: 0,
      after: '',
      processed: 0,
      total,
      review: 0,
      openVisits: 0,
      interruptedVisits: 0,
      resolvedClaims: 0,
      firstIssue: null,
    };
  }

  async function requireOneVisitPerSession([sessions, entries]: CandidateRowCounts): Promise<void> {
    // Three equal numbers make the pairing one to one: five sessions and five visits that name
    // four sessions between them are refused.
    const row = await db.first<{ linked: number }>('SELECT count(DISTINCT session_id) AS linked FROM time_entries_v2');
    demand(sessions === entries && row?.linked === entries, 'recovery_restore_candidate_linkage');
  }

  /** Rows of one table only. */
  async function walk(seal: Seal): Promise<void> {
    // The seal itself is passed for the counters, so the inspection adds open, interrupted and
    // resolved ones directly to what will be stored.
    const inspection = createCandidateInspection(db, scope, transfer, context, seal);
    // A table is left only when it lists nothing after the cursor. Unless a page fills sooner, 23
    // operations take steps of 10, 10 and 3; the fourth finds none, clears the cursor and goes on
    // to the visits.
    for (; seal.source < WALKED.length; seal.source += 1, seal.after = '') {
      const { table, key, bytes } = WALKED[seal.source]!;
      const listed = await db.all<{ id: string; bytes: number }>(
        `SELECT ${key} AS id, ${bytes} AS bytes FROM ${table} WHERE ${key} > ? ORDER BY ${key} LIMIT ${ROWS_PER_STEP}`,
        [seal.after],
      );
      for (const row of listed) {
        requirePayloadSize(row.bytes);
        // The cursor still stands before this row, so the next step begins with it.
        if (inspection.isFull(row.bytes)) return;
        const stored = await findRow<StoredRow>(db, table, { [key]: row.id });
        demand(stored, STATE);
        const issue = await inspection.inspect(table, stored, table === 'outbox_v2' ? row.bytes : 0);
        if (issue) {
          // An issue does not end the walk: the row counts as processed, and the first issue is
          // kept for the report.
          seal.review += 1;
          seal.firstIssue ??= issue;
        }
        // Moved on after the inspection, so a row cut short by a full page is inspected again in
        // the next step.
        seal.processed += 1;
        seal.after = row.id;
        current();
      }
      if (listed.length > 0) return;
    }
  }

  return runAtomicTransaction(db, 'restore_final_candidate', async () => {
    current();
    const ready = await context.requireReady();
    const now = context.now();
    demand(isPositive(now) && (await hasConfirmedOperations(db, scope, ready, binding.boundary)), INCOMPLETE);
    const seal = await readSeal(ready);
    current();
    if (seal.phase === 'checked') return toProgress(seal);

    await requireOneVisitPerSession(ready.counts);
    // A full page ends the step in the normal way, and what was proven before it is stored.
    await walk(seal).catch((error) => {
      if (!(error instanceof PageFull)) throw error;
    });
    // Reached when the last table lists nothing more; the number of rows walked must then equal
    // the total.
    if (seal.source === WALKED.length) {
      demand(seal.processed === seal.total, STATE);
      seal.phase = 'checked';
    }
    // Claims that the walk has closed are changes too.
    seal.cut = await readCut(db, scope, ready.counts);
    await charge(0);
    current();
    const value = JSON.stringify(seal);
    const replace = 'ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at';
    await insertRow(db, 'schema_meta', { key: SEAL_KEY, value, updated_at: now }, replace);
    current();
    return toProgress(seal);
  });
}

/** The complete seal of a candidate that is still exactly what was sealed. Writes nothing. */
export async function readFinalCandidateSeal(
  db: SqliteConnection,
  scope: RestoreScope,
  transfer: RestoreTransfer,
  context: SealContext,
): Promise<FinalCandidateSeal> {
  context.current();
  const binding = await bindingOf(scope, transfer, context);
  const ready = await context.requireReady();
  const stored = await findRow<{ value: string }>(db, 'schema_meta', { key: SEAL_KEY });
  const seal = stored && parseSeal(stored.value);
  const isComplete = seal && isSoundSeal(seal, binding, ready.counts) && seal.phase === 'checked' && seal.review === 0;
  demand(isComplete && (await hasConfirmedOperations(db, scope, ready, binding.boundary)), INCOMPLETE);
  // Compared last, against the ledger as it is now: a recorded write since the sealing refuses the
  // candidate, even if its rows would still pass.
  demand(seal.cut === (await readCut(db, scope, ready.counts)), CHANGED);
  context.current();
  return { ...toProgress(seal), counts: ready.counts, cut: seal.cut };
}

/**
 * Sessions are left out, as they are not walked on their own. Counts of 5, 5, 9 and 2 give 16
 * rows.
 */
const totalOf = ([, entries, outboxes, claims]: CandidateRowCounts) => entries + outboxes + claims;

function parseSeal(text: string): Seal | null {
  // Text over the limit is not even parsed; like broken JSON it ends as null, which both callers
  // refuse.
  const seal = text.length <= MOST_SEAL_BYTES ? parsedOrNothing(text) : null;
  return importObject(seal) ? (seal as unknown as Seal) : null;
}

/**
 * Besides shape and binding, the numbers must fit together: a source of 3 goes with a checked
 * phase and an empty cursor, a smaller one with checking, and an issue is named exactly when the
 * review count is above zero.
 */
function isSoundSeal(seal: Seal, { identity, boundary }: Binding, counts: CandidateRowCounts): boolean {
  const { phase, source, after, processed, total, review, firstIssue } = seal;
  const { openVisits, interruptedVisits, resolvedClaims } = seal;
  const [, entries, , claims] = counts;
  const isDone = phase === 'checked';
  return (
    seal.version === 1 &&
    seal.identity === identity &&
    seal.boundary === boundary &&
    (phase === 'checking' || isDone) &&
    (after === '' || importText(after)) &&
    [source, processed, total, review, openVisits, interruptedVisits, resolvedClaims].every(importInteger) &&
    total === totalOf(counts) &&
    processed <= total &&
    review <= processed &&
    sumOf([openVisits, interruptedVisits]) <= entries &&
    resolvedClaims <= claims &&
    source <= WALKED.length &&
    (source === WALKED.length) === isDone &&
    (!isDone || (processed === total && after === '')) &&
    (firstIssue === null || importText(firstIssue)) &&
    (review === 0) === (firstIssue === null)
  );
}

/**
 * Keeps the binding, the cut and the cursor out of the progress.
 */
function toProgress(seal: Seal): FinalValidationProgress {
  const { phase, processed, total, review, openVisits, interruptedVisits, resolvedClaims, firstIssue } = seal;
  return { phase, processed, total, review, openVisits, interruptedVisits, resolvedClaims, firstIssue };
}
