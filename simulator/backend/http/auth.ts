/*
 * Answers the sign-in requests of the worker's phone. An office account's password buys a
 * short-lived link token, a link token buys a session, and the session token is then refreshed,
 * checked or revoked. Refresh and check share findAsked, which gives a dismissed worker time to
 * send his hours, and both bind the session to a device before they answer. A lookup that fails
 * returns its error code as a text, and the callers test for that to tell it from a session.
 */
import { timingSafeEqual } from 'node:crypto';
import { createSignInLink, hashPassword } from '../rules/accounts';
import { openEntryOf } from '../rules/entries';
import { bindDevice, findSession, hashOf, issueToken, renewSession, startSession } from '../rules/sessions';
import type { Document, Reader, Writer } from '../store';
import { bearerToken, type HttpAction, type HttpAnswer, textOf } from './action';

const FAILURE_WINDOW = 5 * 60_000;
const MOST_FAILURES = 5;
const REVIEW_LINK_LIFE = 5 * 60_000;
const ANSWERED_AGAIN = 10 * 60_000;
const TIME_TO_SEND = 10 * 60_000;

/** The session that a used link began, for the phone that began it: the answer may have been lost. */
function findBegun(db: Reader, { usedAt, sessionId }: Document<'signInLinks'>, deviceId: string, now: number) {
  // An unused link has no usedAt; counting from 0 then puts it far outside the ten minutes, so no
  // session is looked up.
  const session = now - (usedAt ?? 0) < ANSWERED_AGAIN ? db.get('sessions', sessionId) : null;
  // A phone that gives no device id cannot show that it began the session, and gets null.
  return session?.state === 'active' && deviceId && session.deviceId === deviceId ? session : null;
}

/** Exchanges a one-time link token for a session. */
const login: HttpAction = ({ db, now, body }) => {
  const refused = (error: string): HttpAnswer => ({ status: 401, body: { success: false, error } });
  const token = textOf(body, 'token');
  if (!token) return refused('missing_token');
  // Links are stored by the hash of their token, so the token is hashed before the search.
  const hash = hashOf(token);
  const link = db.first('signInLinks', (one) => one.tokenHash === hash);
  if (!link) return refused('invalid_token');
  const deviceId = textOf(body.deviceInfo, 'deviceId');
  const begun = findBegun(db, link, deviceId, now);
  if (link.usedAt !== null && !begun) return refused('token_already_used');
  // Holds for a repeat too: once the link has expired, its session is no longer handed out this
  // way.
  if (link.expiresAt <= now) return refused('token_expired');
  const worker = db.get('workers', link.workerId);
  if (!worker) return refused('worker_not_found');
  if (!worker.isActive) return refused('worker_inactive');
  const company = db.get('companies', worker.companyId);
  if (!company) return refused('company_not_found');

  const onlyFor = textOf(body, 'onlyForWorkerId');
  // Stands before the session is started and the link marked, so this refusal does not use up the
  // link.
  if (onlyFor && onlyFor !== worker._id) {
    const [whose, firm] = [worker, company].map(({ _id, name }) => ({ _id, name }));
    return { status: 409, body: { success: false, error: 'other_worker_signed_in', worker: whose, company: firm } };
  }

  // A repeat gets a new token for the same session, not a second session.
  const started = begun
    ? { session: begun, token: issueToken(db, begun, now) }
    : startSession(db, worker, deviceId || null, now);
  // Only the first use is marked, so repeats do not lengthen the ten minutes.
  if (!begun) db.patch('signInLinks', link._id, { usedAt: now, sessionId: started.session._id });
  return {
    body: {
      success: true,
      sessionToken: started.token,
      ...whoIs(worker, company),
      workerEmail: worker.email,
      expiresAt: started.session.expiresAt,
      ...company.versionGate,
    },
  };
};

/** Exchanges an office account's e-mail and password for a one-time link token. */
const reviewLogin: HttpAction = ({ db, now, body }) => {
  const email = textOf(body, 'email').toLowerCase();
  const account = db.first('officeAccounts', (one) => one.email === email);
  if (!account) return { body: { success: false } };
  // Failures at minutes 0, 1, 2, 3 and 4 block further tries until minute 5, when the first one
  // falls out and four are left. A blocked try is not added, so it does not prolong the wait.
  const failures = account.recentFailures.filter((at) => now - at < FAILURE_WINDOW);
  if (failures.length >= MOST_FAILURES) return { status: 429, body: { success: false, error: 'rate_limited' } };
  const given = hashPassword(typeof body.password === 'string' ? body.password : '', account.passwordSalt);
  // timingSafeEqual throws on buffers of unequal length, so both hashes must come out equally
  // long.
  if (!timingSafeEqual(Buffer.from(given), Buffer.from(account.passwordHash))) {
    db.patch('officeAccounts', account._id, { recentFailures: [...failures, now] });
    return { body: { success: false } };
  }
  db.patch('officeAccounts', account._id, { recentFailures: [] });
  return { body: { success: true, token: createSignInLink(db, account.workerId, now + REVIEW_LINK_LIFE) } };
};

/** By "worker_inactive" the phone signs him out, and could never send what it still holds of his hours. */
function findAsked({ db, now }: { db: Writer; now: number }, token: string | null) {
  const found = findSession(db, token, now, { alsoDismissed: true });
  if (typeof found === 'string' || found.worker.isActive) return found;
  const { session, worker } = found;
  // Set at the first request after the dismissal and written back unchanged, so the ten minutes
  // run from that one. At minute 9 he is still let in; from minute 10 only while he has an open
  // entry.
  const { heardSinceDismissal: heardAt = now } = session;
  if (now - heardAt >= TIME_TO_SEND && !openEntryOf(db, worker._id)) return 'worker_inactive';
  db.patch('sessions', session._id, { heardSinceDismissal: heardAt });
  return found;
}

const refresh: HttpAction = (request) => {
  const { db, now, body } = request;
  const token = bearerToken(request);
  const refused = (error: string): HttpAnswer => ({ status: 401, body: { success: false, error } });
  const found = findAsked(request, token);
  if (typeof found === 'string') return refused(found);
  const { session, worker, company } = found;
  // Done before renewing, so a phone that the session is not bound to gets no new token.
  if (!bindDevice(db, session, textOf(body.deviceInfo, 'deviceId'))) return refused('session_device_mismatch');
  const { expiresAt, newToken } = renewSession(db, session, token, now);
  return {
    body: {
      success: true,
      ...(newToken && { sessionToken: newToken }),
      expiresAt,
      ...whoIs(worker, company),
      ...company.versionGate,
    },
  };
};

const checkSession: HttpAction = (request) => {
  const { db, headers } = request;
  const refused = (error: string): HttpAnswer => ({ status: 401, body: { valid: false, error } });
  const found = findAsked(request, bearerToken(request));
  if (typeof found === 'string') return refused(found);
  const { session, worker, company } = found;
  // The device id comes in a header here, where refresh takes it from the body.
  const deviceBindingStatus = bindDevice(db, session, String(headers['x-worker-device-id'] ?? '').trim());
  if (!deviceBindingStatus) return refused('session_device_mismatch');
  return {
    body: {
      valid: true,
      ...whoIs(worker, company),
      expiresAt: session.expiresAt,
      deviceBindingStatus,
      ...company.versionGate,
    },
  };
};

const logout: HttpAction = (request) => {
  const found = findSession(request.db, bearerToken(request), request.now, { alsoDismissed: true });
  // A revoked session also fails the 'active' test in findBegun, so its link cannot bring it back.
  // A token with no session is answered with success too.
  if (typeof found !== 'string') request.db.patch('sessions', found.session._id, { state: 'revoked' });
  return { body: { success: true } };
};

/**
 * Fields are picked by name, so whatever else is stored about the worker or the company does not
 * slip into the answer.
 */
function whoIs(worker: Document<'workers'>, company: Document<'companies'>) {
  const { _id, name, companyId, email, role, phone } = worker;
  return {
    worker: { _id, name, companyId, email, role, phone },
    company: { _id: company._id, name: company.name },
  };
}

export const authActions: Record<string, HttpAction> = {
  'POST /auth/worker/login': login,
  'POST /auth/worker/review-login': reviewLogin,
  'POST /auth/worker/refresh': refresh,
  'GET /auth/worker/session': checkSession,
  'POST /auth/worker/logout': logout,
};
