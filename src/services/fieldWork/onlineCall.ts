import { readCallFailure } from '@/services/foundation/callFailure';
import { type BackendArguments, convex } from '@/services/foundation/convex';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { withTimeLimit } from '@/utils/timeLimit';

const READ_LIMIT_MS = 15_000;

/** Without a network the client would wait in silence, and send the call whenever one comes. */
async function requireNetwork(): Promise<void> {
  if (!(await phoneIsOnline())) throw new Error('no_internet');
}

export async function queryOnline<Answer>(name: string, args: BackendArguments): Promise<Answer> {
  await requireNetwork();
  return withTimeLimit(convex.query<Answer>(name, args), READ_LIMIT_MS, 'read_timeout');
}

export async function mutateOnline(name: string, args: BackendArguments): Promise<void> {
  await requireNetwork();
  await convex.mutation(name, args);
}

/** What the backend said of a failed call, to be searched for the words of a refusal. */
export function refusalWords(error: unknown): string {
  const { code, message } = readCallFailure(error);
  return `${code ?? ''} ${message}`;
}
