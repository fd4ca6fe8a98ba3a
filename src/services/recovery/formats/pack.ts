export const MAX_PACK_RECORDS = 200;
export const MAX_PACK_BYTES = 716_800;

export const BARRIER_TABLE = 'recovery_barrier_v1';
export const BARRIER_ID = 'baseline_complete';
export const NATIVE_OUTBOX_TABLE = 'attendance_sync_outbox';

export type RecoverySource = 'offline_v2' | 'native';

/** Whose recovery data it is. The session's generation plays no part: a copy outlives sign-ins. */
export interface RecoveryScope {
  companyId: string;
  workerId: string;
  installKeyId: string;
}

/** One numbered run of changes. */
export interface RecoveryStream extends RecoveryScope {
  projectId: string;
  source: RecoverySource;
  epoch: string;
}

export type RecoveryRow = Record<string, string | number | boolean | null>;

export interface RecoveryPackRecord {
  sequence: number;
  sourceTable: string;
  recordId: string;
  changeKind: 'upsert' | 'tombstone';
  record: RecoveryRow;
}

export interface RecoveryExportPage {
  fromSequence: number;
  toSequence: number;
  baselineCompleteSequence: number | null;
  records: RecoveryPackRecord[];
}

export interface RecoveryPackV1 extends RecoveryStream, RecoveryExportPage {
  version: 1;
  previousPackId: string | null;
}

/** A pack's id is the hash of its text, so the members keep this order. */
export function buildPack(
  { companyId, workerId, projectId, installKeyId, source, epoch }: RecoveryStream,
  { fromSequence, toSequence, baselineCompleteSequence, records }: RecoveryExportPage,
  previousPackId: string | null,
): RecoveryPackV1 {
  return {
    version: 1,
    companyId,
    workerId,
    projectId,
    installKeyId,
    source,
    epoch,
    fromSequence,
    toSequence,
    baselineCompleteSequence,
    previousPackId,
    records,
  };
}

/** Says that every row that was there before the stream began stands in it by now. */
export function barrierRecord(
  { companyId, workerId, projectId }: Pick<RecoveryStream, 'companyId' | 'workerId' | 'projectId'>,
  sequence: number,
): RecoveryPackRecord {
  return {
    sequence,
    sourceTable: BARRIER_TABLE,
    recordId: BARRIER_ID,
    changeKind: 'upsert',
    record: { company_id: companyId, worker_id: workerId, project_id: projectId, captured_through: sequence - 1 },
  };
}
