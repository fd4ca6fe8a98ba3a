/** The most that the staging file may grow to, and the most that all restores in it may charge together. */
export const RESTORE_STAGING_LIMIT = 134_217_728;

/** Free room that a restore leaves to the ledger in which this phone records attendance. */
export const RESTORE_ATTENDANCE_RESERVE = 268_435_456;

/** The most records that a restore takes. Counts read one row more, to tell a full restore from too full a one. */
export const MOST_RESTORE_RECORDS = 32_768;
export const MOST_COUNTED_ROWS = MOST_RESTORE_RECORDS + 1;
