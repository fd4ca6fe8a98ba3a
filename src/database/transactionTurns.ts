import { createChain } from '@/utils/async';

const queues: ReturnType<typeof createChain>[] = [];

/** Every queue of transactions is made here, so that somebody can wait for all of them. */
export function createTransactionTurns(): ReturnType<typeof createChain> {
  const inTurn = createChain();
  queues.push(inTurn);
  return inTurn;
}

/**
 * Runs the work while no transaction is open and none begins. For what ends the JavaScript but not the process: there, a
 * transaction that is cut off can keep its lock.
 */
export function betweenTransactions<T>(work: () => Promise<T>): Promise<T> {
  return queues.reduce((next, inTurn) => () => inTurn(next), work)();
}
