/*
 * Creates sign-in links and office passwords. The readable token or password is only returned,
 * while the database gets a hash, so the caller has to pass it on at once.
 */
import { randomBytes, scryptSync } from 'node:crypto';
import type { Writer } from '../store';
import { hashOf, newSecret } from './sessions';

/** Answers the token; it signs the worker in once. */
export function createSignInLink(db: Writer, workerId: string, expiresAt: number): string {
  const token = newSecret();
  db.insert('signInLinks', { workerId, tokenHash: hashOf(token), expiresAt, usedAt: null });
  return token;
}

export function hashPassword(password: string, salt: string): string {
  // Gives 64 hex characters. Checking a password needs the same salt string that was stored with
  // it.
  return scryptSync(password, salt, 32).toString('hex');
}

/** Answers a fresh password: none is built in. */
export function resetOfficePassword(db: Writer, workerId: string, email: string): string {
  const password = newSecret().slice(0, 12);
  const passwordSalt = randomBytes(16).toString('hex');
  const fields = {
    email,
    workerId,
    passwordSalt,
    passwordHash: hashPassword(password, passwordSalt),
    recentFailures: [],
  };
  const account = db.first('officeAccounts', (one) => one.email === email);
  // An email that already has an account keeps that one: its old password stops working and its
  // recent failures are cleared.
  if (account) db.patch('officeAccounts', account._id, fields);
  else db.insert('officeAccounts', fields);
  return password;
}
