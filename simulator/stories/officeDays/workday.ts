import { join } from 'node:path';
import { REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { phoneFolder } from '@/platform/node/phoneFolder';
import { parseWorkHoursInput } from '@/services/fieldWork/tasks/workHours';
import { DUTY_BOUNDARY_TYPE } from '@/services/notifications/kinds';
import { type Backend, createBackend } from '../../backend';
import { DEMONSTRATION } from '../../backend/demonstration/ids';
import type { LivedSoFar } from '../../testing/heldLife';
import type { HeldTime } from '../../testing/heldTime';
import { phone } from '../../testing/phone';
import { loadForSecondPhone } from '../../testing/secondPhone';
import { allowEverything, standOn } from '../../testing/workersPhone';
import type { Day, Happening, Kind, PlannedStay, Site } from './day';
import { clockTime, DAY_MINUTES, WORKERS } from './day';
import {
  doScreensDisagree,
  findDifferences,
  findInexactHours,
  findNeedlessReviews,
  findWrongCount,
  findWrongHours,
  findWrongOvertime,
  findWrongPlans,
  findWrongReport,
  findWrongReviews,
  findWrongWords,
  isLeftAlone,
} from './differences';
import type { Kiosk, KiosksAnswer } from './kiosk';
import { Office } from './office';
import type { TaskPage } from './screens';
import { datesOf, hasToWork, instantOf, MINUTE, type Stay, type Truth, workDayOf, workedBy } from './truth';
import type { WorkersPhone } from './workersPhone';

const FAR_AWAY = { latitude: 44.6, longitude: 26.3 };
/** Half a kilometre, in degrees. */
const NEARBY = 0.0045;
/** The core is sure of it only after a few looks. */
const LEAVING_TAKES_MS = 6 * MINUTE;
const MOST_TRIES = 4;
const LEAVING_HIM_TO_HIMSELF = new Set<Happening['do']>(['withdrawHours', 'makeManual', 'takeOffSite', 'endSession']);
const PINS: Partial<Record<Kind, string>> = { atKiosk: '4567', noticedAtKiosk: '1234' };
const MOST_LAST_PASSES = 10;
const PASSES_BEFORE_TAKEN_BACK = 3;
const SHORT_LOOK_MS = 20_000;
const MOMENT_MS = 1000;

export interface Progress extends LivedSoFar {
  /** So many happenings of the day. */
  happened: number;
  /** When the present one began, in whichever process. */
  began: number | null;
  truth: Truth;
  /** The phone no longer records him by itself: the office has changed his hours, or how he is recorded. */
  isLeftToHimself: boolean;
  /** He is no longer of the firm. */
  hasToStayAway: boolean;
  differences: string[];
}

/** Starts phone, server and application on what the process before has left of them. */
export async function startWorkday(day: Day, time: HeldTime, progress: Progress): Promise<Workday> {
  const backend = await createBackend({
    folder: join(phoneFolder(), 'backend'),
    clock: time,
    deliverPush: (message) => void phone.notifications.push(message),
  });
  // The application reads it when it is loaded.
  process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
  const isFirst = progress.lives === 1;
  if (isFirst) {
    allowEverything(phone, backend);
    phone.position.place(FAR_AWAY);
    backend.change((db) => {
      db.patch('companies', DEMONSTRATION.company, { lunchReturnGraceMinutes: day.lunchBreak });
      for (const { _id } of db.all('timeEntries')) db.remove('timeEntries', _id);
    });
    if (day.plan) publishPlan(backend, day.plan, WORKERS[day.kind].name);
    if (day.hasWorkedBefore) new Office(backend, day, progress.truth, time.now).bookShiftBefore();
  }
  const { beginWithRestingTimers } = await import('./background');
  await beginWithRestingTimers();
  const { startWorkersPhone } = await import('./workersPhone');
  const application = await time.until(startWorkersPhone(datesOf(day.shift)));
  const kiosk = PINS[day.kind] ? await time.until(startKiosk(backend, WORKERS[day.kind].site)) : null;
  const workday = new Workday(day, time, backend, application, kiosk, progress);
  if (isFirst) await workday.begin();
  else application.leave();
  return workday;
}

/** Each day alike, and nothing else. */
function publishPlan(backend: Backend, plan: PlannedStay[], name: keyof typeof DEMONSTRATION.workers): void {
  const { company: companyId, sites, workers } = DEMONSTRATION;
  const workerId = workers[name];
  backend.change((db) => {
    for (const { _id } of db.all('assignments', (one) => one.workerId === workerId)) db.remove('assignments', _id);
    for (const { site, from, until } of plan) {
      const [startTime, endTime] = [from, until].map((minute) => clockTime(minute % DAY_MINUTES)) as [string, string];
      const weekdays = [0, 1, 2, 3, 4, 5, 6];
      db.insert('assignments', { companyId, workerId, projectId: sites[site], weekdays, startTime, endTime });
    }
  });
}

function startKiosk({ controls }: Backend, site: Site): Promise<Kiosk> {
  const { openKiosk } = loadForSecondPhone<typeof import('./day.scenario')>('kiosk');
  return openKiosk(controls.listProjects().find(({ _id }) => _id === DEMONSTRATION.sites[site])!);
}

class Workday {
  private readonly office: Office;
  private readonly workerId: string;

  constructor(
    private readonly day: Day,
    private readonly time: HeldTime,
    private readonly backend: Backend,
    private readonly application: WorkersPhone,
    private readonly kiosk: Kiosk | null,
    private readonly progress: Progress,
  ) {
    this.workerId = DEMONSTRATION.workers[WORKERS[day.kind].name];
    this.office = new Office(backend, day, progress.truth, time.now);
  }

  /** At home, before work: the worker signs in and lets himself be recorded. */
  async begin(): Promise<void> {
    const { application, time } = this;
    await this.signIn(application, this.workerId);
    await this.open();
    await time.pass(MINUTE);
    application.leave();
    if (!this.kiosk) return;
    await this.signIn(this.kiosk, DEMONSTRATION.workers.elena);
    await this.wakeKiosk();
  }

  /** A busy machine may answer as late as a bad network does: people ask for another link. */
  private async signIn(application: Pick<WorkersPhone, 'signIn'>, workerId: string): Promise<void> {
    let refusal: string | null = null;
    for (let tries = 0; tries < MOST_TRIES; tries += 1) {
      refusal = await this.time.until(application.signIn(this.backend.controls.createSignInLink({ workerId })));
      if (refusal === null) return;
      if (refusal !== 'Request timeout') break;
    }
    throw new Error(`Nobody can sign in: ${refusal}`);
  }

  async waitUntil(clockTime: string): Promise<void> {
    const left = instantOf(this.day.shift, clockTime) - this.time.now();
    if (left > 0) await this.time.pass(left);
  }

  async take(happening: Exclude<Happening, { do: 'endApplication' }>): Promise<void> {
    switch (happening.do) {
      case 'come':
        return this.come(happening.to, happening.passesKiosk);
      case 'go':
        return this.go(happening);
      case 'stayOn':
        return this.stayOn();
      case 'finish':
        return this.finish();
      case 'beginReport':
        return this.beginReport(happening.hours);
      case 'sendReport':
        return this.sendReport();
      case 'fetchTools':
        return this.fetchTools();
      case 'look':
        return this.look(happening.at);
      case 'loseSignal':
        for (const { network } of this.phones(happening.phone)) network.disconnect();
        return;
      case 'findSignal':
        for (const { network } of this.phones(happening.phone)) network.connect();
        return;
      case 'setClock':
        for (const { time } of this.phones(happening.phone)) time.setWallError(happening.wrongByMinutes * MINUTE);
        return;
      case 'dieWriting': {
        const dying = happening.phone === 'kiosk' ? this.kiosk!.phone : phone;
        const when = { store: 'databases', operation: 'write', after: happening.afterWrites, times: 1 } as const;
        return dying.storage.setFaults([{ ...when, effect: 'die' }]);
      }
      case 'decideReviews':
        if (!this.office.decide(this.day.decision)) console.log('There is nothing to decide');
        return;
      default:
        if (!this.office.act(happening)) console.log('There is nothing to do it to');
        if (LEAVING_HIM_TO_HIMSELF.has(happening.do)) this.progress.isLeftToHimself = true;
        if (happening.do === 'publishHours' && this.day.hasWorkedBefore) this.progress.isLeftToHimself = false;
        if (happening.do === 'takeOutOfFirm') this.progress.hasToStayAway = true;
        if (happening.do === 'takeBackIntoFirm') this.progress.hasToStayAway = false;
    }
  }

  /** In the evening, back in the net, everything has to be told and settled. */
  async end(): Promise<void> {
    const { day, office, progress } = this;
    await this.waitUntilGivenUp();
    for (const { storage } of this.phones()) storage.setFaults([]);
    for (const { network } of this.phones()) network.connect();
    await this.settle();
    console.log(office.told());
    progress.differences.push(...findDifferences(progress.truth, office, 'before the office decides'));
    if (this.isUndisputed()) {
      progress.differences.push(...findNeedlessReviews(office), ...findInexactHours(progress.truth, office));
    }
    // A kiosk's PIN is proof of both ends, and his plan of the hours between them.
    const isExplained = day.plan && day.kind === 'atKiosk' && isLeftAlone(progress.truth, office);
    if (isExplained && office.hasUnpaidHours()) progress.differences.push('a person is asked for nothing');
    progress.differences.push(...findWrongReport(progress.truth, office));
    await this.look('in the evening', true);
    if (!office.decide(day.decision)) return;
    await this.settle();
    progress.differences.push(...findDifferences(progress.truth, office, 'after the office has decided'));
    await this.look('at night', true);
  }

  /** Whoever left early is awaited back from lunch for a while. */
  private async waitUntilGivenUp(): Promise<void> {
    const { stays } = this.progress.truth;
    const { awaitedUntil } = stays.at(-1) ?? {};
    if (awaitedUntil) await this.time.pass(Math.max(0, awaitedUntil + LEAVING_TAKES_MS - this.time.now()));
    for (const stay of stays) delete stay.awaitedUntil;
  }

  /** His phone could hear from the kiosk of each of his hours before it told of them, and the office has said nothing. */
  private isUndisputed(): boolean {
    const isKioskOffline = this.day.happenings.some((one) => one.do === 'loseSignal' && one.phone !== 'own');
    const { orders, endings } = this.progress.truth;
    return this.day.kind === 'noticedAtKiosk' && !isKioskOffline && orders.length === 0 && endings.length === 0;
  }

  /** Until the phone holds nothing that the office does not know. */
  private async settle(): Promise<void> {
    const { application, time } = this;
    const countUnsent = async () => (await application.countUnsent()) + ((await this.kiosk?.countUnsent()) ?? 0);
    for (let passes = 1; passes <= MOST_LAST_PASSES; passes += 1) {
      await this.wakeKiosk();
      await this.open();
      await this.endLate();
      application.leave();
      if (passes > 1 && (await countUnsent()) === 0) return;
      // What a kiosk could not send before the office took him away waits until it knows him again.
      if (passes === PASSES_BEFORE_TAKEN_BACK && this.kiosk) this.office.takeBack();
      await time.pass(20 * MINUTE);
    }
    this.progress.differences.push('the phone never gets rid of what it has recorded');
  }

  /** The one, or all. */
  private phones(which?: 'own' | 'kiosk') {
    return [...(which === 'kiosk' ? [] : [phone]), ...(this.kiosk && which !== 'own' ? [this.kiosk.phone] : [])];
  }

  /** It sleeps again after a minute. */
  private async wakeKiosk(): Promise<void> {
    if (!this.kiosk) return;
    this.kiosk.open();
    await this.time.pass(MINUTE);
    this.kiosk.leave();
  }

  /** Signed out by the office, he signs in again as soon as he can. */
  private async open(): Promise<void> {
    const { application, time, progress } = this;
    application.open();
    await time.pass(SHORT_LOOK_MS);
    if (application.workerId()) return;
    if (!phone.network.state().isConnected || progress.hasToStayAway) return console.log('He is signed out');
    await this.signIn(application, this.workerId);
    await time.pass(SHORT_LOOK_MS);
  }

  private async look(at: string, isDayOver = false): Promise<void> {
    const { application, office, progress, time } = this;
    await this.open();
    if (!application.workerId()) return application.leave();
    if (application.askAgain()) await time.pass(SHORT_LOOK_MS);
    // The screens follow a visit that ends while he looks by fractions of a second.
    if (doScreensDisagree(application.says())) await time.pass(MOMENT_MS);
    const says = application.says();
    console.log(JSON.stringify(says));
    const { shown, scheduled } = phone.notifications.state();
    console.log(shown.map(({ content }) => `${content.title}: ${content.body}`));
    const notices = [
      ...shown.map(({ content, deliveredAt }) => ({ title: content.title, at: deliveredAt! })),
      ...scheduled.map(({ content, dueAt }) => ({ title: content.title, at: dueAt })),
    ];
    if (await this.endLate()) return;
    // The server answers nobody who is no longer of the firm, and knows nothing from a kiosk without a network.
    const isAnswered = this.phones().every(({ network }) => network.state().isConnected) && !progress.hasToStayAway;
    const isSettled = isDayOver && office.isSettled();
    const wrong = [
      ...(isAnswered && this.day.hasWorkedBefore ? findWrongPlans(progress.truth, time.now(), says, notices) : []),
      ...findWrongWords(progress.truth, office, says, isAnswered),
      ...findWrongCount(progress.truth, office, says, isAnswered),
      ...(isDayOver ? findWrongReviews(progress.truth, office, says) : []),
      ...(isSettled ? [...findWrongHours(office, says), ...findWrongOvertime(office)] : []),
    ];
    progress.differences.push(...wrong.map((one) => `${at}: ${one}`));
    application.leave();
  }

  /** When he left he had not seen that he has to end his visit, or was signed out and could not, and does so now. */
  private async endLate(): Promise<boolean> {
    const last = this.progress.truth.stays.at(-1);
    const isLeftToHim = last?.by === 'core' || last?.by === 'office';
    if (!last?.left || !isLeftToHim || !this.isToldToEndIt() || !this.application.says().isAtWork.attendance)
      return false;
    await this.tap(false);
    last.left[1] = this.time.now();
    return true;
  }

  private async come(site: Site, passesKiosk = false): Promise<void> {
    const { progress, time } = this;
    if (progress.hasToStayAway) return console.log('He stays at home');
    const began = progress.began!;
    const last = progress.truth.stays.at(-1);
    const isBackInTime = time.now() < (last?.awaitedUntil ?? 0);
    standOn(phone, this.backend, DEMONSTRATION.sites[site]);
    // Both ends of a lunch that he tells the kiosk are those of two visits. Until the evening his phone counts on.
    const isOneVisit = isBackInTime && !last?.isLeftByKiosk;
    if (isOneVisit || !isBackInTime) delete last?.awaitedUntil;
    if (last && isOneVisit) {
      last.left = null;
      return;
    }
    const by = await this.letHimselfBeRecorded(site, passesKiosk);
    progress.truth.stays.push({ site, came: [began, time.now()], left: null, by });
  }

  /** On a day off the phone records him once he has said that he has come. */
  private isOff(): boolean {
    return !hasToWork(this.progress.truth, workDayOf(this.day.shift));
  }

  /** The one at the gate of that site. */
  private kioskAt(site: Site): Kiosk | null {
    return site === WORKERS[this.day.kind].site ? this.kiosk : null;
  }

  private async letHimselfBeRecorded(site: Site, passesKiosk: boolean): Promise<Stay['by']> {
    const { application, progress, time } = this;
    const kiosk = this.kioskAt(site);
    const isSeen = !progress.isLeftToHimself && !this.isOff();
    if (passesKiosk && isSeen) return 'core';
    if (kiosk && (await this.typePin(true))) return 'kiosk';
    if (!kiosk && this.day.kind !== 'byHand' && isSeen) return 'core';
    if (!kiosk && (await this.tap(true, site)))
      return this.day.kind !== 'byHand' && !progress.isLeftToHimself ? 'core' : 'hand';
    // Without published hours phone and kiosk send him to the office.
    const isBooked = this.office.act({ do: 'bookArrival', minutesAgo: 0 });
    // Signed out, his phone has not seen him leave before: for the office he is there still.
    const departure = progress.truth.stays.at(-1)?.left;
    if (!isBooked && !application.workerId() && departure) departure[1] = time.now();
    return 'office';
  }

  private async go({ passesKiosk, isNear }: Extract<Happening, { do: 'go' }>): Promise<void> {
    const { day, progress, time } = this;
    const stay = progress.truth.stays.at(-1);
    if (!stay || stay.left) return;
    const isByKiosk = this.kioskAt(stay.site) !== null && (stay.by === 'kiosk' || stay.by === 'core');
    stay.leftUnwatched = this.isToldToEndIt() || (isByKiosk && (progress.isLeftToHimself || day.kind === 'atKiosk'));
    if (isByKiosk && !(passesKiosk && !progress.isLeftToHimself)) stay.isLeftByKiosk = await this.typePin(false);
    else if (!isByKiosk && (stay.by !== 'core' || stay.leftUnwatched)) await this.tap(false);
    else if (this.isToldToEndIt('too early')) await this.tapOnce();
    const { place } = phone.position.state();
    phone.position.place(isNear && place ? { ...place, latitude: place.latitude + NEARBY } : FAR_AWAY);
    stay.left = [progress.began!, time.now()];
    const isSeen = (stay.by === 'core' || day.kind === 'noticedAtKiosk') && !stay.leftUnwatched;
    if (isSeen && day.lunchBreak)
      stay.awaitedUntil = Math.min(
        time.now() + day.lunchBreak * MINUTE,
        instantOf(day.shift, clockTime(day.shift.until)),
      );
  }

  /** His schedule may have ended his visit. */
  private async stayOn(): Promise<void> {
    const { application, progress, time } = this;
    if (!(await this.tap(true))) return;
    application.open();
    if (await time.until(application.stayOn())) progress.truth.staysOnSince = time.now();
    application.leave();
  }

  /** He remembers on his way home. */
  private async finish(): Promise<void> {
    await this.tapOnce();
    delete this.progress.truth.stays.at(-1)?.awaitedUntil;
  }

  private async fetchTools(): Promise<void> {
    const { backend, day, time } = this;
    standOn(phone, backend, DEMONSTRATION.sites[WORKERS[day.kind].site]);
    await time.pass(20 * MINUTE);
    phone.position.place(FAR_AWAY);
  }

  private async beginReport(hours?: string): Promise<void> {
    const { progress, time } = this;
    const { least } = workedBy(progress.truth, time.now());
    progress.truth.report = { least: least / MINUTE, most: null };
    await this.onTask(async (page) => {
      page().setNote('Parapetul e gata');
      // Without a network he is not asked how long it was.
      if (!hours || page().hours.isFreeField) return;
      page().hours.type(hours);
      const minutes = parseWorkHoursInput(hours)!;
      progress.truth.report = { least: minutes, most: minutes };
    });
  }

  private async sendReport(): Promise<void> {
    const { office, progress, time } = this;
    const { truth } = progress;
    await this.onTask(async (page) => {
      const { text, isFreeField } = page().hours;
      console.log(`The hours of his report: ${text}`);
      if (!isFreeField && isLeftAlone(truth, office)) truth.report!.most ??= workedBy(truth, time.now()).most / MINUTE;
      await time.until(page().submitPrimaryTaskAction({ label: '', icon: 'send', eventType: REPORT_EVENT }));
    });
  }

  private async onTask(act: (page: () => TaskPage) => Promise<void>): Promise<void> {
    const { application, office, time } = this;
    await this.open();
    const { page, close } = application.openTask(office.task()._id);
    await time.pass(SHORT_LOOK_MS);
    await act(page);
    await time.pass(SHORT_LOOK_MS);
    close();
    application.leave();
  }

  /** He types it until the kiosk says what he wants to hear. */
  private async typePin(isIn: boolean): Promise<boolean> {
    const { time, workerId } = this;
    const kiosk = this.kiosk!;
    const pins = this.pins();
    kiosk.open();
    let answer: KiosksAnswer | null = null;
    for (let tries = 0; tries < MOST_TRIES && answer !== (isIn ? 'came' : 'left'); tries += 1) {
      answer = await time.until(kiosk.type(workerId, pins[tries % pins.length]!, !isIn));
      console.log(`The kiosk: ${answer}`);
      await time.pass(MINUTE);
    }
    kiosk.leave();
    return answer === (isIn ? 'came' : 'left');
  }

  /** A kiosk that has had no net since the office changed his PIN knows only the old one. */
  private pins(): string[] {
    const { day, progress } = this;
    const change = day.happenings.slice(0, progress.happened).find((one) => one.do === 'changePin');
    return [...(change ? [change.pin] : []), PINS[day.kind]!];
  }

  /** Set ahead, the phone's clock rings what is due later. */
  private isToldToEndIt(when: 'in time' | 'too early' = 'in time'): boolean {
    const isEarly = (dueAt: unknown) => Number(dueAt) > this.time.now();
    const { shown } = phone.notifications.state();
    return shown.some(
      ({ content: { data } }) => data?.type === DUTY_BOUNDARY_TYPE && isEarly(data.dueAt) === (when === 'too early'),
    );
  }

  /** On his way out he answers what the phone has asked, and does not look back. */
  private async tapOnce(): Promise<void> {
    const { application, time } = this;
    await this.open();
    if (application.says().isAtWork.attendance) await time.until(application.checkOut());
    application.leave();
  }

  /** He taps as long as the phone does not show what he did. Answers whether it does in the end. */
  private async tap(isIn: boolean, site: Site = WORKERS[this.day.kind].site): Promise<boolean> {
    const { application, time } = this;
    const isShown = () => application.says().isAtWork.attendance === isIn;
    await this.open();
    // Signed out, and without a network, he finds no button.
    if (!application.workerId()) {
      application.leave();
      return false;
    }
    for (let tries = 0; tries < MOST_TRIES && !isShown(); tries += 1) {
      await time.until(isIn ? application.checkIn(DEMONSTRATION.sites[site]) : application.checkOut());
      await time.pass(MINUTE);
    }
    application.leave();
    return isShown();
  }
}
