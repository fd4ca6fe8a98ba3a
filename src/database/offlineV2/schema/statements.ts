/** `on` is the table with its columns and, for a partial index, the condition: "sessions (worker_id, status)". */
export function createIndex(name: string, on: string): string {
  return `CREATE INDEX IF NOT EXISTS ${name} ON ${on}`;
}

export function createUniqueIndex(name: string, on: string): string {
  return `CREATE UNIQUE INDEX IF NOT EXISTS ${name} ON ${on}`;
}
