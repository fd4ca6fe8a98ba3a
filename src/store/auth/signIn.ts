/*
 * Turns a link's token, or an email and password, into a stored session. The token is exchanged at
 * the server, the answer is checked against whoever holds the phone, and only then are
 * credentials, state and version gate replaced. When another worker would lose his place, the
 * caller gets a question instead and may call again with `takesOver`. The runs in progress and the
 * last accepted answer are shared by all calls on one store, and the final check and the
 * installation take one turn in `commits`.
 */
import { captureLegacyOwnerBeforeAuthChange } from '@/database/offlineV2/legacyOwner';
import { buildWorkerSessionDeviceInfo } from '@/services/workerSession/workerSessionDevice';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { cleanName } from './companyName';
import type { AuthContext } from './context';
import { advanceSessionGeneration, expiryText, storeCredentials } from './credentials';
import { readEndedSession } from './endedSession';
import type { CompleteSessionOwner } from './owner';
import { replayParkedWork } from './parkedWork';
import { askPartner, type WaitingAttendance } from './partners';
import { askServer } from './serverRequest';
import { makeWayFor, readStoredOwner } from './sessionEnd';
import { LEGACY_LANE, readServerErrorCode } from './sessionErrors';
import { OTHER_WORKER, SIGN_IN_REFUSALS } from './signInTexts';
import { captureAuthTransitionEvent } from './timeline';
import type { AuthActions, AuthUser, TokenSignInResult } from './types';
import { buildServerWorkerUser } from './user';
import {
  gateFields,
  LEGACY_LANE_MESSAGE,
  LEGACY_LANE_VERSION_GATE_STATE,
  persistSessionVersionGate,
  readSessionVersionGateState,
} from './versionGate';

const FAILED = 'Eroare la autentificare';
const WRONG_CREDENTIALS = 'Credențiale invalide';

/**
 * Empty text counts as missing, but white space does not: callers that care trim for themselves.
 */
function textOf(value: unknown): string | undefined {
  return (typeof value === 'string' && value) || undefined;
}

/** Whose the phone is, or was until lately: he may have signed out in the middle of his shift. */
interface Holder {
  owner: CompleteSessionOwner;
  /** Null where he is signed in no more. */
  name: string | null;
  firm?: string;
  /** Asked for once: a native core that is silent takes its time. */
  waiting?: Promise<WaitingAttendance>;
}

/**
 * The legacy lane has its own message. Otherwise the known text for the code goes first, then the
 * server's own `error` text, then the general failure.
 */
function refusalMessage(code: string, answer: unknown): string {
  if (code === LEGACY_LANE) return LEGACY_LANE_MESSAGE;
  return SIGN_IN_REFUSALS[code] ?? textOf(isRecord(answer) ? answer.error : null) ?? FAILED;
}

export function createSignIn(context: AuthContext): Pick<AuthActions, 'login' | 'loginWithToken'> {
  const { commits, consent, getState, setState, httpUrl, partners } = context;
  // Keyed by token, so that a link opened twice at once is exchanged once and both callers get the
  // same result.
  const running = new Map<string, Promise<TokenSignInResult>>();
  /** A link works once: an accepted answer that could not be stored waits here for the worker's next try. */
  let unstored: { token: string; answer: PlainRecord } | null = null;

  // A stored session wins. Only without one does the last ended session count, and its null name
  // marks the worker as signed out.
  async function findHolder(): Promise<Holder | null> {
    const stored = await readStoredOwner();
    if (stored) return stored;
    const last = await readEndedSession(getState());
    return last && { owner: last, name: null };
  }

  /** What nobody could tell may well wait. */
  async function readWaiting(owner: CompleteSessionOwner): Promise<WaitingAttendance> {
    // Without an answer `isUnsent` is null, not false, and `questionBefore` lets a signed-out
    // holder be replaced unasked only on false.
    const waiting = await askPartner(async () => partners.find('waitingAttendance')?.of(owner));
    return waiting ?? { visit: null, isUnsent: null };
  }

  /** Null when the link's worker takes nobody's place. */
  async function questionBefore(holder: Holder | null, answer: PlainRecord): Promise<TokenSignInResult | null> {
    const worker = isRecord(answer.worker) ? answer.worker : {};
    const company = isRecord(answer.company) ? answer.company : {};
    // The comparison is by worker id alone, so the same worker coming back under another company
    // is not asked.
    if (!holder || !textOf(worker._id) || worker._id === holder.owner.workerId) return null;
    // The promise itself is kept on the holder, so a second check of the same holder, after the
    // exchange, reuses it.
    holder.waiting ??= readWaiting(holder.owner);
    const waiting = await holder.waiting;
    // A signed-out holder stands in the way only while something of his waits or may wait. With no
    // visit and `isUnsent` false there is no question; with `isUnsent` null there is.
    if (holder.name === null && !waiting.visit && waiting.isUnsent === false) return null;
    // Whoever works for two firms has the same name in both.
    const isOtherFirm = textOf(company._id) !== undefined && company._id !== holder.owner.companyId;
    // The firm is added only when the two differ: a worker A of Alfa, invited by Beta, is shown as
    // "A (Alfa)" against "A (Beta)".
    const named = (name: string, firm?: string) => (isOtherFirm && firm ? `${name} (${firm})` : name);
    const signedIn = holder.name && named(holder.name, holder.firm);
    const invited = named(textOf(worker.name) ?? '', cleanName(company.name));
    return {
      success: false,
      error: SIGN_IN_REFUSALS[OTHER_WORKER],
      errorCode: OTHER_WORKER,
      otherWorker: { holder: holder.owner, signedIn, invited, waiting },
    };
  }

  async function exchange(
    token: string,
    holder: Holder | null,
  ): Promise<{ accepted: PlainRecord } | { refused: TokenSignInResult }> {
    const deviceInfo = await buildWorkerSessionDeviceInfo();
    // Of the device info only the key names go into every event; the values are limited to the
    // three version fields below. An address that cannot be parsed is reported as it stands.
    const facts = {
      apiHost: attempt(() => new URL(httpUrl).host) ?? httpUrl,
      deviceInfoKeys: Object.keys(deviceInfo).sort(),
    };
    const { installedVersionLabel = null, appVersion = null, nativeBuildVersion = null } = deviceInfo;
    await captureAuthTransitionEvent({
      code: 'login_with_token_http_request',
      metadata: { ...facts, installedVersionLabel, appVersion, nativeBuildVersion },
    });
    // Without a holder `onlyForWorkerId` is undefined and JSON leaves it out, so the request names
    // no worker to hold the link to.
    const { status, ok, body } = await askServer({
      url: `${httpUrl}/auth/worker/login`,
      body: { token, deviceInfo, onlyForWorkerId: holder?.owner.workerId },
    });
    await captureAuthTransitionEvent({ code: 'login_with_token_http_response', metadata: { ...facts, status, ok } });

    // The loose comparison catches both an empty answer (null) and one that is not JSON
    // (undefined).
    if (body == null) {
      await captureAuthTransitionEvent({ code: 'login_with_token_invalid_response', metadata: { ...facts, status } });
      const error = 'Serverul a returnat un răspuns invalid. Încearcă din nou.';
      return { refused: { success: false, error, errorCode: 'invalid_response' } };
    }
    if (isRecord(body) && body.success) return { accepted: body };

    const errorCode = readServerErrorCode(body) ?? 'unknown';
    await captureAuthTransitionEvent({
      code: 'login_with_token_rejected',
      metadata: { ...facts, errorCode, status },
    });
    // The state is set even when the gate could not be stored, so the demand to upgrade shows at
    // once.
    if (errorCode === LEGACY_LANE) {
      await persistSessionVersionGate(LEGACY_LANE_VERSION_GATE_STATE).catch(() => undefined);
      setState({ ...gateFields(LEGACY_LANE_VERSION_GATE_STATE), isLoading: false });
    }
    if (isRecord(body) && errorCode === OTHER_WORKER) {
      const question = await questionBefore(holder, body);
      if (question) return { refused: question };
      // The holder is signed out and nothing of his waits, so the link is tried again without
      // naming him. This repeats once at most: with a null holder `holder?.name` is undefined, not
      // null.
      if (holder?.name === null) return exchange(token, null);
    }
    return { refused: { success: false, error: refusalMessage(errorCode, body), errorCode } };
  }

  /** Answers the new user, or null when the server gave no session token. */
  async function install(answer: PlainRecord): Promise<AuthUser | null> {
    const gate = readSessionVersionGateState(answer);
    // This runs before the answer is checked, so an answer without a session token has also called
    // for a new generation.
    const sessionGeneration = await advanceSessionGeneration();
    const sessionToken = textOf(answer.sessionToken);
    if (!sessionToken?.trim()) return null;
    // No earlier user is passed, so nothing of the previous worker, such as his email or phone,
    // can slip into the new one.
    const user = buildServerWorkerUser(answer, sessionGeneration, null);
    if (!user) {
      // The same answer would fail again at each try, so it is dropped and the next try asks the
      // server.
      unstored = null;
      throw new Error('');
    }
    const sessionExpiresAt = typeof answer.expiresAt === 'number' ? answer.expiresAt : null;

    // The order matters: `makeWayFor` reads the stored credentials of the worker who leaves, to
    // save his unsent refusal and remember his session. Once `storeCredentials` has run, they are
    // gone.
    await consent.settleLegacyManualChoice();
    await makeWayFor(context, user);
    await storeCredentials({
      session_token: sessionToken,
      worker_id: user.workerId,
      auth_user: JSON.stringify(user),
      session_expires_at: expiryText(sessionExpiresAt),
      auth_token: null,
    });
    commits.begin();
    // The consent fields are worked out from the state before this change. An expiry already in
    // the past still installs the session, but with `needsReLogin` set; an unknown expiry does not
    // set it.
    setState({
      ...consent.consentForUserChange(getState(), user),
      user,
      isAuthenticated: true,
      token: null,
      sessionToken,
      sessionExpiresAt,
      workerId: user.workerId,
      sessionGeneration,
      needsReLogin: sessionExpiresAt !== null && sessionExpiresAt < officeTime.now(),
      ...gateFields(gate),
      isLoading: false,
    });
    // The session already stands, so a gate that cannot be stored does not undo the sign-in; the
    // state holds it until the application ends.
    await persistSessionVersionGate(gate).catch(() => undefined);
    return user;
  }

  async function signIn(token: string, takesOver: boolean): Promise<TokenSignInResult> {
    try {
      await captureLegacyOwnerBeforeAuthChange();
      const hasToken = typeof token === 'string' && token !== '';
      await captureAuthTransitionEvent({ code: 'login_with_token_started', metadata: { hasToken } });
      // With `takesOver` no holder is looked up, so neither the server nor the later check holds
      // the link back.
      const holder = takesOver ? null : await findHolder();
      const exchanged = unstored?.token === token ? { accepted: unstored.answer } : await exchange(token, holder);
      if ('refused' in exchanged) return exchanged.refused;

      const answer = exchanged.accepted;
      // Kept before anything is stored. If storing fails, or the worker must first be asked, the
      // next call with this token skips the exchange, which could not succeed twice.
      unstored = { token, answer };
      // Check and installation share one turn, so no other commit made in turn can change the
      // holder between them.
      const { question, user } = await commits.inTurn(async () => {
        // Another link may have signed somebody in meanwhile, and not every server holds such a link back.
        const present = takesOver ? null : ((await readStoredOwner()) ?? holder);
        const question = await questionBefore(present, answer);
        return { question, user: question ? null : await install(answer) };
      });
      if (question) return question;
      // Another link may have put its own answer here meanwhile, and that one must stay.
      if (unstored?.token === token) unstored = null;
      if (!user) {
        const worker = isRecord(answer.worker) ? answer.worker : {};
        await captureAuthTransitionEvent({
          code: 'login_with_token_invalid_session_token',
          workerId: worker._id,
          companyId: worker.companyId,
        });
        const error = 'Serverul nu a furnizat un token de sesiune valid.';
        return { success: false, error, errorCode: 'invalid_session_token' };
      }
      const { workerId, companyId } = user;
      await captureAuthTransitionEvent({ code: 'login_with_token_success', workerId, companyId });
      await replayParkedWork(partners);
      return { success: true, clerkSignInToken: answer.clerkSignInToken };
    } catch (error) {
      const message = errorText(error);
      await captureAuthTransitionEvent({ code: 'login_with_token_failed', metadata: { error: message } });
      return { success: false, error: message || FAILED };
    }
  }

  // A call made while the same token is running joins that run, and its own options are not looked
  // at.
  function loginWithToken(token: string, { takesOver = false } = {}): Promise<TokenSignInResult> {
    const key = String(token ?? '');
    const present = running.get(key);
    if (present) return present;
    const run = signIn(token, takesOver).finally(() => running.delete(key));
    running.set(key, run);
    return run;
  }

  return {
    loginWithToken,

    // The email and password only buy a token, which then takes the same path as a link. It takes
    // over unasked, since this method returns nothing and could not hand back a question; failures
    // become thrown messages.
    async login(email, password) {
      await captureLegacyOwnerBeforeAuthChange();
      const { body } = await askServer({ url: `${httpUrl}/auth/worker/review-login`, body: { email, password } });
      const answer = isRecord(body) ? body : {};
      if (answer.error === 'rate_limited') {
        throw new Error('Prea multe încercări. Încearcă din nou peste câteva minute.');
      }
      if (!answer.success || typeof answer.token !== 'string') throw new Error(WRONG_CREDENTIALS);
      const result = await loginWithToken(answer.token, { takesOver: true });
      if (!result.success) throw new Error(result.error || WRONG_CREDENTIALS);
    },
  };
}
