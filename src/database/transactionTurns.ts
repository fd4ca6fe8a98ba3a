import { createChain } from '@/utils/async';

const queues: ReturnType<typeof createChain>[] = [];

/** Every queue of transactions is made here, so that somebody can wait for all of them. */
export function createTransactionTurns(): ReturnType<typeof createChain> {
  const inTurn = createChain();
  queues.push(inTurn);
  return inTurn;
}

/** They write before anybody else knows their connection, and so without a turn. */
const openings = new Set<Promise<unknown>>();

/** To be told of every opening of a database, so that somebody can wait for these, too. */
export async function noteOpening<T>(opening: Promise<T>): Promise<T> {
  openings.add(opening);
  try {
    return await opening;
  } finally {
    openings.delete(opening);
  }
}

/**
 * Runs the work while no transaction is open and none begins. For what ends the JavaScript but not the process: there, a
 * transaction that is cut off can keep its lock.
 */
export async function betweenTransactions<T>(work: () => Promise<T>): Promise<T> {
  // Before any turn is taken: an opening may need one itself.
  while (openings.size > 0) await Promise.allSettled(openings);
  return queues.reduce((next, inTurn) => () => inTurn(next), work)();
}
