import { createChain } from '@/utils/async';

const queues: ReturnType<typeof createChain>[] = [];

/** Every queue of transactions is made here, so that somebody can wait for all of them. */
export function createTransactionTurns(): ReturnType<typeof createChain> {
  const inTurn = createChain();
  queues.push(inTurn);
  return inTurn;
}

const outOfTurn = new Set<Promise<unknown>>();

/**
 * To be told of all work on connections that nobody else knows, so that somebody can wait for it, too: of every opening of
 * a database, and of what reads one for long.
 */
export async function noteWorkOutOfTurn<T>(work: Promise<T>): Promise<T> {
  outOfTurn.add(work);
  try {
    return await work;
  } finally {
    outOfTurn.delete(work);
  }
}

/**
 * Runs the work while no transaction is open and none begins. For what ends the JavaScript but not the process: there, a
 * transaction that is cut off can keep its lock.
 */
export async function betweenTransactions<T>(work: () => Promise<T>): Promise<T> {
  // Before any turn is taken: an opening may need one itself.
  while (outOfTurn.size > 0) await Promise.allSettled(outOfTurn);
  return queues.reduce((next, inTurn) => () => inTurn(next), work)();
}
