/*
 * Turns a worker's calendar month and the state of the connection into the labels, figures and
 * notices of the calendar page. The functions are pure: they read the day or month they are given
 * and change nothing. Where several texts could apply, the first matching check wins, so the order
 * of the checks is the rule itself. Notices come out as data whose button carries an action name;
 * the components draw them and useCalendarMonth maps the name to a handler.
 */
import type { ReadState } from '@/services/foundation/readState';
import { formatKnownHours } from '@/services/hours/entryWording';
import { entryState } from '@/services/hours/monthLedger';
import type { WorkerCalendar, WorkerCalendarDay } from '@/services/hours/workerCalendar';
import type { AttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { areHoursRefused } from '@/utils/officeDecision';

// Every text here is a source text for the lookup.

/** What is known of the way to the server. */
export interface Connection {
  isOffline: boolean;
  needsSignIn: boolean;
  /** By a resend of the worker's, or by the engine itself. */
  isSending: boolean;
  /** Of any month. */
  unsentCount: number;
  reviewCount: number;
}

/**
 * Trouble outranks waiting, and waiting outranks success: a day with one entry to clarify and
 * three pending reads 'De clarificat'. 'Primit pe server' can therefore appear only when no
 * review, failed, pending or missing count is above zero.
 */
export function transportLabel(day: WorkerCalendarDay): string {
  if (day.reviewCount > 0) return 'De clarificat';
  if (day.failedCount > 0) return 'Trimitere nereușită';
  if (day.pendingCount > 0) return 'confirmare în așteptare';
  if (day.serverMissingCount > 0) return 'Lipsește din istoricul serverului';
  // Refused entries are set aside first, so a refused entry that was synced does not make the day
  // read as received.
  const standing = day.localEntries.filter(({ isRefused }) => !isRefused);
  // Without a network the server's list is missing, but not what it has confirmed.
  if (day.serverEntries.length > 0 || standing.some(({ syncState }) => syncState === 'synced'))
    return 'Primit pe server';
  // Reached only without server entries and without a synced standing entry. One refused entry is
  // then enough: of two local entries with one refused, 1 < 2 gives 'Respins'.
  if (standing.length < day.localEntries.length) return 'Respins';
  // An empty server list proves that nothing was received only when that list is whole; otherwise
  // the label admits that it is out of date.
  return day.serverComplete ? 'Fără înregistrări primite' : 'Istoric server neactualizat';
}

/** Nobody is asked to work on it, so no hours are missing. */
export const isDayOff = ({ leaveType, approvedHours, localEntries, serverEntries }: WorkerCalendarDay) =>
  leaveType !== null && !approvedHours && localEntries.length + serverEntries.length === 0;

/** Latest first. */
export function listedDays({ days }: WorkerCalendar): WorkerCalendarDay[] {
  const hasRecords = (day: WorkerCalendarDay) => day.localEntries.length + day.serverEntries.length > 0;
  // Only null counts as no approval here, so a day with 0 approved hours stays listed. The filter
  // makes a new array, which keeps the in-place reverse away from the calendar's own order.
  return days.filter((day) => hasRecords(day) || day.approvedHours !== null || day.leaveType).reverse();
}

export function approvalLabel(day: WorkerCalendarDay): string {
  const { approvedHours, serverHours, serverComplete, serverEntries, payrollReview } = day;
  // With no figure and an incomplete server list, silence says nothing about approval, so it must
  // not read as 'Încă neaprobate'.
  if (approvedHours === null && serverHours === null && !serverComplete) return 'Aprobarea indisponibilă';
  // The length check is needed because `every` is true for an empty list, which would turn a day
  // without entries into a refused one.
  const isRefused = serverEntries.length > 0 && serverEntries.every(areHoursRefused);
  // Takes in both null and 0 approved hours. Zero hours with every server entry refused reads
  // 'Respinse'; one entry that is not refused makes it 'Încă neaprobate'.
  if (!approvedHours) return isRefused ? 'Respinse' : 'Încă neaprobate';
  // Approved hours alone do not settle a day: with 8 hours approved and one of two entries in a
  // state other than approved, the label stays partial.
  const isUndecided = payrollReview || serverEntries.some((entry) => entryState(entry) !== 'approved');
  return isUndecided ? 'Aprobate parțial' : 'Aprobate pentru plată';
}

type Present = Pick<AttendanceDisplayTruth, 'dayKey' | 'todayHours' | 'isCheckedIn'>;

/** Of the present shift, as on home: it may have begun yesterday, in another month. None on the page of any other month. */
export function presentFigure({ days }: WorkerCalendar, present: Present, todayKey: string) {
  const today = days.find(({ dayKey }) => dayKey === todayKey);
  // A shift of another date belongs on the page that holds today and on the page that holds its
  // own day. A shift begun on 31 March and still present on 1 April shows on both the March and
  // the April page, while February falls through to null.
  if (present.dayKey !== todayKey && (today || days.some(({ dayKey }) => dayKey === present.dayKey))) {
    const label = present.isCheckedIn ? 'De ieri · în tură' : 'Tura de ieri';
    // Zero hours are handed on as null, that is as not known, instead of as a figure of zero.
    return { hours: present.todayHours || null, label, isCounted: true };
  }
  if (!today) return null;
  const isCounted = isCounting(today, todayKey);
  // The date may hold the end of last night, too.
  const counted = today.countedHours === null ? null : present.todayHours;
  // While the day still counts, the figure is that of the present shift, unless the calendar has
  // no counted hours; that null is kept so an unknown does not turn into a number. Once today is
  // approved, the approved hours replace it.
  return { hours: isCounted ? counted : today.approvedHours, label: currentLabel(today, todayKey), isCounted };
}

/** Today, until the office has decided on all of it, and a night that still runs. */
export const isCounting = ({ dayKey, state }: WorkerCalendarDay, todayKey: string) =>
  state === 'open' || (dayKey === todayKey && state !== 'approved');

/**
 * An open day shows its counted hours whatever its date. A past day that is not open shows the
 * approved hours, which may be null.
 */
export const shownHours = (day: WorkerCalendarDay, todayKey: string) =>
  isCounting(day, todayKey) ? day.countedHours : day.approvedHours;

/** For the hours that are shown of today, or of a night that still runs. */
export function currentLabel({ dayKey, state, countedHours, localHours }: WorkerCalendarDay, todayKey: string): string {
  // Relies on the caller to pass only today or a night that still runs: any other date would also
  // be labelled as yesterday's running shift.
  if (dayKey !== todayKey) return 'De ieri · în tură';
  if (state === 'approved') return 'Azi · aprobate';
  if (state === 'open') return 'Azi · în tură';
  // Compares the wordings, not the numbers, so two figures that read the same to the worker count
  // as equal even if they differ slightly.
  return formatKnownHours(countedHours) === formatKnownHours(localHours) ? 'Azi · telefon' : 'Ore azi';
}

export function monthTotalLabel({ approvedPartial, approvedTotal }: WorkerCalendar): string {
  if (!approvedPartial) return 'Luna · aprobate';
  // Only an exact total of 0 reads as nothing approved; any other partial total reads 'aprobate
  // parțial'.
  return approvedTotal === 0 ? 'Luna · nimic aprobat încă' : 'Luna · aprobate parțial';
}

/**
 * A name added here also needs a handler in useCalendarMonth, whose record of actions is typed by
 * this union and will not compile without it.
 */
export type CalendarAction = 'sign_in' | 'clarify' | 'resend' | 'retry_feed' | 'load_more';

export interface NoticeButton {
  label: string;
  action: CalendarAction;
  isDisabled: boolean;
}

export interface PendingNotice {
  icon: 'alert-circle-outline' | 'cloud-offline-outline' | 'cloud-upload-outline';
  title: string;
  lines: string[];
  button: NoticeButton;
}

export function pendingNoticeOfDay(day: WorkerCalendarDay, connection: Connection): PendingNotice | null {
  // Pending or missing entries open the notice. A review count does not open it by itself, it only
  // turns it into one that asks for clarifying.
  if (day.pendingCount === 0 && day.serverMissingCount === 0) return null;
  return pendingNotice(transportLabel(day), day.serverMissingCount > 0 || day.reviewCount > 0, connection);
}

export function pendingNoticeOfMonth(
  { days, pendingCount }: WorkerCalendar,
  connection: Connection,
): PendingNotice | null {
  const isMissing = days.some(({ serverMissingCount }) => serverMissingCount > 0);
  // The unsent count covers other months too. This must come before the null below, or a month
  // with 0 pending would hide 2 entries that wait elsewhere.
  if (pendingCount === 0 && connection.unsentCount > 0) {
    return pendingNotice('Mai sunt pontaje în alte zile.', isMissing || connection.reviewCount > 0, connection);
  }
  if (pendingCount === 0 && !isMissing) return null;
  // Days without pending entries pass as 0 === 0. With days of 2 pending and 2 in review, and 0
  // and 0, all wait for review; one more day with 1 pending and 0 in review makes this false, and
  // resending stays on offer.
  const allWaitForReview = days.every((day) => day.pendingCount === day.reviewCount);
  return pendingNotice('Verifică zilele marcate.', isMissing || allWaitForReview, connection);
}

function pendingNotice(text: string, needsClarifying: boolean, connection: Connection): PendingNotice {
  const button = pendingButton(needsClarifying, connection);
  // Tested before the network, so the warning against a second entry for the same work also shows
  // offline.
  if (needsClarifying) {
    const lines = [text, 'Nu crea încă un pontaj pentru aceeași muncă.'];
    return { icon: 'alert-circle-outline', title: 'Pontaj de clarificat', lines, button };
  }
  if (connection.isOffline) {
    const lines = [text, 'Fără internet. Trimiterea reîncepe automat.'];
    return { icon: 'cloud-offline-outline', title: 'Salvat pe telefon', lines, button };
  }
  return { icon: 'cloud-upload-outline', title: 'Pontaj de trimis', lines: [text], button };
}

function pendingButton(needsClarifying: boolean, { needsSignIn, isOffline, isSending }: Connection): NoticeButton {
  // Signing in goes before everything else, so even a notice that asks for clarifying carries the
  // sign-in button while the session needs it.
  if (needsSignIn) return { label: 'Intră din nou în cont', action: 'sign_in', isDisabled: false };
  if (needsClarifying) return { label: 'Deschide clarificările', action: 'clarify', isDisabled: false };
  const label = isSending ? 'Se retrimite…' : 'Reîncearcă trimiterea';
  // Resending is the only action of the three that is blocked, both without a network and while a
  // sending runs.
  return { label, action: 'resend', isDisabled: isOffline || isSending };
}

interface FeedState {
  complete: boolean;
  state: ReadState;
  loadingMore: boolean;
}

/** Null while the server's side of the month is whole and up to date. Without a button, it is on its way. */
export function serverNotice(
  { complete, state, loadingMore }: FeedState,
  { isOffline, needsSignIn }: Connection,
): { title: string; button: NoticeButton | null } | null {
  // A complete feed is not enough offline: what was loaded may have aged, so the notice still
  // shows.
  if (complete && !isOffline) return null;
  if (needsSignIn) {
    const button = { label: 'Intră în cont', action: 'sign_in', isDisabled: false } as const;
    // Online and loading, the button gives way to null, which ServerNotice draws as a spinner.
    return { title: 'Intră din nou în cont', button: state === 'loading' && !isOffline ? null : button };
  }
  const retry = { label: 'Actualizează istoricul', action: 'retry_feed', isDisabled: isOffline } as const;
  if (isOffline) return { title: 'Istoric server neactualizat', button: retry };
  // The phone is online by this point, so a feed that last stopped as 'offline' gets a retry
  // button that can be pressed.
  if (state === 'error' || state === 'offline') return { title: 'Nu putem încărca orele aprobate acum', button: retry };
  if (state === 'loading') return { title: 'Se încarcă zilele tale…', button: null };
  // What remains is an incomplete feed that neither failed nor is loading: there are further
  // entries of the month to fetch.
  const label = loadingMore ? 'Se încarcă…' : 'Încarcă restul lunii';
  return {
    title: 'Mai există pontaje în această lună',
    button: { label, action: 'load_more', isDisabled: loadingMore },
  };
}
