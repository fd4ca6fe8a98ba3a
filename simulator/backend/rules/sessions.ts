import { createHash, randomBytes } from 'node:crypto';
import { refusal } from '../define';
import type { Document, Reader, Writer } from '../store';

export interface SignedIn {
  session: Document<'sessions'>;
  worker: Document<'workers'>;
  company: Document<'companies'>;
}

export type SessionProblem =
  | 'session_not_found'
  | 'session_expired'
  | 'session_revoked'
  | 'session_superseded'
  | 'worker_not_found'
  | 'worker_inactive'
  | 'company_not_found'
  | 'company_mismatch';

const DAY = 86_400_000;
export const SESSION_LIFE = 30 * DAY;
const TOKEN_LIFE = DAY;
const TOKENS_KEPT = 4;

/** Only this is kept of a token. */
export function hashOf(secret: string): string {
  return createHash('sha256').update(secret).digest('hex');
}

export function newSecret(): string {
  return randomBytes(32).toString('base64url');
}

export function findSession(
  db: Reader,
  token: string | null | undefined,
  now: number,
  { alsoDismissed = false } = {},
): SignedIn | SessionProblem {
  const hash = hashOf(token?.trim() ?? '');
  const session = db.first('sessions', (one) => one.tokenHashes.includes(hash));
  if (!session) return 'session_not_found';
  if (session.state !== 'active') return `session_${session.state}`;
  if (session.expiresAt <= now) return 'session_expired';
  const worker = db.get('workers', session.workerId);
  if (!worker) return 'worker_not_found';
  if (!worker.isActive && !alsoDismissed) return 'worker_inactive';
  if (worker.companyId !== session.companyId) return 'company_mismatch';
  const company = db.get('companies', session.companyId);
  return company ? { session, worker, company } : 'company_not_found';
}

/** The signed-in worker, or an error that tells a session's end from other refusals. */
export function requireSession(context: { db: Reader; now: number }, token: string | undefined): SignedIn {
  const found = findSession(context.db, token, context.now);
  if (typeof found !== 'string') return found;
  if (!found.startsWith('session_')) throw refusal(found, 'The worker has no access', { recoverable: false });
  const recoverable = found !== 'session_revoked';
  throw refusal('invalid_session', 'Worker session is invalid', { sessionCode: found, recoverable });
}

/** For screens that watch a query from before the sign-in: they get an empty answer, never a failure. */
export function signedInOrNull(context: { db: Reader; now: number }, token: string | undefined): SignedIn | null {
  const found = findSession(context.db, token, context.now);
  return typeof found === 'string' ? null : found;
}

/** A worker has one session: signing in elsewhere ends the others. */
export function startSession(
  db: Writer,
  worker: Document<'workers'>,
  deviceId: string | null,
  now: number,
): { session: Document<'sessions'>; token: string } {
  const { companyId, _id: workerId } = worker;
  for (const other of db.all('sessions', (one) => one.workerId === workerId && one.state === 'active')) {
    db.patch('sessions', other._id, { state: 'superseded' });
  }
  const token = newSecret();
  const session = db.insert('sessions', {
    companyId,
    workerId,
    tokenHashes: [hashOf(token)],
    tokenIssuedAt: now,
    deviceId,
    expiresAt: now + SESSION_LIFE,
    state: 'active',
  });
  return { session, token };
}

/** The earlier tokens stay valid for a while: the answer with the new one may get lost. */
export function issueToken(db: Writer, session: Document<'sessions'>, now: number): string {
  const token = newSecret();
  const tokenHashes = [hashOf(token), ...session.tokenHashes].slice(0, TOKENS_KEPT);
  db.patch('sessions', session._id, { tokenHashes, tokenIssuedAt: now });
  return token;
}

/** Prolongs the session, and now and then answers a new token. */
export function renewSession(
  db: Writer,
  session: Document<'sessions'>,
  token: string,
  now: number,
): { expiresAt: number; newToken: string | null } {
  const expiresAt = now + SESSION_LIFE;
  // A phone that still uses an earlier token never received the newest one.
  const mustRotate = now - session.tokenIssuedAt >= TOKEN_LIFE || hashOf(token) !== session.tokenHashes[0];
  db.patch('sessions', session._id, { expiresAt });
  return { expiresAt, newToken: mustRotate ? issueToken(db, session, now) : null };
}

export type DeviceBinding = 'bound' | 'newly_bound' | 'unbound';

/** A session belongs to the phone that first named itself. Null: it is another phone. */
export function bindDevice(db: Writer, session: Document<'sessions'>, deviceId: string): DeviceBinding | null {
  if (!deviceId) return session.deviceId ? 'bound' : 'unbound';
  if (session.deviceId) return session.deviceId === deviceId ? 'bound' : null;
  db.patch('sessions', session._id, { deviceId });
  return 'newly_bound';
}
