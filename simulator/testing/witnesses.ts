/*
 * Plays short sentences about attendance against a store in a temporary folder, and words what the
 * office then holds. The store is filled once, when the module loads, with its clock held at NOW.
 * A call of play clears the last story and takes the steps in order: those of the office go to
 * act, the others become operations for receiveOperation. Afterwards hours, withoutEnd and asked
 * read the same store, and decide settles what waits there. Results must therefore be read before
 * the next play, which removes them.
 */
import { join } from 'node:path';
import { LONGEST_DAY_MS } from '@/database/offlineV2/sameVisit';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatWorkerTime } from '@/utils/workerDate';
import { attendanceControls } from '../backend/controls/attendance';
import type { ControlParts } from '../backend/controls/parts';
import { payrollControls } from '../backend/controls/payroll';
import { DEMONSTRATION, seedDemonstration } from '../backend/demonstration';
import { receiveOperation } from '../backend/rules/receipts';
import { assignmentsOf } from '../backend/rules/schedule';
import { requireSession, startSession } from '../backend/rules/sessions';
import type { AttendanceOperation } from '../backend/schema';
import { createStorage } from '../backend/storage';
import { Objects } from '../backend/storage/objects';
import { type Document, Store } from '../backend/store';

// What phones and kiosks tell the office of one worker, in so many words: "phone came 07:00".

const { company, sites, workers } = DEMONSTRATION;
const MONDAY = '2026-03-02';
const DAYS = ['Mon', 'Tue', 'Wed'];
const NOW = romaniaWallTimeToInstant(addDaysToKey(MONDAY, 3));
const TABLES = ['timeEntries', 'toldVisits', 'attendanceReceipts', 'dutyContinuations'] as const;

const folder = join(newTemporaryPhoneFolder(), 'backend');
const store = new Store(folder, () => NOW);
const objects = new Objects(join(folder, 'objects'));
const storage = createStorage(
  objects,
  () => NOW,
  () => '',
);
const parts = { store, now: () => NOW } as ControlParts;
const office = { ...attendanceControls(parts), ...payrollControls(parts) };
const signedIn = store.transact((db) => {
  seedDemonstration(db, NOW, storage);
  const signIn = (workerId: string) => {
    const { token } = startSession(db, db.get('workers', workerId)!, workerId, NOW);
    return requireSession({ db, now: NOW }, token);
  };
  return { phone: signIn(workers.ion), kiosk: signIn(workers.elena) };
});
afterAll(() => store.close());

/**
 * The day is optional and stands before the time, hence the reversal: "Tue 06:30" is 2026-03-03 at
 * 06:30, and "06:30" alone falls on Monday.
 */
export function timeOf(text: string): number {
  const [time, day = 'Mon'] = text.split(' ').reverse() as [string, string?];
  const [hours, minutes] = time.split(':').map(Number) as [number, number];
  return romaniaWallTimeToInstant(addDaysToKey(MONDAY, DAYS.indexOf(day)), hours, minutes);
}

export function textOf(time: number): string {
  const day = DAYS.findIndex((_, index) => toRomaniaDateKey(time) === addDaysToKey(MONDAY, index));
  return `${day === 0 ? '' : `${DAYS[day]} `}${formatWorkerTime(time)}`;
}

/**
 * The order matters: act and play take the first entry as the latest, and worded reverses the list
 * to go from old to new.
 */
const entries = () => office.listEntries({ workerId: workers.ion }).filter(({ withdrawn }) => !withdrawn);

/** Beside one another they are one time at work. */
function worded(chosen: Document<'timeEntries'>[]): string[] {
  const hours = chosen.map(({ checkIn, checkOut }) => ({ from: checkIn, until: checkOut })).reverse();
  const joined: typeof hours = [];
  for (const one of hours) {
    const last = joined.at(-1);
    // After 07:00-12:00, a stretch from 11:00 throws and one of 12:00-15:00 makes it 07:00-15:00;
    // after an open one nothing is compared. Joining changes the copies made above, not the
    // documents.
    if (last?.until !== undefined && last.until > one.from) throw new Error(`${textOf(one.from)} is counted twice`);
    if (last?.until === one.from) last.until = one.until;
    else joined.push(one);
  }
  return joined.map(({ from, until }) => `${textOf(from)}-${until === undefined ? '' : textOf(until)}`);
}

const isWaiting = ({ payrollStatus }: Document<'timeEntries'>) => payrollStatus === 'blocked_review';
/**
 * Waiting, rejected and interrupted entries are left out. One that merely has an open review of
 * its visit still counts here, and asked names it too.
 */
export const hours = () =>
  worded(
    entries().filter(
      (one) => !isWaiting(one) && one.payrollStatus !== 'rejected' && one.operationalState !== 'interrupted',
    ),
  );

/** Nobody has told how they ended: until when he was at work, as far as is known. */
export const withoutEnd = () =>
  entries().flatMap(({ operationalState, checkIn: from, interruptedAt: until }) =>
    operationalState === 'interrupted' ? [{ from, until: until! }] : [],
  );

/**
 * An entry is in question for one of two reasons: it waits itself, or a review is open for an
 * operation whose session leads to it through toldVisits. A review without a told visit yields
 * undefined, which matches no entry.
 */
export function asked(): string[] {
  const inReview = office.listReviews().map(({ operation }) => {
    const isOfVisit = (one: Document<'toldVisits'>) => one.mobileSessionId === operation.mobileSessionId;
    return store.read((db) => db.first('toldVisits', isOfVisit)).value?.entryId;
  });
  return worded(entries().filter((one) => isWaiting(one) || inReview.includes(one._id)));
}

export function decide(decision: 'adopt_phone' | 'keep_official'): void {
  // Collected before the reviews are resolved, so the verdicts go to what waited at the start,
  // whatever resolving does to it.
  const waiting = entries().filter(isWaiting);
  for (const { _id: receiptId } of office.listReviews()) office.resolveReview({ receiptId, decision });
  for (const { _id: entryId } of waiting)
    office.judgeEntry({ entryId, verdict: decision === 'adopt_phone' ? 'approved' : 'rejected' });
}

/** He works every day alike. Without hours he is on the list of the site's kiosk. */
function plan(projectId: string, hours?: string): void {
  const [startTime, endTime] = (hours ?? '08:00-17:00').split('-') as [string, string];
  const shift = { projectId, startTime, endTime, weekdays: hours ? [0, 1, 2, 3, 4, 5, 6] : [] };
  store.transact((db) => db.insert('assignments', { companyId: company, workerId: workers.ion, ...shift }));
}

/** He has said that he goes on after his shift. */
function goOn(startTsUtc: number, endTsUtc: number): void {
  const going = { operationId: 'on', dutyId: 'duty', projectId: sites.aviatiei, startTsUtc, endTsUtc };
  store.transact((db) => db.insert('dutyContinuations', { companyId: company, workerId: workers.ion, ...going }));
}

/** Without a length, the usual one. */
const allowShifts = (maxShiftDurationMs?: number) =>
  store.transact((db) => db.patch('companies', company, { maxShiftDurationMs }));

function act(step: string): void {
  const [, verb, time = ''] = /^office (\w+) ?(.*)$/.exec(step)!;
  const [latest] = entries();
  const entryId = latest?._id ?? '';
  const [from, until] = time.split('-').map(timeOf) as [number, number];
  // For "allowed" the time is a length: 16:00 less Monday's 00:00 gives 16 hours in milliseconds.
  if (verb === 'planned') plan(sites.aviatiei, time);
  else if (verb === 'granted') goOn(from, until);
  else if (verb === 'allowed') allowShifts(from - timeOf('00:00'));
  else if (verb === 'corrected') office.correctEntry({ entryId, checkIn: from, checkOut: until });
  else if (verb === 'held') office.judgeEntry({ entryId, verdict: 'blocked_review' });
  else if (verb === 'ended') office.correctEntry({ entryId, checkOut: from });
  else if (verb === 'withdrew') office.withdrawEntry({ entryId });
  else if (verb === 'paid' || verb === 'approved')
    office.judgeEntry({ entryId, verdict: verb === 'paid' ? 'locked_paid' : verb });
  else if (verb === 'kept') decide('keep_official');
  else {
    // Verbs not named above open an entry. "moved 12:00" closes the latest at 12:00 and opens one
    // at titan from the same moment, so that worded can join both into one stretch.
    const projectId = verb === 'booked' ? sites.aviatiei : sites.titan;
    if (verb === 'moved') office.correctEntry({ entryId, checkOut: from });
    const booked = office.openEntry({ workerId: workers.ion, projectId, checkIn: from });
    if (until) office.correctEntry({ entryId: booked._id, checkOut: until });
  }
}

export function play(steps: string[]): void {
  // The store is shared by all plays, so the last story has to go first. Of the assignments only
  // this worker's are removed; the seeded demonstration and the two sessions stay.
  store.transact((db) => {
    for (const table of TABLES) for (const { _id } of db.all(table)) db.remove(table, _id);
    for (const { _id } of assignmentsOf(db, workers.ion)) db.remove('assignments', _id);
  });
  allowShifts();
  for (const projectId of [sites.aviatiei, sites.titan]) plan(projectId);
  const visits = new Map<string, { id: string; came: number; lost?: string }>();
  for (const step of steps) {
    const [witness, what, ...rest] = step.replace(' elsewhere', '').split(' ') as [string, string, ...string[]];
    if (witness === 'office') {
      act(step);
      continue;
    }
    // "left 15:00 unproven since 14:00" gives the time 15:00 and lastSeen 14:00. A bare "unproven"
    // leaves lastSeen empty but defined, so requiresReview is set without a lastSeenAt.
    const [time, lastSeen] = rest.join(' ').split(/ unproven(?: since )?/) as [string, string?];
    const at = timeOf(time);
    const health_counters = lastSeen && { lastSeenAt: timeOf(lastSeen) };
    const doubt = lastSeen !== undefined && { requiresReview: true, health_counters };
    if (what === 'came') visits.set(witness, { id: `${witness} ${at}`, came: at });
    // Another phone of his speaks of a visit that it knows from the office.
    const serverEntryId = visits.has(witness) ? undefined : entries()[0]!._id;
    // Without a visit of its own, the witness borrows the start of the latest entry, so one must
    // exist. The borrowed visit is not stored in visits, and is looked up anew at the witness's
    // next step.
    const visit = visits.get(witness) ?? { id: witness, came: entries()[0]!.checkIn };
    // Read before the next line sets it, so "lost" does not refer to itself; a later "left"
    // carries that step's text, which was its operationId.
    const { id, came, lost: resolvesInterruptionOperationId } = visit;
    if (what === 'lost') visit.lost = step;
    const isKiosk = witness === 'kiosk' || witness === 'gate';
    const context = { ...doubt, integritySigningKeyId: witness };
    const [eventType, payload] = {
      came: ['checkin_create', { check_in: at, ...context, ...(isKiosk && { fallback_reason_code: 'kiosk_checkin' }) }],
      left: [
        'checkout_update',
        {
          check_in: came,
          check_out: at,
          resolvesInterruptionOperationId,
          ...context,
          ...(isKiosk && { fallback_reason_code: 'kiosk_checkout' }),
        },
      ],
      lost: ['session_interrupted', { interruptedAt: at, interruptionReason: 'tracking_lost' }],
    }[what] as [string, Record<string, unknown>];
    const operation: AttendanceOperation = {
      operationId: step,
      idempotencyKey: step,
      companyId: company,
      workerId: workers.ion,
      projectId: step.endsWith(' elsewhere') ? sites.titan : sites.aviatiei,
      eventType,
      mobileSessionId: id,
      mobileSegmentId: id,
      serverEntryId,
      transitionSeq: 1,
      payloadHash: step,
      payload,
    };
    const answer = store.transact((db) => receiveOperation(db, signedIn[isKiosk ? 'kiosk' : 'phone'], operation, NOW));
    if (answer.status !== 'applied') {
      expect(answer.status).toBe('needs_review');
      continue;
    }
    const answered = store.read((db) => db.get('timeEntries', answer.serverEntryId!)).value!;
    if (what === 'came') expect(Math.abs(at - answered.checkIn)).toBeLessThan(LONGEST_DAY_MS);
  }
}

/** All orders in which the witnesses can tell it, each in its own. */
export function ordersOf(told: readonly string[]): string[][] {
  // One empty order, not none: with an empty list here the map below would have nothing to extend,
  // and every result would be empty.
  if (told.length === 0) return [[]];
  const witnesses = [...new Set(told.map((step) => step.split(' ')[0]!))];
  return witnesses.flatMap((witness) => {
    // Only the first untold step of each witness may come next, which keeps its own order. Two
    // steps of the phone and one of the kiosk give 3 orders, two of each give 6. The space keeps a
    // name from matching a longer one.
    const next = told.findIndex((step) => step.startsWith(`${witness} `));
    return ordersOf(told.toSpliced(next, 1)).map((rest) => [told[next]!, ...rest]);
  });
}
