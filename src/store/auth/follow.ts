/*
 * Turns the server's answer about a session into stored credentials and store state. An answer
 * waits for its turn among the commits and is void if the session has changed since the question
 * was sent. Otherwise it takes one of three paths: accept stores the confirmed session, refuse
 * decides how much of it survives, and a failure keeps what was known. The timeline event is
 * captured once the turn is over, and the caller then gets the verdict.
 */
import { finiteOrNull, type PlainRecord, textOrNull } from '@/utils/plainData';
import type { AuthContext } from './context';
import {
  ensureStoredSessionGeneration,
  expiryText,
  hasSessionTokenAdvancedSinceRequest,
  normalizeSessionTokenValue,
  storeCredentials,
} from './credentials';
import { takeStep } from './partners';
import type { ServerAnswer } from './serverRequest';
import { clearInvalidSessionCredentials, makeWayFor, SIGNED_OUT } from './sessionEnd';
import {
  hasLeftFirm,
  LEGACY_LANE,
  readServerErrorCode,
  type SessionVerdict,
  sessionVerdict,
  shouldPreserveLocalAuthAfterSessionRejection,
} from './sessionErrors';
import { captureAuthTransitionEvent, ownerOf, type SessionEvent } from './timeline';
import type { AuthFields } from './types';
import { buildServerWorkerUser } from './user';
import {
  gateFields,
  LEGACY_LANE_VERSION_GATE_STATE,
  persistSessionVersionGate,
  readSessionVersionGateState,
  type SessionVersionGateState,
} from './versionGate';

/** The session that the server was asked about, with what the store does not know of it yet. */
export type HeldSession = Partial<AuthFields> & { sessionToken: string };

/** Long ago: also a clock that is set back finds the session at its end. */
const ENDED_AT = 1;

/**
 * The keys also serve as prefixes of the refusal codes, as in refresh_session_rejected, so
 * renaming one changes what the timeline records.
 */
const CODES = {
  refresh_session: { accepted: 'refresh_session_success', failed: 'refresh_session_failed' },
  stored_session: { accepted: 'stored_session_restored_online', failed: 'stored_session_restored_offline' },
};

/** Null when the session was left or replaced meanwhile: whatever the server said of it is void. */
export type Follow = (
  occasion: keyof typeof CODES,
  held: HeldSession,
  answer: ServerAnswer | undefined,
  isUntouched: () => boolean,
) => Promise<SessionVerdict | null>;

/** Does what the server's answer means for a session. */
export function createFollow(context: AuthContext): Follow {
  const { commits, consent, getState, setState } = context;

  // The order of the spreads matters: held and its changes override the consent fields derived for
  // the user, and token is cleared whatever held carries. With no user in either place,
  // isAuthenticated and isLoading are left alone.
  function hold(held: HeldSession, changes: Partial<AuthFields> = {}): void {
    const next = { ...held, ...changes };
    setState({
      ...(next.user && consent.consentForUserChange(getState(), next.user)),
      ...next,
      token: null,
      ...((next.user ?? getState().user) && { isAuthenticated: true, isLoading: false }),
    });
  }

  async function holdUnderGate(held: HeldSession, gate: SessionVersionGateState, changes: Partial<AuthFields>) {
    hold(held, { needsReLogin: false, ...gateFields(gate), ...changes });
    await persistSessionVersionGate(gate).catch(() => undefined);
  }

  // Stores first and changes the session's fields afterwards: if storeCredentials rejects, the new
  // token never reaches the state, and follow turns the verdict into 'failed'.
  async function accept(held: HeldSession, answer: PlainRecord): Promise<PlainRecord> {
    const { user: known, sessionGeneration: counted } = { ...getState(), ...held };
    const sessionGeneration = counted ?? (await ensureStoredSessionGeneration());
    const user = buildServerWorkerUser(answer, sessionGeneration, known) ?? known;
    const sessionToken = normalizeSessionTokenValue(answer.sessionToken) ?? held.sessionToken;
    // A refused session that was kept carries the artificial end 1. Taking that over would leave
    // an accepted session expired, so when the server names no expiresAt the end becomes null
    // instead.
    const knownEnd = held.needsReLogin ? null : held.sessionExpiresAt;
    const sessionExpiresAt = finiteOrNull(answer.expiresAt) ?? knownEnd ?? null;

    await consent.settleLegacyManualChoice();
    if (user) await makeWayFor(context, user);
    // Without a user the stored auth_user and worker_id stay as they are.
    await storeCredentials({
      session_token: sessionToken,
      session_expires_at: expiryText(sessionExpiresAt),
      auth_token: null,
      ...(user && { auth_user: JSON.stringify(user), worker_id: user.workerId }),
    });
    await holdUnderGate(held, readSessionVersionGateState(answer), {
      ...(user && { user, workerId: user.workerId }),
      sessionToken,
      sessionExpiresAt,
      sessionGeneration,
      authValidationStatus: 'verified_online',
    });
    const deviceBindingStatus = textOrNull(answer.deviceBindingStatus);
    return { expiresAt: sessionExpiresAt, rotatedToken: sessionToken !== held.sessionToken, deviceBindingStatus };
  }

  /** Answers the end of the timeline's code. */
  async function refuse(held: HeldSession, errorCode: string | null): Promise<string> {
    // The session is kept under the version gate and needsReLogin is cleared, yet follow still
    // answers 'refused'.
    if (errorCode === LEGACY_LANE) {
      await holdUnderGate(held, LEGACY_LANE_VERSION_GATE_STATE, {});
      return 'legacy_lane_detected';
    }
    if (shouldPreserveLocalAuthAfterSessionRejection(errorCode)) {
      // The next start may have no network, and would know nothing of the refusal.
      await storeCredentials({ session_expires_at: expiryText(ENDED_AT) }).catch(() => undefined);
      hold(held, { needsReLogin: true, authValidationStatus: 'needs_relogin', sessionExpiresAt: ENDED_AT });
      return 'rejected_local_auth_preserved';
    }
    // Whoever only has to sign in again is still at work.
    const isDismissed = hasLeftFirm(errorCode);
    if (isDismissed) {
      await takeStep(() => context.partners.find('masterTrackingService')?.destroy({ afterVisit: true }));
    }
    // Deleting may fail; the state is signed out all the same.
    await clearInvalidSessionCredentials(context).catch(() => undefined);
    setState({ ...SIGNED_OUT, needsReLogin: true, isDismissed, isLoading: false });
    return 'rejected';
  }

  return async function follow(occasion, held, answer, isUntouched) {
    let verdict: SessionVerdict | null = answer ? sessionVerdict(answer) : 'failed';
    const { status, body } = answer ?? {};
    const errorCode = readServerErrorCode(body);

    const event = await commits.inTurn(async (): Promise<SessionEvent | null> => {
      const owner = ownerOf({ ...getState(), ...held });
      const refusal = (end: string) => ({ code: `${occasion}_${end}`, ...owner, metadata: { status, errorCode } });
      // Checked inside the turn, because a sign-in or a rotation may have been committed while
      // this answer waited. If token A was sent and B is held by now, even an acceptance of A is
      // void; only a refusal still leaves an event.
      if (!isUntouched() || (await hasSessionTokenAdvancedSinceRequest(held.sessionToken, getState().sessionToken))) {
        const isRefused = verdict === 'refused';
        verdict = null;
        return isRefused ? refusal('rejection_stale_ignored') : null;
      }
      if (verdict === 'refused') return refusal(await refuse(held, errorCode));
      try {
        if (verdict === 'accepted') {
          const metadata = await accept(held, body as PlainRecord);
          return { code: CODES[occasion].accepted, ...ownerOf(getState()), metadata };
        }
      } catch {
        // The phone could not store it.
        verdict = 'failed';
      }
      // Reached without a usable answer, and also when an accepted one could not be stored. A held
      // session that brings its user is put into the state as authenticated, so a stored session
      // can be used without a network; without a user the state is not touched here.
      if (held.user) hold(held);
      return { code: CODES[occasion].failed, ...owner };
    });
    if (event) await captureAuthTransitionEvent(event);
    return verdict;
  };
}
