/** The name under which a record carries a column: "created_at" is its `createdAt`. */
export function fieldOf(column: string): string {
  return column.replace(/_([a-z0-9])/g, (_, letter: string) => letter.toUpperCase());
}

/** A select list that names each column as its record does. */
export function selectAsRecord(columns: readonly string[], alias?: string): string {
  return columns.map((column) => `${alias ? `${alias}.` : ''}${column} AS ${fieldOf(column)}`).join(', ');
}
