import { keyValue } from '#platform/keyValue';
import { readSignedInWorker } from '@/store/signedIn';

/** The manager who has made the phone a kiosk, until he has left it himself. */
const OPENED_BY = '@kiosk_opened_by_v1';

/** The same, once this process knows it. A full phone can neither write the note nor remove it. */
let openedBy: string | null | undefined;

export async function noteKioskOpened(): Promise<void> {
  const manager = readSignedInWorker();
  if (!manager) return;
  openedBy = manager.workerId;
  await keyValue.setItem(OPENED_BY, openedBy);
}

export async function noteKioskLeft(): Promise<void> {
  openedBy = null;
  await keyValue.removeItem(OPENED_BY);
}

export async function isKioskOpen(): Promise<boolean> {
  if (openedBy === undefined) {
    const noted = await keyValue.getItem(OPENED_BY);
    // The kiosk may have been opened or left meanwhile.
    if (openedBy === undefined) openedBy = noted;
  }
  return openedBy !== null && openedBy === readSignedInWorker()?.workerId;
}
