import { isCorrected } from '@/database/offlineV2/officialAttendanceMirrorRepository/corrections';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { copy } from '@/i18n/copy';
import { isRunningShift } from '@/services/sessionAuthority/forgottenVisit';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { isAwaitingOffice, isSettledByOffice, type ReviewedVisit } from '@/utils/officeDecision';
import { phoneTime } from '@/utils/time';
import { workedHours } from '@/utils/workedHours';
import { formatWorkerTime, WORKER_DATE_FALLBACK } from '@/utils/workerDate';
import { deductedBreakMinutes } from './entryStatus';

/** A server entry, a row of the phone's ledger, or one merged from both. */
export interface WordedEntry {
  checkIn?: number | null;
  checkOut?: number | null;
  hoursWorked?: number | null;
  operationalState?: string | null;
  hasLeft?: boolean;
  isRefused?: boolean;
  clockOffsetMs?: number;
  hasConflict?: unknown;
  _phoneObservation?: ReviewedVisit;
  _isLocal?: unknown;
  __local?: unknown;
  _isCanonicalLocal?: unknown;
  syncState?: unknown;
  needsReview?: unknown;
}

/** Of a day's hours on which a person has yet to decide; a source text for the lookup. */
export const IN_REVIEW = 'Responsabilul verifică orele';

export interface EntryTransport {
  /** A source text for the lookup. */
  label: string;
  confirmed: boolean;
}

const CONFIRMED: EntryTransport = { label: 'confirmarea operației a fost primită', confirmed: true };
const IN_DOUBT: EntryTransport = { label: 'diferență între telefon și server · în verificare', confirmed: false };
const DECIDED: EntryTransport = { label: 'firma are alte ore decât telefonul', confirmed: false };

/** How far the entry has come on its way to the server. */
export function describeEntryTransport(entry: WordedEntry): EntryTransport {
  if (entry.hasConflict === true) {
    const { _phoneObservation: seen } = entry;
    if (!seen || isAwaitingOffice(seen)) return IN_DOUBT;
    // Approved as they were told, they may differ by what a kiosk knows better.
    if (isCorrected({ ...entry }) || isSettledByOffice(seen)) return DECIDED;
  }
  if (isSettledByOffice(entry)) return CONFIRMED;
  const isOfLedger = entry._isCanonicalLocal === true;
  if (entry._isLocal === true || entry.__local === true || (isOfLedger && entry.syncState !== 'synced')) {
    return { label: 'salvat pe telefon · confirmare în așteptare', confirmed: false };
  }
  return isOfLedger ? CONFIRMED : { label: 'date primite de la server', confirmed: false };
}

export interface RecentEntryDescription {
  isOpen: boolean;
  isInterrupted?: true;
  /** Its exit is missing. */
  isStaleOpen?: boolean;
  /** Both in the language of the moment. */
  timeLabel: string;
  hoursLabel: string;
}

function clockTime(time: number | null | undefined): string {
  const text = time ? formatWorkerTime(time) : WORKER_DATE_FALLBACK;
  return text === WORKER_DATE_FALLBACK ? '--:--' : text;
}

/** The interval and the duration of an entry, ready to be shown. */
export function describeRecentEntry(entry: WordedEntry, now: number = phoneTime.now()): RecentEntryDescription {
  const { checkIn, checkOut, operationalState, isRefused } = entry;
  const start = clockTime(checkIn);
  // Nobody asks for the end of a visit that does not count.
  if (!isRefused && operationalState === 'interrupted') {
    const timeLabel = `${start} → ${copy('plecare necunoscută')}`;
    return { isOpen: false, isInterrupted: true, timeLabel, hoursLabel: copy('Neclarificat') };
  }
  if (!isRefused && checkIn && isAttendanceOperationallyActive(checkOut, operationalState)) {
    const isStaleOpen = !isRunningShift(entry, now);
    const hoursLabel = copy(isStaleOpen ? 'Neînchis' : 'În tură');
    return { isOpen: true, isStaleOpen, timeLabel: copy('de la {{time}}', { time: start }), hoursLabel };
  }
  const hours = workedHours(entry) ?? -1;
  const hoursLabel = formatKnownHours(hours >= 0 ? hours : null);
  return { isOpen: false, timeLabel: `${start} → ${clockTime(checkOut)}`, hoursLabel };
}

/** A dash for hours that are not known: 0 would say that none were worked. */
export function formatKnownHours(hours: number | null): string {
  return hours === null ? WORKER_DATE_FALLBACK : formatHoursMinutes(hours);
}

/** "Concediu · CO". */
export const describeLeave = (leaveType: string) => `${copy('Concediu')} · ${leaveType}`;

export function deriveBreakInfo(entry: { breakMinutes?: unknown }): { kind: 'value'; label: string } | null {
  const minutes = deductedBreakMinutes(entry);
  if (minutes === null) return null;
  return { kind: 'value', label: copy('pauză dedusă: {{minutes}} min (regula firmei)', { minutes }) };
}
