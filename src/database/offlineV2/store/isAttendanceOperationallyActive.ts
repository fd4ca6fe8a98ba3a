/** Whether a visit is open and running, neither closed nor interrupted. */
export function isAttendanceOperationallyActive(
  checkOutTs: number | null | undefined,
  operationalState: string | null | undefined,
): boolean {
  return (checkOutTs ?? null) === null && (operationalState ?? 'active') === 'active';
}
