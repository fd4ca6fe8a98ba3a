/*
 * Hands the run a writer that notes how to reverse each insert, patch and remove. Only a
 * ConvexError plays the reversals back and becomes an answer; any other error is thrown on without
 * them.
 */
import { ConvexError } from 'convex/values';
import { isRecord } from '../../define';
import type { TableName, Writer } from '../../store';

/** Runs one item of a batch. A refusal undoes that item's writes alone, and is answered as its code. */
export function alone<T>(db: Writer, run: (db: Writer) => T): { value: T } | { refused: string } {
  const undo: (() => void)[] = [];
  const keep = (table: TableName, id: string) => {
    const before = db.get(table, id);
    // The newest step goes in front, because several writes to one row must be unwound in reverse
    // order.
    undo.unshift(() => (before ? db.insert(table, before as never, id) : db.remove(table, id)));
  };
  const undoable: Writer = {
    ...db,
    insert(table, fields, id) {
      if (id) keep(table, id);
      const inserted = db.insert(table, fields, id);
      // Without a given id there is no earlier row to keep, and the new id is known only after the
      // insert.
      if (!id) undo.unshift(() => db.remove(table, inserted._id));
      return inserted;
    },
    patch(table, id, changes) {
      keep(table, id);
      return db.patch(table, id, changes);
    },
    remove(table, id) {
      keep(table, id);
      db.remove(table, id);
    },
  };
  try {
    return { value: run(undoable) };
  } catch (error) {
    if (!(error instanceof ConvexError)) throw error;
    for (const step of undo) step();
    return { refused: String(isRecord(error.data) ? error.data.code : error.data) };
  }
}
