import { crypto } from '#platform/crypto';
import { keyValue } from '#platform/keyValue';
import { isKioskOpen } from '@/store/openKiosk';
import { CONSENT_KEY } from '@/store/signedIn';
import { type Evaluation, officeTriggers } from './evaluation';

const TOLD_KEY = '@attendance_core_told';

/**
 * With what he has said of being recorded, as it is stored: a process without screens would have to ask the server. At a
 * kiosk the core is told to watch nobody.
 */
async function describe(evaluation: Evaluation): Promise<string> {
  const consent = await keyValue.getItem(CONSENT_KEY).catch(() => null);
  return crypto.sha256(JSON.stringify([officeTriggers(evaluation), consent, await isKioskOpen()]));
}

/** What the core last heard of the office, over restarts: each background run is a process of its own. */
export const toldToCore = {
  async isSame(evaluation: Evaluation): Promise<boolean> {
    return (await describe(evaluation)) === (await keyValue.getItem(TOLD_KEY).catch(() => null));
  },
  async forget(): Promise<void> {
    await keyValue.removeItem(TOLD_KEY).catch(() => undefined);
  },
  async note(evaluation: Evaluation): Promise<void> {
    const text = await describe(evaluation);
    await keyValue.update(TOLD_KEY, () => text).catch(() => undefined);
  },
};
