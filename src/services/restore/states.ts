import type { ReceiptOutcome } from './types';

/** What the server's answer makes of an operation of the copy. */
export const RECEIPT_OUTCOMES = {
  all: ['accepted', 'pending', 'review', 'resolved_by_review'] as readonly ReceiptOutcome[],
  /** The office has it, and nothing is left to be sent. */
  settled: ['accepted', 'resolved_by_review'] as readonly ReceiptOutcome[],
};
