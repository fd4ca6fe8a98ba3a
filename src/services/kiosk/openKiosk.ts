import { keyValue } from '#platform/keyValue';
import { readSignedInWorker } from '@/store/signedIn';

/** The manager who has made the phone a kiosk, until he has left it himself. */
const OPENED_BY = '@kiosk_opened_by_v1';

/** A full phone may keep the note, and must not keep its manager at the kiosk. */
let hasLeft = false;

export async function noteKioskOpened(): Promise<void> {
  hasLeft = false;
  const manager = readSignedInWorker();
  if (manager) await keyValue.setItem(OPENED_BY, manager.workerId);
}

export async function noteKioskLeft(): Promise<void> {
  hasLeft = true;
  await keyValue.removeItem(OPENED_BY);
}

export async function isKioskOpen(): Promise<boolean> {
  const openedBy = await keyValue.getItem(OPENED_BY);
  return !hasLeft && openedBy !== null && openedBy === readSignedInWorker()?.workerId;
}
