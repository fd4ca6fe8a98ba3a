import { isMostlyWithin, NOTICED_WITHIN_MS } from '@/database/offlineV2/sameVisit';
import type { TimeEntry } from '../schema';
import type { Document, Reader, Writer } from '../store';
import { changeEntry, dayOf, decideEntry, isOfficesOwn, nextChange, withdrawEntry } from './entries';
import {
  hadLeftUnseen,
  isSameMoment,
  isSameWitness,
  presenceOf,
  type Seen,
  type Stretch,
  type ToldVisit,
} from './presence';
import { longestShiftOf } from './schedule';

declare module '../schema' {
  interface Tables {
    /** All that was told of each worker's visits, by whichever road. His entries follow from it. */
    toldVisits: OfWorker &
      ToldVisit & {
        mobileSessionId?: string;
        mobileSegmentId?: string;
        source: string;
        /** Where its hours stand. */
        entryId?: string;
      };
  }
}

type Entry = Document<'timeEntries'>;
export type Told = Document<'toldVisits'>;
/** Perhaps told for the first time. */
export type Telling = Omit<Told, '_id' | '_creationTime'> & Partial<Told>;

export interface CheckIn {
  worker: Document<'workers'>;
  project: Document<'projects'>;
  at: number;
  source: string;
  operationId: string;
  location?: string;
  notes?: string;
  mobileSessionId?: string;
  mobileSegmentId?: string;
  signingKeyId?: string;
  isUnproven?: boolean;
}

export function openEntry(db: Writer, arrival: CheckIn): Entry {
  return entryOf(db, tell(db, asCorrected(db, visitOf(arrival))))!;
}

export function closeEntry(db: Writer, entry: Entry, departure: Seen): Entry {
  return entryOf(db, leave(db, openingOf(db, entry), departure))!;
}

/** His visit may have turned out to be a part of another entry. */
export function standingEntry(db: Reader, entryId: string | null): Entry | null {
  const entry = db.get('timeEntries', entryId);
  return entry?.withdrawn?.replacementEntryId ? standingEntry(db, entry.withdrawn.replacementEntryId) : entry;
}

/** As it was told: the entry may begin later, beside other hours. */
export const arrivalAt = (db: Reader, entry: Entry) => openingOf(db, entry).came.at;

function openingOf(db: Reader, { workerId, checkInOperationId }: Entry): Told {
  const isOpening = ({ workerId: teller, came, left }: Told) =>
    teller === workerId && [came.operationId, left?.operationId].includes(checkInOperationId);
  return db.first('toldVisits', isOpening)!;
}

export function visitOf({ worker, project, at, operationId, location, notes, isUnproven, ...from }: CheckIn) {
  const { source, mobileSessionId, mobileSegmentId, signingKeyId } = from;
  return {
    companyId: worker.companyId,
    workerId: worker._id,
    projectId: project._id,
    witness: source === 'kiosk' ? ('kiosk' as const) : isOfficesOwn(from) ? ('office' as const) : ('phone' as const),
    signingKeyId,
    source,
    mobileSessionId,
    mobileSegmentId,
    came: { at, operationId, location, notes, isUnproven },
  };
}

export const entryOf = (db: Reader, { entryId }: Pick<Told, 'entryId'>) => db.get('timeEntries', entryId);

/** He has left. Told of hours on which the office has decided already, the visit is one with them. */
export function leave(db: Writer, told: Telling, departure: Seen): Told {
  const { at, operationId, location, notes, isUnproven, lastSeenAt } = departure;
  const visit = { ...told, left: { at, operationId, location, notes, isUnproven, lastSeenAt } };
  const decided = isFree(db, told) ? decidedHoursOf(db, visit) : null;
  return tell(db, decided ? { ...visit, entryId: decided._id } : visit);
}

/** Where the office has corrected when he came, another witness of it tells nothing new. */
export function asCorrected(db: Reader, visit: Telling): Telling {
  const { workerId, projectId, came } = visit;
  const isOfSame = (one: Told) =>
    one.workerId === workerId &&
    one.projectId === projectId &&
    isSameMoment(one.came.toldAt ?? Number.NaN, came.at) &&
    (!isSameWitness(one, visit) || one.came.toldAt === came.at);
  const corrected = db.first('toldVisits', isOfSame);
  return corrected ? { ...visit, came: { ...came, at: corrected.came.at, toldAt: came.at } } : visit;
}

/** The office knows better when he came or left. */
export function correctHours(
  db: Writer,
  entry: Entry,
  known: Partial<Pick<Entry, 'checkIn' | 'checkOut'>>,
  now: number,
) {
  // Where his phone has given the visit up and nobody sets its end, he was at work until he was last seen.
  const { checkIn = entry.checkIn, checkOut = entry.checkOut ?? entry.lastSeenAt } = known;
  if (known.checkIn !== undefined) {
    // An arrival after that says that he was back.
    const latest = Math.max(checkIn, entry.checkIn + NOTICED_WITHIN_MS);
    for (const { _id, came } of visitsOf(db, entry).filter((one) => one.came.at <= latest))
      db.patch('toldVisits', _id, { came: { ...came, at: checkIn, toldAt: came.toldAt ?? came.at } });
  }
  const corrected = { checkIn, checkOut, sourceCorrectionRevision: (entry.sourceCorrectionRevision ?? 0) + 1 };
  if (checkOut === undefined) changeEntry(db, entry, corrected);
  else {
    decideEntry(db, entry, {
      ...corrected,
      operationalState: 'closed',
      status: 'completed',
      approvedAt: now,
      payrollStatus: 'approved',
      lastSeenAt: undefined,
    });
  }
  settle(db, entry.workerId);
  return db.get('timeEntries', entry._id)!;
}

export const visitsOf = (db: Reader, { _id }: Entry) => db.all('toldVisits', ({ entryId }) => entryId === _id);

/** The visit as the office has decided on it. One that it has booked itself, round, is known by most of its time. */
export function decidedHoursOf(db: Reader, visit: Telling): Entry | null {
  const { workerId, came, left } = visit;
  return db.first('timeEntries', (entry) => {
    if (entry.workerId !== workerId || !entry.isDecided || !isCounted(entry)) return false;
    if (isArrivalOf(db, entry, visit)) return true;
    const hours = { checkInTs: entry.checkIn, checkOutTs: entry.checkOut };
    return !!left && isOfficesOwn(entry) && isMostlyWithin({ checkInTs: came.at, checkOutTs: left.at }, hours);
  });
}

/** Two witnesses notice an arrival some minutes apart. Of one it is another arrival, unless a new phone tells it again. */
export function isArrivalOf(db: Reader, { _id, projectId, checkIn }: Entry, visit: Telling): boolean {
  const { at } = visit.came;
  const isPossible = projectId === visit.projectId && isSameMoment(checkIn, at);
  const isOfSame = (one: Told) => one.entryId === _id && isSameWitness(one, visit);
  return isPossible && (checkIn === at || !db.first('toldVisits', isOfSame));
}

const isCounted = ({ payrollStatus }: Entry) => payrollStatus !== 'shadowed_by_canonical';

/** Notes what was told, and brings the worker's entries to it. */
export function tell(db: Writer, told: Telling): Told {
  const { _id, _creationTime, ...fields } = told;
  const visit = _id ? db.patch('toldVisits', _id, fields) : db.insert('toldVisits', fields);
  settle(db, visit.workerId);
  return db.get('toldVisits', visit._id)!;
}

/** No person has decided on the visit. What the office takes back of its own says nothing of what others have seen. */
export function isFree(db: Reader, told: Telling): boolean {
  const entry = entryOf(db, told);
  if (!entry) return told.entryId === undefined;
  return entry.withdrawn ? isOfficesOwn(entry) && told.witness !== 'office' : !entry.isDecided;
}

/**
 * A worker's entries are the hours on which the office has decided, and beside them what all witnesses tell: the same, in
 * whichever order it came, and no minute twice. An entry belongs to the arrival that opened it.
 */
export function settle(db: Writer, workerId: string): void {
  const isOwn = (one: { workerId: string }) => one.workerId === workerId;
  const told = db.all('toldVisits', isOwn);
  const entries = db.all('timeEntries', isOwn);
  const taken = entries.filter((one) => one.isDecided && isCounted(one));
  const known = entries.filter((one) => !one.isDecided);
  const kept = new Set<string>();
  for (const whole of lineOf(db, workerId)) {
    const stretch = undecidedPartOf(db, whole);
    if (!stretch) continue;
    const { visits } = stretch;
    const operations = arrivalsOf(stretch).map((seen) => seen.operationId);
    // The last part goes on, and keeps the entry.
    const written = besides(stretch, taken)
      .reverse()
      .map((part) => {
        const isSame = (one: Entry) => !kept.has(one._id) && operations.includes(one.checkInOperationId);
        const entry = write(db, known.find(isSame), stretch, part);
        kept.add(entry._id);
        return entry;
      });
    taken.push(...written.filter(({ checkOut }) => checkOut !== undefined));
    const isWithin = ({ checkIn, checkOut }: Entry) => checkIn <= stretch.from && stretch.from < checkOut!;
    const entryId = (written[0] ?? taken.find(isWithin))?._id;
    for (const visit of visits) {
      if (visit.entryId !== entryId) db.patch('toldVisits', visit._id, { entryId });
    }
  }
  // The hours of the others stand elsewhere now.
  const toldBy = new Set(told.flatMap(({ came, left }) => [came.operationId, left?.operationId]));
  for (const entry of known) {
    if (entry.withdrawn || kept.has(entry._id) || !toldBy.has(entry.checkInOperationId)) continue;
    const until = entry.checkOut ?? Number.POSITIVE_INFINITY;
    const standing = db.all('timeEntries', (one) => isOwn(one) && (one.isDecided || kept.has(one._id)));
    const instead = standing.find(({ checkIn, checkOut = until }) => checkIn < until && entry.checkIn < checkOut);
    withdrawEntry(db, entry, instead ?? standing.at(-1) ?? null);
  }
}

/**
 * All that was told of him, also of hours on which the office has decided: it explains the rest. What the office has taken
 * back does not.
 */
export function lineOf(db: Reader, workerId: string): Stretch<Told>[] {
  const isInLine = (one: Told) => one.workerId === workerId && (isFree(db, one) || !entryOf(db, one)?.withdrawn);
  const told = db.all('toldVisits', isInLine).map((one) => {
    const { isDecided, checkOut: at } = entryOf(db, one) ?? {};
    // Where others have ended his visit, the witness of his arrival may never tell when he left.
    return isDecided && at ? { ...one, lost: { at } } : one;
  });
  const line = [...new Set(told.map(({ projectId }) => projectId))]
    .flatMap((projectId) => presenceOf(told.filter((one) => one.projectId === projectId)))
    .sort((one, other) => one.from - other.from);
  return line.map((one) => asHeLeft(one, line));
}

/** Whoever has come again has left before. An end that nothing proves counts until then, or until he was last seen. */
function asHeLeft(one: Stretch<Told>, line: readonly Stretch<Told>[]): Stretch<Told> {
  const next = line.find(
    ({ from, visits, openedBy = visits[0]! }) => from > one.from && hadLeftUnseen(one, openedBy, from),
  );
  const { end, lost } = one;
  if (!next) return one;
  if (!end) return lost ? one : { ...one, lost: { at: next.from } };
  const leftAt = Math.max(next.from, end.lastSeenAt ?? 0);
  return end.isUnproven && leftAt < end.at ? { ...one, end: { ...end, at: leftAt } } : one;
}

/** Where the office has decided on its beginning, it counts from the next arrival. Null where nobody else has come. */
function undecidedPartOf(db: Reader, stretch: Stretch<Told>): Stretch<Told> | null {
  const visits = stretch.visits.filter((one) => isFree(db, one));
  if (visits.length === stretch.visits.length) return stretch;
  // A kiosk that he passed as he left adds nothing.
  const next = visits.find(({ came }) => came !== stretch.end);
  return next ? { ...stretch, visits, from: next.came.at } : null;
}

function arrivalsOf({ from, visits, openedBy }: Stretch): Seen[] {
  const arrivals = visits.map(({ came }) => came).filter(({ at }) => isSameMoment(at, from));
  return arrivals.length === 0 && openedBy?.left ? [openedBy.left] : arrivals;
}

interface Part {
  from: number;
  until?: number;
}

/** What is left of it beside other hours. Without an end it can only begin later. */
function besides({ from, end }: Stretch, others: readonly Entry[]): Part[] {
  let parts: Part[] = [{ from, until: end?.at }];
  for (const { checkIn, checkOut } of others) {
    parts = parts.flatMap((part) => {
      const { until = Number.POSITIVE_INFINITY } = part;
      if (checkOut! <= part.from || until <= checkIn) return [part];
      if (part.until === undefined) return [checkIn <= part.from ? { from: checkOut! } : part];
      return [
        { from: part.from, until: checkIn },
        { from: checkOut!, until },
      ].filter((one) => one.from < one.until);
    });
  }
  return parts;
}

function write(
  db: Writer,
  known: Entry | undefined,
  stretch: Stretch<Told>,
  { from: checkIn, until: checkOut }: Part,
): Entry {
  const { end, lost, visits, openedBy, isDisputed, projectId } = stretch;
  const [arrival] = arrivalsOf(stretch);
  const teller = visits.find(({ came }) => came === arrival) ?? openedBy ?? visits[0]!;
  const entry = known ?? create(db, teller, projectId, (arrival ?? teller.came).operationId!);
  const isEndDoubtful = end?.isUnproven && end.at === checkOut;
  // No witness has told that he went home in between.
  const isOfTwoDays = !!end && end.at - stretch.from > longestShiftOf(db, teller);
  const isArrivalDoubtful = arrivalsOf(stretch).every(({ isUnproven }) => isUnproven);
  const isDoubtful = isDisputed || isOfTwoDays || isEndDoubtful || isArrivalDoubtful;
  const changes: Partial<TimeEntry> = end
    ? {
        operationalState: 'closed',
        status: 'completed',
        payrollStatus: isDoubtful ? 'blocked_review' : 'eligible',
        lastSeenAt: isEndDoubtful ? end.lastSeenAt : undefined,
        checkOutOperationId: end.operationId,
        locationCheckOut: end.location,
        notes: end.notes ?? entry.notes,
      }
    : {
        operationalState: lost ? 'interrupted' : 'active',
        status: 'active',
        payrollStatus: isDoubtful ? 'blocked_review' : 'none',
        checkOutOperationId: undefined,
        locationCheckOut: undefined,
        interruptionOperationId: lost?.operationId,
        interruptedAt: lost?.at,
        interruptionReason: lost?.reason,
        lastSeenAt: lost?.lastSeenAt,
      };
  Object.assign(changes, { checkIn, checkOut, withdrawn: undefined });
  const isChanged = Object.entries(changes).some(([name, value]) => entry[name as keyof TimeEntry] !== value);
  return isChanged ? changeEntry(db, entry, changes) : entry;
}

function create(db: Writer, teller: Told, projectId: string, checkInOperationId: string): Entry {
  const { companyId, workerId, source, mobileSessionId, mobileSegmentId, came } = teller;
  return db.insert('timeEntries', {
    companyId,
    workerId,
    projectId,
    projectName: db.get('projects', projectId)!.name,
    date: dayOf(came.at),
    checkIn: came.at,
    operationalState: 'active',
    status: 'active',
    source,
    location: came.location,
    notes: came.notes,
    checkInOperationId,
    mobileSessionId,
    mobileSegmentId,
    payrollStatus: 'none',
    officialAttendanceChangeSeq: nextChange(db),
  });
}
