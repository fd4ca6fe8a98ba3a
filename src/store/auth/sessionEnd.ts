import { keyValue } from '#platform/keyValue';
import { consentWithdrawalService } from '@/services/workerSession/consentWithdrawalService';
import { attempt } from '@/utils/attempt';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { cleanName } from './companyName';
import type { AuthContext } from './context';
import { readStoredCredentials, resolveCanonicalStoredWorkerId, wipeCredentials } from './credentials';
import { noteEndedSession } from './endedSession';
import { rememberLeftSession } from './leftSessions';
import { type CompleteSessionOwner, consentOwner, isCompleteOwner, isSameOwner } from './owner';
import { takeStep } from './partners';
import type { AuthFields, AuthUser } from './types';
import { SESSION_VERSION_GATE_KEY } from './versionGate';

/** Every path that drops the session says in `needsReLogin` whether the worker is asked to sign in again. */
export const SIGNED_OUT = {
  user: null,
  isAuthenticated: false,
  token: null,
  sessionToken: null,
  sessionExpiresAt: null,
  workerId: null,
  sessionGeneration: null,
  isDismissed: false,
  upgradeRequired: false,
  minimumVersion: null,
  upgradeMessage: null,
  hasTrackingConsent: null,
  trackingConsentAccepted: null,
  trackingConsentVersion: null,
  workerNotice: null,
} satisfies Partial<AuthFields>;

/** The next person on the phone sees none of the worker's notifications. */
export async function clearWorkerNotificationPrivacyState({ partners }: AuthContext): Promise<void> {
  await takeStep(() => partners.find('notificationFeed')?.clearAll());
  await takeStep(() => partners.find('notificationFeed')?.refresh());
  await takeStep(() => partners.find('workerNotifications')?.resetBadgeCount());
}

export interface StoredOwner {
  sessionToken: string | null;
  owner: CompleteSessionOwner;
  name: string;
  firm?: string;
}

/** The phone's storage knows it before the application does: a link may be what starts it. */
export async function readStoredOwner(): Promise<StoredOwner | null> {
  const { session_token, worker_id, auth_user } = await readStoredCredentials();
  const user: unknown = attempt(() => JSON.parse(auth_user ?? 'null'));
  const owner = {
    companyId: isRecord(user) ? user.companyId : null,
    workerId: resolveCanonicalStoredWorkerId(user, worker_id),
  };
  const name = (isRecord(user) && trimmedOrNull(user.name)) || '';
  const firm = isRecord(user) ? cleanName(user.companyName) : undefined;
  return isCompleteOwner(owner) ? { sessionToken: session_token, owner, name, firm } : null;
}

/**
 * The record of a refusal may soon be deleted, or overwritten by the next worker's. One that the server has not
 * heard of goes to the queue that outlives the session, or the server's older acceptance would return one day.
 */
async function leaveRefusalToServer({ consent }: AuthContext): Promise<void> {
  try {
    const stored = await readStoredOwner();
    if (!stored) return;
    const choice = await consent.readOwnChoice(stored.owner);
    const withdrawal = await consent.readOwnWithdrawal(stored.owner);
    const isUnsent = withdrawal?.unsent || (choice?.accepted === false && choice.unsent);
    if (isUnsent) await consentWithdrawalService.enqueue(stored.sessionToken, stored.owner);
  } catch {
    // What cannot be read or queued must not keep the worker from signing out.
  }
}

/** Before another worker's session takes the place of the stored one without a sign-out. */
export async function makeWayFor(context: AuthContext, next: AuthUser): Promise<void> {
  if (isSameOwner(consentOwner(context.getState()), next)) return;
  const stored = await readStoredOwner();
  if (!stored || isSameOwner(stored.owner, next)) return;
  await leaveRefusalToServer(context);
  await takeStep(() => rememberLeftSession(stored.sessionToken));
  await clearWorkerNotificationPrivacyState(context);
}

/** What has to outlive a session that ends, while its credentials are still there. Never rejects. */
export async function keepBeyondSession(context: AuthContext): Promise<void> {
  await leaveRefusalToServer(context);
  const stored = await readStoredOwner().catch(() => null);
  if (stored) await noteEndedSession(stored.owner).catch(() => undefined);
}

/** For sessions that the server has ended. Everything is tried; rejects when something could not be deleted. */
export async function clearInvalidSessionCredentials(context: AuthContext): Promise<void> {
  context.commits.begin();
  await keepBeyondSession(context);
  const removals = await Promise.allSettled([wipeCredentials(), keyValue.removeItem(SESSION_VERSION_GATE_KEY)]);
  await clearWorkerNotificationPrivacyState(context);
  const failure = removals.find((removal) => removal.status === 'rejected');
  if (failure) throw failure.reason;
}
