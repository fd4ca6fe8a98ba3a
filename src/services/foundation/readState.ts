import { isNetworkLoss } from './callFailure';

/**
 * What a page knows of something that it reads. An empty text, a zero or "all is up to date" is said of "empty" alone.
 * "offline" is also what nobody has answered for, though the phone believes that it has a network.
 */
export type ReadState = 'loading' | 'offline' | 'error' | 'empty' | 'ready';

export interface Reading<Answer> {
  /** Undefined while none has arrived. It stays while it is read again. */
  answer: Answer | undefined;
  /** Why the latest read failed, or that nobody answers. */
  error: unknown;
}

/** What lies on the phone is read without a network, too. */
export function readStateOf({ answer, error }: Reading<unknown>, isOnline = true): ReadState {
  if (answer !== undefined) return answer === null || (Array.isArray(answer) && !answer.length) ? 'empty' : 'ready';
  if (error !== undefined && !isNetworkLoss(error)) return 'error';
  return isOnline && error === undefined ? 'loading' : 'offline';
}

export const isRead = (state: ReadState): state is 'empty' | 'ready' => state === 'empty' || state === 'ready';

/** Of one list out of an answer that holds several. */
export const stateOfList = (ofAnswer: ReadState, list: readonly unknown[]): ReadState =>
  ofAnswer === 'ready' && list.length === 0 ? 'empty' : ofAnswer;
