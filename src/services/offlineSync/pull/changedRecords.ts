type Stored = { convex_id?: string | null; updated_at?: number };
type Table = 'projects' | 'workers';

/** What a pull last got into storage. The tables' memory cannot tell: it also shows rows whose write has failed. */
const lastStored = new Map<Table, readonly Stored[]>();

/** What the phone does not hold yet as the server has it: most pulls bring nothing new, and storage wears out. */
export function changedRecords<Row extends Stored>(table: Table, rows: Row[], known: readonly Stored[]): Row[] {
  const stored = lastStored.get(table);
  if (stored?.length !== rows.length) return rows;
  const holders = [holderOf(known), holderOf(stored)];
  return rows.filter((row) => !holders.every((holds) => holds(row)));
}

export function noteStoredRecords(table: Table, rows: readonly Stored[]): void {
  lastStored.set(table, rows);
}

function holderOf(known: readonly Stored[]): (row: Stored) => boolean {
  const knownById = new Map(known.map((row) => [row.convex_id, row as Record<string, unknown>]));
  return ({ updated_at: _, ...row }) => {
    const held = knownById.get(row.convex_id);
    return (
      held !== undefined && Object.entries(row).every(([field, value]) => (value ?? null) === (held[field] ?? null))
    );
  };
}
