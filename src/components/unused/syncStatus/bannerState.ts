/*
 * Turns the sync status and the end of the session into the tone, glyph and message of the banner,
 * and raw failures into short texts. The first matching case wins: no internet, then failures,
 * then waiting work, then the age of the last sync, and calm only after all of these. Time comes
 * in as a parameter that defaults to the phone's clock, so the result can be worked out for a
 * fixed moment.
 */
import type { SyncStatusView } from '@/hooks/useSyncStatus';
import { copy } from '@/i18n';
import type { ToneName } from '@/theme/ink';
import { isServerFailureText } from '@/utils/serverFailureText';
import { type OfficeTime, officeTime, phoneTime } from '@/utils/time';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

type Counts = 'isOnline' | 'failedCount' | 'pendingCount' | 'activitySamplesPending' | 'lastSyncAt';

export interface SyncBannerState {
  tone: ToneName;
  glyph: string;
  message: string;
  /** Nothing that the worker has to know. */
  isCalm: boolean;
}

/**
 * Expects at least one hour, as its caller ensures. 1.5 hours read as one hour, 23.9 as 23,
 * anything from 24 to just under 48 as one day, and 49 as two days.
 */
function lastSyncText(hours: number): string {
  if (hours < 2) return copy('Ultima sincronizare: acum 1 oră');
  if (hours < 24) return copy('Ultima sincronizare: acum {{count}} ore', { count: Math.floor(hours) });
  const days = Math.floor(hours / 24);
  return days === 1
    ? copy('Ultima sincronizare: acum 1 zi')
    : copy('Ultima sincronizare: acum {{count}} zile', { count: days });
}

/** Without internet nothing can renew the session, so its end comes before everything else. */
function offlineState(sessionExpiresAt: number | null, now: OfficeTime): Omit<SyncBannerState, 'isCalm'> {
  // An unknown end counts as infinitely far away, so it passes both warnings and reaches the plain
  // offline message.
  const remaining = sessionExpiresAt ? sessionExpiresAt - now : Number.POSITIVE_INFINITY;
  if (remaining > 0 && remaining <= DAY_MS) {
    return { tone: 'red', glyph: '⚠', message: copy('Conectează-te la internet ca să te reconectezi') };
  }
  if (remaining > DAY_MS && remaining < 7 * DAY_MS) {
    // Rounds up, so 36 hours become 2 days. More than one day is left in this branch, so the count
    // is at least 2 and the plural form is enough.
    const days = copy('{{count}} zile', { count: Math.ceil(remaining / DAY_MS) });
    const message = copy('Sesiunea expiră în {{days}} - conectați-vă la internet', { days });
    return { tone: 'amber', glyph: '⚠', message };
  }
  return { tone: 'ink', glyph: '○', message: copy('Fără internet — pontajul tău e salvat pe telefon') };
}

/** How far this phone's work has reached the server. */
export function syncBannerState(
  status: Pick<SyncStatusView, Counts>,
  sessionExpiresAt: number | null,
  now = phoneTime.now(),
): SyncBannerState {
  const { isOnline, failedCount, pendingCount, activitySamplesPending, lastSyncAt } = status;
  const waiting = pendingCount + activitySamplesPending;
  // Without a known last sync the age is 0, so a missing date doesn't raise a warning by itself.
  const hours = lastSyncAt ? (now - lastSyncAt.getTime()) / HOUR_MS : 0;
  if (!isOnline) return { ...offlineState(sessionExpiresAt, officeTime.at(now)), isCalm: false };
  if (failedCount > 0) {
    const message = copy('{{count}} erori de sincronizare', { count: failedCount });
    return { tone: 'red', glyph: '✕', message, isCalm: false };
  }
  if (waiting > 0) {
    const message = copy('Se sincronizează {{count}} elemente...', { count: waiting });
    return { tone: 'amber', glyph: '↑', message, isCalm: false };
  }
  if (hours >= 1)
    return { tone: hours < 24 ? 'amber' : 'red', glyph: '⚠', message: lastSyncText(hours), isCalm: false };
  return { tone: 'green', glyph: '✓', message: copy('Sincronizat'), isCalm: true };
}

/** A failure of the synchronisation in words for the worker. */
export function sanitizeErrorMessage(message: string | null | undefined): string | null {
  if (!message) return null;
  const lower = message.toLowerCase();
  // Has to come before the connection check, because a message can match both: a server failure
  // that mentions a timeout should read as the server's.
  if (isServerFailureText(lower)) return 'Nu ne putem conecta — încearcă din nou';
  if (/network|fetch|timeout/.test(lower)) return 'Problemă de conexiune';
  // A short text with a capital first letter, Romanian ones included, is taken as already written
  // for people and kept. Others are kept up to 50 characters, so one of 55 survives with a capital
  // but is replaced without it.
  if (message.length < 60 && /^[A-ZĂÂÎȘȚ]/.test(message)) return message;
  return message.length > 50 ? 'Nu am putut trimite datele' : message;
}
