import { ConvexHttpClient } from 'convex/browser';
import { makeFunctionReference } from 'convex/server';
import { http } from '#platform/http';
import { resolveConvexUrl } from '@/config/convexRuntime';
import { attempt } from '@/utils/attempt';
import { withTimeLimit } from '@/utils/timeLimit';
import { networkLoss } from './callFailure';
import type { BackendArguments } from './convex';
import { phoneIsOnline } from './phoneOnline';
import { ANSWER_LIMIT_MS, backendIsSilent } from './silence';

/** By this the client library tells a function that failed from a server that did. */
const FUNCTION_FAILED = 560;

type Call = <Answer>(name: string, args: BackendArguments, signal: AbortSignal) => Promise<Answer>;

/** The live connection would keep a call, and send it whenever it is back. A request of its own ends with its signal. */
function requestClient(signal: AbortSignal): ConvexHttpClient {
  return new ConvexHttpClient(resolveConvexUrl().convexUrl, {
    logger: false,
    async fetch(url, { headers, body } = {}) {
      const asked = { url: String(url), headers: headers as Record<string, string>, body: body as string, signal };
      const { ok, status, text } = await http.request({ method: 'POST', ...asked });
      const json: unknown = attempt(() => JSON.parse(text));
      // A hotel's page, or a server that can take nothing now: nobody has judged the call.
      if (json === undefined || (status >= 500 && status !== FUNCTION_FAILED))
        throw networkLoss('Somebody else answered', 'ENETDOWN');
      return { ok, status, text: async () => text, json: async () => json } as Response;
    },
  });
}

export const singleCalls: Record<'query' | 'mutation' | 'action', Call> = {
  query: async (name, args, signal) => requestClient(signal).query(makeFunctionReference<'query'>(name), args),
  mutation: async (name, args, signal) => requestClient(signal).mutation(makeFunctionReference<'mutation'>(name), args),
  action: async (name, args, signal) => requestClient(signal).action(makeFunctionReference<'action'>(name), args),
};

/** `callNow` for whoever brings the token himself, or needs none. What is run may send again, within the same time. */
export async function sendNow<Answer = unknown>(
  name: string,
  kind: keyof typeof singleCalls,
  run: (send: (args: BackendArguments) => Promise<Answer>) => Promise<Answer>,
  limitMs = ANSWER_LIMIT_MS,
): Promise<Answer> {
  const abort = new AbortController();
  const call = async () => {
    if (!(await phoneIsOnline())) throw networkLoss('offline', 'ENETDOWN');
    return run((args) => singleCalls[kind]<Answer>(name, args, abort.signal));
  };
  try {
    return await withTimeLimit(call(), limitMs, backendIsSilent);
  } finally {
    abort.abort();
  }
}
