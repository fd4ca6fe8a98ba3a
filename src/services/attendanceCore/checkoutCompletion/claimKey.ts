import { trimmedOrNull } from '@/utils/plainData';

/** Names one native check-out wherever it is known. */
export function deriveNativeCheckoutClaimKey(
  nativeTransitionId: string | null | undefined,
  nativeOutboxId: string | null | undefined,
): string | null {
  return trimmedOrNull(nativeTransitionId) ?? trimmedOrNull(nativeOutboxId);
}

/** The operation of a check-out whose native row names none. */
export function defaultCheckoutOperationId(claimKey: string): string {
  return `native_checkout_complete_${claimKey}`;
}
