import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import type { WorkerSessionSnapshot } from './types';

/** The session as it lies in the secure store. */
export interface StoredCredentials {
  session_token: string | null;
  worker_id: string | null;
  /** JSON of the user. */
  auth_user: string | null;
  /** Epoch milliseconds as decimal text. */
  session_expires_at: string | null;
  /** Written only by the first versions. */
  auth_token: string | null;
}

const GENERATION = 'session_generation';
/** A change of several credentials that is decided but perhaps not carried out yet; it holds all of them. */
const DECIDED_CHANGE = 'session_change';
/** Set while an ended session could not be deleted: nothing that is stored counts until it is. */
export const UNFINISHED_WIPE = '@auth_session_wipe_unfinished_v1';

const NOTHING_STORED: StoredCredentials = {
  session_token: null,
  worker_id: null,
  auth_user: null,
  session_expires_at: null,
  auth_token: null,
};
const KEYS = Object.keys(NOTHING_STORED) as (keyof StoredCredentials)[];

/** What goes with a token, as it was last read. */
let known: StoredCredentials | null = null;
/** Moves on with every change, which voids what was read meanwhile. */
let changes = 0;

function forget(): void {
  known = null;
  changes += 1;
}

/**
 * Each entry takes the phone's keystore some time. The token is asked for again all the same: another start of the
 * JavaScript may have changed it, or a write that outlived one.
 */
async function readSingleCredentials(): Promise<StoredCredentials> {
  const token = await secureStore.getItem('session_token');
  if (known && token !== null && known.session_token === token) return known;
  const changesBefore = changes;
  const texts = await Promise.all(KEYS.map(async (key) => [key, await secureStore.getItem(key)]));
  const read: StoredCredentials = Object.fromEntries(texts);
  if (changes === changesBefore) known = read;
  return read;
}

async function readDecidedChange(): Promise<StoredCredentials | null> {
  const text = await secureStore.getItem(DECIDED_CHANGE);
  return text ? (attempt(() => JSON.parse(text)) ?? null) : null;
}

export async function readStoredCredentials(): Promise<StoredCredentials> {
  const [single, decided, isWipeUnfinished] = await Promise.all([
    readSingleCredentials(),
    readDecidedChange(),
    keyValue.getItem(UNFINISHED_WIPE),
  ]);
  return isWipeUnfinished ? NOTHING_STORED : (decided ?? single);
}

async function write(key: string, value: string | null): Promise<void> {
  forget();
  await (value === null ? secureStore.deleteItem(key) : secureStore.setItem(key, value)).finally(forget);
}

/**
 * Changes all of the given credentials or none of them, whenever the process dies. Callers take turns.
 * When it rejects, nothing has changed.
 */
export async function storeCredentials(changes: Partial<StoredCredentials>): Promise<void> {
  await finishCredentialWipe();
  forget();
  const [single, decided] = await Promise.all([readSingleCredentials(), readDecidedChange()]);
  const wanted = { ...(decided ?? single), ...changes };
  const changed = KEYS.filter((key) => wanted[key] !== single[key]);
  if (!decided && changed.length < 2) {
    for (const key of changed) await write(key, wanted[key]);
    return;
  }
  // The commit point. What fails from here on is made up for at the next change or start.
  await secureStore.setItem(DECIDED_CHANGE, JSON.stringify(wanted));
  await carryOut(wanted, single).catch(() => undefined);
}

async function carryOut(wanted: StoredCredentials, single: StoredCredentials): Promise<void> {
  const changed = KEYS.filter((key) => wanted[key] !== single[key]);
  const isOtherSession = changed.includes('session_token') || changed.includes('worker_id');
  // Whoever reads a single credential meanwhile finds no session rather than one worker's token beside another's name.
  if (isOtherSession) await write('session_token', null);
  for (const key of changed) if (key !== 'session_token') await write(key, wanted[key]);
  if (isOtherSession) await write('session_token', wanted.session_token);
  await secureStore.deleteItem(DECIDED_CHANGE);
}

/** To be called at the start, before anything is restored. */
export async function finishCredentialChanges(): Promise<void> {
  await finishCredentialWipe();
  const decided = await readDecidedChange();
  if (decided) await carryOut(decided, await readSingleCredentials());
}

async function deleteCredentials(): Promise<void> {
  const failures: unknown[] = [];
  // Without the token the rest is no session, should the process die in between.
  for (const key of ['session_token', DECIDED_CHANGE, ...KEYS]) {
    await write(key, null).catch((error) => failures.push(error));
  }
  if (failures.length > 0) throw failures[0];
}

/** Forgets the session, but not how many there were. Rejects when something could not be deleted; it is then void. */
export async function wipeCredentials(): Promise<void> {
  try {
    await deleteCredentials();
  } catch (error) {
    await keyValue.setItem(UNFINISHED_WIPE, 'true');
    throw error;
  }
}

async function finishCredentialWipe(): Promise<void> {
  if ((await keyValue.getItem(UNFINISHED_WIPE)) === null) return;
  await deleteCredentials();
  await keyValue.removeItem(UNFINISHED_WIPE);
}

export function normalizeSessionTokenValue(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null;
}

export const normalizeStoredWorkerId = normalizeSessionTokenValue;

export function resolveCanonicalStoredWorkerId(user: unknown, workerIdText: string | null): string | null {
  return normalizeStoredWorkerId(workerIdText) ?? normalizeStoredWorkerId(isRecord(user) ? user.workerId : null);
}

export function parseExpiresAt(text: string | null): number | null {
  const expiresAt = text ? Number(text) : Number.NaN;
  return Number.isFinite(expiresAt) && expiresAt > 0 ? expiresAt : null;
}

export function expiryText(expiresAt: number | null): string | null {
  return expiresAt !== null && Number.isFinite(expiresAt) && expiresAt > 0 ? String(expiresAt) : null;
}

export function parseSessionGeneration(text: string | null): number | null {
  const generation = Number.parseInt(text ?? '', 10);
  return generation > 0 ? generation : null;
}

/** The user's record repeats it: Android's secure store forgets what its keystore could not open for a moment. */
export async function getStoredSessionGeneration(credentials = readStoredCredentials()): Promise<number | null> {
  const [text, { auth_user }] = await Promise.all([secureStore.getItem(GENERATION), credentials]);
  return parseSessionGeneration(text) ?? generationOf(attempt(() => JSON.parse(auth_user ?? 'null')));
}

function generationOf(user: unknown): number | null {
  return isRecord(user) ? parseSessionGeneration(String(user.sessionGeneration)) : null;
}

export async function ensureStoredSessionGeneration(): Promise<number> {
  return (await getStoredSessionGeneration()) ?? advanceSessionGeneration();
}

export async function advanceSessionGeneration(): Promise<number> {
  const generation = ((await getStoredSessionGeneration()) ?? 0) + 1;
  await secureStore.setItem(GENERATION, String(generation));
  return generation;
}

/**
 * Whether an answer concerns a token that another sign-in or a rotation has replaced since it was sent:
 * such an answer must not undo the newer session.
 */
export async function hasSessionTokenAdvancedSinceRequest(
  sentToken: string | null,
  currentToken: string | null,
): Promise<boolean> {
  const sent = normalizeSessionTokenValue(sentToken);
  if (!sent) return false;
  const current =
    normalizeSessionTokenValue(currentToken) ??
    normalizeSessionTokenValue(
      await readStoredCredentials().then(
        ({ session_token }) => session_token,
        () => null,
      ),
    );
  return current !== null && current !== sent;
}

/**
 * Whose session is stored, for code that runs while the store does not know it yet.
 * Null unless it is complete and did not change while it was read.
 */
export async function readStoredWorkerSessionSnapshot(): Promise<WorkerSessionSnapshot | null> {
  try {
    const [stored, generationText] = await Promise.all([readStoredCredentials(), secureStore.getItem(GENERATION)]);
    const sessionToken = normalizeSessionTokenValue(stored.session_token);
    const user: unknown = JSON.parse(stored.auth_user ?? 'null');
    if (!sessionToken || !isRecord(user)) return null;

    const companyId = normalizeSessionTokenValue(user.companyId);
    const workerId = resolveCanonicalStoredWorkerId(user, stored.worker_id);
    const sessionGeneration = parseSessionGeneration(generationText) ?? generationOf(user);
    if (!companyId || !workerId || !sessionGeneration) return null;

    const [after, generationAfter] = await Promise.all([readStoredCredentials(), secureStore.getItem(GENERATION)]);
    const isSameToken = normalizeSessionTokenValue(after.session_token) === sessionToken;
    const isSameGeneration = generationAfter === generationText || generationAfter === String(sessionGeneration);
    return isSameToken && isSameGeneration ? { sessionToken, companyId, workerId, sessionGeneration } : null;
  } catch {
    return null;
  }
}
