/*
 * Hands the kiosk roster with its credentials to whoever may keep a kiosk, and records that a
 * worker stays on after his shift. A continuation is looked up by its operation id first, then
 * held against the firm's rule and stored; a new and a repeated one are both answered from the
 * stored row.
 */
import { v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import { credentialsOf, mayKeepKiosk, rosterOf } from '../rules/kiosk';
import { privacyPolicyFor } from '../rules/privacyPolicy';
import { requireSession } from '../rules/sessions';

const RULE_FIELDS = ['ruleRevision', 'dutyId', 'projectId', 'baseIntervalId', 'maxEndTsUtc'] as const;

/** An empty list would tell the phone that its worker was removed. */
export const list = query({
  args: {},
  run: () => {
    throw refusal('unauthenticated', 'Workers are listed for office accounts only');
  },
});

export const listKioskRosterForSession = query({
  args: { sessionToken: v.string(), projectId: v.string() },
  run: (context, { sessionToken, projectId }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    // Must stand before the roster is read, because the answer holds PINs and card ids.
    if (!mayKeepKiosk(db, worker, projectId)) throw refusal('forbidden', 'Only the firm’s managers keep a kiosk');
    return rosterOf(db, projectId).map(({ _id, name }) => {
      // A worker without credentials stays on the roster, with both left undefined.
      const credentials = credentialsOf(db, _id);
      return { id: _id, name, pin: credentials?.pin, nfcCardUid: credentials?.nfcCardUid };
    });
  },
});

/** The phone's core let the worker stay on after the shift: the firm's own record of that. */
export const confirmDutyContinuation = mutation({
  args: {
    sessionToken: v.string(),
    companyId: v.string(),
    workerId: v.string(),
    projectId: v.string(),
    ruleReceiptId: v.string(),
    ruleRevision: v.string(),
    dutyId: v.string(),
    baseIntervalId: v.string(),
    confirmedAt: v.number(),
    operationId: v.string(),
    idempotencyKey: v.string(),
    maxEndTsUtc: v.number(),
  },
  run: (context, args) => {
    const { db } = context;
    const { worker, company } = requireSession(context, args.sessionToken);
    if (args.workerId !== worker._id || args.companyId !== company._id) {
      throw refusal('tenant_scope_mismatch', 'Another worker or company was named');
    }
    // Ties the key to the operation: for operation op1 only 'duty-continuation:op1' passes, so the
    // lookup by operation id below is enough.
    if (args.idempotencyKey !== `duty-continuation:${args.operationId}`) {
      throw refusal('invalid_continuation', 'The idempotency key belongs to another operation');
    }
    const known = db.first('dutyContinuations', (one) => one.operationId === args.operationId);
    if (known && known.workerId !== worker._id) throw refusal('invalid_continuation', 'The operation id is taken');
    // Answered before the rules are read, so a repeat gets its grant even if the rule has changed
    // or run out since.
    if (known) return answerOf(known, 'duplicate');

    // Judged by the policy for the time of confirming, since the call may arrive later.
    const { continuationRules } = privacyPolicyFor(db, worker, args.confirmedAt);
    const rule = continuationRules.find((one) => one.ruleReceiptId === args.ruleReceiptId);
    // The receipt id finds the rule, and the fields show that the phone confirmed these very
    // terms.
    const isSameRule = rule && RULE_FIELDS.every((field) => rule[field] === args[field]);
    // The earliest moment counts as in time, the end does not.
    const isInTime = rule && args.confirmedAt >= rule.earliestConfirmationTsUtc && args.confirmedAt < rule.maxEndTsUtc;
    if (!isSameRule || !isInTime)
      throw refusal('continuation_not_allowed', 'No rule of the firm allows this continuation');

    // With a base end of 1000 and a maximum of 1500, confirming at 900 starts the extra time at
    // 1000 and confirming at 1200 starts it at 1200; both end at 1500.
    const granted = db.insert('dutyContinuations', {
      companyId: company._id,
      workerId: worker._id,
      operationId: args.operationId,
      dutyId: rule.dutyId,
      projectId: rule.projectId,
      startTsUtc: Math.max(rule.baseEndTsUtc, args.confirmedAt),
      endTsUtc: rule.maxEndTsUtc,
    });
    return answerOf(granted, 'accepted');
  },
});

function answerOf(
  granted: {
    _id: string;
    operationId: string;
    dutyId: string;
    projectId: string;
    startTsUtc: number;
    endTsUtc: number;
  },
  status: 'accepted' | 'duplicate',
) {
  const { _id, operationId, dutyId, projectId, startTsUtc, endTsUtc } = granted;
  const grant = { continuationOperationId: operationId, dutyId, projectId, startTsUtc, endTsUtc };
  return { operationId, receiptId: _id, status, grant };
}
