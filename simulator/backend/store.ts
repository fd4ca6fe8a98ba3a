/*
 * Holds documents in one Map per table and keeps a journal on disk from which those Maps are
 * rebuilt. Opening replays the journal, rewrites it as one line with the current state and then
 * appends to it. Reads go straight to the Maps and report which tables they touched; a transaction
 * changes the Maps at once, appends its changes as one line and only then tells the commit
 * listeners which tables changed. The whole runs synchronously, so the callbacks passed in must
 * finish their work before they return.
 */
import { randomBytes } from 'node:crypto';
import { closeSync, existsSync, ftruncateSync, mkdirSync, openSync, readFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from '@/platform/node/atomicWrite';
import type { Tables } from './schema';

export type TableName = keyof Tables;
export type Document<T extends TableName> = Readonly<Tables[T]> & {
  readonly _id: string;
  readonly _creationTime: number;
};

export interface Reader {
  get<T extends TableName>(table: T, id: string | null | undefined): Document<T> | null;
  /** Oldest first. */
  all<T extends TableName>(table: T, matches?: (document: Document<T>) => boolean): Document<T>[];
  first<T extends TableName>(table: T, matches?: (document: Document<T>) => boolean): Document<T> | null;
}

export interface Writer extends Reader {
  insert<T extends TableName>(table: T, fields: Tables[T], id?: string): Document<T>;
  /** A field given as undefined is removed. */
  patch<T extends TableName>(table: T, id: string, changes: Partial<Tables[T]>): Document<T>;
  remove(table: TableName, id: string): void;
}

type AnyDocument = Document<TableName>;
type Change = [table: TableName, id: string, document: AnyDocument | null];

const ID_LETTERS = 'abcdefghjkmnpqrstvwxyz0123456789';

/**
 * The alphabet has 32 letters and 256 is a multiple of 32, so byte % 32 favours none of them. The
 * first letter gives way to a fixed j, which leaves 31 random ones.
 */
export function randomId(): string {
  const letters = [...randomBytes(32)].map((byte) => ID_LETTERS[byte % 32]);
  return `j${letters.slice(1).join('')}`;
}

/**
 * The backend's documents, held in memory. Each transaction is one line of the journal file, written before
 * anybody hears of the change, so that a killed process forgets nothing that it answered for.
 */
export class Store {
  private readonly tables = new Map<TableName, Map<string, AnyDocument>>();
  private readonly commitListeners = new Set<(changed: ReadonlySet<TableName>) => void>();
  private readonly file: number;
  /**
   * Length in bytes of the whole lines written so far, the point to which a failed append cuts the
   * file back.
   */
  private fileSize: number;

  constructor(
    folder: string,
    private readonly now: () => number,
  ) {
    mkdirSync(folder, { recursive: true });
    const path = join(folder, 'backend.jsonl');
    if (existsSync(path)) this.replay(readFileSync(path, 'utf8'));
    // One change per surviving document replaces the whole history, so removed documents and old
    // states leave the file. A half-written last line goes as well; otherwise the next append
    // would run on from it.
    const everything = this.everything();
    const content = everything.length > 0 ? `${JSON.stringify(everything)}\n` : '';
    writeFileAtomically(path, content);
    this.fileSize = Buffer.byteLength(content);
    this.file = openSync(path, 'a');
  }

  close(): void {
    this.commitListeners.clear();
    closeSync(this.file);
  }

  onCommit(listener: (changed: ReadonlySet<TableName>) => void): void {
    this.commitListeners.add(listener);
  }

  read<T>(run: (db: Reader) => T): { value: T; tablesRead: ReadonlySet<TableName> } {
    const tablesRead = new Set<TableName>();
    return { value: run(this.reader(tablesRead)), tablesRead };
  }

  /** All of the changes, or, when `run` throws, none. */
  transact<T>(run: (db: Writer) => T): T {
    const undo: Change[] = [];
    const changes: Change[] = [];
    const put = (table: TableName, id: string, document: AnyDocument | null) => {
      // The earlier state must be taken before the Map changes; null stands for a document that
      // did not exist.
      undo.push([table, id, this.table(table).get(id) ?? null]);
      changes.push([table, id, document]);
      this.put(table, id, document);
    };
    const reader = this.reader(new Set());
    const writer: Writer = {
      ...reader,
      insert: (table, fields, id = randomId()) => {
        // The order of the spread lets fields override the creation time but not the id.
        put(table, id, asStored({ _creationTime: this.now(), ...fields, _id: id }));
        return reader.get(table, id)!;
      },
      patch: (table, id, fields) => {
        const current = reader.get(table, id);
        if (!current) throw new Error(`There is no ${id} in ${table}`);
        put(table, id, asStored({ ...current, ...fields }));
        return reader.get(table, id)!;
      },
      remove: (table, id) => put(table, id, null),
    };

    let value: T;
    try {
      value = run(writer);
      if (changes.length > 0) this.append(`${JSON.stringify(changes)}\n`);
    } catch (error) {
      // Newest first: for an insert followed by a patch, the inserted state comes back and then
      // null removes it. In the other order the inserted document would remain.
      for (const [table, id, document] of undo.reverse()) this.put(table, id, document);
      throw error;
    }
    if (changes.length > 0) {
      const changed = new Set(changes.map(([table]) => table));
      for (const listener of this.commitListeners) listener(changed);
    }
    return value;
  }

  private reader(tablesRead: Set<TableName>): Reader {
    const documents = <T extends TableName>(table: T) => {
      // Noted even if nothing is found, since a later insert could change that answer.
      tablesRead.add(table);
      return this.table(table) as unknown as Map<string, Document<T>>;
    };
    return {
      get: (table, id) => (id && documents(table).get(id)) || null,
      all: (table, matches = () => true) => [...documents(table).values()].filter(matches),
      first: (table, matches = () => true) => {
        for (const document of documents(table).values()) if (matches(document)) return document;
        return null;
      },
    };
  }

  private table(name: TableName): Map<string, AnyDocument> {
    let table = this.tables.get(name);
    if (!table) {
      table = new Map();
      this.tables.set(name, table);
    }
    return table;
  }

  private put(table: TableName, id: string, document: AnyDocument | null): void {
    if (document) this.table(table).set(id, document);
    else this.table(table).delete(id);
  }

  private append(line: string): void {
    const bytes = Buffer.from(line, 'utf8');
    try {
      let written = 0;
      // writeSync may take fewer bytes than it was given, so the rest follows from the offset
      // reached.
      while (written < bytes.length) written += writeSync(this.file, bytes, written);
    } catch (error) {
      ftruncateSync(this.file, this.fileSize);
      throw error;
    }
    this.fileSize += bytes.length;
  }

  private replay(journal: string): void {
    // What stands after the last line break was being written when the process died: nobody was answered for it.
    const lines = journal.split('\n').slice(0, -1);
    for (const line of lines) {
      for (const [table, id, document] of JSON.parse(line) as Change[])
        this.put(table, id, document && freeze(document));
    }
  }

  private everything(): Change[] {
    return [...this.tables].flatMap(([name, documents]) =>
      [...documents].map(([id, document]): Change => [name, id, document]),
    );
  }
}

/** Exactly what a restart would read back. */
function asStored(document: object): AnyDocument {
  return freeze(JSON.parse(JSON.stringify(document)));
}

/**
 * Documents are handed out without a copy and undo keeps the old objects, so a change made to one
 * from outside would bypass the journal; hence nested values are frozen too.
 */
function freeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(freeze);
  return value;
}
