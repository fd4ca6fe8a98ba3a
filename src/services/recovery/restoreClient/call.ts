import { RESTORE_INTENT_PREFIX } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import {
  type Digest,
  demand,
  importText,
  isRestoreDraft,
  type RecoveryScope,
  type RestoreAuthority,
  type RestoreDraft,
  type RestoreReceipt,
} from '../formats';
import { checkedReceipt, RECEIPT_MISMATCH } from './answers';

type Arguments = Record<string, unknown>;

export interface RestoreClientDependencies {
  authority(options?: { transfer: true }): Promise<RestoreAuthority>;
  randomId(): string;
  digest: Digest;
  storage: {
    read(key: string): Promise<RestoreDraft | null>;
    /** False when what is stored is no longer the expected draft. */
    compareAndSet(key: string, expected: RestoreDraft | null, next: RestoreDraft): Promise<boolean>;
  };
  /** The copy of this restore is on the phone: it asks nothing of the server any more. */
  isActivated(restoreId: string): Promise<boolean>;
  /** The functions of "attendanceRecoveryRestores", by their short names. */
  remote: Record<'query' | 'mutation', (name: string, args: Arguments) => Promise<unknown>>;
}

const LOCAL_INVALID = 'recovery_restore_local_invalid';

/** Under which a phone keeps what it asks of the server for this worker. */
export const restoreIntentKey = ({ companyId, workerId, installKeyId }: RecoveryScope) =>
  `${RESTORE_INTENT_PREFIX}${JSON.stringify([companyId, workerId, installKeyId])}`;

/** The signature of the install key over exactly this array, made for the current owner only. */
export async function signRestoreMessage(authority: RestoreAuthority, message: unknown[]): Promise<string> {
  demand(authority.isCurrent(), 'recovery_owner_changed');
  const signed = await authority.sign(JSON.stringify(message));
  demand(authority.isCurrent(), 'recovery_owner_changed');
  demand(signed?.keyId === authority.installKeyId && importText(signed.signature), 'recovery_install_key_changed');
  return signed.signature;
}

/** The function that a draft asks for, with its arguments and the array that is signed. */
function requestOf(draft: RestoreDraft, grantId: string): [name: string, args: Arguments, message: unknown[]] {
  if (draft.transfer) {
    const { restoreId, operationId, expectedRevision, expectedGeneration, candidateHash } = draft.transfer;
    const terms = [restoreId, expectedRevision, operationId, expectedGeneration, candidateHash];
    return [
      'transferAuthority',
      { restoreId, operationId, expectedRevision, expectedGeneration, candidateHash },
      ['attendance_recovery_transfer_v1', grantId, ...terms],
    ];
  }
  if (draft.cancellation) {
    const { operationId, restoreId, expectedRevision } = draft.cancellation;
    return [
      'cancelRestore',
      { operationId, restoreId, expectedRevision },
      ['attendance_recovery_restore_cancel_v1', grantId, restoreId, operationId, expectedRevision],
    ];
  }
  const { requestId } = draft;
  const { pointId, revision, inventoryHash } = draft.candidate;
  return [
    'requestRestore',
    { requestId, sourcePointId: pointId, sourceRevision: revision, sourceHash: inventoryHash },
    ['attendance_recovery_restore_request_v1', grantId, requestId, pointId, revision, inventoryHash],
  ];
}

/** One operation of the client: its authority, the draft that it found, and steps that stop when the owner changes. */
export async function beginCall(dependencies: RestoreClientDependencies, options?: { transfer: true }) {
  const { storage, remote } = dependencies;
  const authority = await dependencies.authority(options);
  const checkOwner = () => demand(authority.isCurrent(), 'recovery_owner_changed');
  checkOwner();
  const { companyId, workerId, installId, installKeyId, grantId } = authority;
  demand([companyId, workerId, installId, installKeyId, grantId].every(importText), 'recovery_restore_authority');
  const key = restoreIntentKey(authority);
  const draft = await storage.read(key);
  checkOwner();
  demand(draft === null || isRestoreDraft(draft), LOCAL_INVALID);

  async function ask(kind: 'query' | 'mutation', name: string, args: Arguments, message: unknown[]): Promise<unknown> {
    const signature = await signRestoreMessage(authority, message);
    const answer = await remote[kind](name, { grantId, ...args, signature });
    checkOwner();
    return answer;
  }

  async function send(sent: RestoreDraft): Promise<RestoreReceipt> {
    const receipt = checkedReceipt(await ask('mutation', ...requestOf(sent, grantId)), authority, sent);
    demand(!sent.transfer || receipt.transfer, RECEIPT_MISMATCH);
    return receipt;
  }

  return {
    authority,
    draft,
    checkOwner,
    ask,
    /** What was stored stays where another change of it was faster. */
    save: (next: RestoreDraft) => storage.compareAndSet(key, draft, next),
    send,
    async status(of: RestoreDraft): Promise<RestoreReceipt | null> {
      const { requestId } = of;
      const message = ['attendance_recovery_restore_status_v1', grantId, requestId];
      const answer = await ask('query', 'getMyRestore', { requestId }, message);
      return answer === null ? null : checkedReceipt(answer, authority, of);
    },
    /** Stored first: whatever becomes of the answer, the next attempt sends the same. */
    async saveAndSend(next: RestoreDraft): Promise<RestoreReceipt> {
      checkOwner();
      demand(isRestoreDraft(next), LOCAL_INVALID);
      const isSaved = await storage.compareAndSet(key, draft, next);
      checkOwner();
      demand(isSaved, 'recovery_restore_local_changed');
      return send(next);
    },
  };
}
