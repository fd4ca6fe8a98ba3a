import { type LimitedStorage, withStorage } from '@/database/limitedStorage';
import { createChain } from '@/utils/async';
import { type ActiveWorkSession, parseSnapshot } from './snapshot';

const KEY = '@active_work_session';
const TEMP_KEY = '@active_work_session_temp';
const BACKUP_KEY = '@active_work_session_backup';
const ATTEMPTS_KEY = '@recovery_attempt_count';
const LIMIT_MS = 10_000;

/** A save that is under way must not bring back what is removed meanwhile. */
const inTurn = createChain();

function use<T>(task: (storage: LimitedStorage) => Promise<T>): Promise<T> {
  return inTurn(() => withStorage(LIMIT_MS, task));
}

let waiting: { session: ActiveWorkSession; save: Promise<void> } | null = null;

/** Never fails: what was written so far is enough for a start. A save that has not begun yet takes this one along. */
export function saveSnapshot(session: ActiveWorkSession): Promise<void> {
  if (waiting?.session !== session) {
    const save = use((storage) => {
      waiting = null;
      return writeSnapshot(storage, session);
    });
    waiting = { session, save: save.catch(() => undefined) };
  }
  return waiting.save;
}

/** At every step one of the keys holds a whole snapshot. */
async function writeSnapshot(storage: LimitedStorage, session: ActiveWorkSession): Promise<void> {
  const text = JSON.stringify(session);
  await storage.setItem(TEMP_KEY, text);
  const previous = await storage.getItem(KEY);
  if (previous) await storage.setItem(BACKUP_KEY, previous);
  await storage.setItem(KEY, text);
  await storage.multiRemove([TEMP_KEY]);
  await storage.multiRemove([BACKUP_KEY]);
}

/** The first whole snapshot of this worker. What is none goes; what cannot be read now may be sound, and stays. */
export async function loadSnapshot(currentWorker: string | null): Promise<ActiveWorkSession | null> {
  const load = async (storage: LimitedStorage) => {
    for (const key of [KEY, TEMP_KEY, BACKUP_KEY]) {
      const text = await storage.getItem(key).catch(() => null);
      if (!text) continue;
      const session = readSnapshot(text, currentWorker);
      if (!session) {
        await storage.multiRemove([key]).catch(() => undefined);
        continue;
      }
      if (key !== KEY) await moveToMain(storage, key, text).catch(() => undefined);
      return session;
    }
    return null;
  };
  return use(load).catch(() => null);
}

/** The main value as it stands, for a reader that must change nothing. */
export function peekSnapshotText(): Promise<string | null> {
  return use((storage) => storage.getItem(KEY));
}

async function moveToMain(storage: LimitedStorage, companion: string, text: string): Promise<void> {
  await storage.setItem(KEY, text);
  await storage.multiRemove([companion]);
}

function readSnapshot(text: string, currentWorker: string | null): ActiveWorkSession | null {
  try {
    return parseSnapshot(text, currentWorker);
  } catch {
    return null;
  }
}

/** The companions go first: without the main value they would be taken for an unfinished save. */
const COPIES = [TEMP_KEY, BACKUP_KEY, KEY];

export function removeSnapshot(): Promise<void> {
  return use((storage) => storage.multiRemove(COPIES));
}

export function removeSnapshotAndAttempts(): Promise<void> {
  return use((storage) => storage.multiRemove([...COPIES, ATTEMPTS_KEY]));
}

/** Counts one more attempt to recover the session on its own day. */
export function countAttempt(): Promise<number> {
  return use(async (storage) => {
    const attempts = (Number.parseInt((await storage.getItem(ATTEMPTS_KEY)) ?? '', 10) || 0) + 1;
    await storage.setItem(ATTEMPTS_KEY, String(attempts));
    return attempts;
  });
}
