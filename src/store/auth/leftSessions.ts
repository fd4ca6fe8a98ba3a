import { secureStore } from '#platform/secureStore';
import { consentWithdrawalService } from '@/services/workerSession/consentWithdrawalService';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { isFilled } from '@/utils/plainData';
import type { AuthContext } from './context';
import { readStoredCredentials } from './credentials';
import { askServer } from './serverRequest';
import { isServerFailure } from './sessionErrors';

/** Holds the tokens of sessions that were left on this phone and that the server has not ended yet, nothing else. */
const KEY = 'left_sessions';

async function readTokens(): Promise<string[]> {
  const text = await secureStore.getItem(KEY);
  const tokens: unknown = attempt(() => JSON.parse(text ?? '[]'));
  return Array.isArray(tokens) ? tokens.filter(isFilled) : [];
}

async function keepTokens(isLeft: (token: string) => boolean): Promise<string[]> {
  const tokens = await readTokens();
  const left = tokens.filter(isLeft);
  if (left.length === 0 && tokens.length > 0) await secureStore.deleteItem(KEY);
  else if (left.length < tokens.length) await secureStore.setItem(KEY, JSON.stringify(left));
  return left;
}

/** To be called in the turn in which the session ends on the phone, before its credentials go. */
export async function rememberLeftSession(sessionToken: string | null): Promise<void> {
  if (!sessionToken) return;
  const others = (await readTokens()).filter((token) => token !== sessionToken);
  await secureStore.setItem(KEY, JSON.stringify([...others, sessionToken]));
}

/** Ends at the server what was left on the phone. To be called whenever there may be a network; never rejects. */
export function createEndLeftSessions({
  commits,
  getState,
  httpUrl,
}: Pick<AuthContext, 'commits' | 'getState' | 'httpUrl'>): () => Promise<void> {
  const isEnded = async (sessionToken: string) => {
    const answer = await askServer({ url: `${httpUrl}/auth/worker/logout`, sessionToken, body: {} });
    return !isServerFailure(answer);
  };

  return runOnceMoreWhenAsked(async () => {
    // Android may have ended the application between the note and the sign-out: then the worker is still here.
    const left = await commits.inTurn(async () => {
      const tokens = await keepTokens((token) => token !== getState().sessionToken);
      // Where the start could not read it, the stored session is still somebody's.
      const { session_token: stored } = await readStoredCredentials();
      return tokens.filter((token) => token !== stored);
    });
    if (left.length === 0) return;
    await consentWithdrawalService.flushPending();
    for (const token of left) {
      // The withdrawal needs the session.
      if (await consentWithdrawalService.isWaitingWith(token)) continue;
      if (await isEnded(token).catch(() => false)) await commits.inTurn(() => keepTokens((other) => other !== token));
    }
  });
}
