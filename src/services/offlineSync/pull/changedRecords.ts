type Stored = { convex_id?: string | null; updated_at?: number };

/** What the phone does not hold yet as the server has it: most pulls bring nothing new, and storage wears out. */
export function changedRecords<Row extends Stored>(rows: Row[], known: readonly Stored[]): Row[] {
  const knownById = new Map(known.map((row) => [row.convex_id, row as Record<string, unknown>]));
  return rows.filter(({ updated_at: _, ...row }) => {
    const stored = knownById.get(row.convex_id);
    return !stored || Object.entries(row).some(([field, value]) => (value ?? null) !== (stored[field] ?? null));
  });
}
