import { useEffect, useState } from 'react';
import { type BackendArguments, type BackendWatch, convex } from '@/services/foundation/convex';
import { type Reading, type ReadState, readStateOf } from '@/services/foundation/readState';
import { followSilence } from '@/services/foundation/silence';
import { usePhoneIsOnline } from './usePhoneIsOnline';
import { useHasToken, useSessionOwner, useSessionToken } from './useSessionOwner';

export interface LiveAnswer<Answer> extends Reading<Answer> {
  state: ReadState;
}

const NOT_ASKED = { answer: undefined, error: undefined };

function read<Answer>(watch: BackendWatch<Answer>): Reading<Answer> {
  try {
    return { answer: watch.localQueryResult(), error: undefined };
  } catch (error) {
    return { answer: undefined, error };
  }
}

/** Follows a query of the backend while the component is shown; without arguments the query is not sent. A new `attempt` asks anew. */
export function useLiveQuery<Answer>(name: string, args: BackendArguments | null, attempt = 0): LiveAnswer<Answer> {
  return useFollowedQuery(args && JSON.stringify([name, args, attempt]), null);
}

/** The same as the signed-in worker; nobody else's answer is ever shown, and nothing is asked while he has no session. */
export function useWorkerQuery<Answer>(name: string, args: BackendArguments | null, attempt = 0): LiveAnswer<Answer> {
  return useOwnQuery(name, useHasToken() ? args : null, attempt);
}

/** The same for questions that a worker of the first versions may ask, too: without a token he is known to the client. */
export function useOwnQuery<Answer>(name: string, args: BackendArguments | null, attempt = 0): LiveAnswer<Answer> {
  const owner = useSessionOwner();
  return useFollowedQuery(args && JSON.stringify([name, args, attempt, owner]), useSessionToken());
}

/** A renewed token asks again, and the answer that stands is shown until the next one arrives. */
function useFollowedQuery<Answer>(question: string | null, sessionToken: string | null): LiveAnswer<Answer> {
  const [latest, setLatest] = useState<{ question: string | null; received: Reading<Answer> }>({
    question: null,
    received: NOT_ASKED,
  });

  const isOnline = usePhoneIsOnline();

  useEffect(() => {
    if (question === null) return;
    const [name, args] = JSON.parse(question) as [string, BackendArguments];
    const watch = convex.watchQuery<Answer>(name, sessionToken === null ? args : { ...args, sessionToken });
    const stopWaiting = followSilence((error) =>
      setLatest((last) => (last.received === NOT_ASKED ? { question, received: { answer: undefined, error } } : last)),
    );
    const update = () => {
      const received = read(watch);
      const isSilent = received.answer === undefined && received.error === undefined;
      if (!isSilent) stopWaiting();
      setLatest((last) => {
        if (isSilent) return last.question === question ? last : { question, received: NOT_ASKED };
        return { question, received };
      });
    };
    const stop = watch.onUpdate(update);
    update();
    return () => {
      stopWaiting();
      stop();
      // Whoever asks again is to hear the server, not this failure.
      setLatest((last) => (last.received.error === undefined ? last : { question: null, received: NOT_ASKED }));
    };
  }, [question, sessionToken]);

  // The answer to an earlier question may be another worker's.
  const received = latest.question === question ? latest.received : NOT_ASKED;
  return { ...received, state: readStateOf(received, isOnline) };
}
