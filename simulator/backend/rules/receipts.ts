import { isRecord } from '@/utils/plainData';
import type { AttendanceOperation, ReviewDecision } from '../schema';
import type { Document, Reader, Writer } from '../store';
import {
  bookedBesides,
  bookedDuring,
  changeEntry,
  checkInProblem,
  checkOutProblem,
  closeEntry,
  countOnce,
  giveWay,
  isEndedByGuess,
  isOtherBooking,
  isOthersBooking,
  isSameMoment,
  isTakenBack,
  liesWithin,
  type OfTwo,
  openEntry,
  openEntryOf,
  toldTwice,
  withdrawEntry,
} from './entries';
import { fingerprintOf } from './fingerprint';
import { workerSpokenFor } from './kiosk';
import { isOnRetiredPhone } from './recovery/grants';
import type { SignedIn } from './sessions';

type Receipt = Document<'attendanceReceipts'>;
type Entry = Document<'timeEntries'>;

const ENDED = 'entry_already_closed';
const MOVED = 'attendance_authority_moved';
const BOOKED = 'office_booked_visit';
const BOOKED_MESSAGE = 'The office has booked a visit of this time itself, or has it from elsewhere';

const isPaid = ({ payrollStatus }: Entry) => payrollStatus === 'locked_paid';

export const isAwaitingDecision = ({ status, reviewResolution }: Receipt) =>
  status === 'needs_review' && !reviewResolution;

/** What becomes of an operation that was not seen before. */
type Verdict =
  | { status: 'applied'; serverEntryId: string }
  | { status: 'needs_review' | 'retry_later' | 'rejected_permanent'; errorCode: string; errorMessage: string };

/** Applies an operation once; its repeat, whatever became of the first answer, changes nothing. */
export function receiveOperation(db: Writer, signedIn: SignedIn, operation: AttendanceOperation, now: number) {
  const worker = workerSpokenFor(db, signedIn.worker, operation);
  if (!worker) {
    const message = 'The operation belongs to another worker or company';
    return unrecorded(operation, {
      status: 'rejected_permanent',
      errorCode: 'tenant_scope_mismatch',
      errorMessage: message,
    });
  }
  const known = findReceipt(db, operation);
  if (known) return answerOf(known, known.status === 'applied' ? 'duplicate' : known.status);

  const verdict = isReusedIdentity(db, operation)
    ? review('payload_hash_mismatch', 'This operation was received before with another content')
    : judge(db, signedIn, worker, operation, now);
  if (verdict.status === 'retry_later' || verdict.status === 'rejected_permanent')
    return unrecorded(operation, verdict);
  const receipt = db.insert('attendanceReceipts', {
    companyId: worker.companyId,
    workerId: worker._id,
    operation,
    operationFingerprint: fingerprintOf({ ...operation, serverEntryId: undefined }),
    acceptedAt: now,
    ...verdict,
    status: verdict.status,
  });
  return answerOf(receipt, receipt.status);
}

/** One answer for each operation, also for those never received; applies nothing. */
export function lookUpOperation(db: Reader, { worker }: SignedIn, operation: AttendanceOperation) {
  const known = workerSpokenFor(db, worker, operation) ? findReceipt(db, operation) : null;
  if (known) return answerOf(known, known.status);
  const errorMessage = 'This operation was not received';
  return unrecorded(operation, { status: 'retry_later', errorCode: 'receipt_not_found', errorMessage });
}

/** A person's decision on an operation that could not be applied by rule. */
export function resolveReview(
  db: Writer,
  receipt: Receipt,
  decision: ReviewDecision,
  reviewer: { actorId: string; reason: string },
  now: number,
): Receipt {
  const operationApplied = decision === 'adopt_phone' || decision === 'integrity_review';
  const serverEntryId = operationApplied ? adopt(db, receipt.operation) : receipt.serverEntryId;
  if (operationApplied) replaceBooked(db, serverEntryId);
  else if (receipt.operation.eventType === 'checkout_update') {
    if (receipt.errorCode === BOOKED) keepBooked(db, receipt.operation);
    if (receipt.errorCode === ENDED) keepEnd(db, receipt.operation);
  }
  awaitEnd(db, operationApplied ? decidedDepartureOf(db, receipt.operation) : receipt);
  const revision = (receipt.reviewResolution?.revision ?? 0) + 1;
  return db.patch('attendanceReceipts', receipt._id, {
    serverEntryId,
    reviewResolution: {
      schemaVersion: 1,
      status: 'resolved_by_review',
      revision,
      resolvedAt: now,
      originalOperationFingerprint: receipt.operationFingerprint,
      operationApplied,
      commandReceiptId: `${receipt._id}:${revision}`,
      targetFingerprint: fingerprintOf(db.get('timeEntries', serverEntryId) ?? receipt._id),
      decision,
      ...reviewer,
    },
  });
}

function judge(
  db: Writer,
  signedIn: SignedIn,
  worker: Document<'workers'>,
  operation: AttendanceOperation,
  now: number,
): Verdict {
  if (isOnRetiredPhone(db, signedIn)) {
    return review(MOVED, 'The worker’s attendance was moved to another phone');
  }
  switch (operation.eventType) {
    case 'checkin_create':
      return judgeCheckIn(db, worker, operation, now);
    case 'checkout_update':
      return askedOnce(db, operation, judgeCheckOut(db, operation, now));
    case 'session_interrupted':
      return judgeInterruption(db, operation);
    default:
      return review('unsupported_receipt_event_type', `Unknown event type ${operation.eventType}`);
  }
}

function judgeCheckIn(db: Writer, worker: Document<'workers'>, operation: AttendanceOperation, now: number): Verdict {
  const at = checkInTimeOf(operation);
  if (at === null) return review('checkin_time_missing', 'The check-in has no time');
  const problem = checkInProblem(at, now);
  if (problem) return review(problem.code, problem.message);
  const project = projectOf(db, operation);
  if (!project) return review('invalid_project', 'The firm has no such site');

  const byDirectRoad = db.first('timeEntries', (entry) => isEntryOfCheckIn(entry, operation));
  if (byDirectRoad) return applied(byDirectRoad);
  const details = detailsOf(operation);
  const told = { workerId: worker._id, projectId: project._id, checkIn: at, source: details.source };
  const toldElsewhere = toldTwice(db, told);
  if (toldElsewhere) return applied(toldElsewhere);
  if (toldTwice(db, told, isTakenBack)) return review('visit_taken_back', 'The office has taken this visit back');
  const open = openEntryOf(db, worker._id);
  if (open) return review('open_entry_conflict', `The worker is still checked in at ${open.projectName}`);
  if (bookedBesides(db, told).length > 0 || hadLeftUnseen(db, told)) return review(BOOKED, BOOKED_MESSAGE);
  return applied(openEntry(db, { worker, project, at, ...details, ...doubtIn(operation) }));
}

function judgeCheckOut(db: Writer, operation: AttendanceOperation, now: number): Verdict {
  const entry = entryOfVisit(db, operation);
  if (!entry) return withoutEntry(db, operation);
  const at = checkOutTimeOf(operation);
  if (at === null) return review('checkout_time_missing', 'The check-out has no time');
  const problem = checkOutProblem(entry, at, now);
  if (problem) return review(problem.code, problem.message);
  if (entry.operationalState === 'closed') {
    const isRepeat = entry.checkOutOperationId === operation.operationId;
    const isToldTwice = isSameMoment(entry.checkOut, at) && isEndedElsewhere(db, entry, operation);
    if (isRepeat || isToldTwice) return applied(entry);
    return review(ENDED, 'The visit was already closed');
  }
  const { resolvesInterruptionOperationId } = operation.payload;
  if (entry.operationalState === 'interrupted' && resolvesInterruptionOperationId !== entry.interruptionOperationId) {
    return review('interruption_unresolved', 'The check-out does not name the interruption that it ends');
  }
  const ended = { ...entry, checkOut: at };
  if (bookedDuring(db, ended).some(isPaid) || bookedBesides(db, ended).length > 0) {
    // The worker has left, whatever becomes of these hours: he must be able to come again.
    interrupt(db, entry, { ...operation, payload: { interruptedAt: at, interruptionReason: BOOKED } });
    return review(BOOKED, BOOKED_MESSAGE);
  }
  const closed = closeEntry(db, entry, { at, ...checkOutDetailsOf(operation), ...doubtIn(operation) });
  settleDeparture(db, closed);
  return applied(closed);
}

/**
 * Has no minute of a visit count twice that its worker has ended, by whichever road he told of it. Where it would give way
 * to hours that a person may still shorten, both stay until he has decided: what gave way does not come back.
 */
export function settleDeparture(db: Writer, ended: Entry): void {
  const holds: OfTwo = (booked, visit) => isPaid(booked) && !liesWithin(booked, visit);
  const isSettled: OfTwo = (booked, visit) => {
    const wouldGiveWay = holds(booked, visit) || liesWithin(visit, booked);
    return isOtherBooking(booked, visit) && !(wouldGiveWay && mayEndEarlier(db, booked));
  };
  countOnce(db, ended, isSettled, holds);
}

/** The office has ended the visit by guess, and no person has held to that yet. By the direct road nobody is asked. */
function mayEndEarlier(db: Reader, visit: Entry): boolean {
  const isArrival = ({ workerId, operation }: Receipt) =>
    workerId === visit.workerId && operation.operationId === visit.checkInOperationId;
  const isKept = ({ reviewResolution }: Receipt) => reviewResolution?.operationApplied === false;
  const isAskedAbout = isEndedByGuess(visit) && db.first('attendanceReceipts', isArrival) !== null;
  return isAskedAbout && !refusedEndsOf(db, visit).some(isKept);
}

/** Of one departure both kiosk and phone may tell. A person decides about it by the word of the first. */
function askedOnce(db: Reader, operation: AttendanceOperation, verdict: Verdict): Verdict {
  if (verdict.status !== 'needs_review') return verdict;
  const entryOf = (left: AttendanceOperation) => left.serverEntryId ?? arrivalOf(db, left)?.serverEntryId;
  const serverEntryId = entryOf(operation);
  const at = checkOutTimeOf(operation);
  if (!serverEntryId || at === null) return verdict;
  const isSameDeparture = (receipt: Receipt) =>
    isAwaitingDecision(receipt) &&
    receipt.workerId === operation.workerId &&
    receipt.operation.eventType === 'checkout_update' &&
    receipt.operation.mobileSessionId !== operation.mobileSessionId &&
    entryOf(receipt.operation) === serverEntryId &&
    isSameMoment(checkOutTimeOf(receipt.operation) ?? undefined, at);
  return db.first('attendanceReceipts', isSameDeparture) ? { status: 'applied', serverEntryId } : verdict;
}

function judgeInterruption(db: Writer, operation: AttendanceOperation): Verdict {
  const entry = entryOfVisit(db, operation);
  if (!entry) return withoutEntry(db, operation);
  if (entry.operationalState === 'closed') return review(ENDED, 'The visit was already closed');
  if (entry.operationalState === 'interrupted') return applied(entry);
  return applied(interrupt(db, entry, operation));
}

/** The check-in may still be on its way, or wait for a person itself. One that the office has taken back was received. */
function withoutEntry(db: Reader, operation: AttendanceOperation): Verdict {
  if (operation.serverEntryId || arrivalOf(db, operation))
    return review('checkin_needs_review', 'The check-in of this visit waits for a decision');
  return {
    status: 'retry_later',
    errorCode: 'checkin_not_received',
    errorMessage: 'The check-in was not received yet',
  };
}

/** Books what the phone recorded, over whatever the official record holds of this visit. */
function adopt(db: Writer, operation: AttendanceOperation): string {
  const worker = db.get('workers', operation.workerId);
  const project = projectOf(db, operation);
  const checkIn = checkInTimeOf(operation);
  const checkOut = checkOutTimeOf(operation);
  const found =
    entryOfVisit(db, operation) ??
    db.first('timeEntries', (entry) => isEntryOfCheckIn(entry, operation) || isSameArrival(entry, operation));
  // Whoever had left before he came by the kiosk was there twice.
  let current = found && checkOut !== null && checkOut < found.checkIn ? null : found;
  if (!current) {
    if (!worker || !project || checkIn === null)
      throw new Error('The phone does not say where or when the visit began');
    // Its arrival may be adopted later, and has to find what the departure opens here.
    const told = arrivalOf(db, operation)?.operation ?? operation;
    current = openEntry(db, { worker, project, at: checkIn, ...detailsOf(told) });
  }
  if (operation.eventType === 'session_interrupted') return interrupt(db, current, operation)._id;
  if (operation.eventType === 'checkout_update' && checkOut !== null) {
    return closeEntry(db, current, { at: checkOut, ...checkOutDetailsOf(operation), isUnproven: false })._id;
  }
  return changeEntry(db, current, {
    ...(checkIn !== null && { checkIn }),
    ...(project && { projectId: project._id, projectName: project.name }),
  })._id;
}

/** The phone's version takes the place of what others have booked, as far as they tell of one time: both would be paid. */
function replaceBooked(db: Writer, entryId: string | undefined): void {
  const entry = db.get('timeEntries', entryId);
  if (!entry || entry.withdrawn) return;
  for (const booked of bookedBesides(db, entry)) {
    // Its end may still wait for a decision, and until then the office's hours are all there are.
    if (entry.checkOut === undefined && booked.checkOut !== undefined) continue;
    // Whoever had told that he left before he came again was there twice.
    const isEarlierEnd = ({ operation }: Receipt) => Number(checkOutTimeOf(operation)) <= entry.checkIn;
    const hadLeft = isEndedByGuess(booked) || refusedEndsOf(db, booked).some(isEarlierEnd);
    if (hadLeft && booked.checkIn < entry.checkIn) giveWay(db, booked, entry);
    else withdrawEntry(db, booked, entry);
  }
  // What was adopted may be longer than what the same teller had told of it before.
  const isSettled: OfTwo = (booked, told) =>
    isOtherBooking(booked, told) && !refusedEndsOf(db, booked).some(isAwaitingDecision);
  countOnce(db, entry, isSettled);
}

/** Booked hours stay as they are, and the phone's visit where it is another one, as far as it lies beside them. */
function keepBooked(db: Writer, departure: AttendanceOperation): void {
  const visit = entryOfVisit(db, departure);
  if (!visit) return;
  const { interruptedAt: at } = visit;
  const [booked] = bookedBesides(db, { ...visit, checkOut: at });
  if (booked) withdrawEntry(db, visit, booked);
  else if (visit.operationalState === 'interrupted' && at !== undefined) {
    const closed = closeEntry(db, visit, { at, ...checkOutDetailsOf(departure) });
    countOnce(db, closed, isOthersBooking, () => true);
  }
}

/** The office's end counts, and what he has told of that time since would be paid again. */
function keepEnd(db: Writer, departure: AttendanceOperation): void {
  const visit = entryOfVisit(db, departure);
  const isOver: OfTwo = (booked, told) => booked.checkOut !== undefined && isOtherBooking(booked, told);
  if (visit) countOnce(db, visit, isOver, isPaid);
}

/** Whoever has left is not at work, though his visit has no end yet: the office has to say when. */
function awaitEnd(db: Writer, departure: Receipt | null): void {
  // Of a visit that has moved to a new phone the old one knows no end.
  if (departure?.operation.eventType !== 'checkout_update' || departure.errorCode === MOVED) return;
  const { operation, errorCode } = departure;
  const visit = entryOfVisit(db, operation);
  if (visit?.operationalState !== 'active' || visit.mobileSessionId !== operation.mobileSessionId) return;
  const payload = { interruptedAt: checkOutTimeOf(operation), interruptionReason: errorCode };
  interrupt(db, visit, { ...operation, payload });
}

function decidedDepartureOf(db: Reader, { workerId, mobileSessionId }: AttendanceOperation): Receipt | null {
  const isDecided = ({ operation, reviewResolution }: Receipt) =>
    operation.workerId === workerId &&
    operation.mobileSessionId === mobileSessionId &&
    operation.eventType === 'checkout_update' &&
    reviewResolution !== undefined;
  return db.first('attendanceReceipts', isDecided);
}

/** His departures from a visit that the office had ended by then. */
function refusedEndsOf(db: Reader, visit: Entry): Receipt[] {
  const isItsEnd = ({ workerId, operation, errorCode }: Receipt) =>
    workerId === visit.workerId &&
    operation.eventType === 'checkout_update' &&
    errorCode === ENDED &&
    entryOfVisit(db, operation)?._id === visit._id;
  return db.all('attendanceReceipts', isItsEnd);
}

function interrupt(db: Writer, entry: Entry, { operationId, payload }: AttendanceOperation): Entry {
  return changeEntry(db, entry, {
    operationalState: 'interrupted',
    interruptionOperationId: operationId,
    interruptedAt: numberIn(payload, ['interruptedAt']) ?? undefined,
    interruptionReason: textIn(payload, 'interruptionReason'),
  });
}

function findReceipt(db: Reader, operation: AttendanceOperation): Receipt | null {
  return db.first(
    'attendanceReceipts',
    ({ workerId, operation: known }) =>
      workerId === operation.workerId &&
      known.idempotencyKey === operation.idempotencyKey &&
      known.operationId === operation.operationId &&
      known.eventType === operation.eventType &&
      known.payloadHash === operation.payloadHash,
  );
}

function isReusedIdentity(db: Reader, { workerId, idempotencyKey, operationId }: AttendanceOperation): boolean {
  const reused = db.first(
    'attendanceReceipts',
    (known) =>
      known.workerId === workerId &&
      (known.operation.idempotencyKey === idempotencyKey || known.operation.operationId === operationId),
  );
  return reused !== null;
}

function entryOfVisit(db: Reader, operation: AttendanceOperation): Entry | null {
  const { workerId, serverEntryId, mobileSessionId, mobileSegmentId } = operation;
  const own = (entry: Entry) => entry.workerId === workerId && !entry.withdrawn;
  if (serverEntryId) {
    const named = db.get('timeEntries', serverEntryId);
    return named && own(named) ? named : null;
  }
  const begun = db.first(
    'timeEntries',
    (entry) =>
      own(entry) &&
      entry.mobileSessionId === mobileSessionId &&
      (!mobileSegmentId || !entry.mobileSegmentId || entry.mobileSegmentId === mobileSegmentId),
  );
  if (begun) return begun;
  const toldElsewhere = db.get('timeEntries', arrivalOf(db, operation)?.serverEntryId);
  return toldElsewhere && own(toldElsewhere) ? toldElsewhere : null;
}

/** By the kiosk where the worker's own phone tells of his departure now, or the other way round. */
function isEndedElsewhere(
  db: Reader,
  entry: Entry,
  { workerId, mobileSessionId }: Pick<Entry, 'workerId' | 'mobileSessionId'>,
): boolean {
  const departure = db.first(
    'attendanceReceipts',
    (receipt) => receipt.workerId === workerId && receipt.operation.operationId === entry.checkOutOperationId,
  );
  return departure !== null && departure.operation.mobileSessionId !== mobileSessionId;
}

/** He had left and come back before the other of kiosk and phone, which missed that, ended the whole visit. */
function hadLeftUnseen(db: Reader, { workerId, checkIn }: Pick<Entry, 'workerId' | 'checkIn'>): boolean {
  const isWhole = (entry: Entry) =>
    entry.workerId === workerId &&
    !entry.withdrawn &&
    entry.checkIn < checkIn &&
    checkIn < (entry.checkOut ?? 0) &&
    !isSameMoment(entry.checkOut, checkIn) &&
    isEndedElsewhere(db, entry, entry);
  return db.first('timeEntries', isWhole) !== null;
}

function arrivalOf(db: Reader, { workerId, mobileSessionId }: AttendanceOperation): Receipt | null {
  return db.first(
    'attendanceReceipts',
    (receipt) =>
      receipt.workerId === workerId &&
      receipt.operation.eventType === 'checkin_create' &&
      receipt.operation.mobileSessionId === mobileSessionId,
  );
}

function isEntryOfCheckIn(entry: Entry, { workerId, operationId }: AttendanceOperation): boolean {
  return entry.workerId === workerId && entry.checkInOperationId === operationId;
}

/** A replaced phone and the new one may tell the same visit under ids of their own. */
function isSameArrival(entry: Entry, operation: AttendanceOperation): boolean {
  const { workerId, projectId, withdrawn, checkIn } = entry;
  const isOfSite = workerId === operation.workerId && projectId === operation.projectId;
  return isOfSite && !withdrawn && checkIn === checkInTimeOf(operation);
}

function projectOf(db: Reader, { projectId, companyId }: AttendanceOperation): Document<'projects'> | null {
  const project = db.get('projects', projectId);
  return project?.companyId === companyId ? project : null;
}

function checkInTimeOf({ payload }: AttendanceOperation): number | null {
  return numberIn(payload, ['check_in', 'checkIn', 'checkInTs']);
}

function checkOutTimeOf({ payload }: AttendanceOperation): number | null {
  return numberIn(payload, ['check_out', 'checkOut', 'checkOutTs']);
}

function detailsOf({ operationId, mobileSessionId, mobileSegmentId, payload }: AttendanceOperation) {
  return {
    operationId,
    mobileSessionId,
    mobileSegmentId,
    source: payload.fallback_reason_code === 'kiosk_checkin' ? 'kiosk' : (textIn(payload, 'source') ?? 'mobile'),
    location: textIn(payload, 'location'),
    notes: textIn(payload, 'notes'),
  };
}

function checkOutDetailsOf({ operationId, payload }: AttendanceOperation) {
  return { operationId, location: textIn(payload, 'location_check_out'), notes: textIn(payload, 'notes') };
}

function doubtIn({ payload }: AttendanceOperation) {
  const counters = isRecord(payload.health_counters) ? payload.health_counters : {};
  return {
    isUnproven: payload.requiresReview === true || undefined,
    lastSeenAt: numberIn(counters, ['lastSeenAt']) ?? undefined,
  };
}

function numberIn(payload: Record<string, unknown>, names: string[]): number | null {
  const found = names.map((name) => payload[name]).find((value) => typeof value === 'number' && value > 0);
  return typeof found === 'number' ? found : null;
}

function textIn(payload: Record<string, unknown>, name: string): string | undefined {
  const value = payload[name];
  return typeof value === 'string' && value.trim() ? value : undefined;
}

function applied(entry: Entry): Verdict {
  return { status: 'applied', serverEntryId: entry._id };
}

function review(errorCode: string, errorMessage: string): Verdict {
  return { status: 'needs_review', errorCode, errorMessage };
}

function answerOf(receipt: Receipt, status: 'applied' | 'duplicate' | 'needs_review') {
  const { operation, acceptedAt, serverEntryId, errorCode, errorMessage } = receipt;
  return {
    ...identityOf(operation),
    status,
    receiptId: receipt._id,
    acceptedAt,
    serverEntryId,
    errorCode,
    errorMessage,
    operationFingerprint: receipt.operationFingerprint,
    reviewResolutionV1: receipt.reviewResolution,
  };
}

function unrecorded(operation: AttendanceOperation, verdict: Verdict) {
  return { ...identityOf(operation), ...verdict };
}

function identityOf({ operationId, idempotencyKey, eventType, payloadHash }: AttendanceOperation) {
  return { operationId, idempotencyKey, eventType, payloadHash };
}
