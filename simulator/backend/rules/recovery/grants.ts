import { createHash, createPublicKey, generateKeyPairSync, verify } from 'node:crypto';
import { refusal } from '../../define';
import type { Document, Reader, Writer } from '../../store';
import type { SignedIn } from '../sessions';
import './tables';

export type Install = Document<'recoveryInstalls'>;

export const KEY_VERSION = 'development-1';

/** The phone finds the code in the error's message. */
export function refuseUnless(condition: unknown, code: string): asserts condition {
  if (!condition) throw refusal(code, code);
}

const hashOfKey = (spki: string) => createHash('sha256').update(Buffer.from(spki, 'base64')).digest('hex');
const readKey = (spki: string) => createPublicKey({ key: Buffer.from(spki, 'base64'), format: 'der', type: 'spki' });

/** Null for anything but a P-256 key. */
export function installKeyIdOf(spki: string): string | null {
  try {
    return readKey(spki).asymmetricKeyDetails?.namedCurve === 'prime256v1' ? `sha256:${hashOfKey(spki)}` : null;
  } catch {
    return null;
  }
}

export function requireSignature(spki: string, message: string, signature: string): void {
  const isSigned = verify('sha256', Buffer.from(message), readKey(spki), Buffer.from(signature, 'base64'));
  refuseUnless(isSigned, 'recovery_signature_invalid');
}

/** The installation that holds a live grant and has signed exactly this array: its tag, the grant, then the terms. */
export function requireSignedGrant(
  { db, now }: { db: Reader; now: number },
  { grantId, signature }: { grantId: string; signature: string },
  tag: string,
  terms: unknown[],
): Install {
  const grant = db.get('recoveryGrants', grantId);
  const install = db.get('recoveryInstalls', grant?.installId);
  refuseUnless(grant && install, 'recovery_grant_unknown');
  refuseUnless(grant.expiresAt > now, 'recovery_grant_expired');
  const worker = db.get('workers', install.workerId);
  refuseUnless(worker?.isActive && worker.companyId === install.companyId, 'recovery_worker_inactive');
  requireSignature(install.publicKeySpki, JSON.stringify([tag, grantId, ...terms]), signature);
  return install;
}

/** Only its public half is kept: the simulated core does not really seal, so nothing is ever unwrapped. */
export function wrappingKey(db: Writer): Document<'recoveryWrappingKeys'> {
  const known = db.get('recoveryWrappingKeys', KEY_VERSION);
  if (known) return known;
  const { publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const publicKeySpki = publicKey.export({ type: 'spki', format: 'der' }).toString('base64');
  return db.insert('recoveryWrappingKeys', { publicKeySpki, fingerprint: hashOfKey(publicKeySpki) }, KEY_VERSION);
}

/** Whether the session is on a phone from which the worker's attendance was moved away. */
export function isOnRetiredPhone(db: Reader, { session, worker }: SignedIn): boolean {
  const installs = db.all(
    'recoveryInstalls',
    (one) => one.workerId === worker._id && one.deviceId === session.deviceId,
  );
  return installs.at(-1)?.isRetired ?? false;
}
