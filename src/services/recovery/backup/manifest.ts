import { crypto } from '#platform/crypto';
import { OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { type PlainRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { importInteger, isAbsent } from '../formats';
import type { OfflineV2Snapshot } from './payload';

export type LocalRecoveryManifest = Awaited<ReturnType<typeof buildRecoveryManifest>>;

/** By character code, so that a manifest is the same in whatever language the phone is. */
const byText = (a: string, b: string) => (a < b ? -1 : Number(a > b));

const companyOf = (row: PlainRecord) => trimmedOrNull(row.companyId ?? row.company_id);
const distinctTexts = (values: (string | null)[]) =>
  [...new Set(values.filter((value) => value !== null))].sort(byText);
const numbersIn = (values: unknown[]) =>
  values
    .filter((value) => !isAbsent(value))
    .map(Number)
    .filter(Number.isFinite);

function highest(values: unknown[]): number | null {
  const numbers = numbersIn(values);
  return numbers.length > 0 ? numbers.reduce((a, b) => Math.max(a, b)) : null;
}

/** Proves that a snapshot is whole and unchanged. The import compares texts, so the members keep this order. */
export async function buildRecoveryManifest(
  snapshot: OfflineV2Snapshot,
  createdAt: number,
  offlineV2SchemaVersion: number = OFFLINE_V2_SCHEMA_VERSION,
) {
  const lists = Object.entries(snapshot)
    .filter(([, list]) => Array.isArray(list))
    .sort(([a], [b]) => byText(a, b));
  const tables = [];
  for (const [name, list] of lists) {
    tables.push({ name, rowCount: list.length, sha256: await crypto.sha256(JSON.stringify(list)) });
  }
  const rows = lists.flatMap(([, list]) => recordsOf(list));
  const outbox = recordsOf(snapshot.outbox);
  const companyIds = distinctTexts(rows.map(companyOf));
  const generations = numbersIn(rows.map((row) => row.sessionGeneration ?? row.session_generation));
  const critical = [snapshot.sessions, snapshot.timeEntries, outbox].flatMap((list) => recordsOf(list));
  const companyUploadBlockReasons = [
    companyIds.length === 0 && 'missing_company_scope',
    companyIds.length > 1 && 'multiple_companies',
    !critical.every(companyOf) && 'unscoped_critical_rows',
  ].filter((reason) => reason !== false);

  return {
    schemaVersion: 'recovery_manifest_v1',
    createdAt,
    offlineV2SchemaVersion,
    companyIds,
    workerIds: distinctTexts(rows.map((row) => trimmedOrNull(row.workerId ?? row.worker_id))),
    sessionGenerations: [...new Set(generations.filter(importInteger))].sort((a, b) => a - b),
    highWatermark: {
      createdAt: highest(rows.map((row) => row.createdAt ?? row.created_at)),
      updatedAt: highest(rows.map((row) => row.updatedAt ?? row.updated_at ?? row.serverReceiptAt)),
      operationCount: outbox.length,
    },
    tables,
    receiptBindings: outbox
      .map((row) => ({
        operationId: row.operationId,
        idempotencyKey: row.idempotencyKey,
        receiptId: row.serverReceiptId ?? null,
        receiptStatus: row.serverReceiptStatus ?? null,
        receiptAt: row.serverReceiptAt ?? null,
        payloadHash: row.payloadHash ?? null,
      }))
      .sort((a, b) => byText(String(a.operationId), String(b.operationId))),
    companyUploadEligible: companyUploadBlockReasons.length === 0,
    companyUploadBlockReasons,
  };
}
