import type { LocalRecoveryInvalidationReason } from '@/database/offlineV2/controlRecords';

/** The native side of the agreement on the attendance ledger. */
export interface IOSLocalRecoveryNativePort {
  begin(owner: { companyId: string; workerId: string }): Promise<unknown>;
  complete(request: { challenge: string }): Promise<unknown>;
  cancel(request: { challenge: string }): Promise<unknown>;
  /** Answers {held: true} once the native side no longer relies on the ledger. */
  willChange(request: { reason: LocalRecoveryInvalidationReason }): Promise<unknown>;
}

/** This build's native core takes no part in local recovery. */
export function needsIOSLocalRecoveryHandling(_nativeModule?: unknown): boolean {
  return false;
}

export function getIOSLocalRecoveryNativePort(): IOSLocalRecoveryNativePort | undefined {
  return undefined;
}

export function getIOSLocalRecoveryLifecycle():
  | { willChange(reason: LocalRecoveryInvalidationReason): Promise<void> }
  | undefined {
  return undefined;
}
