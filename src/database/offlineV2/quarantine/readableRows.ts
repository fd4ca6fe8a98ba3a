import type { SqliteConnection } from '#platform/sqlite';

/** Each costs the start some time. A file with more damage than this gives what was found until then. */
const MOST_FAILED_READS = 300;

/** Gathers in the schema "readable" what the tables of the schema "quarantine" still give. */
export class ReadableRows {
  private failedReads = 0;

  constructor(
    private readonly db: SqliteConnection,
    /** The cipher answers nothing more from a file once one of its pages failed. */
    private readonly reopen: () => Promise<void>,
  ) {}

  /** The rows whose column has one of these values. Each query is asked by itself, as another may meet a torn page. */
  async gather(table: string, column: string, ...values: string[]): Promise<void> {
    await this.db.exec(`CREATE TABLE readable.${table} AS SELECT * FROM quarantine.${table} WHERE FALSE`);
    const conditions = values.length > 0 ? values.map((query) => `${column} IN (${query})`) : [`${column} > ''`];
    const found = new Set<number>();
    for (const condition of conditions) {
      // An index may be stale. It is asked only for the way around a page of the table that cannot be read.
      const rowIds =
        (await this.listRowIds(table, 'NOT INDEXED', condition)) ?? (await this.listRowIds(table, '', condition));
      for (const id of rowIds ?? []) found.add(id);
    }
    await this.copy(table, [...found]);
  }

  private async listRowIds(table: string, hint: string, condition: string): Promise<number[] | null> {
    try {
      const rows = await this.db.all<{ id: number }>(
        `SELECT rowid AS id FROM quarantine.${table} ${hint} WHERE ${condition}`,
      );
      return rows.map(({ id }) => id);
    } catch {
      await this.reopen();
      return null;
    }
  }

  private async copy(table: string, rowIds: number[]): Promise<void> {
    if (rowIds.length === 0 || this.failedReads === MOST_FAILED_READS) return;
    try {
      await this.db.run(
        `INSERT INTO readable.${table} SELECT * FROM quarantine.${table}
          WHERE rowid IN (SELECT value FROM json_each(?))`,
        [JSON.stringify(rowIds)],
      );
    } catch {
      this.failedReads += 1;
      await this.reopen();
      if (rowIds.length === 1) return;
      const middle = Math.ceil(rowIds.length / 2);
      await this.copy(table, rowIds.slice(0, middle));
      await this.copy(table, rowIds.slice(middle));
    }
  }
}
