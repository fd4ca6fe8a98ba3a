import { captureLegacyOwnerBeforeAuthChange } from '@/database/offlineV2/legacyOwner';
import { buildWorkerSessionDeviceInfo } from '@/services/workerSession/workerSessionDevice';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { companyNameFromSession } from './companyName';
import type { AuthContext } from './context';
import {
  expiryText,
  hasSessionTokenAdvancedSinceRequest,
  normalizeSessionTokenValue,
  readStoredCredentials,
  storeCredentials,
} from './credentials';
import { askServer, type ServerAnswer } from './serverRequest';
import { clearInvalidSessionCredentials, makeWayFor, SIGNED_OUT } from './sessionEnd';
import { LEGACY_LANE, readServerErrorCode, shouldPreserveLocalAuthAfterSessionRejection } from './sessionErrors';
import { captureAuthTransitionEvent, ownerOf, type SessionEvent } from './timeline';
import type { AuthFields, AuthUser } from './types';
import {
  gateFields,
  LEGACY_LANE_VERSION_GATE_STATE,
  persistSessionVersionGate,
  readSessionVersionGateState,
} from './versionGate';

/** What became of a refresh: whether the server accepted the session, and what the timeline says about it. */
interface RefreshOutcome {
  isAccepted: boolean;
  event?: SessionEvent;
}

const UNCHANGED: RefreshOutcome = { isAccepted: false };

function contentOf(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined;
}

/** None when the answer names no worker of a company; the session then keeps the user it has. */
function buildServerWorkerUser(
  previous: AuthUser | null,
  worker: unknown,
  sessionGeneration: number | null,
  company: unknown,
): AuthUser | null {
  if (!isRecord(worker)) return null;
  const id = [worker._id, worker.id, worker.workerId].find(contentOf) as string | undefined;
  const companyId = contentOf(worker.companyId)?.trim();
  if (!id || !companyId) return null;
  return {
    id: id.trim(),
    workerId: id.trim(),
    email: previous?.email ?? '',
    name: contentOf(worker.name)?.trim() ?? previous?.name ?? 'Muncitor',
    role: contentOf(worker.role) ?? previous?.role ?? 'muncitor',
    companyId,
    companyName: companyNameFromSession(companyId, company, previous),
    phone: contentOf(worker.phone) ?? previous?.phone,
    ...(sessionGeneration !== null && { sessionGeneration }),
  };
}

function isRejection({ status }: ServerAnswer): boolean {
  return status === 401 || status === 403;
}

/** The session stays on the phone, and the worker is asked to sign in again. */
function heldForReLogin(state: AuthFields, sentToken: string): Partial<AuthFields> {
  const { user } = state;
  return {
    isAuthenticated: user !== null,
    needsReLogin: true,
    sessionToken: state.sessionToken ?? sentToken,
    workerId: state.workerId ?? user?.workerId ?? user?.id ?? null,
    sessionGeneration: state.sessionGeneration ?? user?.sessionGeneration ?? null,
  };
}

export function createRefresh(context: AuthContext): () => Promise<boolean> {
  const { commits, consent, getState, setState, httpUrl } = context;
  let inFlight: { token: string; answer: Promise<boolean> } | null = null;

  async function accept(sentToken: string, answer: PlainRecord): Promise<RefreshOutcome> {
    const state = getState();
    const gate = readSessionVersionGateState(answer);
    const sessionToken = normalizeSessionTokenValue(answer.sessionToken) ?? sentToken;
    const sessionExpiresAt = typeof answer.expiresAt === 'number' ? answer.expiresAt : null;
    const sessionGeneration = state.sessionGeneration ?? state.user?.sessionGeneration ?? null;
    const user = buildServerWorkerUser(state.user, answer.worker, sessionGeneration, answer.company);

    await consent.settleLegacyManualChoice();
    if (user) await makeWayFor(context, user);
    await storeCredentials({
      session_token: sessionToken,
      session_expires_at: expiryText(sessionExpiresAt),
      ...(user && { auth_user: JSON.stringify(user), worker_id: user.workerId }),
    });
    setState({
      ...(user && {
        ...consent.consentForUserChange(getState(), user),
        user,
        workerId: user.workerId,
        sessionGeneration,
      }),
      needsReLogin: false,
      authValidationStatus: 'verified_online',
      sessionExpiresAt,
      sessionToken,
      ...gateFields(gate),
    });
    await persistSessionVersionGate(gate).catch(() => undefined);
    const metadata = { expiresAt: sessionExpiresAt, rotatedToken: sessionToken !== sentToken };
    return { isAccepted: true, event: { code: 'refresh_session_success', ...ownerOf(getState()), metadata } };
  }

  async function reject(sentToken: string, { status, body }: ServerAnswer): Promise<RefreshOutcome> {
    const errorCode = readServerErrorCode(body);
    if (errorCode === LEGACY_LANE) {
      setState({ needsReLogin: false, ...gateFields(LEGACY_LANE_VERSION_GATE_STATE) });
      await persistSessionVersionGate(LEGACY_LANE_VERSION_GATE_STATE).catch(() => undefined);
      return { isAccepted: false, event: { code: 'refresh_session_legacy_lane_detected', metadata: { status } } };
    }
    if (shouldPreserveLocalAuthAfterSessionRejection(errorCode)) {
      setState(heldForReLogin(getState(), sentToken));
      const code = 'refresh_session_rejected_local_auth_preserved';
      return { isAccepted: false, event: { code, metadata: { status, errorCode } } };
    }
    const owner = ownerOf(getState());
    await clearInvalidSessionCredentials(context).catch(() => undefined);
    setState({ ...SIGNED_OUT, needsReLogin: true });
    return { isAccepted: false, event: { code: 'refresh_session_rejected', ...owner, metadata: { status } } };
  }

  async function follow(sentToken: string, answer: ServerAnswer): Promise<RefreshOutcome> {
    if (isRejection(answer)) return reject(sentToken, answer);
    if (isRecord(answer.body) && answer.body.success) return accept(sentToken, answer.body);
    setState({ needsReLogin: true });
    return { isAccepted: false, event: { code: 'refresh_session_failed', ...ownerOf(getState()) } };
  }

  function ignore(answer: ServerAnswer): RefreshOutcome {
    if (!isRejection(answer)) return UNCHANGED;
    const metadata = { status: answer.status, errorCode: readServerErrorCode(answer.body) };
    return { isAccepted: false, event: { code: 'refresh_session_rejection_stale_ignored', metadata } };
  }

  async function refresh(token: string, isSameSession: () => boolean): Promise<boolean> {
    try {
      await captureLegacyOwnerBeforeAuthChange();
      const deviceInfo = await buildWorkerSessionDeviceInfo();
      const url = `${httpUrl}/auth/worker/refresh`;
      const answer = await askServer({ url, sessionToken: token, body: { deviceInfo } });
      if (answer.body === undefined && !isRejection(answer)) return false;

      const outcome = !isSameSession()
        ? ignore(answer)
        : await commits.inTurn(async () => {
            const isReplaced =
              !isSameSession() || (await hasSessionTokenAdvancedSinceRequest(token, getState().sessionToken));
            return isReplaced ? ignore(answer) : follow(token, answer);
          });
      if (outcome.event) await captureAuthTransitionEvent(outcome.event);
      return outcome.isAccepted;
    } catch {
      return false;
    }
  }

  return async function refreshSession() {
    const isSameSession = commits.watch();
    const stored = normalizeSessionTokenValue((await readStoredCredentials()).session_token);
    const token = normalizeSessionTokenValue(getState().sessionToken) ?? stored;
    if (!token || !isSameSession()) return false;
    if (inFlight?.token === token) return inFlight.answer;
    const flight = {
      token,
      answer: refresh(token, isSameSession).finally(() => {
        if (inFlight === flight) inFlight = null;
      }),
    };
    inFlight = flight;
    return flight.answer;
  };
}
