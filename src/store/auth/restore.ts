import { captureLegacyOwnerBeforeAuthChange } from '@/database/offlineV2/legacyOwner';
import { buildWorkerSessionValidationHeaders } from '@/services/workerSession/workerSessionDevice';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import { companyNameFromSession } from './companyName';
import type { AuthContext } from './context';
import {
  ensureStoredSessionGeneration,
  expiryText,
  finishCredentialChanges,
  getStoredSessionGeneration,
  hasSessionTokenAdvancedSinceRequest,
  parseExpiresAt,
  readStoredCredentials,
  resolveCanonicalStoredWorkerId,
  type StoredCredentials,
  storeCredentials,
} from './credentials';
import { isCompleteOwner } from './owner';
import { askServer, type ServerAnswer } from './serverRequest';
import { clearInvalidSessionCredentials, makeWayFor, SIGNED_OUT } from './sessionEnd';
import {
  isTransientSessionValidationError,
  LEGACY_LANE,
  readServerErrorCode,
  shouldPreserveLocalAuthAfterSessionRejection,
} from './sessionErrors';
import { captureAuthTransitionEvent, type SessionEvent } from './timeline';
import type { AuthFields, AuthUser } from './types';
import {
  gateFields,
  getStoredSessionVersionGate,
  LEGACY_LANE_VERSION_GATE_STATE,
  persistSessionVersionGate,
  readSessionVersionGateState,
  type SessionVersionGateState,
} from './versionGate';

const VALIDATION_LIMIT_MS = 10_000;

interface StoredSession {
  credentials: StoredCredentials;
  generation: number | null;
  expiresAt: number | null;
  gate: SessionVersionGateState;
}

interface HeldSession extends StoredSession {
  sessionToken: string;
  user: AuthUser;
}

type Validation = { answer: ServerAnswer } | { failure: string };

function isRejected({ status, body }: ServerAnswer): boolean {
  return status === 401 || status === 403 || (isRecord(body) && body.valid === false);
}

function isAccepted({ ok, body }: ServerAnswer): boolean {
  return ok && isRecord(body) && body.valid === true;
}

function isPast(expiresAt: number | null): boolean {
  return expiresAt !== null && expiresAt < officeTime.now();
}

/** Sessions from before sign-ins were counted; what they recorded is known to be theirs only until one is counted. */
function isUncountedSession({ credentials, generation, user }: HeldSession): boolean {
  const workerId = credentials.worker_id;
  return (
    generation === null &&
    !credentials.session_token?.startsWith('demo-') &&
    !workerId?.startsWith('demo-') &&
    isCompleteOwner({ companyId: user.companyId, workerId }) &&
    (user.workerId == null || user.workerId === workerId)
  );
}

async function readStoredSession(): Promise<StoredSession> {
  // What cannot be finished now stays void or decided, as the reader sees it.
  await finishCredentialChanges().catch(() => undefined);
  const [credentials, generation, gate] = await Promise.all([
    readStoredCredentials(),
    getStoredSessionGeneration(),
    getStoredSessionVersionGate(),
  ]);
  return { credentials, generation, gate, expiresAt: parseExpiresAt(credentials.session_expires_at) };
}

export function createRestore(context: AuthContext, refreshSession: () => Promise<boolean>): () => Promise<void> {
  const { commits, consent, getState, setState, httpUrl } = context;

  async function validate(sessionToken: string): Promise<Validation> {
    try {
      let isOver = false;
      const check = async () => {
        const headers = await buildWorkerSessionValidationHeaders(sessionToken);
        if (isOver) throw new Error('Session validation timeout');
        return askServer({ url: `${httpUrl}/auth/worker/session`, headers, timeoutMs: VALIDATION_LIMIT_MS });
      };
      const answer = await withTimeLimit(check(), VALIDATION_LIMIT_MS, 'Session validation timeout').finally(() => {
        isOver = true;
      });
      return answer.body === undefined ? { failure: 'invalid_response' } : { answer };
    } catch (error) {
      return { failure: errorText(error) };
    }
  }

  /** The session as it is stored, without the server's word on it. */
  async function holdStored(
    { credentials, user, generation, expiresAt, gate, sessionToken }: HeldSession,
    standing: Pick<AuthFields, 'authValidationStatus' | 'needsReLogin'>,
    event: SessionEvent,
  ): Promise<SessionEvent | null> {
    const { worker_id: workerIdText } = await readStoredCredentials().catch(() => credentials);
    const workerId = resolveCanonicalStoredWorkerId(user, workerIdText);
    if (!workerId) {
      await clearInvalidSessionCredentials(context).catch(() => undefined);
      setState({ ...SIGNED_OUT, needsReLogin: true, isLoading: false });
      return null;
    }
    if (workerId !== workerIdText) await storeCredentials({ worker_id: workerId }).catch(() => undefined);
    setState({
      ...consent.consentForUserChange(getState(), user, workerId),
      user: { ...user, workerId, ...(generation !== null && { sessionGeneration: generation }) },
      isAuthenticated: true,
      token: null,
      sessionToken,
      workerId,
      sessionGeneration: generation,
      sessionExpiresAt: expiresAt,
      ...standing,
      ...gateFields(gate),
      isLoading: false,
    });
    return { ...event, workerId, companyId: user.companyId };
  }

  function holdForReLogin(held: HeldSession, event: SessionEvent): Promise<SessionEvent | null> {
    return holdStored(held, { authValidationStatus: 'needs_relogin', needsReLogin: true }, event);
  }

  async function holdOnLegacyLane(held: HeldSession, metadata: PlainRecord): Promise<SessionEvent> {
    const { user, sessionToken, generation, expiresAt } = held;
    const workerId = user.workerId ?? user.id;
    setState({
      ...consent.consentForUserChange(getState(), user, workerId),
      user,
      isAuthenticated: true,
      token: null,
      sessionToken,
      workerId,
      sessionGeneration: generation,
      sessionExpiresAt: expiresAt,
      needsReLogin: false,
      ...gateFields(LEGACY_LANE_VERSION_GATE_STATE),
      isLoading: false,
    });
    await persistSessionVersionGate(LEGACY_LANE_VERSION_GATE_STATE).catch(() => undefined);
    return { code: 'stored_session_legacy_lane_detected', workerId, companyId: user.companyId, metadata };
  }

  async function accept(held: HeldSession, answer: PlainRecord): Promise<SessionEvent> {
    const { credentials, user: storedUser, sessionToken } = held;
    const worker = isRecord(answer.worker) ? answer.worker : {};
    const { _id: workerId, companyId } = worker;
    if (!isCompleteOwner({ companyId, workerId })) throw new Error('invalid_response');
    const gate = readSessionVersionGateState(answer);
    const sessionGeneration = held.generation ?? (await ensureStoredSessionGeneration());
    const user: AuthUser = {
      id: workerId as string,
      email: storedUser.email,
      name: worker.name as string,
      role: (worker.role as string) || 'muncitor',
      companyId: companyId as string,
      companyName: companyNameFromSession(companyId as string, answer.company, storedUser),
      sessionGeneration,
      workerId: workerId as string,
      phone: worker.phone as string | undefined,
    };
    const isOtherWorker =
      storedUser.companyId !== companyId || (credentials.worker_id ?? storedUser.workerId) !== workerId;
    if (isOtherWorker) await consent.settleLegacyManualChoice();
    await makeWayFor(context, user);
    const expiresAt = typeof answer.expiresAt === 'number' ? answer.expiresAt : held.expiresAt;
    await storeCredentials({
      auth_token: null,
      auth_user: JSON.stringify(user),
      worker_id: user.workerId,
      session_expires_at: expiryText(expiresAt),
    });
    setState({
      ...consent.consentForUserChange(getState(), user),
      user,
      isAuthenticated: true,
      token: null,
      sessionToken,
      sessionExpiresAt: expiresAt,
      workerId: user.workerId,
      sessionGeneration,
      needsReLogin: isPast(expiresAt),
      authValidationStatus: 'verified_online',
      ...gateFields(gate),
      isLoading: false,
    });
    await persistSessionVersionGate(gate).catch(() => undefined);
    const { deviceBindingStatus } = answer;
    return {
      code: 'stored_session_restored_online',
      workerId: user.workerId,
      companyId: user.companyId,
      metadata: typeof deviceBindingStatus === 'string' ? { deviceBindingStatus } : undefined,
    };
  }

  async function reject(held: HeldSession, { status, body }: ServerAnswer): Promise<SessionEvent | null> {
    const errorCode = readServerErrorCode(body);
    const metadata = { status, valid: isRecord(body) && body.valid === true };
    if (errorCode === LEGACY_LANE) return holdOnLegacyLane(held, metadata);
    if (shouldPreserveLocalAuthAfterSessionRejection(errorCode)) {
      const code = 'stored_session_rejected_local_auth_preserved';
      return holdForReLogin(held, { code, metadata: { ...metadata, errorCode } });
    }
    await clearInvalidSessionCredentials(context).catch(() => undefined);
    setState({ ...SIGNED_OUT, needsReLogin: true, isLoading: false });
    const { user } = held;
    return {
      code: 'stored_session_rejected',
      workerId: user.workerId ?? user.id,
      companyId: user.companyId,
      metadata,
    };
  }

  function holdUnverified(held: HeldSession, failure: string): Promise<SessionEvent | null> {
    if (!isTransientSessionValidationError(failure)) {
      const code = 'stored_session_validation_local_auth_preserved';
      return holdForReLogin(held, { code, metadata: { error: failure } });
    }
    const standing = {
      authValidationStatus: 'offline_restored_unverified',
      needsReLogin: isPast(held.expiresAt),
    } as const;
    return holdStored(held, standing, { code: 'stored_session_restored_offline' });
  }

  async function follow(held: HeldSession, validation: Validation): Promise<SessionEvent | null> {
    if ('failure' in validation) return holdUnverified(held, validation.failure);
    const { answer } = validation;
    try {
      if (isRejected(answer)) return await reject(held, answer);
      if (isAccepted(answer)) return await accept(held, answer.body as PlainRecord);
    } catch (error) {
      return holdUnverified(held, errorText(error));
    }
    return holdUnverified(held, 'unknown_error');
  }

  /** A newer session has taken the stored one's place: whatever the server said of the old one is void. */
  function ignore({ user }: HeldSession, validation: Validation): SessionEvent | null {
    setState({ isLoading: false });
    const state = getState();
    const owner = {
      workerId: state.workerId ?? user.workerId ?? user.id,
      companyId: state.user?.companyId ?? user.companyId,
    };
    if ('failure' in validation) {
      if (isTransientSessionValidationError(validation.failure)) return null;
      const metadata = { error: validation.failure };
      return { code: 'stored_session_validation_stale_ignored', ...owner, metadata };
    }
    const { status, body } = validation.answer;
    if (!isRejected(validation.answer)) return null;
    const metadata = { status, valid: isRecord(body) && body.valid === true };
    return { code: 'stored_session_rejection_stale_ignored', ...owner, metadata };
  }

  async function restoreWithoutSession({ credentials, generation }: StoredSession): Promise<void> {
    const { auth_token: token, auth_user: userText } = credentials;
    if (!token || !userText) return;
    if (!token.startsWith('demo-token-')) return storeCredentials({ auth_token: null });
    const user = attempt(() => JSON.parse(userText));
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

  /** The stored session with its user, or null when there is none to go on with. */
  async function takeUp(isSameSession: () => boolean): Promise<HeldSession | null> {
    const stored = await readStoredSession();
    const { session_token: sessionToken, auth_user: userText } = stored.credentials;
    if (!isSameSession()) return null;
    if (!sessionToken?.trim() || !userText) {
      await restoreWithoutSession(stored);
      return null;
    }
    const user: unknown = attempt(() => JSON.parse(userText));
    if (isRecord(user)) return { ...stored, sessionToken, user: user as unknown as AuthUser };
    if (user === undefined || user) {
      await storeCredentials({ auth_user: null, session_token: null, worker_id: null, session_expires_at: null });
    }
    return null;
  }

  async function restore(): Promise<void> {
    const isSameSession = commits.watch();
    const held = await commits.inTurn(() => takeUp(isSameSession));
    if (!held) return;
    if (isUncountedSession(held)) await captureLegacyOwnerBeforeAuthChange();
    const validation = await validate(held.sessionToken);
    const event = await commits.inTurn(async () => {
      const isReplaced =
        !isSameSession() || (await hasSessionTokenAdvancedSinceRequest(held.sessionToken, getState().sessionToken));
      return isReplaced ? ignore(held, validation) : follow(held, validation);
    });
    if (event) await captureAuthTransitionEvent(event);
    if (event?.code === 'stored_session_restored_online') void refreshSession().catch(() => false);
  }

  return async function loadStoredAuth() {
    try {
      await restore();
    } catch {
      // What cannot be read cannot be restored; the worker may sign in.
    } finally {
      if (getState().isLoading) setState({ isLoading: false });
    }
  };
}
