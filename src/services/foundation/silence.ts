import { timers } from '@/utils/time';
import { networkLoss } from './callFailure';
import { phoneIsOnline } from './phoneOnline';

export const ANSWER_LIMIT_MS = 15_000;

export const backendIsSilent = () => networkLoss('The backend is silent', 'ETIMEDOUT');

/**
 * Tells of a live question that nobody answers, though the phone believes that it is online: the client waits for ever.
 * To be stopped by the first answer. Without a network screens say so by themselves.
 */
export function followSilence(tell: (failure: Error) => void): () => void {
  let isOver = false;
  const timer = timers.setInterval(async () => {
    if ((await phoneIsOnline()) && !isOver) tell(backendIsSilent());
  }, ANSWER_LIMIT_MS);
  return () => {
    isOver = true;
    timers.clearInterval(timer);
  };
}
