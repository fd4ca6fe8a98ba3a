import type { SqliteConnection } from '#platform/sqlite';
import {
  checkedRestoreManifest,
  type Digest,
  demand,
  type RestoreAuthority,
  type RestoreReceipt,
  restorePreparedCandidateHash,
} from '@/services/recovery/formats';
import { signRestoreMessage } from '@/services/recovery/restoreClient';
import { createRestoreStaging } from '../staging';
import type { ReceiptQuestion } from './receiptLookup';

export interface RestoreImportDependencies {
  authority(): Promise<RestoreAuthority>;
  /** The staging database. */
  database(): Promise<SqliteConnection>;
  digest: Digest;
  availableBytes(): Promise<number>;
  now(): number;
  /** The functions of "attendanceRecoveryRestoreStorage", by their short names. */
  action(name: string, request: Record<string, unknown>): Promise<unknown>;
  lookup(authority: RestoreAuthority, question: ReceiptQuestion): Promise<unknown>;
}

export type RestoreImport = Awaited<ReturnType<typeof openRestoreImport>>;

/** Everything that one call knows of its restore. It is asked of the server each time, so nothing of it can go stale. */
export async function openRestoreImport(dependencies: RestoreImportDependencies, receipt: RestoreReceipt) {
  demand(receipt.status === 'approved', 'recovery_restore_not_approved');
  const { digest, availableBytes } = dependencies;
  const authority = await dependencies.authority();
  const isCurrent = () => authority.isCurrent();
  /** Waits for one step, whose answer counts only while the same worker is signed in. */
  async function step<T>(work: Promise<T>): Promise<T> {
    const answer = await work;
    demand(isCurrent(), 'recovery_owner_changed');
    return answer;
  }

  /** The order of the terms is the order in which they are signed. */
  async function ask(name: string, tag: string, terms: Record<string, unknown>): Promise<unknown> {
    const { grantId } = authority;
    const request = { grantId, restoreId: receipt.restoreId, expectedRevision: receipt.revision, ...terms };
    const signature = await signRestoreMessage(authority, [tag, ...Object.values(request)]);
    return step(dependencies.action(name, { ...request, signature }));
  }

  async function readManifestPage(afterOrdinal: number) {
    const page = await ask('readRestoreManifestPage', 'attendance_recovery_restore_manifest_v1', { afterOrdinal });
    return checkedRestoreManifest(page, authority, receipt);
  }

  const firstPage = await readManifestPage(0);
  const { scope, transfer } = firstPage;
  const candidateHash = await step(restorePreparedCandidateHash(scope, digest));
  demand(!transfer || transfer.candidateHash === candidateHash, 'recovery_restore_preparation_changed');
  const database = await step(dependencies.database());
  return {
    scope,
    transfer,
    firstPage,
    staging: createRestoreStaging(database, { digest, isCurrent, availableBytes }),
    step,
    readManifestPage,
    readPack: (pack: { ordinal: number; source: string; packId: string }) =>
      ask('readRestorePack', 'attendance_recovery_restore_pack_v1', {
        ordinal: pack.ordinal,
        source: pack.source,
        packId: pack.packId,
      }),
    lookup: (question: ReceiptQuestion) => dependencies.lookup(authority, question),
  };
}
