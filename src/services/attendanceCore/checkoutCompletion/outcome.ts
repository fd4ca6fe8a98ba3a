/*
 * Translates the reason an attempt at a native check-out ended with into the full result its
 * caller reads. A table fixes the flags and the claim state for each reason, and `completionOf`
 * lays them over empty defaults, followed by what the caller knows about the attempt.
 */
import type { EntryLinkageResolution, ResolvedAttendanceEntry } from '@/database/offlineV2';
import type { OutboxRowV2 } from '@/database/offlineV2/types';

/** The local visit that a native check-out belongs to. */
export type CompletedVisit = Pick<
  ResolvedAttendanceEntry,
  'entryId' | 'sessionId' | 'workerId' | 'projectId' | 'serverEntryId' | 'checkInTs' | 'checkOutTs'
> &
  Partial<Pick<ResolvedAttendanceEntry, 'sessionStatus'>>;

/**
 * Leaves out `claimState`, for which `completionOf` has no default either, so each row of the
 * table has to name it.
 */
const NOT_COMPLETED = { completed: false, closedSuccess: false, terminal: false, claimedByOther: false };
const WAITING = { ...NOT_COMPLETED, claimState: 'retry_waiting_linkage' };
const COMPLETED = { ...NOT_COMPLETED, completed: true, terminal: true, claimState: 'done' };

/** What each reason means to the caller. */
const OUTCOMES = {
  missing_claim_key: { ...NOT_COMPLETED, claimState: null },
  claim_owned_elsewhere: { ...NOT_COMPLETED, claimedByOther: true, claimState: null },
  terminal_failure: { ...NOT_COMPLETED, terminal: true, claimState: null },
  missing: WAITING,
  ambiguous: WAITING,
  local_close_missing: WAITING,
  dead_letter: { ...NOT_COMPLETED, terminal: true, claimState: 'abandoned' },
  completed: COMPLETED,
  reused_existing_outbox: COMPLETED,
  closed: { ...COMPLETED, closedSuccess: true, claimState: 'closed_success' },
};

/**
 * Taken from the table's keys, so a reason cannot exist without its outcome.
 */
export type NativeCheckoutReason = keyof typeof OUTCOMES;

export interface NativeCheckoutCompletion {
  claimKey: string | null;
  operationId: string | null;
  /** The local check-out exists and the visit was seen closed. */
  completed: boolean;
  /** Something else had closed the visit before. */
  closedSuccess: boolean;
  /** Trying again changes nothing. */
  terminal: boolean;
  /**
   * Not terminal: a later attempt may still get the claim.
   */
  claimedByOther: boolean;
  linkageStatus: EntryLinkageResolution['status'] | null;
  entry: CompletedVisit | null;
  outboxRow: OutboxRowV2 | null;
  claimState: string | null;
  claimStateBefore: string | null;
  claimOwnerBefore: string | null;
  canonicalHintUsed: boolean;
  reason: NativeCheckoutReason;
}

/**
 * Later spreads win: `closed` with a `claimKey` of 'k' gives completed, closedSuccess and terminal
 * true, claim state 'closed_success' and key 'k'. Details can replace the table's values, even
 * with an explicit undefined, but never the reason.
 */
export function completionOf(
  reason: NativeCheckoutReason,
  details: Partial<NativeCheckoutCompletion> = {},
): NativeCheckoutCompletion {
  return {
    claimKey: null,
    operationId: null,
    linkageStatus: null,
    entry: null,
    outboxRow: null,
    claimStateBefore: null,
    claimOwnerBefore: null,
    canonicalHintUsed: false,
    ...OUTCOMES[reason],
    ...details,
    reason,
  };
}
