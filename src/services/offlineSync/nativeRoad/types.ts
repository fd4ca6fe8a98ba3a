import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import type { EntryLinkageResolution } from '@/database/offlineV2';
import type { CanonicalLinkageHint } from '@/services/attendanceCore/checkoutCompletion';
import type { NativeAttendancePayload } from '@/services/attendanceCore/payloads';

export interface MaterializationOptions {
  /** "background_sync", "generic_early" or "startup_canonical": when in the life of the application this happens. */
  attemptPhase: string;
  /** Names the caller, to the native core and to the ledger. */
  claimOwner: string;
  /** The local visit that a native check-out should close. */
  canonicalLinkageHint: CanonicalLinkageHint | null;
  /** Leaves the work to a convergence run of the start, while there is one. */
  deferToStartupRecovery: boolean;
  workerId: string | null;
}

export interface NativeMaterializationRowResult {
  outboxId: string;
  operationId: string;
  action: NativeAttendancePayload['action'];
  attemptPhase: string;
  /** The ledger holds what the row says, since now or since earlier. */
  pushed: boolean;
  claimKey: string | null;
  claimStateBefore: string | null;
  claimStateAfter: string | null;
  linkageStatus: EntryLinkageResolution['status'] | null;
  canonicalHintUsed: boolean;
  classification: string | null;
  errorCode: string | null;
  errorMessage: string | null;
  entryId: string | null;
  sessionId: string | null;
}

export interface NativeMaterializationResult {
  pushed: number;
  errors: string[];
  /** The pass ended before it claimed anything. */
  deferred: boolean;
  deferredReason: string | null;
  rowResults: NativeMaterializationRowResult[];
}

/** The result of a row, with what is not said left empty; its links are those of the payload. */
export function rowResultOf(
  { outboxId, operationId }: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  { attemptPhase }: Pick<MaterializationOptions, 'attemptPhase'>,
  outcome: Partial<NativeMaterializationRowResult> & Pick<NativeMaterializationRowResult, 'pushed'>,
): NativeMaterializationRowResult {
  return {
    outboxId,
    operationId,
    action: payload.action,
    attemptPhase,
    claimKey: null,
    claimStateBefore: null,
    claimStateAfter: null,
    linkageStatus: null,
    canonicalHintUsed: false,
    classification: null,
    errorCode: null,
    errorMessage: null,
    entryId: payload.offlineV2EntryId ?? payload.localEntryId ?? payload.entryLookupId,
    sessionId: payload.offlineV2SessionId ?? payload.sessionId,
    ...outcome,
  };
}
