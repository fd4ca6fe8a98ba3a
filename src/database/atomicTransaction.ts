import type { SqliteConnection } from '#platform/sqlite';
import { errorText } from '@/utils/errorText';
import { owesRollback, rollBack } from './rollback';
import { createTransactionTurns } from './transactionTurns';

/**
 * One queue for every local database of the process. Bodies are asynchronous and share connections, so a write outside
 * the queue could land inside another caller's transaction and vanish with its rollback.
 */
const inTurn = createTransactionTurns();
let writes = 0;

/**
 * Moves on with every write that takes its turn here, kept or not: what was read since the last move still holds. The
 * mobile agent's store and the location proofs, which have connections of their own, don't count.
 */
export function countDatabaseWrites(): number {
  return writes;
}

/**
 * Runs the body between BEGIN IMMEDIATE and COMMIT. The body awaits its own statements on this connection and nothing
 * else: no network, no timer, no second queued write.
 */
export function runAtomicTransaction<T>(
  connection: SqliteConnection,
  label: string,
  work: () => Promise<T>,
): Promise<T> {
  refuseToWaitForOneself(label);
  return inTurn(async function queuedDatabaseWork() {
    if (owesRollback(connection)) await rollBack(connection);
    await connection.exec('BEGIN IMMEDIATE');
    try {
      const answer = await work();
      await connection.exec('COMMIT');
      return answer;
    } catch (error) {
      await rollBack(connection).catch(() => undefined);
      throw new Error(`Atomic transaction failed [${label}]: ${errorText(error)}`);
    } finally {
      writes += 1;
    }
  });
}

/**
 * Tries writes out and undoes them all. Such work may be long, so each of its steps takes a turn of its own and the other
 * databases are served in between; it may wait for the network there. Nobody else may use the connection meanwhile.
 */
export async function rehearseWrites<T>(
  connection: SqliteConnection,
  work: (step: <S>(body: () => Promise<S>) => Promise<S>) => Promise<T>,
): Promise<T> {
  await runQueuedWrite(connection, () => connection.exec('BEGIN IMMEDIATE'));
  try {
    return await work((body) => runQueuedWrite(connection, body));
  } finally {
    await runQueuedWrite(connection, () => rollBack(connection));
  }
}

/** For reads that decide something: outside the queue they would see the rows of a transaction that may still fail. */
export function runQueuedRead<T>(
  connection: SqliteConnection,
  work: (connection: SqliteConnection) => Promise<T>,
): Promise<T> {
  refuseToWaitForOneself('queued work');
  return inTurn(async function queuedDatabaseWork() {
    if (owesRollback(connection)) await rollBack(connection);
    return await work(connection);
  });
}

/** For writes that need no transaction of their own: they wait their turn, and their failures stay as they are. */
export function runQueuedWrite<T>(
  connection: SqliteConnection,
  work: (connection: SqliteConnection) => Promise<T>,
): Promise<T> {
  return runQueuedRead(connection, async () => {
    try {
      return await work(connection);
    } finally {
      writes += 1;
    }
  });
}

/** Names are enough, and tests would look up each line of a whole trace in its source map. */
const namesOf = (_: Error, frames: readonly { getFunctionName(): string | null }[]) =>
  frames.map((frame) => frame.getFunctionName()).join();

/**
 * A body that waits for another turn of the queue waits for ever, and every local database with it. Development engines
 * name the awaiting functions in their traces, which tells such a call from one that merely comes at the same time.
 */
function refuseToWaitForOneself(label: string): void {
  if (process.env.NODE_ENV === 'production') return;
  const engine = Error as { stackTraceLimit?: number; prepareStackTrace?: unknown };
  const { stackTraceLimit, prepareStackTrace } = engine;
  Object.assign(engine, { stackTraceLimit: 100, prepareStackTrace: namesOf });
  const trace = new Error().stack ?? '';
  Object.assign(engine, { stackTraceLimit, prepareStackTrace });
  if (trace.includes('queuedDatabaseWork')) {
    throw new Error(`Database work [${label}] was queued from inside a transaction body that would wait for it`);
  }
}
