type Row = { id: string | number };

function changesSince<T extends object>(before: T, row: T): Partial<T> {
  return Object.fromEntries(
    Object.entries(row).filter(([field, value]) => value !== (before as Record<string, unknown>)[field]),
  ) as Partial<T>;
}

export function copiesById<T extends Row>(rows: readonly T[]): Map<T['id'], T> {
  return new Map(rows.map((row) => [row.id, { ...row }]));
}

/**
 * Joins the table in memory with the stored one, which memory did not know when it changed. `known` holds copies of the
 * rows that memory had from an older state of the table: what was changed or removed since then counts, and all else is
 * as stored.
 */
export function mergeRows<T extends Row>(
  held: readonly T[],
  stored: readonly T[],
  known: ReadonlyMap<T['id'], T>,
): T[] {
  const heldById = new Map(held.map((row) => [row.id, row]));
  const storedIds = new Set(stored.map(({ id }) => id));
  const joined = stored.flatMap((row) => {
    const mine = heldById.get(row.id);
    const before = known.get(row.id);
    if (!mine) return before ? [] : [row];
    return before ? [{ ...row, ...changesSince(before, mine) }] : [mine];
  });
  const added = held.filter((row) => {
    const before = known.get(row.id);
    return !storedIds.has(row.id) && !(before && Object.keys(changesSince(before, row)).length === 0);
  });
  return [...joined, ...added];
}
