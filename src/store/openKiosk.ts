import { keyValue } from '#platform/keyValue';
import { isSealed } from '@/platform/seal';
import { singleFlight } from '@/utils/async';
import { Listeners } from '@/utils/listeners';
import { timers } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { readStoredOwner } from './auth/sessionEnd';
import { readSignedInWorker } from './signedIn';

// Whether this phone is a kiosk is asked here and worked out nowhere else. Neither its manager's session nor her role or
// the network change it: she alone ends it.

/** The manager who has made the phone a kiosk, until she has left it herself. */
const OPENED_BY = '@kiosk_opened_by_v1';
const ASK_AGAIN_MS = 1000;
/** Until it has answered no link opens, nor the first screen. */
const READ_LIMIT_MS = 5000;

/** The same, once this process knows it. */
let openedBy: string | null | undefined;
const listeners = new Listeners();

function know(managerId: string | null): void {
  openedBy = managerId;
  listeners.tell();
}

/** In earlier versions a colleague could sign in on a kiosk whose manager's session had ended: the phone is his now. */
async function isOfEarlierManager(noted: string): Promise<boolean> {
  // The phone has lost the key to the note: it names nobody any more.
  if (isSealed(noted)) return false;
  const stored = await readStoredOwner();
  return stored !== null && stored.owner.workerId !== noted;
}

const readNote = singleFlight(async () => {
  while (openedBy === undefined) {
    const noted = await answerWithin(keyValue.getItem(OPENED_BY), READ_LIMIT_MS).catch(() => undefined);
    const isOver = Boolean(noted) && (await isOfEarlierManager(noted!).catch(() => false));
    // The kiosk may have been opened or left meanwhile.
    if (openedBy !== undefined) return;
    if (isOver) await noteKioskLeft().catch(() => undefined);
    else if (noted !== undefined) know(noted);
    else await new Promise<void>((again) => void timers.setTimeout(again, ASK_AGAIN_MS));
  }
});

/** Rejects where it would not be there again after a restart: then it does not open. */
export async function noteKioskOpened(): Promise<void> {
  const manager = readSignedInWorker();
  if (!manager) return;
  await keyValue.setItem(OPENED_BY, manager.workerId);
  know(manager.workerId);
}

/** A full phone cannot remove the note, and is a kiosk again after a restart. */
export async function noteKioskLeft(): Promise<void> {
  know(null);
  await keyValue.removeItem(OPENED_BY);
}

/** Who alone can end it; null where the phone is none, or has not said so yet. */
export const readKioskManager = (): string | null => openedBy ?? null;

/** Whether the phone serves as a kiosk; null until it has said so. */
export const readKiosk = (): boolean | null => (openedBy === undefined ? null : openedBy !== null);

export function followKiosk(listener: () => void): () => void {
  void readNote();
  return listeners.add(listener);
}

/** The same, as soon as it is known. */
export async function isKioskOpen(): Promise<boolean> {
  await readNote();
  return openedBy !== null;
}
