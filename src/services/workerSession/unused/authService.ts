/*
 * Keeps a worker's session alive: loads it from storage, checks it with the server, renews it
 * ahead of its expiry and clears it on logout or refusal. One private state object holds it in
 * memory, with copies in secure storage and the last sync time in the key-value store. Sign-in,
 * validation and clearing merge their changes and tell the listeners, while loading and refreshing
 * write to the state quietly. Start with initialize, which attaches the network listener before it
 * loads and validates, and end with destroy, which releases the timer and the subscription.
 */
import { type HttpRequest, type HttpResponse, http } from '#platform/http';
import { keyValue } from '#platform/keyValue';
import { type NetworkState, network } from '#platform/network';
import { secureStore } from '#platform/secureStore';
import { resolveConvexHttpUrl } from '@/config/convexRuntime';
import { placeholderEmail, SIGN_IN_REFUSALS } from '@/store/auth/signInTexts';
import { EMPTY_SESSION_VERSION_GATE_STATE, gateFields, readSessionVersionGateState } from '@/store/auth/versionGate';
import { createChain, singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { leftOfWait, officeTime, phoneTime, startWait, type TimerHandle, timers, type Wait } from '@/utils/time';
import { sleep } from '@/utils/timeLimit';
import { buildWorkerSessionDeviceInfo, buildWorkerSessionValidationHeaders } from '../workerSessionDevice';

export interface LegacySessionUser {
  id: string;
  name: string;
  email: string;
  phone?: string;
  role: string;
  workerId: string;
  companyId: string;
}

export interface LegacySessionState {
  isAuthenticated: boolean;
  isLoading: boolean;
  user: LegacySessionUser | null;
  sessionToken: string | null;
  expiresAt: number | null;
  isOffline: boolean;
  lastSyncAt: number | null;
  upgradeRequired: boolean;
  minimumVersion: string | null;
  upgradeMessage: string | null;
}

export type LegacySignInResult =
  { success: true; user: LegacySessionUser } | { success: false; error: string; errorCode?: string };

/**
 * clearAuth deletes every key listed here, so a key added to this object is wiped along with the
 * session.
 */
const KEYS = {
  token: 'auth_session_token',
  expiresAt: 'auth_session_expires',
  user: 'auth_user_data',
  workerId: 'auth_worker_id',
  companyId: 'auth_company_id',
};
const LAST_SYNC_KEY = '@auth_last_sync';

/**
 * The refusals are spread first, so a text written below wins over one with the same code.
 */
const ERROR_TEXTS: Readonly<Record<string, string>> = {
  ...SIGN_IN_REFUSALS,
  network_error: 'Nu există conexiune la internet',
  server_error: 'Eroare de server. Încearcă din nou.',
  session_expired: 'Sesiunea a expirat. Autentifică-te din nou.',
};

/**
 * Renewal falls due an hour before the expiry: a session that ends at 14:00 is refreshed from
 * 13:00 on.
 */
const REFRESH_AHEAD_MS = 3_600_000;
/**
 * A session shorter than the lead is overdue again the moment it is renewed; this pause keeps it
 * from refreshing in a tight loop.
 */
const LEAST_BETWEEN_REFRESHES_MS = 60_000;

/**
 * Leaves out isOffline, so merging this at sign-out keeps what is known of the network.
 */
const SIGNED_OUT = {
  isAuthenticated: false,
  isLoading: false,
  user: null,
  sessionToken: null,
  expiresAt: null,
  lastSyncAt: null,
  ...gateFields(EMPTY_SESSION_VERSION_GATE_STATE),
};

function isTimeout(error: unknown): boolean {
  // Recognised by the message alone: under another wording a time-out would be retried like a
  // broken connection.
  return errorText(error) === 'Request timeout';
}

/** Only a phone that knows that the internet answers. */
const isInternetReached = ({ isConnected, isInternetReachable }: NetworkState) =>
  isConnected === true && isInternetReachable === true;

async function isOnline(): Promise<boolean> {
  // A failed reading of the network counts as offline.
  return network.fetch().then(isInternetReached, () => false);
}

/** Tries again after a server error or a broken connection, each time a second later; never after a time-out. */
async function fetchWithRetry(
  path: string,
  request: Omit<HttpRequest, 'url'>,
  retriesLeft = 3,
  timeoutMs = 10_000,
): Promise<HttpResponse> {
  const url = `${resolveConvexHttpUrl().convexUrl}${path}`;
  for (let left = retriesLeft; ; left -= 1) {
    try {
      const response = await http.request({ ...request, url, timeoutMs });
      // Anything below 500 goes back at once, so a 401 or 429 is for the caller to judge. On the
      // last attempt a 5xx is returned too, not thrown.
      if (response.status < 500 || left === 0) return response;
    } catch (error) {
      if (isTimeout(error) || left === 0) throw error;
    }
    // The default three retries wait 1, 2 and 3 seconds. A caller that allows two waits 2 and then
    // 3, and one that allows a single retry waits 3.
    await sleep((4 - left) * 1000);
  }
}

function post(body?: object, sessionToken?: string | null): Omit<HttpRequest, 'url'> {
  return {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(sessionToken && { Authorization: `Bearer ${sessionToken}` }) },
    body: body && JSON.stringify(body),
  };
}

/**
 * Throws both on text that is not JSON and on JSON that is no record, so a caller's one catch
 * covers the two.
 */
function readAnswer(response: HttpResponse): PlainRecord {
  const answer: unknown = JSON.parse(response.text);
  if (!isRecord(answer)) throw new Error('invalid_response');
  return answer;
}

function gateOf(answer: PlainRecord): ReturnType<typeof gateFields> {
  return gateFields(readSessionVersionGateState(answer));
}

/** A session of its own for a worker signed in by link; it shares nothing with the session store. */
export class AuthService {
  private state: LegacySessionState = { ...SIGNED_OUT, isLoading: true, isOffline: false };
  private readonly listeners = new Set<(state: LegacySessionState) => void>();
  private readonly refreshInTurn = createChain();
  private isRefreshing = false;
  /**
   * Started by each refresh that reaches the server; scheduleTokenRefresh reads what is left of
   * it.
   */
  private pause: Wait | null = null;
  private refreshTimer: TimerHandle | null = null;
  private stopNetwork: (() => void) | null = null;
  private signIn: Promise<LegacySignInResult> | null = null;

  readonly initialize = singleFlight(async (): Promise<LegacySessionState> => {
    this.setupNetworkListener();
    await this.loadCachedAuth();
    this.state.isOffline = !(await isOnline());
    // Offline, the cached session is taken as it stands, and the network listener validates it
    // once the internet is back.
    if (!this.state.isOffline && this.state.sessionToken) await this.validateSession();
    this.change({ isLoading: false });
    return this.getState();
  });

  /**
   * Neither the session in memory nor the stored keys are touched, so a new instance can load the
   * same session.
   */
  destroy(): void {
    this.cancelRefresh();
    this.stopNetwork?.();
    this.stopNetwork = null;
    this.listeners.clear();
  }

  subscribe(listener: (state: LegacySessionState) => void): () => void {
    this.listeners.add(listener);
    // The listener hears the current state at once, before the caller holds the function that
    // unsubscribes it.
    listener(this.getState());
    return () => this.listeners.delete(listener);
  }

  notifyListeners(): void {
    // Goes over a copy of the set, so a listener may subscribe or unsubscribe during the round;
    // one removed midway is still called this time.
    for (const listener of [...this.listeners]) listener(this.getState());
  }

  setupNetworkListener(): void {
    // Dropping the former subscription first keeps a repeated call from handling each network
    // change twice.
    this.stopNetwork?.();
    this.stopNetwork = network.subscribe((reachability) => {
      const wasOffline = this.state.isOffline;
      this.state.isOffline = !isInternetReached(reachability);
      // Only the step from offline to online validates; further online reports just reach the
      // listeners.
      if (wasOffline && !this.state.isOffline && this.state.sessionToken) {
        void this.validateSession().catch(() => undefined);
      }
      this.notifyListeners();
    });
  }

  async loadCachedAuth(): Promise<void> {
    try {
      const [sessionToken, expiryText, userText, lastSyncText] = await Promise.all([
        secureStore.getItem(KEYS.token),
        secureStore.getItem(KEYS.expiresAt),
        secureStore.getItem(KEYS.user),
        keyValue.getItem(LAST_SYNC_KEY),
      ]);
      // Token and user are both needed; if either is missing nothing is loaded and nothing is
      // deleted.
      if (!sessionToken || !userText) return;
      const user: unknown = attempt(() => JSON.parse(userText));
      const expiresAt = expiryText === null ? null : Number(expiryText);
      // A missing expiry passes and leaves the session without a scheduled refresh. Text such as
      // "soon" becomes NaN and fails, as does a moment already past, and then the stored session
      // is wiped.
      const isExpiryUsable = expiresAt === null || (Number.isInteger(expiresAt) && expiresAt > officeTime.now());
      if (!isRecord(user) || !isExpiryUsable) {
        await this.clearAuth();
        return;
      }
      // A missing or unreadable sync time gives 0 or NaN from Number, and both become null.
      Object.assign(this.state, {
        isAuthenticated: true,
        user,
        sessionToken,
        expiresAt,
        lastSyncAt: Number(lastSyncText) || null,
      });
      this.scheduleTokenRefresh();
    } catch {
      // Starts signed out.
    }
  }

  loginWithToken(token: string): Promise<LegacySignInResult> {
    // Overlapping calls share the running sign-in and its result, whatever token they bring. The
    // field is emptied once it settles, so a later link is tried afresh.
    this.signIn ??= this._executeLogin(token).finally(() => {
      this.signIn = null;
    });
    return this.signIn;
  }

  async _executeLogin(token: string): Promise<LegacySignInResult> {
    const refused = (errorCode: string | undefined, error: string): LegacySignInResult => {
      this.change({ isLoading: false });
      return { success: false, error, errorCode };
    };
    // Leaves before loading is switched on, so the state stays untouched and no listener is
    // called.
    if (!(await isOnline())) {
      return { success: false, error: ERROR_TEXTS.network_error!, errorCode: 'network_error' };
    }
    this.change({ isLoading: true });
    try {
      const deviceInfo = await buildWorkerSessionDeviceInfo();
      const answer = readAnswer(await fetchWithRetry('/auth/worker/login', post({ token, deviceInfo })));
      if (!answer.success) {
        const code = typeof answer.error === 'string' && answer.error ? answer.error : undefined;
        // A known code gives its text, an unknown one is shown as it is, and no code at all gives
        // the general server text with errorCode undefined.
        return refused(code, (code && (ERROR_TEXTS[code] ?? code)) ?? ERROR_TEXTS.server_error!);
      }
      const { sessionToken, expiresAt } = answer;
      const worker = answer.worker as Omit<LegacySessionUser, 'id'> & { _id: string };
      // Checked before anything is stored; the throw lands in the catch below and comes out as
      // 'network_error'.
      if (typeof sessionToken !== 'string' || typeof expiresAt !== 'number') throw new Error('invalid_response');
      const user = {
        id: worker._id,
        name: worker.name,
        email: worker.email || placeholderEmail(worker._id),
        phone: worker.phone,
        role: worker.role || 'muncitor',
        workerId: worker._id,
        companyId: worker.companyId,
      };
      // Stored before the state changes, so a failed write is answered as a refusal and puts no
      // new session in memory.
      await this.persistAuth(sessionToken, user, expiresAt);
      this.change({
        isAuthenticated: true,
        isLoading: false,
        user,
        sessionToken,
        expiresAt,
        lastSyncAt: phoneTime.now(),
        ...gateOf(answer),
      });
      this.scheduleTokenRefresh();
      return { success: true, user };
    } catch (error) {
      const text = isTimeout(error) ? 'Conexiunea a expirat. Încearcă din nou.' : ERROR_TEXTS.server_error!;
      return refused('network_error', text);
    }
  }

  async validateSession(): Promise<boolean> {
    const { sessionToken } = this.state;
    if (!sessionToken) return false;
    try {
      const headers = await buildWorkerSessionValidationHeaders(sessionToken);
      const response = await fetchWithRetry('/auth/worker/session', { method: 'GET', headers }, 2, 5000);
      if (response.status === 401 || response.status === 403) return await this.endSession();
      // Other refusals, such as 404 or 429, say nothing certain about the session and leave it as
      // it is.
      if (!response.ok) return this.state.isAuthenticated;
      const answer = readAnswer(response);
      const { user } = this.state;
      // A user gone from the state by now, as after a logout during the request, ends the session
      // just as an explicit false does. Any other value that is not true changes nothing.
      if (answer.valid === false || !user) return await this.endSession();
      if (answer.valid !== true) return this.state.isAuthenticated;

      const { name, phone, role } = answer.worker as LegacySessionUser;
      // Name, phone and role follow the server; the ids and the email stay as they were.
      const renewed = { ...user, name, phone, role: role || 'muncitor' };
      const lastSyncAt = phoneTime.now();
      await Promise.all([
        secureStore.setItem(KEYS.user, JSON.stringify(renewed)),
        keyValue.setItem(LAST_SYNC_KEY, String(lastSyncAt)),
      ]);
      this.change({ user: renewed, lastSyncAt, ...gateOf(answer) });
      return true;
    } catch {
      // Want of network never ends a session.
      return this.state.isAuthenticated;
    }
  }

  async refreshSession(): Promise<boolean> {
    if (!this.state.sessionToken) return false;
    // A caller that comes during a refresh sends no second request; it takes its turn on the chain
    // and reports whether the session still stands.
    if (this.isRefreshing) return this.refreshInTurn(() => this.state.isAuthenticated);
    // Raised before anything is awaited, so two calls in a row cannot both start a refresh.
    this.isRefreshing = true;
    return this.refreshInTurn(() => this.executeRefresh())
      .catch(() => false)
      .finally(() => {
        this.isRefreshing = false;
      });
  }

  scheduleTokenRefresh(): void {
    this.cancelRefresh();
    if (!this.state.expiresAt) return;
    const untilDueMs = this.state.expiresAt - REFRESH_AHEAD_MS - officeTime.now();
    // With the expiry 3 hours away the delay is 2 hours. With 30 minutes left the due time is 30
    // minutes past, so the delay is the rest of the pause, or 0 when no refresh has started one.
    const delay = Math.max(0, untilDueMs, this.pause ? leftOfWait(this.pause) : 0);
    this.refreshTimer = timers.setTimeout(() => void this.refreshSession(), delay);
  }

  async persistAuth(token: string, user: LegacySessionUser, expiresAt: number): Promise<void> {
    await Promise.all([
      secureStore.setItem(KEYS.token, token),
      secureStore.setItem(KEYS.expiresAt, String(expiresAt)),
      secureStore.setItem(KEYS.user, JSON.stringify(user)),
      secureStore.setItem(KEYS.workerId, user.workerId),
      secureStore.setItem(KEYS.companyId, user.companyId),
      keyValue.setItem(LAST_SYNC_KEY, String(phoneTime.now())),
    ]);
  }

  async clearAuth(): Promise<void> {
    // The timer goes first, so no scheduled refresh fires while the keys are being deleted.
    this.cancelRefresh();
    // A key that cannot be deleted stops neither the others nor the clearing of the state.
    await Promise.allSettled([
      ...Object.values(KEYS).map((key) => secureStore.deleteItem(key)),
      keyValue.removeItem(LAST_SYNC_KEY),
    ]);
    this.change(SIGNED_OUT);
  }

  async logout(): Promise<void> {
    const { sessionToken } = this.state;
    // The server is told only when online and its failure is swallowed, so the phone signs out
    // either way.
    if (sessionToken && (await isOnline())) {
      await fetchWithRetry('/auth/worker/logout', post(undefined, sessionToken), 1, 5000).catch(() => undefined);
    }
    await this.clearAuth();
  }

  getState(): LegacySessionState {
    // A shallow copy: setting a field on it leaves the service alone, but the user object is
    // shared.
    return { ...this.state };
  }

  getSessionToken(): string | null {
    return this.state.sessionToken;
  }

  getWorkerId(): string | null {
    return this.state.user?.workerId ?? null;
  }

  getCompanyId(): string | null {
    return this.state.user?.companyId ?? null;
  }

  isAuthenticated(): boolean {
    return this.state.isAuthenticated;
  }

  isSessionValid(): boolean {
    const { isAuthenticated, expiresAt } = this.state;
    // A session without a known expiry is not valid here, even while isAuthenticated says true.
    return isAuthenticated && expiresAt !== null && expiresAt > officeTime.now();
  }

  private async executeRefresh(): Promise<boolean> {
    const sentToken = this.state.sessionToken;
    if (!sentToken || !(await isOnline())) return false;
    // The pause begins before the request, so the time spent waiting for the answer counts towards
    // the minute.
    this.pause = startWait(LEAST_BETWEEN_REFRESHES_MS);
    const deviceInfo = await buildWorkerSessionDeviceInfo();
    const answer = readAnswer(await fetchWithRetry('/auth/worker/refresh', post({ deviceInfo }, sentToken)));
    // The session may have ended, or another begun, while the server answered.
    if (!answer.success || this.state.sessionToken !== sentToken) return false;

    // A missing or blank new token keeps the one that was sent, and a missing expiry keeps the
    // known one.
    const sessionToken = (typeof answer.sessionToken === 'string' && answer.sessionToken.trim()) || sentToken;
    const expiresAt = typeof answer.expiresAt === 'number' ? answer.expiresAt : this.state.expiresAt;
    if (sessionToken !== sentToken) await secureStore.setItem(KEYS.token, sessionToken);
    if (expiresAt !== null) await secureStore.setItem(KEYS.expiresAt, String(expiresAt));
    Object.assign(this.state, { sessionToken, expiresAt, ...gateOf(answer) });
    this.scheduleTokenRefresh();
    return true;
  }

  /**
   * Its constant false lets validateSession return the clearing and the verdict in one step.
   */
  private async endSession(): Promise<false> {
    await this.clearAuth();
    return false;
  }

  private change(changes: Partial<LegacySessionState>): void {
    Object.assign(this.state, changes);
    this.notifyListeners();
  }

  private cancelRefresh(): void {
    timers.clearTimeout(this.refreshTimer);
    this.refreshTimer = null;
  }
}

/**
 * Creating it reads no storage and sends nothing; that begins with initialize.
 */
export const authService = new AuthService();
