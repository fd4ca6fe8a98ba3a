import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { crypto } from '#platform/crypto';
import { secureStore } from '#platform/secureStore';
import { resolvePublicEnvValue } from '@/config/buildSettings';
import { leftUntil, lockNow, phoneTime, startLock } from '@/utils/time';
import type { KioskPinAttempts, KioskWorkerPin } from './types';

export const SHORTEST_PIN = 4;
export const LONGEST_PIN = 6;

const DEFAULT_PEPPER = 'quillmarstone_depot_mixr_v19990817_5e8b2c0d7f1a9346';
const ITERATIONS = 10_000;
const PIN_KEY = 'kiosk_pin_key';
const TRIES = 5;
const FIRST_LOCK_MS = 300_000;
const LONGEST_LOCK_FACTOR = 64;
const LOCK_REMEMBERED_MS = 86_400_000;

export const isPinForm = (pin: string) =>
  /^[0-9]+$/.test(pin) && pin.length >= SHORTEST_PIN && pin.length <= LONGEST_PIN;

export const generateSalt = () => bytesToHex(crypto.randomBytes(16));

const withPepper = (salt: string) => salt + (resolvePublicEnvValue('KIOSK_PIN_PEPPER') ?? DEFAULT_PEPPER);

export async function hashPin(pin: string, salt = ''): Promise<string> {
  return bytesToHex(
    await crypto.pbkdf2Sha256({ password: pin, salt: withPepper(salt), iterations: ITERATIONS, length: 32 }),
  );
}

/** Lies where the phone keeps its secrets. Undefined while that does not answer: then each PIN is hashed anew. */
export async function readPinKey(): Promise<string | undefined> {
  try {
    const stored = await secureStore.getItem(PIN_KEY);
    if (stored) return stored;
    const made = bytesToHex(crypto.randomBytes(32));
    await secureStore.setItem(PIN_KEY, made);
    return made;
  } catch {
    return undefined;
  }
}

/** Of a PIN all are guessed in no time, unless they take long to try or a key is missing for it. */
const markOf = (pin: string, salt: string, key: string) =>
  bytesToHex(hmac(sha256, utf8ToBytes(key), utf8ToBytes(JSON.stringify([ITERATIONS, withPepper(salt), pin]))));

export const isUnchanged = ({ salt = '', mark }: KioskWorkerPin, pin: string, key: string | undefined) =>
  key !== undefined && mark === markOf(pin, salt, key);

/** The PIN itself is still to be hashed. */
export function newPinRecord(workerId: string, workerName: string, pin: string, key?: string): KioskWorkerPin {
  const salt = generateSalt();
  const length = isPinForm(pin) ? pin.length : undefined;
  const mark = key && markOf(pin, salt, key);
  return { workerId, workerName, pin: '', salt, mark, length, createdAt: phoneTime.now() };
}

/** Takes as long for a hash that differs at its start as for one that differs at its end. */
export async function matchesPin(record: KioskWorkerPin, pin: string): Promise<boolean> {
  const hash = await hashPin(pin, record.salt);
  let difference = hash.length ^ record.pin.length;
  for (let at = 0; at < hash.length; at += 1) difference |= hash.charCodeAt(at) ^ record.pin.charCodeAt(at);
  return difference === 0;
}

export const attemptKeyOf = (workerId: string) => `worker_pin_attempts_${workerId}`;

/** Each lock lasts twice as long as the one before it. */
export function afterWrongPin(before: KioskPinAttempts | undefined): KioskPinAttempts {
  const { count, lockoutCount, ...earlier } = before ?? { count: 0, lockedUntil: 0, lockoutCount: 0 };
  if (count + 1 < TRIES) return { ...earlier, count: count + 1, lockoutCount };
  const lockMs = FIRST_LOCK_MS * Math.min(2 ** lockoutCount, LONGEST_LOCK_FACTOR);
  const lockedUntil = phoneTime.now() + lockMs;
  return { count: 0, lockedUntil, lockoutCount: lockoutCount + 1, lock: startLock(lockMs) };
}

function withLock(attempts: KioskPinAttempts): KioskPinAttempts {
  const { lock, lockedUntil } = attempts;
  if (lock) return { ...attempts, lock: lockNow(lock) };
  if (lockedUntil === 0) return attempts;
  const leftMs = leftUntil(lockedUntil, FIRST_LOCK_MS * LONGEST_LOCK_FACTOR);
  return { ...attempts, lock: startLock(leftMs || Math.min(0, lockedUntil - phoneTime.now())) };
}

const leftOf = ({ lock }: KioskPinAttempts) => (lock ? lockNow(lock).leftMs : 0);

/** How long the PIN stays locked. */
export const lockLeftMs = (attempts: KioskPinAttempts | undefined) => Math.max(0, attempts ? leftOf(attempts) : 0);

function isForgiven(attempts: KioskPinAttempts): boolean {
  const { count, lockedUntil, lockoutCount } = attempts;
  const hasEnded = lockedUntil > 0 && leftOf(attempts) < 0;
  return hasEnded && count === 0 && (lockoutCount === 0 || leftOf(attempts) < -LOCK_REMEMBERED_MS);
}

/** As they stand after a start. Undefined when they are forgiven. */
export function resumeAttempts(stored: KioskPinAttempts): KioskPinAttempts | undefined {
  const attempts = withLock(stored);
  return isForgiven(attempts) ? undefined : attempts;
}
