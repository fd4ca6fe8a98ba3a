/*
 * Judges what the backend says about a batch of samples. A receipt has to account for every row or
 * it is turned into an error with a fixed prefix; the other functions sort failure messages by
 * their wording. The code that sends and splits batches uses these verdicts to choose between
 * stopping, splitting and sending in another form.
 */
import { isRecord } from '@/utils/plainData';
import { isWhole } from '../values';

export type SampleChannel = 'location' | 'activity';

/**
 * Keeps a size within 10 to 100: 7 becomes 10 and 250 becomes 100.
 */
export function clampBatchSize(size: number): number {
  return Math.min(Math.max(size, 10), 100);
}

/** Throws unless the backend's answer accounts for every row of the batch. */
export function assertSampleBatchReceiptCoversAllRows(channel: SampleChannel, receipt: unknown, rows: number): void {
  if (rows <= 0) return;
  // The prefix is a contract with isPartialSampleReceiptError, which recognizes these errors by
  // it; the two must change together.
  const partial = (detail: string) => new Error(`partial_${channel}_sample_receipt: ${detail}`);
  if (!isRecord(receipt)) throw partial('missing aggregate confirmation');
  const has = (member: string) => receipt[member] !== undefined;
  const count = (member: string) => {
    const value = receipt[member];
    if (!isWhole(value)) throw partial(`invalid ${member} count`);
    return value;
  };
  // Duplicates may come as a list of ids or as a count; if absent they are 0. A null is neither
  // and throws.
  const duplicates = () => {
    const skipped = receipt.skippedDuplicates;
    if (!Array.isArray(skipped)) return has('skippedDuplicates') ? count('skippedDuplicates') : 0;
    if (!skipped.every((id) => typeof id === 'string' && id !== '')) throw partial('invalid skippedDuplicates list');
    return skipped.length;
  };

  if (!has('synced') && !has('inserted')) throw partial('missing accepted count');
  // Activity goes by synced where it is given; location prefers inserted. For 10 location rows,
  // inserted 8 with two skipped ids makes 10 and passes. Duplicates are not added to synced.
  const goesBySynced = has('synced') && (channel === 'activity' || !has('inserted'));
  const accepted = goesBySynced ? count('synced') : count('inserted') + duplicates();
  if (accepted !== rows) throw partial(`accepted ${accepted}/${rows} samples`);
  if (has('total') && count('total') !== rows) throw partial('submitted count does not match this batch');
  if (channel === 'location' && has('accepted') && count('accepted') !== accepted) {
    throw partial('inconsistent accepted count');
  }
  // Any value here other than an empty array fails the receipt, null included, even when the
  // counts add up.
  if (has('errors') && !(Array.isArray(receipt.errors) && receipt.errors.length === 0)) {
    throw partial('reported item errors');
  }
}

export function isPartialSampleReceiptError(message: string): boolean {
  return /^partial_(location|activity)_sample_receipt:/i.test(message.trim());
}

export function isTransientSampleSyncError(message: string): boolean {
  return /timeout|network|fetch|internet|503|500|temporar|too many requests|rate limit/i.test(message);
}

export function extractSampleBatchLimit(message: string): number | null {
  // Without a match this is NaN, which is not above 0, so the result is null. "Maximum 50 samples
  // per batch" gives 50, whereas a stated maximum of 5 is raised to 10 by the clamp.
  const limit = Number(/maximum\s+(\d+)\s+samples?\s+per\s+batch/i.exec(message)?.[1]);
  return limit > 0 ? clampBatchSize(limit) : null;
}

const BAD_ARGUMENTS = /argumentvalidationerror|value does not match validator/i;

const matchesAll = (message: string, ...patterns: RegExp[]) => patterns.every((pattern) => pattern.test(message));

/** The backend minds the batch itself: sending it again as it is would be useless. */
export function isSampleValidationIsolationError(message: string): boolean {
  return (
    BAD_ARGUMENTS.test(message) ||
    /split into smaller batches/i.test(message) ||
    matchesAll(message, /maximum/i, /samples per batch/i) ||
    matchesAll(message, /validator/i, /sample/i) ||
    extractSampleBatchLimit(message) !== null
  );
}

/**
 * All three patterns must match: a validation failure, a complaint about a surplus field, and one
 * of the identity fields. Other validation failures do not qualify for the upload without those
 * fields.
 */
export function isTelemetryIdentityFieldCompatibilityError(message: string): boolean {
  const identityField = /localtimeentryid|operationid|mobilesessionid|mobilesegmentid/i;
  return matchesAll(message, BAD_ARGUMENTS, /(extra|unknown|unexpected) field/i, identityField);
}
