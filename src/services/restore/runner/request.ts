import type { RestoreHoldScope } from '#platform/attendanceCore';
import type { CurrencyCheck } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import type { recoveryBridge } from '@/services/attendanceCore/recoveryBridge';
import {
  agreeIn,
  demand,
  type RestoreAuthority,
  type RestoreReceipt,
  type RestoreTransfer,
  type RestoreTransferIntent,
} from '@/services/recovery/formats';
import type { AttendanceRestoreClient } from '@/services/recovery/restoreClient';
import type { AttendanceRestoreImportService } from '../importing';
import type { RestoreActivationReceipt } from '../types';

export interface RestoreForegroundDependencies {
  /** Who is signed in, also without a connection. */
  owner(): Pick<RestoreAuthority, 'companyId' | 'workerId'> | null;
  /** A run needs all that a restore asks of the native core; looking and cancelling do not. */
  authority(isForRun: boolean): Promise<RestoreAuthority>;
  control: Pick<AttendanceRestoreClient, 'read' | 'transfer' | 'cancel'>;
  importer: AttendanceRestoreImportService;
  /** The two holds keep attendance from being recorded while it moves: in the native core, and in the ledger. */
  native: {
    read: typeof recoveryBridge.getRecoveryRestoreHold;
    acquire: typeof recoveryBridge.acquireRecoveryRestoreHold;
    release: typeof recoveryBridge.releaseRecoveryRestoreHold;
    /** Ends a hold other than this one of the ledger. */
    releaseForgotten(hold: RestoreHoldScope | null): Promise<void>;
  };
  local: {
    read(): Promise<RestoreHoldScope | null>;
    holdsAttendance(): Promise<boolean>;
    acquire(scope: RestoreHoldScope, check: CurrencyCheck): Promise<void>;
    release(scope: RestoreHoldScope): Promise<void>;
  };
  /** What an earlier run has already activated on this phone, under this transfer or any. */
  activated(
    scope: RestoreHoldScope,
    transfer?: RestoreTransfer | RestoreTransferIntent,
  ): Promise<{ receipt: RestoreActivationReceipt; transfer: RestoreTransfer } | null>;
  /** Attendance may have moved for this hold, to a key that the phone still has. */
  canGoOn(hold: RestoreHoldScope): Promise<boolean>;
  /** How far this phone's clock is behind the server's; null while that is unknown. */
  clockLag(): Promise<number | null>;
  /** Lets the screen draw. */
  yield(): Promise<void>;
}

export const HOLD_CHANGED = 'restore_hold_scope_changed';

const OWNER = ['companyId', 'workerId', 'installKeyId'] as const;
const REQUEST = [
  'restoreId',
  'requestId',
  'destinationInstallId',
  'destinationKeyId',
  'sourcePointId',
  'sourceRevision',
  'sourceHash',
];

export const isSameRequest = (a: RestoreReceipt, b: RestoreReceipt) => agreeIn(a, b, REQUEST);
export const isOfSameOwner = (hold: RestoreHoldScope, authority: RestoreAuthority) => agreeIn(hold, authority, OWNER);
/** For whom a restore holds the phone, where that is not the worker who is signed in. */
export function heldFor(
  hold: RestoreHoldScope,
  { companyId, workerId }: Pick<RestoreAuthority, 'companyId' | 'workerId'>,
) {
  if (hold.companyId !== companyId) return 'other_company';
  return hold.workerId === workerId ? null : 'colleague';
}
export const holdScope = (
  { companyId, workerId, installKeyId }: RestoreAuthority,
  { restoreId, candidateHash }: Pick<RestoreHoldScope, 'restoreId' | 'candidateHash'>,
): RestoreHoldScope => ({ companyId, workerId, installKeyId, restoreId, candidateHash });
export const isSameHold = (a: RestoreHoldScope, b: RestoreHoldScope) =>
  agreeIn(a, b, [...OWNER, 'restoreId', 'candidateHash']);

/** The work for one worker, before his eyes. It stops at the next step when either is no longer so. */
export function watchedWork(authority: RestoreAuthority, isForeground: () => boolean) {
  function check(): void {
    demand(authority.isCurrent(), 'recovery_owner_changed');
    demand(isForeground(), 'recovery_restore_paused');
  }
  check();
  return {
    check,
    async step<T>(work: Promise<T>): Promise<T> {
      const answer = await work;
      check();
      return answer;
    },
  };
}

export type WatchedWork = ReturnType<typeof watchedWork>;

/** The saved request with the server's newest receipt, provided that both are still of the request on the screen. */
export async function readShownRequest(
  { control }: RestoreForegroundDependencies,
  { step }: WatchedWork,
  authority: RestoreAuthority,
  shown: RestoreReceipt,
) {
  const { draft, receipt } = await step(control.read());
  demand(
    draft &&
      receipt &&
      draft.requestId === shown.requestId &&
      isSameRequest(receipt, shown) &&
      receipt.destinationKeyId === authority.installKeyId &&
      receipt.destinationInstallId === authority.installId,
    'recovery_restore_local_changed',
  );
  return { draft, receipt };
}
