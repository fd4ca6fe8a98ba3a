/*
 * Answers a worker's questions about hours, entries, projects and pay. The queries for the current
 * state look the session up softly and answer with null or an empty list without one, while those
 * for a month and for the privacy audit require it and throw. The two month queries share
 * daysOfMonth, so entries and payroll are drawn from the same set of days.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { dayKeysOfMonth, isMonthKey } from '@/utils/calendarMonth';
import { query, refusal } from '../define';
import { projectsOf, workersSeenBy } from '../rules/access';
import { entriesOf, todaysEntries } from '../rules/entries';
import { auditPrivacyOf } from '../rules/privacyAudit';
import { requireSession, signedInOrNull } from '../rules/sessions';
import { dashboardStats, dayOf, payrollDaysOf, toldDays } from '../rules/workedHours';

export const getStatsByWorkerId = query({
  args: { workerId: v.string(), sessionToken: v.optional(v.string()) },
  run: (context, { workerId, sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    // Another worker's figures are told if the caller may see that worker; otherwise the answer is
    // null, as it is without a session.
    const isSeen = signedIn && workersSeenBy(context.db, signedIn.worker).has(workerId);
    return isSeen ? dashboardStats(context.db, workerId, context.now) : null;
  },
});

export const getMyTodayEntryForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    // Null stands both for no session and for no entry today.
    return signedIn && (todaysEntries(context.db, new Set([signedIn.worker._id]), context.now)[0] ?? null);
  },
});

export const getMyProjectsForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    return signedIn ? projectsOf(context.db, signedIn.worker) : [];
  },
});

export const getMyTimeEntriesForSession = query({
  args: { sessionToken: v.string(), limit: v.number() },
  run: (context, { sessionToken, limit }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    // The limit is applied to the list in the order entriesOf gives it; without a session the list
    // is empty.
    return signedIn ? entriesOf(context.db, new Set([signedIn.worker._id])).slice(0, limit) : [];
  },
});

// The month's queries refuse where the others answer with nothing: an empty month would read as "no hours".

function daysOfMonth(monthKey: string): string[] {
  // Checked before the key is expanded, so dayKeysOfMonth receives just valid months.
  if (!isMonthKey(monthKey)) throw refusal('invalid_month', 'Luna cerută nu este validă');
  return dayKeysOfMonth(monthKey);
}

export const getMyMonthEntriesPageForSession = query({
  args: { sessionToken: v.string(), monthKey: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, monthKey, paginationOpts }) => {
    // The session comes before the month, so a caller without one is refused for that even if the
    // month is malformed too.
    const { worker } = requireSession(context, sessionToken);
    const days = daysOfMonth(monthKey);
    // An entry belongs to the single day that dayOf gives it, so a shift that runs past midnight
    // at the month's end is listed in one month, not in both. The dayKey is sent along with the
    // entry.
    const entries = entriesOf(context.db, new Set([worker._id]))
      .map((entry) => ({ ...entry, dayKey: dayOf(entry) }))
      .filter(({ dayKey }) => days.includes(dayKey));
    // Ordered by check-in, with the id to separate entries that began at the same moment.
    return context.paginate(entries, (entry) => [entry.checkIn, entry._id], paginationOpts);
  },
});

export const getMyMonthPayrollForSession = query({
  args: { sessionToken: v.string(), monthKey: v.string() },
  run: (context, { sessionToken, monthKey }) => {
    const { worker } = requireSession(context, sessionToken);
    // Payroll is worked out for the days of the month asked for, then passed through toldDays,
    // which gives the form that is sent.
    return toldDays(payrollDaysOf(context.db, worker._id, daysOfMonth(monthKey)));
  },
});

// Nobody is known without a session token: these forms have nothing to tell.
export const getMyTodayEntry = query({ args: {}, run: () => null });
export const getMyProjects = query({ args: {}, run: () => [] });
/**
 * The limit is still validated, though the answer is empty whatever it is.
 */
export const getMyTimeEntries = query({ args: { limit: v.number() }, run: () => [] });

/** Only ever of the worker who asks. */
export const getPrivacyAudit = query({
  args: { workerId: v.string(), sessionToken: v.string() },
  run: (context, { workerId, sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    // Stricter than getStatsByWorkerId: being allowed to see another worker is not enough here.
    if (workerId !== worker._id) throw refusal('privacy_audit_forbidden', 'A worker may ask for his own data only');
    return auditPrivacyOf(context.db, context.storage, worker, context.now);
  },
});
