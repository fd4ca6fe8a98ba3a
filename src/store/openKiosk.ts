import { keyValue } from '#platform/keyValue';
import { useAuthStore } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { singleFlight } from '@/utils/async';
import { Listeners } from '@/utils/listeners';
import { timers } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';

/** The manager who has made the phone a kiosk, until he has left it himself. */
const OPENED_BY = '@kiosk_opened_by_v1';
const ASK_AGAIN_MS = 1000;
/** Until it has answered no link opens, nor the first screen. */
const READ_LIMIT_MS = 5000;

/** The same, once this process knows it. A full phone can neither write the note nor remove it. */
let openedBy: string | null | undefined;
const listeners = new Listeners();

function know(managerId: string | null): void {
  openedBy = managerId;
  listeners.tell();
}

const readNote = singleFlight(async () => {
  while (openedBy === undefined) {
    const noted = await answerWithin(keyValue.getItem(OPENED_BY), READ_LIMIT_MS).catch(() => undefined);
    // The kiosk may have been opened or left meanwhile.
    if (openedBy !== undefined) return;
    if (noted !== undefined) know(noted);
    else await new Promise<void>((again) => void timers.setTimeout(again, ASK_AGAIN_MS));
  }
});

export async function noteKioskOpened(): Promise<void> {
  const manager = readSignedInWorker();
  if (!manager) return;
  // Shown only once it will be there again after a restart, where the phone can write at all.
  await keyValue.setItem(OPENED_BY, manager.workerId).finally(() => know(manager.workerId));
}

export async function noteKioskLeft(): Promise<void> {
  know(null);
  await keyValue.removeItem(OPENED_BY);
}

/** Whether the phone serves as a kiosk; null until it has said so, and who is signed in. */
export function readKiosk(): boolean | null {
  if (openedBy === undefined) return null;
  if (openedBy === null) return false;
  const { isLoading, needsReLogin } = useAuthStore.getState();
  // A manager whose session has ended comes back by his link, and until then his account is closed.
  return isLoading ? null : !needsReLogin && readSignedInWorker()?.workerId === openedBy;
}

export function followKiosk(listener: () => void): () => void {
  void readNote();
  const stops = [listeners.add(listener), useAuthStore.subscribe(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** The same, as soon as it is known. */
export function isKioskOpen(): Promise<boolean> {
  return new Promise((answer) => {
    const look = () => {
      const isOpen = readKiosk();
      if (isOpen === null) return;
      stop();
      answer(isOpen);
    };
    const stop = followKiosk(look);
    look();
  });
}
