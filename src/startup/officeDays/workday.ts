/*
 * Plays one worker's day through the application against a simulated phone and server, and notes
 * wherever they disagree with what he really did. The day may be spread over several lives of the
 * process, so whatever has to outlast one is kept in the progress handed in, while phone and
 * server pick up their own state. The happenings move him and write the truth as they go, and
 * looks at the screens compare against it. The evening first settles what is unsent, then compares
 * the office's hours before and after its decisions.
 */
import { join } from 'node:path';
import { type Backend, createBackend } from '@simulator/backend';
import { DEMONSTRATION } from '@simulator/backend/demonstration/ids';
import type { LivedSoFar } from '@simulator/testing/heldLife';
import type { HeldTime } from '@simulator/testing/heldTime';
import { phone } from '@simulator/testing/phone';
import { allowEverything, standOn } from '@simulator/testing/workersPhone';
import { phoneFolder } from '@/platform/node/phoneFolder';
import { DUTY_REMINDER_TYPE } from '@/services/notifications/attendanceDutyReminders/plan';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import type { Application } from './application';
import type { Day, Happening, Site } from './day';
import { WORKERS } from './day';
import { findDifferences, findWrongHours, findWrongWords } from './differences';
import { Office } from './office';
import { DAY_BEGAN, DAY_KEY, MINUTE, type Truth } from './truth';

/**
 * Where he stands whenever he is on no site: before the first arrival and after each departure.
 */
const FAR_AWAY = { latitude: 44.6, longitude: 26.3 };
/**
 * A tap that never shows costs four tries with a minute after each.
 */
const MOST_TRIES = 4;
/**
 * Ten passes of a short look and 20 minutes each come to almost three and a half hours before
 * settling is given up.
 */
const MOST_LAST_PASSES = 10;
const SHORT_LOOK_MS = 20_000;

export interface Progress extends LivedSoFar {
  /** So many happenings of the day. */
  happened: number;
  /**
   * Grows in place, because the office is built with this same object and has to be compared with
   * the stays added later.
   */
  truth: Truth;
  /** The phone no longer records him by itself: the office has changed his hours, or how he is recorded. */
  isLeftToHimself: boolean;
  differences: string[];
}

/** Starts phone, server and application on what the process before has left of them. */
export async function startWorkday(day: Day, time: HeldTime, progress: Progress): Promise<Workday> {
  // The server runs on the same held time as the phone, so that both agree on the hour when time
  // is moved.
  const backend = await createBackend({
    folder: join(phoneFolder(), 'backend'),
    clock: time,
    deliverPush: (message) => void phone.notifications.push(message),
  });
  // The application reads it when it is loaded.
  process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
  // Only the first life prepares the world. Removing the time entries again in a later one would
  // wipe out the hours already booked on this day.
  const isFirst = progress.lives === 1;
  if (isFirst) {
    allowEverything(phone, backend);
    phone.position.place(FAR_AWAY);
    backend.change((db) => {
      for (const { _id } of db.all('timeEntries')) db.remove('timeEntries', _id);
    });
  }
  // These modules are imported here and not at the top, where they would be loaded before the
  // server's address is set.
  const { letTimersRest } = await import('./background');
  letTimersRest();
  await import('../entry');
  const { startApplication } = await import('./application');
  const application = await time.until(startApplication(DAY_KEY));
  const workday = new Workday(day, time, backend, application, progress);
  // Either way the application is in the background when the workday is handed out, as signing in
  // ends with leaving it too.
  if (isFirst) await workday.begin();
  else application.leave();
  return workday;
}

/**
 * Between two calls the application is in the background: whatever opens it here also leaves it.
 */
class Workday {
  private readonly office: Office;
  private readonly workerId: string;

  constructor(
    private readonly day: Day,
    private readonly time: HeldTime,
    private readonly backend: Backend,
    private readonly application: Application,
    private readonly progress: Progress,
  ) {
    this.workerId = DEMONSTRATION.workers[WORKERS[day.kind].name];
    this.office = new Office(backend, day.kind, progress.truth, DAY_BEGAN, time.now);
  }

  /** At home, before work: the worker signs in and lets himself be recorded. */
  async begin(): Promise<void> {
    const { application, backend, time, workerId } = this;
    await time.until(application.signIn(backend.controls.createSignInLink({ workerId })));
    await this.open();
    await time.pass(MINUTE);
    application.leave();
  }

  /**
   * Takes a time such as "07:30" on the site's clock. Looks and taps use up time themselves, so
   * when that moment has already passed, the day simply goes on.
   */
  async waitUntil(clockTime: string): Promise<void> {
    const [hours, minutes] = clockTime.split(':').map(Number) as [number, number];
    const left = romaniaWallTimeToInstant(DAY_KEY, hours, minutes) - this.time.now();
    if (left > 0) await this.time.pass(left);
  }

  /**
   * The end of the application is excluded by type, so the caller has to deal with it before it
   * gets here.
   */
  async take(happening: Exclude<Happening, { do: 'endApplication' }>): Promise<void> {
    switch (happening.do) {
      case 'come':
        return this.come(happening.to);
      case 'go':
        return this.go();
      case 'look':
        return this.look(happening.at);
      case 'loseSignal':
        return phone.network.disconnect();
      case 'findSignal':
        return phone.network.connect();
      default:
        if (!this.office.act(happening)) console.log('There is nothing to do it to');
        if (happening.do === 'withdrawHours' || happening.do === 'makeManual') this.progress.isLeftToHimself = true;
    }
  }

  /** In the evening, back in the net, everything has to be told and settled. */
  async end(): Promise<void> {
    const { day, office, progress } = this;
    phone.network.connect();
    await this.settle();
    console.log(office.told());
    progress.differences.push(...findDifferences(progress.truth, office, 'before the office decides'));
    await this.look('in the evening', true);
    // With nothing in review there is no decision that could change the hours, and the second
    // comparison is left out.
    if (office.reviews().length === 0) return;
    office.decide(day.decision);
    await this.settle();
    progress.differences.push(...findDifferences(progress.truth, office, 'after the office has decided'));
    await this.look('at night', true);
  }

  /** Until the phone holds nothing that the office does not know. */
  private async settle(): Promise<void> {
    // The first pass never counts as settled, even with nothing unsent: there are at least two
    // looks with 20 minutes between them.
    const { application, time } = this;
    for (let passes = 1; passes <= MOST_LAST_PASSES; passes += 1) {
      await this.open();
      application.leave();
      if (passes > 1 && (await application.countUnsent()) === 0) return;
      await time.pass(20 * MINUTE);
    }
    this.progress.differences.push('the phone never gets rid of what it has recorded');
  }

  /**
   * Leaves the application open. The caller has to leave it once it has read or tapped.
   */
  private async open(): Promise<void> {
    this.application.open();
    await this.time.pass(SHORT_LOOK_MS);
  }

  private async look(at: string, isDayOver = false): Promise<void> {
    const { application, office, progress, time } = this;
    await this.open();
    const says = application.says();
    console.log(JSON.stringify(says));
    console.log(phone.notifications.state().shown.map(({ content }) => `${content.title}: ${content.body}`));
    const last = progress.truth.stays.at(-1);
    if (says.isAtWork.attendance && last?.left && this.isToldToEndIt()) {
      // He had not seen it when he left, and ends his visit late.
      await this.tap(false);
      // The departure becomes a span: gone at 17:00 and ended at 17:40, it reaches from 17:00 to
      // 17:40. This look compares nothing, since its words were read before the tap.
      last.left[1] = time.now();
      return;
    }
    // Hours are compared only when the day is over and the office has settled, because a visit
    // still under way has no final figure.
    const isSettled = isDayOver && office.isSettled();
    const wrong = [
      ...findWrongWords(progress.truth, says, time.now()),
      ...(isSettled ? findWrongHours(office, says) : []),
    ];
    progress.differences.push(...wrong.map((one) => `${at}: ${one}`));
    application.leave();
  }

  private async come(site: Site): Promise<void> {
    const { day, progress, time } = this;
    // Taken before the tap, which uses up time. Coming at 08:00:00 and tapping once gives an
    // arrival from 08:00:00 to 08:01:20 or later.
    const began = time.now();
    standOn(phone, this.backend, DEMONSTRATION.sites[site]);
    const isByHand = day.kind === 'byHand' || progress.isLeftToHimself;
    // Without published hours the phone sends him to the office.
    if (isByHand && !(await this.tap(true))) this.office.act({ do: 'bookArrival', minutesAgo: 0 });
    progress.truth.stays.push({ site, came: [began, time.now()], left: null, isByHand });
  }

  private async go(): Promise<void> {
    const { progress, time } = this;
    const began = time.now();
    // Needs an arrival before it, since it completes the last stay.
    const stay = progress.truth.stays.at(-1)!;
    if (stay.isByHand || this.isToldToEndIt()) await this.tap(false);
    // He moves only after the tap, so that a visit ended by hand is ended while he still stands on
    // the site.
    phone.position.place(FAR_AWAY);
    stay.left = [began, time.now()];
  }

  private isToldToEndIt(): boolean {
    return phone.notifications.state().shown.some(({ content }) => content.data?.type === DUTY_REMINDER_TYPE);
  }

  /** He taps as long as the phone does not show what he did. Answers whether it does in the end. */
  private async tap(isIn: boolean): Promise<boolean> {
    const { application, time } = this;
    const isShown = () => application.says().isAtWork.attendance === isIn;
    await this.open();
    // If the screen already shows the wanted state, he does not tap at all and the answer is yes.
    for (let tries = 0; tries < MOST_TRIES && !isShown(); tries += 1) {
      await time.until(isIn ? application.checkIn() : application.checkOut());
      await time.pass(MINUTE);
    }
    application.leave();
    return isShown();
  }
}
