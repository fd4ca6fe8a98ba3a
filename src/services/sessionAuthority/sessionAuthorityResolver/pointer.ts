import { keyValue } from '#platform/keyValue';
import {
  ACTIVE_SESSION_STORAGE_KEY,
  type ActiveSession,
  PLACEHOLDER_WORKER_ID,
  parseStoredActiveSession,
  readStoredPointer,
} from '@/services/attendanceCore/activeSessionPointer';

export interface StoredPointer {
  session: ActiveSession;
  /** Removes this pointer; one that was written since stays. */
  forget(): Promise<void>;
}

/** The pointer of this worker. One that is broken, nobody's or somebody else's is removed. */
export async function readPointer(workerId: string | null): Promise<StoredPointer | null> {
  const text = await readStoredPointer();
  if (text === null) return null;
  const forget = async () => {
    await keyValue.update(ACTIVE_SESSION_STORAGE_KEY, (current) => (current === text ? null : current));
  };
  const { session } = parseStoredActiveSession(text);
  const isUsable = session !== null && session.workerId !== PLACEHOLDER_WORKER_ID;
  if (isUsable && workerId === null) return null;
  if (isUsable && session.workerId === workerId) return { session, forget };
  await forget();
  return null;
}

export async function readPointerSession(workerId: string | null): Promise<ActiveSession | null> {
  return (await readPointer(workerId))?.session ?? null;
}
