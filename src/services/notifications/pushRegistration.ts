import { appState } from '#platform/appState';
import { crypto } from '#platform/crypto';
import { device } from '#platform/device';
import { keyValue } from '#platform/keyValue';
import { permissions } from '#platform/permissions';
import { callAs } from '@/services/foundation/callAs';
import { readCallFailure } from '@/services/foundation/callFailure';
import { type CapturedSession, captureSession } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { getNotifications } from '@/utils/notifications';
import { isRecord, trimmedOrNull } from '@/utils/plainData';

/** The last registration that the server accepted. */
const STAMP_KEY = '@push_registration_v1';
/** In its place once the worker has left, until the phone's address is given up. */
const TO_BE_GIVEN_UP = 'left';

/** Whoever signs in while the last one's address is given up gets a new one. */
const inTurn = createChain();

/**
 * Tells the server how its messages reach this phone, unless it knows. Answers whether it does; never rejects.
 * `mayAsk` belongs to a place where the worker is asked for nothing else.
 */
export async function ensurePushRegistration({ mayAsk = false } = {}): Promise<boolean> {
  const worker = captureSession();
  try {
    return await inTurn(() => register(worker, mayAsk));
  } catch (error) {
    console.warn('[PushRegistration] No push message will reach this phone yet:', readCallFailure(error).message);
    return false;
  }
}

/** Whoever has refused allows them on the page of permissions: Android takes his second refusal for good. */
async function areNoticesAllowed(mayAsk: boolean): Promise<boolean> {
  const { status } = await permissions.get('notifications');
  // Behind another question, or without a screen, Android would take its silence for a refusal.
  const isTimeToAsk = mayAsk && status === 'undetermined' && appState.current() === 'active';
  return (isTimeToAsk ? await permissions.request('notifications') : { status }).status === 'granted';
}

async function register(worker: CapturedSession, mayAsk: boolean): Promise<boolean> {
  const service = getNotifications();
  if (!service || !worker.isCurrent()) return false;
  const token = (await areNoticesAllowed(mayAsk)) ? await service.pushToken(pushProjectId()) : null;
  if (!token) return false;

  const stamp = `${worker.workerId}:${token}:${await crypto.sha256(worker.token() ?? '')}`;
  if ((await keyValue.getItem(STAMP_KEY)) === stamp) return true;
  await callAs(worker, 'pushNotifications:registerPushTokenForSession', { token, platform: 'android' });
  await keyValue.setItem(STAMP_KEY, stamp);
  return true;
}

/** For a phone on which nobody is signed in: the office's messages to the last worker are not for the next reader. */
export function giveUpPushRegistration(isNobodySignedIn: () => boolean): Promise<void> {
  return inTurn(async () => {
    const stamp = await keyValue.getItem(STAMP_KEY);
    if (stamp === null || !isNobodySignedIn()) return;
    if (stamp !== TO_BE_GIVEN_UP) await keyValue.setItem(STAMP_KEY, TO_BE_GIVEN_UP);
    await getNotifications()?.giveUpPushToken();
    await keyValue.removeItem(STAMP_KEY);
  });
}

/** The deployment gives it to the build. */
function pushProjectId(): string | undefined {
  const ids = device.configurationExtras().map(({ eas }) => (isRecord(eas) ? trimmedOrNull(eas.projectId) : null));
  return ids.find((id) => id !== null) ?? undefined;
}
