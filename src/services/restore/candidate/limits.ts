import { demand, importInteger, MAX_PACK_BYTES } from '@/services/recovery/formats';

/** What one step reads at once, and what it asks the server at once. */
export const MOST_PAGE_BYTES = 1_048_576;
export const MOST_EVIDENCE_BYTES = 16_384;

export function requirePayloadSize(bytes: unknown): asserts bytes is number {
  demand(importInteger(bytes) && bytes <= MAX_PACK_BYTES, 'recovery_restore_candidate_payload_size');
}
