/*
 * Answers with the annual leave balance of the session's worker for the asked year; annualBalance
 * does the reckoning.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { annualBalance } from '../rules/leave';
import { requireSession } from '../rules/sessions';

export const getWorkerSessionAnnualBalance = query({
  args: { sessionToken: v.string(), year: v.number() },
  run: (context, { sessionToken, year }) =>
    annualBalance(context.db, requireSession(context, sessionToken).worker._id, year),
});
