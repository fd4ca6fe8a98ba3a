import { callAs } from '@/services/foundation/callAs';
import { readCallFailure } from '@/services/foundation/callFailure';
import type { BackendArguments } from '@/services/foundation/convex';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import type { CapturedSession } from '@/store/signedIn';
import { withTimeLimit } from '@/utils/timeLimit';

const READ_LIMIT_MS = 15_000;

/** Without a network the client would wait in silence, and send the call whenever one comes. */
async function requireNetwork(): Promise<void> {
  if (!(await phoneIsOnline())) throw new Error('no_internet');
}

export async function queryOnline<Answer>(
  session: CapturedSession,
  name: string,
  args?: BackendArguments,
): Promise<Answer> {
  await requireNetwork();
  return withTimeLimit(callAs<Answer>(session, name, args, 'query'), READ_LIMIT_MS, 'read_timeout');
}

export async function mutateOnline(session: CapturedSession, name: string, args: BackendArguments): Promise<void> {
  await requireNetwork();
  await callAs(session, name, args);
}

/** What the backend said of a failed call, to be searched for the words of a refusal. */
export function refusalWords(error: unknown): string {
  const { code, message } = readCallFailure(error);
  return `${code ?? ''} ${message}`;
}
