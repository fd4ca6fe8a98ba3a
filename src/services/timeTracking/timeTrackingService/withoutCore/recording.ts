import { crypto } from '#platform/crypto';
import { getSessionVersionGateMessage, useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';

/** Refusals that check-ins and check-outs share. The attendance screen recognises some of these words. */
export const FOREIGN_SESSION =
  'Sesiunea de autentificare nu corespunde pontajului local. Reîncarcă pontajul sau autentifică-te din nou.';
export const MISSING_COMPANY = 'Pontajul nu a fost salvat: firma sesiunii autentificate lipsește.';

/** What the worker is told while his version of the application may not record attendance any more. */
export function versionRefusal(): string | null {
  const { upgradeRequired, minimumVersion, upgradeMessage: message } = attempt(() => useAuthStore.getState()) ?? {};
  return upgradeRequired ? getSessionVersionGateMessage({ upgradeRequired, minimumVersion, message }) : null;
}

export function isStorageFull(error: unknown): boolean {
  return (error as { code?: unknown } | null)?.code === 'not_saved_storage_full';
}

export function createIdempotencyKey(action: 'checkin' | 'checkout', workerId: string, at: number): string {
  return `${action}_${workerId}_${at}_${crypto.random().toString(36).slice(2, 10)}`;
}
