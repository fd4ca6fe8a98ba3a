/*
 * Sums up a snapshot so that a later change to it shows: row counts and SHA-256 digests per table,
 * the companies, workers and generations found, the latest times, and the receipt data of the
 * outbox. A ManifestWriter takes the tables one after another, show collecting from the rows and
 * endTable adding the digest, and finish sorts and assembles what has gathered, so it has to come
 * last. buildRecoveryManifest runs this over a snapshot in memory, both to make a manifest and to
 * check one.
 */
import { crypto } from '#platform/crypto';
import { OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { type PlainRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { importInteger, isAbsent } from '../formats';
import type { OfflineV2Snapshot } from './payload';
import type { SnapshotMember } from './tables';

export type LocalRecoveryManifest = ReturnType<ManifestWriter['finish']>;

/** By character code, so that a manifest is the same in whatever language the phone is. */
const byText = (a: string, b: string) => (a < b ? -1 : Number(a > b));

/**
 * Looks for both spellings, because ledger rows carry field names and evidence rows carry column
 * names.
 */
const companyOf = (row: PlainRecord) => trimmedOrNull(row.companyId ?? row.company_id);
const CRITICAL: readonly SnapshotMember[] = ['sessions', 'timeEntries', 'outbox'];

/**
 * Starting from null, the values 5, 3 and null give 5, 5 and 5. An absent value is turned into NaN
 * first, since Number(null) is 0 and would pass for a time.
 */
function higher(highest: number | null, value: unknown): number | null {
  const number = isAbsent(value) ? Number.NaN : Number(value);
  return Number.isFinite(number) ? Math.max(highest ?? number, number) : highest;
}

/**
 * Gaps in the receipt become null, because JSON.stringify would drop an undefined member from the
 * text that the import compares.
 */
function receiptBindingOf(row: PlainRecord) {
  return {
    operationId: row.operationId,
    idempotencyKey: row.idempotencyKey,
    receiptId: row.serverReceiptId ?? null,
    receiptStatus: row.serverReceiptStatus ?? null,
    receiptAt: row.serverReceiptAt ?? null,
    payloadHash: row.payloadHash ?? null,
  };
}

/** Proves that a snapshot is whole and unchanged. It forgets each row that it was shown. */
export class ManifestWriter {
  private readonly companies = new Set<string>();
  private readonly workers = new Set<string>();
  private readonly generations = new Set<number>();
  private readonly tables: { name: string; rowCount: number; sha256: string }[] = [];
  private readonly receipts: ReturnType<typeof receiptBindingOf>[] = [];
  private createdAt: number | null = null;
  private updatedAt: number | null = null;
  private hasUnscopedRows = false;

  /**
   * Only adds to what has been gathered, so the list of one member may also be shown in several
   * parts.
   */
  show(member: string, list: unknown): void {
    const isCritical = CRITICAL.includes(member as SnapshotMember);
    for (const row of recordsOf(list)) {
      const company = companyOf(row);
      const worker = trimmedOrNull(row.workerId ?? row.worker_id);
      const generation = row.sessionGeneration ?? row.session_generation;
      // A missing company matters only in the critical tables; elsewhere the row is just not
      // counted towards any.
      if (company) this.companies.add(company);
      else if (isCritical) this.hasUnscopedRows = true;
      if (worker) this.workers.add(worker);
      if (!isAbsent(generation) && importInteger(Number(generation))) this.generations.add(Number(generation));
      this.createdAt = higher(this.createdAt, row.createdAt ?? row.created_at);
      this.updatedAt = higher(this.updatedAt, row.updatedAt ?? row.updated_at ?? row.serverReceiptAt);
      // Every outbox row is kept, with or without a receipt, so the length of this list serves as
      // operationCount.
      if (member === 'outbox') this.receipts.push(receiptBindingOf(row));
    }
  }

  /** Takes the JSON of the whole list. */
  async endTable(name: string, rowCount: number, json: string | Uint8Array): Promise<void> {
    // The digest depends on the order of the rows and of the fields within them, so the same rows
    // in another order do not match.
    this.tables.push({ name, rowCount, sha256: await crypto.sha256(json) });
  }

  /** The import compares texts, so the members keep this order. */
  finish(createdAt: number, offlineV2SchemaVersion: number = OFFLINE_V2_SCHEMA_VERSION) {
    // Rows of two companies and an outbox row without one give multiple_companies and
    // unscoped_critical_rows, and either alone makes companyUploadEligible false.
    const companyUploadBlockReasons = [
      this.companies.size === 0 && 'missing_company_scope',
      this.companies.size > 1 && 'multiple_companies',
      this.hasUnscopedRows && 'unscoped_critical_rows',
    ].filter((reason) => reason !== false);
    return {
      schemaVersion: 'recovery_manifest_v1',
      createdAt,
      offlineV2SchemaVersion,
      companyIds: [...this.companies].sort(byText),
      workerIds: [...this.workers].sort(byText),
      sessionGenerations: [...this.generations].sort((a, b) => a - b),
      highWatermark: { createdAt: this.createdAt, updatedAt: this.updatedAt, operationCount: this.receipts.length },
      tables: this.tables.sort((a, b) => byText(a.name, b.name)),
      receiptBindings: this.receipts.sort((a, b) => byText(String(a.operationId), String(b.operationId))),
      companyUploadEligible: companyUploadBlockReasons.length === 0,
      companyUploadBlockReasons,
    };
  }
}

export async function buildRecoveryManifest(
  snapshot: OfflineV2Snapshot,
  createdAt: number,
  offlineV2SchemaVersion?: number,
): Promise<LocalRecoveryManifest> {
  const manifest = new ManifestWriter();
  for (const [name, list] of Object.entries(snapshot)) {
    // An empty list is not skipped: it is entered with a rowCount of 0, so a table that was empty
    // differs from one that the snapshot lacks.
    if (!Array.isArray(list)) continue;
    manifest.show(name, list);
    await manifest.endTable(name, list.length, JSON.stringify(list));
  }
  return manifest.finish(createdAt, offlineV2SchemaVersion);
}
