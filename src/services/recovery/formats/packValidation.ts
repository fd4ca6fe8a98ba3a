/*
 * Decides whether an unknown value is a recovery pack that may be kept or restored. The envelope
 * is checked first, because the walk over the records relies on its range and its record count.
 * Each record is then held against its place in the sequence, its table's columns and the pack's
 * scope, and payload text goes on to the payload rules. The walk also looks for the barrier, which
 * must agree with the baseline that the pack names. The first broken rule ends the check with its
 * code, so the order of the checks decides which code a caller sees.
 */
import { RECOVERY_EXPORT_SOURCES, type RecoveryExportSource } from '@/database/offlineV2/schema/recoveryExport';
import { demand, importHash, importInteger, importObject } from '@/utils/importValues';
import type { PlainRecord } from '@/utils/plainData';
import { BARRIER_ID, BARRIER_TABLE, MAX_PACK_RECORDS, NATIVE_OUTBOX_TABLE, type RecoveryPackV1 } from './pack';
import { validatePayload, validateRecoveryReviewEvidence } from './payloadValidation';
import { hasExactly, isFilledText } from './values';

const SCOPE_MEMBERS = ['companyId', 'workerId', 'projectId', 'installKeyId', 'epoch'];
const RANGE_MEMBERS = ['fromSequence', 'toSequence', 'baselineCompleteSequence', 'previousPackId'];
const PACK_MEMBERS = ['version', 'source', 'records', ...SCOPE_MEMBERS, ...RANGE_MEMBERS];
const ENTRY_MEMBERS = ['sequence', 'sourceTable', 'recordId', 'changeKind', 'record'];
const SCOPE_COLUMNS = ['company_id', 'worker_id', 'project_id'];
/** Packs of older versions lack it. */
const OPTIONAL_COLUMN = 'review_resolution_json';

/**
 * The only tables that a pack may hold, with their exact columns. The barrier needs no key column,
 * since its record id is fixed and validateEntry returns before it would look one up.
 */
const TABLES: readonly RecoveryExportSource[] = [
  ...RECOVERY_EXPORT_SOURCES,
  {
    table: NATIVE_OUTBOX_TABLE,
    keyColumn: 'outbox_id',
    columns: ['outbox_id', ...SCOPE_COLUMNS, 'operation_id', 'payload_json', 'state', 'created_at'],
  },
  { table: BARRIER_TABLE, keyColumn: '', columns: [...SCOPE_COLUMNS, 'captured_through'] },
];

function requireObject(value: unknown): asserts value is PlainRecord {
  demand(importObject(value), 'recovery_object_required');
}

function requireMembers(value: unknown, members: readonly string[]): asserts value is PlainRecord {
  requireObject(value);
  demand(hasExactly(value, members), 'recovery_record_fields');
}

function requireInteger(value: unknown): asserts value is number {
  demand(importInteger(value), 'recovery_integer_required');
}

function requireText(value: unknown): asserts value is string {
  demand(isFilledText(value), 'recovery_scope_required');
}

/**
 * The pack itself, or a failure with the code of the first broken rule. The known baseline is the barrier's sequence
 * where an earlier pack of the stream holds it.
 */
export function validateRecoveryPack(value: unknown, knownBaseline: number | null = null): RecoveryPackV1 {
  const pack = checkedEnvelope(value);
  // A baseline from an earlier pack must lie before this one: with fromSequence 3, the values 1
  // and 2 are possible.
  if (knownBaseline !== null) {
    requireInteger(knownBaseline);
    demand(knownBaseline >= 1 && knownBaseline < pack.fromSequence, 'recovery_baseline_unproven');
  }
  let baseline = knownBaseline;
  for (const [position, entry] of pack.records.entries()) {
    // The sequence follows from the position, so a gap, a duplicate or a swapped pair fails: in a
    // pack from 3, the second entry must be 4.
    validateEntry(entry, pack.fromSequence + position, pack);
    if (entry.sourceTable !== BARRIER_TABLE) continue;
    // Fails on a second barrier in the pack, and on a first one where the baseline was already
    // known.
    demand(baseline === null, 'recovery_barrier_invalid');
    baseline = entry.sequence;
  }
  // Works in both directions: a named baseline needs its barrier, and a barrier or known baseline
  // must be named. With neither, the member has to be null.
  demand(pack.baselineCompleteSequence === baseline, 'recovery_baseline_unproven');
  return pack;
}

function checkedEnvelope(pack: unknown): RecoveryPackV1 {
  requireMembers(pack, PACK_MEMBERS);
  const { version, source, fromSequence, toSequence, previousPackId, records } = pack;
  demand(version === 1 && (source === 'native' || source === 'offline_v2'), 'recovery_version_or_source');
  for (const member of SCOPE_MEMBERS) requireText(pack[member]);
  requireInteger(fromSequence);
  requireInteger(toSequence);
  // Both ends belong to the range, so 1 to 2 counts two records.
  const count = toSequence - fromSequence + 1;
  demand(
    fromSequence >= 1 && count >= 1 && count <= MAX_PACK_RECORDS && Array.isArray(records) && records.length === count,
    'recovery_sequence_gap_or_limit',
  );
  // Only the pack that starts the stream at 1 has no predecessor; a later one must name its
  // predecessor's hash.
  demand(fromSequence === 1 ? previousPackId === null : importHash(previousPackId), 'recovery_previous_invalid');
  return pack as unknown as RecoveryPackV1;
}

function validateEntry(entry: unknown, expectedSequence: number, pack: RecoveryPackV1): void {
  requireMembers(entry, ENTRY_MEMBERS);
  const { sequence, sourceTable, recordId, changeKind, record } = entry;
  requireInteger(sequence);
  demand(
    sequence === expectedSequence && (changeKind === 'upsert' || changeKind === 'tombstone'),
    'recovery_record_gap',
  );
  requireText(sourceTable);
  requireObject(record);
  const source = TABLES.find(({ table }) => table === sourceTable);
  demand(source, 'recovery_table_not_allowed');
  // The optional column is expected only where the record has it. A table that doesn't list it,
  // such as the native outbox, still refuses it as an extra member.
  requireMembers(
    record,
    source.columns.filter((column) => column !== OPTIONAL_COLUMN || column in record),
  );
  if (sourceTable === 'outbox_v2') validateRecoveryReviewEvidence(record);
  const isBarrier = sourceTable === BARRIER_TABLE;
  // The native outbox belongs to native packs and every other listed table to offline_v2 packs;
  // the barrier may stand in both.
  demand(isBarrier || (sourceTable === NATIVE_OUTBOX_TABLE) === (pack.source === 'native'), 'recovery_source_mismatch');
  demand(
    record.company_id === pack.companyId && record.worker_id === pack.workerId && record.project_id === pack.projectId,
    'recovery_record_scope_mismatch',
  );
  if (isBarrier) {
    demand(recordId === BARRIER_ID && changeKind === 'upsert', 'recovery_barrier_invalid');
    requireInteger(record.captured_through);
    // The barrier speaks for everything before itself, so at sequence 2 it must say 1.
    demand(record.captured_through === sequence - 1, 'recovery_barrier_invalid');
    return;
  }
  requireText(recordId);
  // Ties the entry's id to the key inside the row, so the two cannot name different records.
  demand(recordId === record[source.keyColumn], 'recovery_record_identity');
  demand(Object.values(record).every(isFlat), 'recovery_record_value');
  if ('payload_json' in record) validatePayload(record.payload_json, sourceTable, pack);
}

/**
 * Number.isFinite is false for what is not a number, so objects, arrays and undefined fail here
 * along with NaN and the infinities.
 */
function isFlat(value: unknown): boolean {
  return value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);
}
