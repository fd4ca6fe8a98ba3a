import type { SqliteConnection } from '#platform/sqlite';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import type { Digest, RestoreTransfer } from '@/services/recovery/formats';

export type ReceiptOutcome = 'accepted' | 'pending' | 'review' | 'resolved_by_review';
export type LinkOutcome = 'valid' | 'review' | 'interruption' | 'nativePending' | 'tombstones';

/** Points at the newest version of one record of the copy; a row of `restore_record_refs_v1`. */
export interface RestoreRecordRef {
  source_table: string;
  record_id: string;
  ordinal: number;
  sequence: number;
  pack_id: string;
  record_offset: number;
  change_kind: 'upsert' | 'tombstone';
}

export interface RestoreRecord {
  ref: RestoreRecordRef;
  row: StoredRow;
  deleted: boolean;
}

/** What every stage is given. The gate answers what the stages before it have counted. */
export interface RestoreStageContext<Ready = void> {
  /** Fails unless every earlier stage is complete. To be asked at the start of each of the stage's transactions. */
  requireReady(): Promise<Ready>;
  /** Pays for new rows in the transaction that writes them. Rows rewritten in place need room, but cost nothing. */
  charge(bytes: number, rewrittenBytes?: number): Promise<void>;
  /** Fails once another worker is signed in, or the grant has ended. */
  current(): void;
  now(): number;
  digest: Digest;
}

export interface TransferStageContext<Ready> extends RestoreStageContext<Ready> {
  transfer?: RestoreTransfer;
}

/** Rows of the candidate ledger: sessions, time entries, outbox rows, native checkout claims. */
export type CandidateRowCounts = [sessions: number, entries: number, outboxes: number, claims: number];

export interface CandidateReady {
  counts: CandidateRowCounts;
  outboxes: number;
  /** The transfer under which the native records were materialized, as `restoreTransferBoundaryJson` writes it. */
  nativeBoundary: string;
}

/** What the server knows of these operations; each stage checks the answer itself. */
export type ReceiptLookup = (operations: AttendanceReceiptOperation[]) => Promise<unknown>;

export interface NativeReceiptIdentity {
  companyId: string;
  workerId: string;
  projectId: string;
  operationId: string;
  idempotencyKey: string;
  sessionGeneration: number;
  eventType: 'checkin_create' | 'checkout_update' | 'session_interrupted';
}

export type NativeIdentityLookup = (requests: NativeReceiptIdentity[]) => Promise<unknown>;

export interface RestoreJobProgress {
  phase: 'manifest' | 'packs' | 'downloaded';
  manifestProjects: number;
  completedProjects: number;
  packCount: number;
  chargedBytes: number;
}

export interface RecordIndexProgress {
  phase: 'indexing' | 'indexed';
  processedPacks: number;
  processedRecords: number;
  recordCount: number;
}

export interface RestoreReceiptProgress extends Record<ReceiptOutcome, number> {
  source: 'offline_v2';
  phase: 'checking' | 'checked';
  position: { projectOrdinal: number; fromSequence: number; recordOffset: number };
}

export interface RestoreLinkProgress extends Record<LinkOutcome, number> {
  phase: 'checking' | 'checked';
  processed: number;
}

export interface RestoreLedgerProgress {
  phase: 'copying' | 'copied';
  processed: number;
  copied: number;
  tombstones: number;
  nativeRecords: number;
  nativePending: number;
  interruption: number;
}

export interface NativeIdentityProgress {
  phase: 'checking' | 'checked';
  processed: number;
  available: number;
  missing: number;
  review: number;
  represented: number;
  tombstones: number;
}

export interface NativeMaterializationProgress {
  phase: 'planning' | 'materializing' | 'materialized';
  planned: number;
  pending: number;
  processed: number;
  materialized: number;
  review: number;
  represented: number;
  tombstones: number;
  provisional: number;
  /** Grows with every step: one that only puts records off changes nothing else. */
  revision: number;
}

export interface CandidateReceiptProgress extends Record<ReceiptOutcome, number> {
  phase: 'checking' | 'verifying' | 'checked';
  total: number;
  processed: number;
  /** Verifying changes nothing else. */
  verified: number;
  checkedAt: number | null;
  authorityGeneration: number;
}

export interface FinalValidationProgress {
  phase: 'checking' | 'checked';
  processed: number;
  total: number;
  review: number;
  openVisits: number;
  interruptedVisits: number;
  resolvedClaims: number;
  firstIssue: string | null;
}

export interface FinalCandidateSeal extends FinalValidationProgress {
  counts: CandidateRowCounts;
  cut: string;
}

export interface RestoreActivationReceipt {
  status: 'activated';
  restoreId: string;
  authorityGeneration: number;
  activatedAt: number;
  entries: number;
  operations: number;
  historicalInterruptions: number;
}

/** The stages that ran in one advance; a stage whose turn has not come is left out. Members keep this order. */
export interface RestoreProgress extends RestoreJobProgress {
  recordIndex?: RecordIndexProgress;
  receipts?: RestoreReceiptProgress;
  links?: RestoreLinkProgress;
  ledger?: RestoreLedgerProgress;
  nativeIdentities?: NativeIdentityProgress;
  nativeMaterialization?: NativeMaterializationProgress;
  candidateReceipts?: CandidateReceiptProgress;
  transferPreparation?: { candidateHash: string };
  finalValidation?: FinalValidationProgress;
}

export interface RestoreStagingDependencies {
  digest: Digest;
  /** Whether the worker and the grant for which the copy is imported are still the present ones. */
  isCurrent(): boolean;
  availableBytes(): Promise<number> | number;
  /** This phone's own ledger, unless a test gives another. */
  openLedger?(): Promise<SqliteConnection>;
}

/** Asks the server once more. */
export type ConfirmAuthority = () => Promise<RestoreTransfer>;

/** What the activation is given beside its two databases. */
export interface ActivationServices extends Pick<RestoreStageContext, 'digest' | 'current' | 'now'> {
  availableBytes(): Promise<number> | number;
  confirmAuthority: ConfirmAuthority;
  readSeal(): Promise<FinalCandidateSeal>;
}
