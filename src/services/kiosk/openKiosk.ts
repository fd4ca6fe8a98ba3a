import { keyValue } from '#platform/keyValue';
import { readSignedInWorker } from '@/store/signedIn';

/** The manager who has made the phone a kiosk, until he has left it himself. */
const OPENED_BY = '@kiosk_opened_by_v1';

export async function noteKioskOpened(): Promise<void> {
  const manager = readSignedInWorker();
  if (manager) await keyValue.setItem(OPENED_BY, manager.workerId);
}

export const noteKioskLeft = (): Promise<void> => keyValue.removeItem(OPENED_BY);

export async function isKioskOpen(): Promise<boolean> {
  const openedBy = await keyValue.getItem(OPENED_BY);
  return openedBy !== null && openedBy === readSignedInWorker()?.workerId;
}
