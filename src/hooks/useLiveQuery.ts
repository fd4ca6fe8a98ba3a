import { useEffect, useState } from 'react';
import { type BackendArguments, type BackendWatch, convex } from '@/services/foundation/convex';

export interface LiveAnswer<Answer> {
  /** Undefined while none has arrived. */
  answer: Answer | undefined;
  /** Why the latest run of the query failed. */
  error: unknown;
}

const NOT_ASKED = { answer: undefined, error: undefined };

function read<Answer>(watch: BackendWatch<Answer>): LiveAnswer<Answer> {
  try {
    return { answer: watch.localQueryResult(), error: undefined };
  } catch (error) {
    return { answer: undefined, error };
  }
}

/** Follows a query of the backend while the component is shown; without arguments the query is not sent. A new `attempt` asks anew. */
export function useLiveQuery<Answer>(name: string, args: BackendArguments | null, attempt = 0): LiveAnswer<Answer> {
  const question = args && JSON.stringify([name, args, attempt]);
  const [latest, setLatest] = useState<{ question: string | null; received: LiveAnswer<Answer> }>({
    question: null,
    received: NOT_ASKED,
  });

  useEffect(() => {
    if (question === null) return;
    const [askedName, askedArgs] = JSON.parse(question) as [string, BackendArguments];
    const watch = convex.watchQuery<Answer>(askedName, askedArgs);
    const update = () => setLatest({ question, received: read(watch) });
    const stop = watch.onUpdate(update);
    update();
    return () => {
      stop();
      // Whoever asks again is to hear the server, not this failure.
      setLatest((last) => (last.received.error === undefined ? last : { question: null, received: NOT_ASKED }));
    };
  }, [question]);

  // The answer to an earlier question may be another worker's.
  return latest.question === question ? latest.received : NOT_ASKED;
}
