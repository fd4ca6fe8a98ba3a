/*
 * Takes attendance operations from a phone, judges each new one against what was told of the
 * worker's visits and what the office decided, and keeps a receipt of the outcome.
 * receiveOperation first looks for an earlier receipt, then judge picks the rule by event type;
 * applied and needs_review verdicts are stored, the others are only answered. A person later
 * settles a review through resolveReview, which either adopts the phone's telling or leaves it
 * unapplied. The receipts are also the memory of a visit: check-outs, interruptions and adoptions
 * look up there what else was received of the same session and segment.
 */
import { LONGEST_DAY_MS } from '@/database/offlineV2/sameVisit';
import { isRecord } from '@/utils/plainData';
import type { AttendanceOperation, ReviewDecision } from '../schema';
import type { Document, Reader, Writer } from '../store';
import { changeEntry, checkInProblem, checkOutProblem, isOfficesOwn, withdrawEntry } from './entries';
import { fingerprintOf } from './fingerprint';
import { workerSpokenFor } from './kiosk';
import { hadLeftUnseen, isAnswered, isSameMoment, isSameWitness, type Seen } from './presence';
import { isDoubtedByPlan } from './privacyPolicy';
import { isOnRetiredPhone } from './recovery/grants';
import type { SignedIn } from './sessions';
import {
  asCorrected,
  decidedHoursOf,
  entryOf,
  isArrivalOf,
  isFree,
  leave,
  lineOf,
  standingEntry,
  type Telling,
  type Told,
  tell,
  visitOf,
  visitsOf,
} from './toldVisits';

type Receipt = Document<'attendanceReceipts'>;
type Entry = Document<'timeEntries'>;

/**
 * The code is read again when a person decides: turning down an operation that carries it does not
 * mark the visit as lost, unlike other check-outs that are turned down.
 */
const MOVED = 'attendance_authority_moved';

/**
 * A decision leaves the status at needs_review and only adds reviewResolution, so the status alone
 * would also count receipts already decided.
 */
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
  // This must come before the judging: a repeated check-in would otherwise be held against the
  // visit that it opened itself. Only an applied receipt is answered as duplicate; one in review
  // keeps its own status.
  const known = findReceipt(db, operation);
  if (known) return answerOf(known, known.status === 'applied' ? 'duplicate' : known.status);

  // An exact repeat has already been answered above, so a match on the key or the id here means
  // that some other part of the operation differs. That goes to a person and is not applied.
  const verdict = isReusedIdentity(db, operation)
    ? review('payload_hash_mismatch', 'This operation was received before with another content')
    : judge(db, signedIn, worker, operation, now);
  // No receipt is kept for these, so the same operation is judged afresh when it is sent again,
  // for instance a check-out that arrived ahead of its check-in.
  if (verdict.status === 'retry_later' || verdict.status === 'rejected_permanent')
    return unrecorded(operation, verdict);
  // The entry id is blanked for the fingerprint, so the print does not depend on which entry the
  // phone named. The status is repeated after the spread because the check above narrows
  // verdict.status, not the type of the whole verdict.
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
  // An operation of another worker or company gets the same answer as one that was never received.
  // An applied one is answered as applied here, not as duplicate.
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
  // This runs before the receipt is patched. If the visit's place or beginning cannot be found,
  // adopt throws and no decision is recorded on the receipt.
  const serverEntryId = operationApplied ? adopt(db, receipt.operation, now) : receipt.serverEntryId;
  if (!operationApplied && receipt.errorCode !== MOVED) awaitEnd(db, receipt, now);
  // A receipt can be decided again: the first decision gets revision 1, the next one 2, and
  // commandReceiptId ends in that number, so each decision has an id of its own.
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
  // This stands before the event types, so nothing from a retired phone touches a visit by rule,
  // not even an event type that would otherwise be applied.
  if (isOnRetiredPhone(db, signedIn)) {
    return review(MOVED, 'The worker’s attendance was moved to another phone');
  }
  switch (operation.eventType) {
    case 'checkin_create':
      return judgeCheckIn(db, worker, operation, now);
    case 'checkout_update':
      return judgeCheckOut(db, operation, now);
    case 'session_interrupted':
      return judgeInterruption(db, operation, now);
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

  const isOwn = ({ workerId }: { workerId: string }) => workerId === worker._id;
  // The visit may have been told already under this operation id without a receipt. It is then
  // answered with its entry, and no second visit is told.
  const byDirectRoad = db.first('toldVisits', (one) => isOwn(one) && one.came.operationId === operation.operationId);
  if (byDirectRoad) return applied(byDirectRoad);
  const visit = asCorrected(db, visitOf({ worker, project, at, ...detailsOf(operation), ...doubtIn(operation) }));
  // Hours that the office has decided on take the visit in before the conflicts below are looked
  // for, so a matching check-in is applied even while another entry is open.
  const decided = decidedHoursOf(db, visit);
  if (decided) return applied(tell(db, { ...visit, entryId: decided._id }));

  // Only a withdrawal without a replacement counts, and only of an entry that is not the office's
  // own. The phone's check-in must not bring such a visit back by itself.
  const isTakenBack = (one: Entry) =>
    isOwn(one) && one.withdrawn?.replacementEntryId === null && !isOfficesOwn(one) && isArrivalOf(db, one, visit);
  if (db.first('timeEntries', isTakenBack)) return review('visit_taken_back', 'The office has taken this visit back');
  // An open entry is no conflict as such. It becomes one when at least one of its visits cannot be
  // squared with the new arrival.
  const isContradiction = (one: Entry) =>
    isOwn(one) && one.operationalState === 'active' && visitsOf(db, one).some((told) => isSupplanted(told, visit));
  const open = db.first('timeEntries', isContradiction);
  if (open) return review('open_entry_conflict', `The worker is still checked in at ${open.projectName}`);
  // Nothing is told until all checks have passed, so a check-in that goes to review leaves the
  // visits as they were.
  const told = tell(db, visit);
  // A kiosk that he passed as he left has begun no hours: it belongs to those that end there.
  return applied(told.entryId ? told : stretchWith(db, told)!.visits[0]!);
}

/** Who tells of both has missed the end of this one, and what the office has opened elsewhere nobody else ends. */
function isSupplanted(one: Told, next: Telling): boolean {
  const { at } = next.came;
  const agoMs = at - one.came.at;
  // Only a visit still open, begun no later than the new arrival and at most LONGEST_DAY_MS before
  // it, can be in its way. With an open visit from 08:00, an arrival at 13:00 is looked at
  // further, while one at 07:00 gives a negative span and is let through.
  if (one.left || one.lost || agoMs < 0 || agoMs > LONGEST_DAY_MS) return false;
  const isByTeller = one.witness === 'office' || (one.witness === 'phone' && isSameWitness(one, next));
  return isByTeller && hadLeftUnseen({ ...one, from: one.came.at, visits: [one] }, next, at);
}

function judgeCheckOut(db: Writer, operation: AttendanceOperation, now: number): Verdict {
  const visit = visitToldBy(db, operation);
  if (!visit) return withoutEntry(db, operation);
  const at = checkOutTimeOf(operation);
  if (at === null) return review('checkout_time_missing', 'The check-out has no time');
  const problem = checkOutProblem(visit.came.at, at, now);
  if (problem) return review(problem.code, problem.message);
  // A visit that was interrupted and has no end yet is closed only by a check-out that names that
  // very interruption. Otherwise the phone may not know of it, and a person decides.
  if (visit.lost && !visit.left && operation.payload.resolvesInterruptionOperationId !== visit.lost.operationId) {
    return review('interruption_unresolved', 'The check-out does not name the interruption that it ends');
  }
  const left = { at, ...checkOutDetailsOf(operation), ...doubtAbout(db, operation, visit, at) };
  // Whether the visit is free and which hours are the office's is settled before leave is called,
  // as the answer concerns the state that the check-out met. A free visit is compared with decided
  // hours by both its ends; one that has an entry is compared with that entry.
  const isNew = isFree(db, visit);
  const official = isNew ? decidedHoursOf(db, { ...visit, left }) : entryOf(db, visit);
  const told = leave(db, visit, left);
  // The phone goes on with the entry that it was told with the arrival, also where its hours stand in another by now.
  const arrival = receivedWith(db, operation).find((one) => one.operation.eventType === 'checkin_create');
  // The order matters: the entry named by the phone comes first, then the one its check-in was
  // answered with, and only then the one that holds the visit now.
  const answer = applied({ ...told, entryId: operation.serverEntryId ?? arrival?.serverEntryId ?? told.entryId });
  if (!official) return answer;
  // Hours without an end are compared by their beginning, since checkOut falls back to checkIn.
  const { workerId, payrollStatus, withdrawn, checkIn, checkOut = checkIn } = official;
  const isEndedThen = (one: Entry) =>
    one.workerId === workerId && !!one.isDecided && isSameMoment(one.checkOut ?? 0, at);
  // The office agrees when some decided entry of the worker ends at this moment. For a visit that
  // was free, the beginning must match too: decided hours from 08:00 to 16:00 do not agree with a
  // visit told from 11:00 to 16:00, though both end alike.
  const isAgreed = db.first('timeEntries', isEndedThen) && (!isNew || isSameMoment(checkIn, told.came.at));
  // A mere difference in the end counts only if this check-out ends the whole stretch; one in the
  // middle of it says nothing against the office's hours. Withdrawn or rejected hours contradict
  // it in any case.
  const isContradicted = withdrawn || payrollStatus === 'rejected' || (!isAgreed && isEndOf(db, told));
  if (!isContradicted || isAnswered(left, checkOut) || isAskedAbout(db, official)) return answer;
  return withdrawn
    ? withoutEntry(db, operation)
    : review('entry_already_closed', 'The office has other hours of this time');
}

/** By all that was told he left then. A kiosk that he has passed by has missed his coming or going before. */
const isEndOf = (db: Reader, told: Told) => stretchWith(db, told)?.end?.operationId === told.left!.operationId;

const stretchWith = (db: Reader, { _id, workerId }: Told) =>
  lineOf(db, workerId).find(({ visits }) => visits.some((one) => one._id === _id));

/** A person decides on the office's hours once, whoever else tells of them. */
function isAskedAbout(db: Reader, official: Entry): boolean {
  // A receipt keeps needs_review after its decision, so a question already answered counts here as
  // well and is not put again.
  const isAbout = ({ workerId, status, operation }: Receipt) =>
    workerId === official.workerId &&
    status === 'needs_review' &&
    operation.eventType === 'checkout_update' &&
    visitToldBy(db, operation)?.entryId === official._id;
  return db.first('attendanceReceipts', isAbout) !== null;
}

function judgeInterruption(db: Writer, operation: AttendanceOperation, now: number): Verdict {
  const visit = visitToldBy(db, operation);
  // Hours taken back are not changed by a late interruption; it is treated as if the visit had no
  // entry.
  if (!visit || entryOf(db, visit)?.withdrawn) return withoutEntry(db, operation);
  return applied(tell(db, { ...visit, lost: interruptionOf(operation, now) }));
}

/** The check-in may still be on its way, or wait for a person itself. One that the office has taken back was received. */
function withoutEntry(db: Reader, operation: AttendanceOperation): Verdict {
  // The current operation has no receipt yet while it is judged, so whatever is found here is
  // another operation of the visit. With nothing found and no entry named, the phone is told to
  // try again.
  if (operation.serverEntryId || receivedWith(db, operation).length > 0)
    return review('checkin_needs_review', 'The check-in of this visit waits for a decision');
  return {
    status: 'retry_later',
    errorCode: 'checkin_not_received',
    errorMessage: 'The check-in was not received yet',
  };
}

/**
 * What was told counts now, and the hours on which the office had decided follow from it like all others. A person
 * decides on a visit, whichever end of it stood in review.
 */
function adopt(db: Writer, operation: AttendanceOperation, now: number): string {
  const received = receivedWith(db, operation).map((one) => one.operation);
  // Receipts of the same event type are left out, the operation's own among them, so that an
  // earlier telling of the same end cannot compete with the one being adopted.
  const others = received.filter(({ eventType }) => eventType !== operation.eventType);
  const arrival = others.find(({ eventType }) => eventType === 'checkin_create') ?? operation;
  let visit = visitToldBy(db, operation) ?? visitBegunBy(db, arrival);
  // Each telling is laid over the visit as the ones before it left it. The adopted operation comes
  // last, so its times win over what the others said.
  for (const one of [...others, operation]) visit = { ...visit, ...toldBy(db, one, visit, now) };
  const official = entryOf(db, visit);
  const isBookedByOffice = official?.isDecided === true && giveUp(db, official);
  // Visits are released from a withdrawn entry, and the adopted one is told without it, so that
  // the hours do not land again in what was taken back.
  if (official?.withdrawn)
    for (const one of visitsOf(db, official)) db.patch('toldVisits', one._id, { entryId: undefined });
  const { entryId } = tell(db, { ...visit, entryId: official?.withdrawn ? undefined : visit.entryId });
  // The withdrawal waits until tell has given the new entry, which it names as the replacement.
  // The old entry is read again because giveUp has changed it since it was fetched.
  if (isBookedByOffice) withdrawEntry(db, db.get('timeEntries', official._id)!, db.get('timeEntries', entryId));
  return entryId!;
}

/** All that was received of the operation's visit. */
function receivedWith(db: Reader, operation: AttendanceOperation): Receipt[] {
  return db.all('attendanceReceipts', (received) => isOfOneVisit(received.operation, operation));
}

type VisitIds = Pick<Telling, 'workerId' | 'mobileSessionId' | 'mobileSegmentId'>;

/** A session may have several visits, each a segment of it. */
function isOfOneVisit(one: VisitIds, other: VisitIds): boolean {
  // A missing segment fits any segment of the same session. Segments a and b of one session are
  // two visits, but an operation without a segment belongs to both, and db.first then settles on
  // the first one found.
  const [segment, otherSegment] = [one.mobileSegmentId, other.mobileSegmentId];
  const isOfOneSession = one.workerId === other.workerId && one.mobileSessionId === other.mobileSessionId;
  return isOfOneSession && (!segment || !otherSegment || segment === otherSegment);
}

function visitBegunBy(db: Reader, operation: AttendanceOperation): Telling {
  const worker = db.get('workers', operation.workerId);
  const project = projectOf(db, operation);
  const at = checkInTimeOf(operation);
  // An adopted operation can lack its check-in altogether. Without worker, site and time there is
  // no visit to build, so this stops the decision instead of inventing one.
  if (!worker || !project || at === null) throw new Error('The phone does not say where or when the visit began');
  return visitOf({ worker, project, at, ...detailsOf(operation) });
}

function toldBy(db: Reader, operation: AttendanceOperation, { came }: Telling, now: number): Partial<Telling> {
  const [cameAt, leftAt] = [checkInTimeOf(operation), checkOutTimeOf(operation)];
  if (operation.eventType === 'session_interrupted') return { lost: interruptionOf(operation, now) };
  // A check-out without a time is handled like a check-in: it sets no end. What is missing keeps
  // its former value, the arrival time as well as the site.
  if (operation.eventType !== 'checkout_update' || leftAt === null) {
    const project = projectOf(db, operation);
    return { came: { ...came, at: cameAt ?? came.at, toldAt: undefined }, ...(project && { projectId: project._id }) };
  }
  // The visit must not end before it begins. With an arrival at 08:00 and an adopted leaving at
  // 07:30, both become 07:30 and the visit has no length.
  const at = Math.min(came.at, leftAt);
  return { came: { ...came, at }, left: { at: leftAt, ...checkOutDetailsOf(operation) } };
}

/** The office's own booking makes way for what others have told: then this answers true. */
function giveUp(db: Writer, official: Entry): boolean {
  // The decided mark goes in either case, also when the answer is false. Only an office booking
  // with at least one visit told by somebody else is given up, and then the office's own visits
  // are removed so that they do not count beside the others.
  changeEntry(db, official, { isDecided: undefined });
  const isOffices = ({ witness }: Told) => witness === 'office';
  const told = visitsOf(db, official);
  if (!isOfficesOwn(official) || told.every(isOffices)) return false;
  for (const { _id } of told.filter(isOffices)) db.remove('toldVisits', _id);
  return true;
}

/** Whoever has left is not at work, though nobody knows when: the office has to say it. */
function awaitEnd(db: Writer, { operation, errorCode: reason }: Receipt, now: number): void {
  const visit = operation.eventType === 'checkout_update' ? visitToldBy(db, operation) : null;
  // Only a check-out that was turned down leaves an end open, and only while the entry is still
  // active and the visit has no end.
  if (!visit || visit.left || entryOf(db, visit)?.operationalState !== 'active') return;
  tell(db, { ...visit, lost: { at: checkOutTimeOf(operation) ?? now, operationId: operation.operationId, reason } });
}

function findReceipt(db: Reader, operation: AttendanceOperation): Receipt | null {
  // All five must match. The same ids with another payload hash are no repeat; isReusedIdentity
  // catches those afterwards.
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

const isByKiosk = ({ payload }: AttendanceOperation) => payload.fallback_reason_code === 'kiosk_checkout';

/** What was told of the operation's visit. One that the office or another phone has opened is known by its entry. */
function visitToldBy(db: Reader, operation: AttendanceOperation): Telling | null {
  const { workerId, serverEntryId, mobileSessionId, mobileSegmentId } = operation;
  // An entry of another worker, or one that does not exist, ends the search at once, even if the
  // session ids would fit a visit.
  if (serverEntryId && db.get('timeEntries', serverEntryId)?.workerId !== workerId) return null;
  const own = db.first('toldVisits', (one) => isOfOneVisit(one, operation));
  if (own) return own;
  const standing = standingEntry(db, serverEntryId ?? null)?._id;
  const named = db.first('toldVisits', (one) => one.workerId === workerId && one.entryId === standing);
  if (!serverEntryId || !named) return null;
  // The office's or other phone's visit is taken without its id and its end, and gets this phone's
  // session ids below, so it is a new telling of the same stay and not a change to the old record.
  const { _id, _creationTime, left, ...opened } = named;
  // Who knows it from the office alone did not see it begin. A new phone of his goes on with what his old one saw.
  const isSeen = named.witness === 'phone' && !isByKiosk(operation);
  return { ...opened, mobileSessionId, mobileSegmentId, witness: isSeen ? 'phone' : 'office' };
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
    signingKeyId: textIn(payload, 'integritySigningKeyId'),
    source: payload.fallback_reason_code === 'kiosk_checkin' ? 'kiosk' : (textIn(payload, 'source') ?? 'mobile'),
    location: textIn(payload, 'location'),
    notes: textIn(payload, 'notes'),
  };
}

function checkOutDetailsOf({ operationId, payload }: AttendanceOperation) {
  return { operationId, location: textIn(payload, 'location_check_out'), notes: textIn(payload, 'notes') };
}

function doubtIn(operation: AttendanceOperation): Pick<Seen, 'isUnproven' | 'lastSeenAt'> {
  // Only a literal true raises doubt; a text such as "true" does not.
  return operation.payload.requiresReview === true ? { isUnproven: true, lastSeenAt: lastSeenIn(operation) } : {};
}

function doubtAbout(db: Reader, operation: AttendanceOperation, { workerId, came }: Telling, at: number) {
  const told = doubtIn(operation);
  if (told.isUnproven) return told;
  // He may have forgotten the kiosk the evening before.
  const isForgotten = isByKiosk(operation) && at - came.at > LONGEST_DAY_MS;
  // The plan has the last word when it gives an answer, also when that answer is false. The kiosk
  // rule applies only where the plan has none.
  const isDoubted = isDoubtedByPlan(db, workerId, came.at, at) ?? isForgotten;
  return isDoubted ? { isUnproven: true, lastSeenAt: came.at } : {};
}

function lastSeenIn({ payload }: AttendanceOperation): number | undefined {
  const counters = isRecord(payload.health_counters) ? payload.health_counters : {};
  return numberIn(counters, ['lastSeenAt']) ?? undefined;
}

function numberIn(payload: Record<string, unknown>, names: string[]): number | null {
  // The first name with a positive number wins. With check_in 0 and checkIn 5000 the result is
  // 5000; zero, negative numbers and digits sent as text count as missing.
  const found = names.map((name) => payload[name]).find((value) => typeof value === 'number' && value > 0);
  return typeof found === 'number' ? found : null;
}

function textIn(payload: Record<string, unknown>, name: string): string | undefined {
  const value = payload[name];
  // Blank text counts as missing, but other text is returned with its outer spaces.
  return typeof value === 'string' && value.trim() ? value : undefined;
}

function interruptionOf(operation: AttendanceOperation, now: number) {
  const { operationId, payload } = operation;
  // An interruption without a time of its own is dated to its arrival here.
  const at = numberIn(payload, ['interruptedAt']) ?? now;
  return { at, operationId, reason: textIn(payload, 'interruptionReason'), lastSeenAt: lastSeenIn(operation) };
}

function applied({ entryId }: Told): Verdict {
  return { status: 'applied', serverEntryId: entryId! };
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
