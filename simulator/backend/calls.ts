/*
 * Runs registered functions by name and turns what happens into an Outcome, whether the function
 * returns, refuses or crashes. Queries, mutations and actions share one path: prepare finds the
 * function and checks its arguments, and guarded runs it, applies a Fault if one is given and
 * records failures in the journal entry. Queries also hand back the tables they read and where
 * their page ended, which the caller passes in again on the next run. Mutations made for a
 * client's request store their answer, so that a repeat gets that answer instead of a second
 * change.
 */
import { ConvexError, convexToJson, type JSONValue, jsonToConvex, type Value } from 'convex/values';
import {
  type BackendFunction,
  type FunctionOf,
  isRecord,
  type PageKey,
  type PageRequest,
  problemWithFields,
  type QueryContext,
} from './define';
import type { Fault } from './faults';
import type { Journal, JournalEntry } from './journal';
import type { Storage } from './storage';
import type { Store, TableName, Writer } from './store';

/**
 * `data` is set only when the function threw a ConvexError; other failures carry just the message.
 */
export type Outcome = { success: true; value: JSONValue } | { success: false; message: string; data?: JSONValue };

interface ClientRequest {
  client: string;
  id: number;
}

export interface QueryOutcome {
  outcome: Outcome;
  /** Null when any change may change the answer: a refused query does not tell what it read. */
  tablesRead: ReadonlySet<TableName> | null;
  /** Where a page ended; handed back when the same watched query runs again. */
  journal: string | null;
}

/** Runs the backend's functions by name, as a client's message asks for them. */
export class Calls {
  constructor(
    private readonly functions: Readonly<Record<string, BackendFunction>>,
    private readonly store: Store,
    private readonly storage: Storage,
    private readonly journal: Journal,
    private readonly now: () => number,
  ) {}

  /** `note` is the journal's entry of the watched query, which may run many times. */
  query(note: JournalEntry, args: JSONValue, pageEnd: string | null, fault: Fault | null): QueryOutcome {
    // The entry is reused between runs, so a failure noted by an earlier run must be cleared
    // first.
    note.outcome = 'answered';
    let tablesRead: QueryOutcome['tablesRead'] = null;
    let journal = pageEnd;
    const outcome = this.guarded(note, fault, () => {
      const { run, values } = this.prepare('query', note.name, args);
      const read = this.store.read((db) => {
        const context: QueryContext & { storage: Storage } = {
          db,
          now: this.now(),
          storage: this.storage,
          paginate: (rows, keyOf, request) => {
            const page = cutPage(rows, keyOf, request, journal);
            journal = page.continueCursor;
            return page;
          },
        };
        return run(context, values);
      });
      // Reached only when the read did not throw, so a failed query keeps the null from above.
      tablesRead = read.tablesRead;
      return read.value;
    });
    return { outcome, tablesRead, journal };
  }

  /**
   * `request` names the client's request, which it repeats when the connection broke before the answer. A single call
   * has none: it counts as often as it comes.
   */
  mutation(name: string, args: JSONValue, request: ClientRequest | null, fault: Fault | null): Outcome {
    const note = this.journal.note('mutation', name, args);
    return this.guarded(note, fault, () => {
      const { run, values } = this.prepare('mutation', name, args);
      return this.store.transact((db) => {
        // The lookup shares a transaction with the change and the stored answer. A function that
        // throws stores nothing, so its repeat runs it again.
        const given =
          request && db.first('clientRequests', (one) => one.client === request.client && one.requestId === request.id);
        // Decoded here because guarded encodes whatever it gets back.
        if (given) return jsonToConvex(given.value as JSONValue);
        const value = run({ db, now: this.now(), storage: this.storage }, values) ?? null;
        if (request) this.rememberAnswer(db, request, convexToJson(value as Value));
        return value;
      });
    });
  }

  async action(name: string, args: JSONValue, fault: Fault | null): Promise<Outcome> {
    const note = this.journal.note('action', name, args);
    // guarded is synchronous and cannot wait for a promise, so the action's promise is kept out
    // here while guarded sees null. It catches what is thrown before the promise exists; a later
    // rejection goes to failure below.
    let result: Promise<unknown> = Promise.resolve(null);
    const started = this.guarded(note, fault, () => {
      const { run, values } = this.prepare('action', name, args);
      result = run(
        { now: this.now(), storage: this.storage, transact: (change) => this.store.transact(change) },
        values,
      );
      return null;
    });
    // With an 'answer' fault the action never ran, so the prescribed body must be returned, not
    // the placeholder null.
    if (!started.success || fault?.do === 'answer') return started;
    return result.then(
      (value) => ({ success: true, value: convexToJson((value ?? null) as Value) }),
      (error) => failure(error, note),
    );
  }

  private prepare<K extends BackendFunction['kind']>(kind: K, name: string, args: JSONValue) {
    // The own-property check keeps inherited names such as 'toString' from being found. A function
    // of another kind gets the same message as a missing one.
    const found = Object.hasOwn(this.functions, name) ? this.functions[name] : undefined;
    if (found?.kind !== kind) throw new PlainFailure(`Could not find public function for '${name}'`);
    const values = jsonToConvex(args);
    const problem = problemWithFields(found.args, values, 'arguments');
    if (problem) throw new PlainFailure(`ArgumentValidationError: ${problem}`);
    return { run: (found as FunctionOf<K>).run, values: values as never };
  }

  /**
   * 'answer', 'hide' and 'fail' take effect before `run`, so nothing is executed. 'omit' trims the
   * answer after `run`, so a mutation's changes are already made and its stored answer is
   * complete.
   */
  private guarded(note: JournalEntry, fault: Fault | null, run: () => unknown): Outcome {
    if (fault) note.outcome = `fault: ${fault.do}`;
    if (fault?.do === 'answer') return { success: true, value: convexToJson(fault.body as Value) };
    try {
      if (fault?.do === 'hide') throw new PlainFailure(`Could not find public function for '${note.name}'`);
      if (fault?.do === 'fail') {
        throw fault.data === undefined
          ? new PlainFailure(fault.message ?? 'Server Error')
          : new ConvexError(fault.data);
      }
      // Convex values have no undefined, so a function that returns nothing answers null.
      const value = run() ?? null;
      const answer = fault?.do === 'omit' ? withoutResult(value, fault.result) : value;
      return { success: true, value: convexToJson(answer as Value) };
    } catch (error) {
      return failure(error, note);
    }
  }

  private rememberAnswer(db: Writer, request: ClientRequest, value: JSONValue): void {
    // One day in milliseconds. Old answers are cleared only when a new one is stored, so one may
    // outlive the day until then.
    const yesterday = this.now() - 86_400_000;
    for (const old of db.all('clientRequests', (one) => one._creationTime < yesterday)) {
      db.remove('clientRequests', old._id);
    }
    db.insert('clientRequests', { client: request.client, requestId: request.id, value });
  }
}

/** Its text reaches the client; that of any other error does not. */
class PlainFailure extends Error {}

/**
 * `place` counts from zero: 1 turns results [a, b, c] into [a, c]. Answers without a `results`
 * array pass unchanged.
 */
function withoutResult(answer: unknown, place: number): unknown {
  if (!isRecord(answer) || !Array.isArray(answer.results)) return answer;
  return { ...answer, results: answer.results.filter((_, index) => index !== place) };
}

function failure(error: unknown, note: JournalEntry): Outcome {
  if (error instanceof ConvexError) {
    const data = convexToJson(error.data);
    // Data {code: 'full'} is noted as "refused: full"; data that is not a record is noted itself.
    const code = isRecord(data) ? data.code : data;
    note.outcome = `refused: ${code}`;
    return { success: false, message: `Uncaught ConvexError: ${JSON.stringify(data)}`, data };
  }
  if (error instanceof PlainFailure) {
    note.outcome = error.message;
    return { success: false, message: error.message };
  }
  // The stack stays in the journal; the client gets only the entry's number, by which the two can
  // be matched.
  note.outcome = `crashed: ${error instanceof Error ? error.stack : error}`;
  return { success: false, message: `[Request ID: ${note.number}] Server Error` };
}

/**
 * Without `keptEnd`, keys [30,"a"], [20,"b"], [10,"c"] and numItems 2 give the first two rows and
 * the cursor [20,"b"].
 */
function cutPage<T>(
  rows: readonly T[],
  keyOf: (row: T) => PageKey,
  request: PageRequest,
  keptEnd: string | null,
): { page: T[]; isDone: boolean; continueCursor: string } {
  const newestFirst = rows.map((row) => ({ row, key: keyOf(row) })).sort((a, b) => compareKeys(b.key, a.key));
  const after =
    request.cursor === null ? newestFirst : newestFirst.filter(({ key }) => comesAfter(key, request.cursor!));
  // A rerun keeps its end instead of its size: if [40,"d"] is added to that example, the page
  // grows to three rows and still ends at [20,"b"]. The next page, which starts strictly after
  // that cursor, neither repeats nor loses a row.
  const page =
    keptEnd === null ? after.slice(0, request.numItems) : after.filter(({ key }) => !comesAfter(key, keptEnd));
  const last = page.at(-1)?.key;
  return {
    page: page.map(({ row }) => row),
    isDone: page.length === after.length,
    continueCursor: keptEnd ?? (last ? JSON.stringify(last) : (request.cursor ?? END)),
  };
}

/** After every row there is. */
const END = JSON.stringify([0, '']);

function comesAfter(key: PageKey, cursor: string): boolean {
  // The order is newest first, so coming after means having the smaller key; a key equal to the
  // cursor does not.
  return compareKeys(key, JSON.parse(cursor) as PageKey) < 0;
}

function compareKeys(a: PageKey, b: PageKey): number {
  // The strings decide only when the numbers are equal: [5,"a"] against [5,"b"] gives -1.
  return a[0] - b[0] || (a[1] < b[1] ? -1 : Number(a[1] > b[1]));
}
