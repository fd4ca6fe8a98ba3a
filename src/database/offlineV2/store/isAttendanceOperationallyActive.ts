/** Whether a visit is open and running, neither closed nor interrupted. */
export function isAttendanceOperationallyActive(
  checkOutTs: number | null | undefined,
  operationalState: string | null | undefined,
): boolean {
  return (checkOutTs ?? null) === null && (operationalState ?? 'active') === 'active';
}

/** The same of a time entry `e`, for the database. */
export const OPEN_ENTRY = `e.check_out_ts IS NULL AND (e.operational_state IS NULL OR e.operational_state = 'active')`;
