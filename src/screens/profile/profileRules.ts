/*
 * Decides what the profile may say about the worker's month and his offline maps, in functions
 * that keep no state. `monthTotals` turns the server's answer into texts and leaves out a figure
 * that is unsure, and `totalsNotice` gives the reason. The map functions do the same for the
 * result of a sync and for what the phone holds.
 */
import type { ReadState } from '@/services/foundation/readState';
import type { OfflinePackSyncResult } from '@/services/sites/offlineMapPacks';
import { type DashboardStats, isEndedSessionStatus } from '@/services/workerSession/mobileSessionBootstrap';
import { calculateLevel, formatHoursMinutes, type WorkerLevel } from '@/utils/gamificationUtils';
import { finiteOrNull } from '@/utils/plainData';

export const UNKNOWN = '—';

export interface MonthTotals {
  hours: string;
  days: string;
  level: WorkerLevel | null;
  isLoading: boolean;
  isPartial: boolean;
  /** A source text for the lookup. */
  notice: string | null;
}

interface ServerMonth {
  stats: DashboardStats | null | undefined;
  status: string;
  state: ReadState;
  isOnline: boolean;
}

export function monthTotals(server: ServerMonth): MonthTotals {
  // An ended session discards the figures even where they are still at hand, so hours, days and
  // level all become unknown.
  const stats = isEndedSessionStatus(server.status) ? null : server.stats;
  const isPartial = stats?.hoursCompleteness === 'partial';
  // -1 stands for a missing value, since 0 is a real total and has to stay apart from it.
  const [hours, days] = [finiteOrNull(stats?.monthHours) ?? -1, finiteOrNull(stats?.daysWorkedThisMonth) ?? -1];
  // Days count only as a whole number: 2.5 gives no days and, through `hasBoth`, no level either.
  const [hasHours, hasDays] = [hours >= 0, days >= 0 && Number.isInteger(days)];
  const hasBoth = hasHours && hasDays;
  // A zero in an incomplete month only says that the server does not know.
  const isTelling = (value: number) => !isPartial || value > 0;
  // The level is stricter than the figures. A partial month with 12 hours still shows its hours,
  // but no level is worked out from it. A missing streak counts as 0.
  return {
    hours: hasHours && isTelling(hours) ? formatHoursMinutes(hours) : UNKNOWN,
    days: hasDays && isTelling(days) ? String(days) : UNKNOWN,
    level: hasBoth && !isPartial ? calculateLevel(hours, finiteOrNull(stats?.streak) ?? 0) : null,
    isLoading: server.isOnline && server.state === 'loading',
    isPartial,
    notice: totalsNotice(server, hasBoth),
  };
}

/**
 * The first condition that holds wins. `hasTotals` says that both figures are valid, which a
 * partial month can fulfil too; `isPartial` is what tells the caller of that.
 */
function totalsNotice({ status, state, isOnline }: ServerMonth, hasTotals: boolean): string | null {
  // This comes before the question of the network, because a new sign-in is what helps here,
  // online or not.
  if (isEndedSessionStatus(status)) {
    return 'Sesiunea nu mai permite citirea totalului de pe server. Reconectează-te pentru actualizare.';
  }
  if (!isOnline) {
    return hasTotals
      ? 'Fără internet. Acesta este ultimul total primit de la server; se actualizează la reconectare.'
      : 'Fără internet. Totalul de pe server nu este disponibil; orele de pe telefon sunt în Orele mele.';
  }
  if (state === 'loading')
    return hasTotals ? 'Se actualizează totalul de pe server…' : 'Se citește totalul de pe server…';
  return hasTotals ? null : 'Totalul de pe server nu este disponibil acum. Orele de pe telefon sunt în Orele mele.';
}

/** Each of the two needs 96 points for its words, beside its padding and the line between them. */
export const mustStackTotals = (stripWidth: number, fontScale: number) => ((stripWidth - 3) / 2 - 24) / fontScale < 96;

const WHY_NOT_NOW = new Map<unknown, string>([
  ['metered', 'Le descarc doar pe WiFi, ca să nu-ți consum datele mobile.'],
  ['low_battery', 'Aștept să fie bateria peste 30% sau telefonul la încărcat.'],
  ['offline', 'Nu ești conectat la internet acum.'],
]);

/** Maps of which one could not be fetched are not up to date. */
export function offlineMapsMessage(result: OfflinePackSyncResult | undefined): string {
  // Asked first, so that the empty lists of a skipped run are not taken for maps that are up to
  // date. A reason that the map does not list gets the general text.
  if (result?.skipped) return WHY_NOT_NOW.get(result.reason) ?? 'Le descarc data viitoare când ești pe WiFi.';
  if (!result || result.failed.length > 0) return 'Le pregătesc în fundal — revino în câteva secunde.';
  return result.created.length > 0
    ? 'Am descărcat harta pentru zonele tale — merge și fără internet.'
    : 'Hărțile pentru zonele tale sunt la zi.';
}

export function offlineMapsDetail(zones: number, bytes: number, copy: (text: string) => string): string | undefined {
  if (zones === 0) return undefined;
  const size = bytes > 0 ? ` · ${Math.round(bytes / 1_000_000)} MB` : '';
  return `${zones} ${copy(zones === 1 ? 'zonă' : 'zone')}${size}`;
}
