import { readCallFailure } from '@/services/foundation/callFailure';
import { PAUSED, refusalOf } from '../refusals';

export type DeliveryStage = 'open' | 'reserve' | 'upload' | 'finalize' | 'receipt';

/** It names the transaction, "apply_media_receipt": a database that is only busy would read as a false receipt. */
const STORE_PREFIX = /^MobileAgentV1 transaction failed \[[^\]]*\]: /;

/** The first that fits counts. Media has no requeue, so whatever is not known to be final is tried again. */
const CLASSES: { words: RegExp; stage?: DeliveryStage; errorCode: string; retryable: boolean }[] = [
  { words: /capability_unavailable/i, errorCode: 'media_backend_capability_unavailable', retryable: true },
  { words: /key is unavailable/i, errorCode: 'media_key_unavailable', retryable: false },
  { words: /integrity/i, errorCode: 'media_integrity_failed', retryable: false },
  // From anywhere but the vault, the word is about a session or a proxy.
  { words: /authentication/i, stage: 'open', errorCode: 'media_integrity_failed', retryable: false },
  { words: /receipt/i, errorCode: 'media_receipt_invalid', retryable: false },
  { words: /size|byte length/i, errorCode: 'media_size_invalid', retryable: false },
];

export function classifyDeliveryFailure(error: unknown, at: DeliveryStage): { errorCode: string; retryable: boolean } {
  const refusal = refusalOf(error);
  // The same messages as a text's: the office may have closed the conversation.
  if (at !== 'open' && refusal && refusal !== PAUSED) return { errorCode: refusal, retryable: false };
  const message = readCallFailure(error).message.replace(STORE_PREFIX, '');
  const found = CLASSES.find(({ words, stage = at }) => stage === at && words.test(message));
  return { errorCode: found?.errorCode ?? 'media_delivery_failed', retryable: found?.retryable ?? true };
}
