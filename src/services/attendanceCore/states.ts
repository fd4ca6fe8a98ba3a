/** Of a row of the native core's own outbox. */
export const NATIVE_ROW_STATES = {
  /** The ledger does not have it yet. */
  waiting: ['pending', 'retrying'] as const,
  settled: ['done', 'failed'],
};
