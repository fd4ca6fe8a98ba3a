/*
 * Takes a restore from a phone's request to its end: the phone lists the points it may restore
 * from, requests one, follows its status, and then cancels it or moves the worker's authority to
 * itself. Each call starts with a signed grant under its own tag, and that grant yields the
 * install on whose behalf everything else is checked. The revision on the restore ties the steps
 * together: cancelling and transferring must name the current one and raise it by one. Transfer
 * also needs the approved status, which none of these functions sets.
 */
import { v } from 'convex/values';
import { mutation, query } from '../define';
import { refuseUnless, requireSignedGrant } from '../rules/recovery/grants';
import { asCandidate } from '../rules/recovery/points';
import { authorityGenerationOf, isOpen, mayRestore, receiptOf, requireOwnRestore } from '../rules/recovery/restores';
import { hashOf } from '../rules/sessions';
import type { Reader } from '../store';

const LARGEST_PAGE = 25;

/** No session token: the grant and the install key's signature are the whole proof. */
const signed = { grantId: v.string(), signature: v.string() };
const change = { ...signed, restoreId: v.string(), operationId: v.string(), expectedRevision: v.number() };

/**
 * A request id counts within one install only, so two phones may use the same one without meeting
 * each other's restore.
 */
const findRequest = (db: Reader, installId: string, requestId: string) =>
  db.first('recoveryRestores', (one) => one.installId === installId && one.requestId === requestId);

export const getMyRestore = query({
  args: { ...signed, requestId: v.string() },
  run(context, args) {
    const install = requireSignedGrant(context, args, 'attendance_recovery_restore_status_v1', [args.requestId]);
    const restore = findRequest(context.db, install._id, args.requestId);
    return restore && receiptOf(context.db, restore);
  },
});

/** Newest first. The cursor is the last point of the page before. */
export const listRestoreCandidates = query({
  args: { ...signed, cursor: v.union(v.string(), v.null()), limit: v.number() },
  run(context, args) {
    const { cursor, limit } = args;
    // The cursor is signed as its hash, or as null for the first page, and not as the plain id.
    const terms = [cursor === null ? null : hashOf(cursor), limit];
    const install = requireSignedGrant(context, args, 'attendance_recovery_restore_candidates_v1', terms);
    const points = context.db.all('recoveryPoints', (point) => mayRestore(install, point)).reverse();
    // A null cursor matches no point, so -1 + 1 starts the list at 0. An unknown cursor gives 0
    // too, which is why the next check wants start above 0 whenever a cursor was sent.
    const start = points.findIndex((point) => point._id === cursor) + 1;
    refuseUnless(limit >= 1 && limit <= LARGEST_PAGE && (cursor === null || start > 0), 'recovery_restore_page');
    const candidates = points.slice(start, start + limit).map(asCandidate);
    const isDone = start + limit >= points.length;
    // With 30 points and a limit of 25, the first page ends on the 25th and names it as the
    // cursor; the second starts at 25, holds 5 and is done. A page that is not the last holds at
    // least one point, so there is a last one to name.
    return { candidates, isDone, nextCursor: isDone ? null : candidates.at(-1)!.pointId };
  },
});

export const requestRestore = mutation({
  args: {
    ...signed,
    requestId: v.string(),
    sourcePointId: v.string(),
    sourceRevision: v.number(),
    sourceHash: v.string(),
  },
  run(context, args) {
    const { db } = context;
    const { requestId, sourcePointId, sourceRevision, sourceHash } = args;
    const terms = [requestId, sourcePointId, sourceRevision, sourceHash];
    const install = requireSignedGrant(context, args, 'attendance_recovery_restore_request_v1', terms);
    const { companyId, workerId, _id: installId } = install;
    const point = db.get('recoveryPoints', sourcePointId);
    refuseUnless(
      point && mayRestore(install, point) && point.revision === sourceRevision && point.inventoryHash === sourceHash,
      'recovery_restore_source_invalid',
    );
    // This has to come before the check for an open restore, or a repeated request would be
    // refused because of the restore it made itself. The repeat gets a receipt of the restore as
    // it stands now, and the same id with another source point is a conflict.
    const earlier = findRequest(db, installId, requestId);
    if (earlier) {
      refuseUnless(earlier.sourcePointId === sourcePointId, 'recovery_request_identity_conflict');
      return receiptOf(db, earlier);
    }
    // The limit is one open restore for each worker, whichever phone asked for it.
    refuseUnless(
      !db.first('recoveryRestores', (one) => one.workerId === workerId && isOpen(one)),
      'recovery_restore_active',
    );
    const fresh = { revision: 1, status: 'requested', decision: null, cancellation: null } as const;
    return receiptOf(
      db,
      db.insert('recoveryRestores', { companyId, workerId, installId, requestId, sourcePointId, ...fresh }),
    );
  },
});

export const cancelRestore = mutation({
  args: change,
  run(context, args) {
    const { db } = context;
    const { restoreId, operationId, expectedRevision } = args;
    const terms = [restoreId, operationId, expectedRevision];
    const install = requireSignedGrant(context, args, 'attendance_recovery_restore_cancel_v1', terms);
    const restore = requireOwnRestore(db, install, restoreId);
    // A repeat is answered before the other checks, since the first run has already moved the
    // revision on: a cancel sent with 1 stored 2, and the same call would now fail the comparison.
    if (restore.cancellation?.operationId === operationId) return receiptOf(db, restore);
    // A transferred restore keeps its approved status, so the status alone would not show that it
    // is too late to cancel.
    refuseUnless(!restore.transfer, 'recovery_restore_transferred');
    refuseUnless(restore.revision === expectedRevision, 'recovery_restore_revision');
    refuseUnless(isOpen(restore), 'recovery_restore_closed');
    const cancellation = { operationId, expectedRevision };
    const revision = expectedRevision + 1;
    return receiptOf(db, db.patch('recoveryRestores', restoreId, { status: 'cancelled', cancellation, revision }));
  },
});

export const transferAuthority = mutation({
  args: { ...change, expectedGeneration: v.number(), candidateHash: v.string() },
  run(context, args) {
    const { db, now } = context;
    const { restoreId, operationId, expectedRevision, expectedGeneration, candidateHash } = args;
    // The revision stands before the operation id here, the other way round from a cancel; a phone
    // has to sign in this order.
    const terms = [restoreId, expectedRevision, operationId, expectedGeneration, candidateHash];
    const install = requireSignedGrant(context, args, 'attendance_recovery_transfer_v1', terms);
    const restore = requireOwnRestore(db, install, restoreId);
    const intent = { operationId, expectedRevision, expectedGeneration, candidateHash };
    const done = restore.transfer;
    if (done?.operationId === operationId) {
      // A repeat must match the stored transfer in each of the four intent fields. The same
      // operation id with, say, another candidate hash is a conflict and not a replay.
      const isSame = Object.entries(intent).every(([name, value]) => Reflect.get(done, name) === value);
      refuseUnless(isSame, 'recovery_restore_transfer_conflict');
      return receiptOf(db, restore);
    }
    refuseUnless(restore.revision === expectedRevision, 'recovery_restore_revision');
    refuseUnless(!done, 'recovery_restore_transferred');
    refuseUnless(restore.status === 'approved', 'recovery_restore_not_approved');
    // The phone states the generation it believes is in force. If another transfer has raised it
    // since, this one is refused and does not overwrite it.
    refuseUnless(authorityGenerationOf(db, install.workerId) === expectedGeneration, 'recovery_restore_generation');
    // Exactly 64 lowercase hex digits; capitals are refused.
    refuseUnless(/^[0-9a-f]{64}$/.test(candidateHash), 'recovery_restore_candidate_invalid');

    // The loop covers the calling install too: it is set to not retired while the worker's other
    // installs are retired, so a phone retired earlier can take the authority back.
    for (const { _id } of db.all('recoveryInstalls', (one) => one.workerId === install.workerId)) {
      db.patch('recoveryInstalls', _id, { isRetired: _id !== install._id });
    }
    // An expected generation of 3 is stored as 4. The intent is kept beside it so that a repeat
    // can be compared with it.
    const transfer = { ...intent, generation: expectedGeneration + 1, transferredAt: now };
    return receiptOf(db, db.patch('recoveryRestores', restoreId, { transfer, revision: expectedRevision + 1 }));
  },
});
