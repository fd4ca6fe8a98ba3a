/*
 * Takes up the stored session at the start of the application, first without the server and then
 * with its word. takeUp reads the storage in a turn of commits and builds the session to hold;
 * validate then asks the server outside that turn, and follow applies the answer. Without a usable
 * session token or user text, a stored demonstration sign-in is tried instead. Whatever happens,
 * loading ends.
 */
import { captureLegacyOwnerBeforeAuthChange } from '@/database/offlineV2/legacyOwner';
import { bootstrapRemembered } from '@/services/workerSession/mobileSessionBootstrapCache';
import { buildWorkerSessionValidationHeaders } from '@/services/workerSession/workerSessionDevice';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import type { AuthContext } from './context';
import {
  finishCredentialChanges,
  getStoredSessionGeneration,
  parseExpiresAt,
  readStoredCredentials,
  resolveCanonicalStoredWorkerId,
  type StoredCredentials,
  storeCredentials,
} from './credentials';
import type { Follow, HeldSession } from './follow';
import { askServer, type ServerAnswer } from './serverRequest';
import { clearInvalidSessionCredentials, SIGNED_OUT } from './sessionEnd';
import { sessionVerdict } from './sessionErrors';
import type { AuthUser } from './types';
import { userFromStorage } from './user';
import { gateFields, getStoredSessionVersionGate } from './versionGate';

const VALIDATION_LIMIT_MS = 10_000;
const PICTURE_LIMIT_MS = 10_000;

export function createRestore(
  context: AuthContext,
  follow: Follow,
  refreshSession: () => Promise<boolean>,
): () => Promise<void> {
  const { commits, consent, getState, setState, httpUrl } = context;

  async function validate(sessionToken: string): Promise<ServerAnswer> {
    const headers = await buildWorkerSessionValidationHeaders(sessionToken);
    return askServer({ url: `${httpUrl}/auth/worker/session`, headers, timeoutMs: VALIDATION_LIMIT_MS });
  }

  async function restoreDemonstration(
    { auth_token: token, auth_user: userText }: StoredCredentials,
    generation: number | null,
  ): Promise<void> {
    if (!token || !userText) return;
    // Only tokens with this prefix are taken up from auth_token; another one is removed and nobody
    // is signed in by it.
    if (!token.startsWith('demo-token-')) return storeCredentials({ auth_token: null });
    const user = attempt(() => JSON.parse(userText));
    // Text that does not parse is deleted with its token. Text that parses to something else, such
    // as 'null', passes here and stops at the next check with nothing deleted.
    if (user === undefined) {
      return storeCredentials({ auth_token: null, auth_user: null, session_expires_at: null });
    }
    if (!isRecord(user)) return;
    setState({
      ...consent.consentForUserChange(getState(), user),
      user: { ...(user as unknown as AuthUser), ...(generation !== null && { sessionGeneration: generation }) },
      isAuthenticated: true,
      token,
      sessionExpiresAt: null,
      sessionGeneration: generation,
      needsReLogin: false,
      upgradeRequired: false,
      minimumVersion: null,
      upgradeMessage: null,
    });
  }

  /** What it changes is part of the picture of the day: until the phone holds that, the server sends all of it again. */
  const renew = () => refreshSession().catch(() => false);

  /** The stored session as it stands without the server's word, or null when there is none to go on with. */
  async function takeUp(isUntouched: () => boolean): Promise<HeldSession | null> {
    // What cannot be finished now stays void or decided, as the reader sees it.
    await finishCredentialChanges().catch(() => undefined);
    // The promise itself is shared, so that the generation is worked out from the same reading as
    // the credentials.
    const reading = readStoredCredentials();
    const [credentials, sessionGeneration, gate] = await Promise.all([
      reading,
      getStoredSessionGeneration(reading),
      getStoredSessionVersionGate(),
    ]);
    const { session_token: sessionToken, auth_user: userText } = credentials;
    // Must come before the branches below, which write to the storage or the state and could hit a
    // newer sign-in.
    if (!isUntouched()) return null;
    if (!sessionToken?.trim() || !userText) {
      await restoreDemonstration(credentials, sessionGeneration);
      return null;
    }
    const user: unknown = attempt(() => JSON.parse(userText));
    const workerId = resolveCanonicalStoredWorkerId(user, credentials.worker_id);
    // Without a readable user the session is given up, and its token is deleted so that the next
    // start does not meet it again.
    if (!isRecord(user)) {
      await storeCredentials({ auth_user: null, session_token: null, worker_id: null, session_expires_at: null });
      return null;
    }
    const sessionExpiresAt = parseExpiresAt(credentials.session_expires_at);
    const session = { sessionToken, sessionGeneration, sessionExpiresAt, ...gateFields(gate) };
    // A session without a worker is handed on without user or workerId; restore keeps it only if
    // the server accepts it.
    if (!workerId) return session;
    // Stores the settled id for later starts. A failure does no harm now, as the id is used from
    // memory below.
    if (workerId !== credentials.worker_id) await storeCredentials({ worker_id: workerId }).catch(() => undefined);
    // An expiry in the past does not stop the session from being taken up, it only sets
    // needsReLogin. Without a known expiry that stays false.
    return {
      ...session,
      user: userFromStorage(user, workerId, sessionGeneration),
      workerId,
      needsReLogin: sessionExpiresAt !== null && sessionExpiresAt < officeTime.now(),
      authValidationStatus: 'offline_restored_unverified',
    };
  }

  // Checked again because the server's answer and the wait for this turn both took time. The state
  // is reset even if the credentials could not be cleared.
  async function endNameless(isUntouched: () => boolean): Promise<void> {
    if (!isUntouched()) return;
    await clearInvalidSessionCredentials(context).catch(() => undefined);
    setState({ ...SIGNED_OUT, needsReLogin: true });
  }

  async function restore(): Promise<void> {
    const isUntouched = commits.watch();
    // Only the reading takes a turn. The request to the server runs outside it, so a slow network
    // does not hold up a sign-in.
    const held = await commits.inTurn(() => takeUp(isUntouched));
    if (!held) return;
    // What was recorded before sign-ins were counted is known to be his only until one is counted.
    if (held.sessionGeneration === null) await captureLegacyOwnerBeforeAuthChange();
    // The limit here also covers building the headers, which the request's own limit does not. No
    // answer in time and an error both become undefined.
    const answer = await answerWithin(validate(held.sessionToken), VALIDATION_LIMIT_MS).catch(() => undefined);
    // Of a session that names no worker only the server can say whose it is.
    if (!held.workerId && (!answer || sessionVerdict(answer) !== 'accepted')) {
      return commits.inTurn(() => endNameless(isUntouched));
    }
    // A session with a known worker comes here even without an answer, so the worker can go on
    // offline.
    const verdict = await follow('stored_session', held, answer, isUntouched);
    if (verdict === 'accepted') void answerWithin(bootstrapRemembered(), PICTURE_LIMIT_MS).then(renew);
    // refreshSession then carries on by itself with growing pauses. Neither renewal is waited for,
    // so loading can end first.
    if (verdict === 'failed') void renew();
  }

  return async function loadStoredAuth() {
    try {
      await restore();
    } catch {
      // What cannot be read cannot be restored; the worker may sign in.
    } finally {
      // Runs on every way out, including errors. Listeners such as sealWhatOthersLeft ignore the
      // state until loading is over.
      if (getState().isLoading) setState({ isLoading: false });
    }
  };
}
