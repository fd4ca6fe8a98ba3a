import { NOTICED_WITHIN_MS } from '@/database/offlineV2/sameVisit';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { workedHours } from '@/utils/workedHours';
import { formatWorkerTime } from '@/utils/workerDate';
import type { Backend } from '../../backend';
import { DEMONSTRATION } from '../../backend/demonstration/ids';
import { takeWorkerStep } from '../../backend/rules/tasks/workerSteps';
import { payrollDaysOf } from '../../backend/rules/workedHours';
import { clockTime, DAY_MINUTES, type Day, type OfficesAct, WORKERS } from './day';
import {
  beginningOf,
  datesOf,
  departureAfter,
  hasToWork,
  instantOf,
  MINUTE,
  stretchesWhere,
  type Truth,
  workDayOf,
} from './truth';

const DAY_MS = 86_400_000;
/** Some fifty metres: whoever stood in the middle is still on the site. */
const AREA_MOVES_BY = 0.0005;

export type Entry = ReturnType<Backend['controls']['listEntries']>[number];

const isIn = (stretches: { from: number; until: number }[], moment: number) =>
  stretches.some(({ from, until }) => moment >= from && moment < until);

function minutesOf(entries: Entry[], without: string[]): number {
  const counted = entries.filter(
    ({ checkOut, payrollStatus }) => checkOut && !['shadowed_by_canonical', ...without].includes(payrollStatus),
  );
  return Math.round(counted.reduce((sum, visit) => sum + (workedHours(visit) ?? 0), 0) * 60);
}

/** The office of one worker's day: it acts on what it has, and its word is noted as part of the truth. */
export class Office {
  private readonly workerId: string;
  private readonly began: number;

  constructor(
    private readonly backend: Backend,
    private readonly day: Day,
    private readonly truth: Truth,
    readonly now: () => number,
  ) {
    this.workerId = DEMONSTRATION.workers[WORKERS[day.kind].name];
    this.began = beginningOf(day.shift);
  }

  /** He has worked the shift before, but for an hour in its midst. */
  bookShiftBefore(): void {
    const { controls } = this.backend;
    const { workerId } = this;
    const { shift, kind } = this.day;
    const projectId = DEMONSTRATION.sites[WORKERS[kind].site];
    const [startTime, endTime] = [shift.from, shift.until].map((minute) => clockTime(minute % DAY_MINUTES)) as [
      string,
      string,
    ];
    controls.publishShift({ workerId, projectId, weekdays: [1, 2, 3, 4, 5], startTime, endTime });
    const book = (from: number, until: number) => {
      const [checkIn, checkOut] = [from, until].map((minute) => instantOf(shift, clockTime(minute)) - DAY_MS);
      const { _id: entryId } = controls.openEntry({ workerId, projectId, checkIn });
      controls.correctEntry({ entryId, checkOut });
    };
    const errand = shift.from + 150;
    book(shift.from, errand);
    book(errand + 60, shift.until);
    const taskId = controls.createTask({ workerId, projectId, title: 'Zidește parapetul', priority: 'medium' });
    this.backend.change((db) => {
      const worker = db.get('workers', workerId)!;
      takeWorkerStep({ db, worker, now: this.now() }, { taskId, step: 'started' }, 'online');
    });
  }

  /** The one that he has at work. */
  task() {
    return this.backend.controls.listTasks({ workerId: this.workerId })[0]!;
  }

  /** Of this shift, or since another moment. The latest comes first. */
  entries(since = this.began): Entry[] {
    const all = this.backend.controls.listEntries({ workerId: this.workerId });
    return all.filter(({ checkIn, withdrawn }) => checkIn >= since && !withdrawn);
  }

  /** Those of which this minute is part. */
  counting(moment: number): Entry[] {
    return this.entries().filter(
      ({ checkIn, checkOut, operationalState, payrollStatus }) =>
        payrollStatus !== 'shadowed_by_canonical' &&
        operationalState !== 'interrupted' &&
        moment >= checkIn &&
        moment < (checkOut ?? this.now()),
    );
  }

  /** Within a quarter of an hour its own word on when he came and left stands. */
  hasDecidedAbout(moment: number): boolean {
    const isNear = ({ isDecided, checkIn, checkOut = checkIn }: Entry) =>
      isDecided && moment >= checkIn - NOTICED_WITHIN_MS && moment < checkOut + NOTICED_WITHIN_MS;
    return this.entries().some(isNear);
  }

  /** Answers false when there is nothing that it could be done to. */
  act(act: OfficesAct): boolean {
    const at = this.now();
    // What it takes back of a booking of its own, or of its beginning, says nothing of what the phone has seen.
    const [latest] = this.entries();
    const isOwnGuess = latest?.source === 'manual' && (act.do === 'withdrawVisit' || !latest.checkOut);
    const [before, openBefore] = [this.countedStretches(), this.openEntry()];
    const isDone = this.change(act);
    const [after, openAfter] = [this.countedStretches(), this.openEntry()];
    // Of somebody whose phone has been offline since he left it withdraws that visit, and not his next one.
    const leftAt = openBefore ? departureAfter(this.truth, openBefore.checkIn)?.[1] : undefined;
    const isWithdrawnVisit = (moment: number) => act.do !== 'withdrawVisit' || moment < (leftAt ?? at);
    for (const counts of [true, false]) {
      const [these, others] = counts ? [after, before] : [before, after];
      const changed = this.stretches(
        (moment) => isIn(these, moment) && !isIn(others, moment) && isWithdrawnVisit(moment),
      );
      const order = !counts && isOwnGuess ? 'asWorked' : counts;
      this.truth.orders.push(...changed.map((stretch) => ({ ...stretch, counts: order, at }) as const));
    }
    if (openBefore && !openAfter) this.truth.endings.push(at);
    if (openAfter && openAfter._id !== openBefore?._id) {
      const until = this.began + 2 * DAY_MS;
      const isMove = act.do === 'moveToOtherSite';
      this.truth.orders.push({ from: openAfter.checkIn, until, counts: 'untilHeLeaves', at, isMove });
    }
    // By its word he was there until then. If his phone has seen him leave, that waits for a decision.
    const isEnded = act.do === 'endVisit' || act.do === 'moveToOtherSite';
    if (isEnded && leftAt) this.truth.orders.push({ from: leftAt, until: at, counts: 'asBooked', at });
    // It says how long its own booking lasted, whenever he had left.
    if (act.do === 'endVisit' && openBefore?.source === 'manual') {
      this.truth.orders.push({ from: openBefore.checkIn, until: at, counts: 'asBooked', at });
    }
    return isDone;
  }

  /** By a schedule a visit ends with the published hours, unless the worker says that he stays on. */
  hasScheduleEnded(by = this.now()): boolean {
    if (by >= (this.truth.staysOnSince ?? Number.POSITIVE_INFINITY)) return false;
    const shifts = this.backend.controls.listShifts({ workerId: this.workerId });
    const { kind, shift } = this.day;
    const dayKey = workDayOf(shift);
    const endOf = ({ startTime, endTime }: (typeof shifts)[number]) =>
      instantOf({ dayKey }, endTime) + (endTime < startTime ? DAY_MS : 0);
    return kind === 'scheduled' && hasToWork(this.truth, dayKey) && shifts.every((one) => by >= endOf(one));
  }

  /** Into the firm, and on the list of his site's kiosk. */
  takeBack(): void {
    const { controls } = this.backend;
    const { workerId } = this;
    controls.setWorkerActive({ workerId, isActive: true });
    if (controls.listShifts({ workerId }).length > 0) return;
    const projectId = DEMONSTRATION.sites[WORKERS[this.day.kind].site];
    controls.publishShift({ workerId, projectId, weekdays: [], startTime: '07:00', endTime: '16:00' });
  }

  /** Something that it has booked without an end, while a review tells it of the departure. */
  ownArrivalInReview(): Entry | null {
    const open = this.openEntry();
    return open?.source === 'manual' && this.reviews().length > 0 ? open : null;
  }

  /** From now on the one side's word counts wherever something was in review. Answers false when nothing was. */
  decide(decision: Day['decision']): boolean {
    if (this.reviews().length === 0) return false;
    const { controls } = this.backend;
    const at = this.now();
    const openBefore = this.openEntry();
    const ownArrival = this.ownArrivalInReview();
    const stretches = this.stretchesInReview();
    const before = this.countedStretches();
    for (const { _id: receiptId } of this.reviews()) controls.resolveReview({ receiptId, decision });
    const left = this.entries().find(({ _id, checkOut }) => _id === ownArrival?._id && !checkOut);
    if (left && !this.isHeThere(left)) this.endAsHeSays(left);
    if (decision === 'keep_official' || (openBefore && !this.openEntry())) this.truth.endings.push(at);
    // The phone's version may have taken the place of the office's own, or begin when the kiosk had seen him come.
    const after = this.countedStretches();
    stretches.push(...this.stretches((moment) => isIn(before, moment) !== isIn(after, moment)));
    const counts = decision === 'adopt_phone' ? 'asWorked' : 'asBooked';
    this.truth.orders.push(...stretches.map((stretch) => ({ ...stretch, counts, at }) as const));
    return true;
  }

  /** Or has yet to go there: sent to another site, he may have stayed, and come back to the old one. */
  private isHeThere({ projectId, checkIn }: Entry): boolean {
    const stay = this.truth.stays.at(-1);
    const isSentElsewhere = stay && DEMONSTRATION.sites[stay.site] !== projectId;
    return stay?.left === null && !(isSentElsewhere && departureAfter(this.truth, checkIn - MINUTE));
  }

  /** Of an arrival that it has booked itself it asks the worker when he left, and whether he came at all. */
  private endAsHeSays({ _id: entryId, checkIn }: Entry): void {
    const { controls } = this.backend;
    const at = this.now();
    const checkOut = this.truth.stays.findLast(({ left }) => left)?.left?.[1] ?? at;
    if (checkOut <= checkIn) return void controls.withdrawEntry({ entryId });
    controls.correctEntry({ entryId, checkOut });
    this.truth.orders.push({ from: checkIn, until: checkOut, counts: 'asBooked', at });
  }

  /** What it has of the day, for a developer. */
  told(): string {
    const entries = this.backend.controls.listEntries({ workerId: this.workerId });
    return [
      ...entries.map(({ checkIn, checkOut, operationalState, source, withdrawn }) =>
        [
          formatWorkerTime(checkIn),
          checkOut && formatWorkerTime(checkOut),
          operationalState,
          source,
          withdrawn && 'taken back',
        ].join(' '),
      ),
      ...this.reviews().map(({ operation, errorCode }) => `in review: ${operation.eventType}, ${errorCode}`),
    ].join('\n');
  }

  /** Nothing runs, and nothing waits for a decision. */
  isSettled(): boolean {
    return !this.openEntry() && this.reviews().length === 0;
  }

  /** It stays the present one until the day on which he went home is over. */
  isDuring(moment: number): boolean {
    return moment >= this.began && toRomaniaDateKey(moment) <= datesOf(this.day.shift).at(-1)!;
  }

  minutesBooked(without: string[] = []): number {
    return minutesOf(this.entries(), without);
  }

  /** Beside the shift before, which had none. */
  overtimeMinutes(): number {
    const { shift } = this.day;
    const dates = [addDaysToKey(shift.dayKey, -1), ...datesOf(shift)];
    const told = this.backend.change((db) => payrollDaysOf(db, this.workerId, dates));
    return told.reduce((sum, { overtimeMinutes }) => sum + overtimeMinutes, 0);
  }

  /** Of the shift's dates: the first one has the end of the night before. */
  minutesListed(without: string[] = []): number {
    return minutesOf(this.entries(instantOf(this.day.shift, '00:00')), without);
  }

  reviews() {
    return this.backend.controls.listReviews().filter(({ workerId }) => workerId === this.workerId);
  }

  /** A break, or hours that it does not pay. */
  hasDeducted(): boolean {
    return this.entries().some(({ breakMinutes, payrollStatus }) => breakMinutes || payrollStatus === 'rejected');
  }

  /** It has yet to say whether it pays them, or does not: the calendar tells both alike. */
  hasUnpaidHours(): boolean {
    return this.entries().some(({ payrollStatus }) => ['blocked_review', 'rejected'].includes(payrollStatus));
  }

  /** Visits that it has booked as his phone told them, which had marked that nothing proves them. */
  unprovenVisits(): string[] {
    const isMarked = ({ _id }: Entry) =>
      this.backend.change((db) =>
        db.first(
          'attendanceReceipts',
          (told) => told.serverEntryId === _id && told.operation.payload.requiresReview === true,
        ),
      ) !== null;
    const blocked = this.entries().filter(({ payrollStatus }) => payrollStatus === 'blocked_review');
    return blocked.filter(isMarked).map(({ mobileSessionId }) => `${mobileSessionId}`);
  }

  /** Visits of which something waits for a decision, as far as the phone has told of them. */
  stretchesInReview(): { from: number; until: number }[] {
    const waiting = new Set(this.reviews().map(({ operation }) => operation.mobileSessionId));
    const told = this.backend
      .change((db) => db.all('attendanceReceipts', ({ workerId }) => workerId === this.workerId))
      .map(({ operation }) => operation);
    return [...waiting].map((visit) => {
      const ofVisit = told.filter(({ mobileSessionId }) => mobileSessionId === visit);
      const times = ofVisit
        .flatMap(({ payload }) => [payload.check_in, payload.check_out, payload.interruptedAt])
        .filter((time) => typeof time === 'number');
      // The arrival may stand already, as the office has corrected it.
      const booked = this.entries().find(({ mobileSessionId }) => mobileSessionId === visit);
      return { from: booked?.checkIn ?? Math.min(...times), until: Math.max(...times) };
    });
  }

  stretches(isTrue: (moment: number) => boolean) {
    return stretchesWhere(this.began, this.now(), isTrue);
  }

  private openEntry(): Entry | undefined {
    return this.entries().find(({ operationalState }) => operationalState === 'active');
  }

  /** It sees what it has, and books nothing twice. */
  private hasHoursWithin(from: number, until: number): boolean {
    return this.countedStretches().some((stretch) => stretch.from < until && from < stretch.until);
  }

  private countedStretches() {
    return this.stretches((moment) => this.counting(moment).length > 0);
  }

  private change(act: OfficesAct): boolean {
    const { controls } = this.backend;
    const { workerId } = this;
    const { site } = WORKERS[this.day.kind];
    const { sites } = DEMONSTRATION;
    const now = this.now();
    const workDay = workDayOf(this.day.shift);
    const [latest] = this.entries();
    const isOpen = latest?.operationalState === 'active';
    const entryId = latest?._id ?? '';
    switch (act.do) {
      case 'bookArrival': {
        const checkIn = now - act.minutesAgo * MINUTE;
        if (isOpen || this.hasHoursWithin(checkIn, now)) return false;
        controls.openEntry({ workerId, projectId: sites[site], checkIn });
        return true;
      }
      case 'bookVisit': {
        const checkIn = now - act.minutesAgo * MINUTE;
        const checkOut = checkIn + act.minutes * MINUTE;
        if (isOpen || checkOut > now || this.hasHoursWithin(checkIn, checkOut)) return false;
        const booked = controls.openEntry({ workerId, projectId: sites[site], checkIn });
        controls.correctEntry({ entryId: booked._id, checkOut });
        return true;
      }
      case 'correctArrival': {
        if (!latest) return false;
        const checkIn = latest.checkIn + act.byMinutes * MINUTE;
        if (checkIn > now || this.hasHoursWithin(checkIn, latest.checkIn)) return false;
        controls.correctEntry({ entryId, checkIn });
        return true;
      }
      case 'correctDeparture':
        if (!latest?.checkOut) return false;
        // Nobody can tell yet when he will have left.
        controls.correctEntry({ entryId, checkOut: Math.min(now, latest.checkOut + act.byMinutes * MINUTE) });
        return true;
      case 'endVisit':
        if (!isOpen) return false;
        controls.correctEntry({ entryId, checkOut: now });
        return true;
      case 'withdrawVisit':
        if (!latest) return false;
        controls.withdrawEntry({ entryId });
        return true;
      case 'moveToOtherSite': {
        if (!isOpen) return false;
        controls.correctEntry({ entryId, checkOut: now });
        const projectId = latest.projectId === sites.aviatiei ? sites.titan : sites.aviatiei;
        controls.openEntry({ workerId, projectId });
        return true;
      }
      case 'judge':
        if (!latest?.checkOut) return false;
        controls.judgeEntry({ entryId, verdict: act.verdict });
        return true;
      case 'deductBreak':
        if (!latest?.checkOut) return false;
        controls.deductBreak({ entryId, minutes: act.minutes });
        return true;
      case 'withdrawHours':
        for (const { _id, weekdays } of controls.listShifts({ workerId })) {
          if (weekdays.length > 0) controls.withdrawShift({ shiftId: _id });
        }
        return true;
      case 'makeManual':
        controls.setAttendanceRules({ workerId, attendanceMode: 'manual' });
        return true;
      case 'makeAutomatic': {
        const attendanceMode = this.day.kind === 'scheduled' ? 'scheduled_auto' : 'full_auto';
        controls.setAttendanceRules({ workerId, attendanceMode });
        return true;
      }
      case 'moveArea':
        this.backend.change((db) => {
          const moved = <Spot extends { lat: number }>(spot: Spot) => ({ ...spot, lat: spot.lat + AREA_MOVES_BY });
          const { location } = db.get('projects', sites[site])!;
          const polygon = location.polygon?.map(moved);
          db.patch('projects', sites[site], { location: { ...moved(location), polygon } });
        });
        return true;
      case 'publishHours': {
        const weekdays = [1, 2, 3, 4, 5];
        const otherSite = site === 'aviatiei' ? 'titan' : 'aviatiei';
        const projectId = sites[act.isElsewhere ? otherSite : site];
        controls.publishShift({ workerId, projectId, weekdays, startTime: act.from, endTime: act.until });
        if (this.day.hasWorkedBefore) this.truth.daysOff = [];
        return true;
      }
      case 'takeOffSite':
        for (const { _id: shiftId, weekdays } of controls.listShifts({ workerId })) {
          if (weekdays.length > 0) controls.withdrawShift({ shiftId });
          controls.withdrawShift({ shiftId });
        }
        if (this.day.hasWorkedBefore) this.truth.daysOff.push(workDay, addDaysToKey(workDay, 1));
        return true;
      case 'takeOutOfFirm':
      case 'takeBackIntoFirm':
        controls.setWorkerActive({ workerId, isActive: act.do === 'takeBackIntoFirm' });
        return true;
      case 'forbidOwnCheckIn':
      case 'allowOwnCheckIn':
        controls.setAttendanceRules({ workerId, canSelfClock: act.do === 'allowOwnCheckIn' });
        return true;
      case 'giveLeaveDay':
        controls.giveLeaveDay({ workerId, dayKey: workDay });
        this.truth.daysOff.push(workDay);
        return true;
      case 'takeBackLeave': {
        const absenceId = controls.listLeave({ workerId })[0]!._id;
        controls.decideLeave({ absenceId, status: 'rejected', reason: 'E nevoie de el' });
        this.truth.daysOff = [];
        return true;
      }
      case 'cancelShift':
        for (const { _id: shiftId } of controls.listShifts({ workerId })) {
          controls.cancelShift({ shiftId, dayKey: workDay });
        }
        this.truth.daysOff.push(workDay);
        return true;
      case 'endSession':
        controls.revokeSession({ workerId });
        return true;
      case 'changePin':
        controls.setKioskPin({ workerId, pin: act.pin });
        return true;
    }
  }
}
