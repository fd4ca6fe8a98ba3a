/*
 * Turns a snapshot into a flat list of rows to insert, without touching the database. Ledger rows
 * are read by the columns that their table definition names, with a few values adjusted, while
 * evidence rows bring their own column names, which are checked because they end up in SQL text.
 * Ledger rows come first, evidence follows in a fixed order. A row that breaks a rule throws, and
 * since the merge plans before it opens its transaction, nothing has been written by then.
 */
import { hexToBytes } from '@noble/hashes/utils.js';
import type { SqlValue } from '#platform/sqlite';
import { fieldOf } from '@/database/offlineV2/columns';
import { attempt } from '@/utils/attempt';
import { type PlainRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { demand, importObject } from '../../formats';
import type { OfflineV2Snapshot } from '../payload';
import { EVIDENCE_TABLES, type EvidenceMember, LEDGER_TABLES, type LedgerMember } from '../tables';

/** Streams come before what refers to them. */
const EVIDENCE_ORDER: EvidenceMember[] = [
  'authorityConvergenceRuns',
  'policyViolations',
  'locationDecisionEvidence',
  'gpsArchiveStreams',
  'gpsArchiveChunks',
  'gpsArchiveLivePulse',
  'gpsArchiveCloseRequests',
  'gpsArchiveCloseRequestsLegacyV22',
  'locationActivitySamples',
];

export interface Insertion {
  table: string;
  values: Record<string, SqlValue>;
  /** A person's decision does not come back from a file: the visit is put before them again. */
  reopensReview?: boolean;
}

/** Every row of a snapshot as it is to be inserted, in that order. Fails for a row that cannot be. */
export function planInsertions(snapshot: OfflineV2Snapshot): Insertion[] {
  const ledger = (Object.keys(LEDGER_TABLES) as LedgerMember[]).flatMap((member) =>
    recordsOf(snapshot[member]).map((row): Insertion => {
      const { table, columns } = LEDGER_TABLES[member];
      // The adjustments are spread last, so they win over what the file says.
      const fields = { ...row, ...adjustmentsOf(member, row, snapshot) };
      // Only the listed columns are looked up: a surplus field in the file is ignored, and a
      // missing one becomes null.
      const values = Object.fromEntries(
        columns.map((column) => [column, (fields[fieldOf(column)] ?? null) as SqlValue]),
      );
      // Asked of the row from the file, because in the adjusted values the state is already
      // dead_letter.
      return { table, values, reopensReview: member === 'outbox' && row.state === 'resolved_by_review' };
    }),
  );
  const evidence = EVIDENCE_ORDER.flatMap((member) => {
    const { table } = EVIDENCE_TABLES[member];
    const rows = snapshot[member];
    // A member that is missing or no list counts as empty. The elements are not filtered, so one
    // that is no object reaches evidenceValues and fails the import.
    return (Array.isArray(rows) ? rows : []).map((row) => ({ table, values: evidenceValues(table, row) }));
  });
  return [...ledger, ...evidence];
}

function adjustmentsOf(member: LedgerMember, row: PlainRecord, snapshot: OfflineV2Snapshot): PlainRecord {
  switch (member) {
    case 'timeEntries':
      return { localRevision: row.localRevision ?? 0 };
    case 'outbox':
      return {
        state: row.state === 'resolved_by_review' ? 'dead_letter' : row.state,
        reviewResolutionJson: typeof row.reviewResolutionJson === 'string' ? row.reviewResolutionJson : null,
      };
    case 'nativeCheckoutClaims':
      return { companyId: companyOfClaim(row, snapshot) };
    default:
      return {};
  }
}

/**
 * Tries the claim itself, then the time entry with its entryId, then the session with its
 * sessionId. A claim without a company that names entry e1 thus gets the company of e1, and the
 * session is asked only if that entry is missing or has none either. If all three fail, the whole
 * import does.
 */
function companyOfClaim(claim: PlainRecord, { timeEntries, sessions }: OfflineV2Snapshot): string {
  const companyId =
    trimmedOrNull(claim.companyId) ??
    trimmedOrNull(recordsOf(timeEntries).find(({ entryId }) => entryId === claim.entryId)?.companyId) ??
    trimmedOrNull(recordsOf(sessions).find(({ sessionId }) => sessionId === claim.sessionId)?.companyId);
  demand(companyId, `Backup checkout claim ${claim.claimKey} has no provable company scope.`);
  return companyId;
}

function evidenceValues(table: string, row: unknown): Insertion['values'] {
  demand(importObject(row), `Invalid evidence row in ${table} backup.`);
  const values = new Map<string, SqlValue>();
  for (const [name, value] of Object.entries(row)) {
    // JSON cannot carry bytes, so they come as hex under a name of their own and go into the
    // column compressed_bytes.
    const isBytes = name === 'compressed_bytes_hex';
    const column = isBytes ? 'compressed_bytes' : name;
    // The name becomes part of a statement.
    demand(/^[a-z][a-z0-9_]*$/.test(column), `Invalid evidence column in ${table} backup.`);
    // The keys of one object are unique, so this can only strike a row that has both
    // compressed_bytes and compressed_bytes_hex.
    demand(!values.has(column), `Duplicate evidence column in ${table} backup.`);
    const stored = isBytes ? attempt(() => hexToBytes(value as string)) : value;
    // An empty hex text passes, since an array of zero bytes is still truthy.
    demand(!isBytes || stored, 'Invalid compressed GPS archive bytes in backup.');
    values.set(column, stored as SqlValue);
  }
  demand(values.size > 0, `Empty evidence row in ${table} backup.`);
  return Object.fromEntries(values);
}
