/*
 * Drives a simulated phone, its backend and the application through one story, one step at a time.
 * On start it rebuilds all three from what the previous process left and wraps them in a Life,
 * whose methods act as worker, office or disturbance. What has to outlast a process is written
 * into the shared progress: visits and papers as the workers know them, which are compared at the
 * end with what server and phone hold. Waiting goes through the held time, so hours pass without
 * real delay, and actions are repeated until the phone or the office shows them, with faults
 * repaired halfway through the tries. The end of the story mends everything, delivers what is
 * still unsent and gathers both sides for the comparison.
 */
import { join } from 'node:path';
import type { AttendancePrivacyPolicy } from '#platform/attendanceCore';
import { phoneFolder } from '@/platform/node/phoneFolder';
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import { type Backend, createBackend, DEMONSTRATION } from '../../backend';
import { privacyPolicyFor } from '../../backend/rules/privacyPolicy';
import type { HeldTime } from '../../testing/heldTime';
import { phone } from '../../testing/phone';
import type { Application } from './application';
import { askFor, changeDocuments, endSubject, readDesk, readTrack } from './desk';
import type { Progress } from './life.scenario';
import {
  type CoreMember,
  hasCore,
  INGEST,
  isAutomatic,
  LONGEST_SHIFT,
  type Paper,
  type PhoneKind,
  SITE_IDS,
  type Site,
  SPOILT_SITE,
  type Step,
  type Story,
  targetsOf,
  WORKERS,
  type Worker,
} from './story';

/**
 * Durations here are in milliseconds.
 */
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const FAR_AWAY = { latitude: 44.6, longitude: 26.3 };
const AFTER_PUSH_MS = 2_000;
/**
 * Half of this number matters too: at the tenth try the loops that use it call repairEverything,
 * so a fault may delay an action but not prevent it for good.
 */
const MOST_TRIES = 20;
const MOST_LAST_PASSES = 30;
/**
 * States in which a paper may still move by itself. The pattern is anchored at both ends, so a
 * state that merely contains one of these words does not count.
 */
const WAITING = /^(pending|processing|retrying|retry_waiting|waiting)$/;

/**
 * Taken from what Life.end returns, so a field added there reaches the comparing functions without
 * a second declaration.
 */
export type End = Awaited<ReturnType<Life['end']>>;

/** Starts phone, server and application on what the process before has left of them. */
export async function startLife(
  story: Story,
  time: HeldTime,
  progress: Progress,
  endJavaScript: () => void,
): Promise<Life> {
  const { phone: kind, paper, steps } = story;
  // The place of a handIn step in the story is also the number of its paper. In a story of come,
  // handIn, wait, handIn this gives [1, 3], and handIn later finds the same numbers in
  // progress.steps.
  const handedInAt = steps.flatMap(({ do: what }, place) => (what === 'handIn' ? [place] : []));
  phone.attendanceCore.setInstalled(hasCore(kind));
  for (const name of ['locationForeground', 'locationBackground', 'notifications'] as const) {
    phone.permissions.set(name, 'granted');
  }
  // Only before the first step: a later process must not carry the worker away from the site where
  // the story has left him.
  if (progress.steps === 0) phone.position.place(FAR_AWAY);
  if (progress.wasSwitchedOff) {
    await phone.device.restart();
    // Without the server's time the core does not look where the worker is.
    phone.network.connect();
  }

  const backend = await createBackend({ folder: join(phoneFolder(), 'backend'), clock: time });
  // These change tables that the next process finds again in the same folder, so they belong to
  // the first life alone. Repeated, they would add the assignments and the requested tasks a
  // second time.
  if (progress.lives === 1) {
    assignToEverySite(backend);
    askFor(backend, paper, handedInAt, time.now());
  }
  spoilSite(backend);
  // The application reads both when it is loaded.
  process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
  if (kind === 'withoutLedger') process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';
  const { updates } = await import('#platform/updates');
  // A reload asked for by the application ends this process. The callback counts the present step
  // as finished first, so the next process begins with the one after it.
  updates.reload = async () => endJavaScript();
  const { startApplication } = await import('./application');
  const application = await time.until(startApplication(kind, handedInAt.length > 0 ? paper : undefined));
  const life = new Life(kind, paper, time, backend, application, progress, endJavaScript);
  if (progress.wasSwitchedOff) await life.lookAfterRestart();
  if (progress.lives === 1) await application.keepOldPositions(DEMONSTRATION.workers.ion, SITE_IDS.titan);
  return life;
}

function assignToEverySite(backend: Backend): void {
  const { company: companyId, workers } = DEMONSTRATION;
  const always = { weekdays: [0, 1, 2, 3, 4, 5, 6], startTime: '00:00', endTime: '23:59' };
  backend.change((db) => {
    // The id and creation time are left out because the copy becomes a project of its own, under
    // the id of the spoilt site.
    const { _id, _creationTime, ...site } = db.get('projects', SITE_IDS.aviatiei)!;
    // 0.05 degrees of latitude is about 5.5 km, so nobody stands on both sites at once.
    const location = { ...site.location, lat: site.location.lat + 0.05 };
    db.insert('projects', { ...site, name: 'Depozit', location }, SITE_IDS[SPOILT_SITE]);
    for (const workerId of [workers.ion, workers.andrei]) {
      for (const projectId of Object.values(SITE_IDS)) {
        db.insert('assignments', { companyId, workerId, projectId, ...always });
      }
    }
  });
}

/**
 * Looks for the id anywhere in the serialised row, so it does not depend on the shape of the row.
 */
const isOfSpoiltSite = (row: string) => row.includes(SITE_IDS[SPOILT_SITE]);

function spoilSite({ controls }: Backend): void {
  // The fault strikes only requests that mention this site. It has to be added again whenever all
  // faults are lifted while the story still runs, as endFaults does.
  controls.addFault({ target: INGEST, fault: { do: 'fail' }, mentioning: SITE_IDS[SPOILT_SITE] });
}

class Life {
  /**
   * Runs that no step waited for. They are awaited in end, so that none is still working while the
   * results are read.
   */
  private readonly inBackground: Promise<void>[] = [];
  /**
   * Remembered so that endFaults can restore exactly those members.
   */
  private readonly brokenMembers = new Set<CoreMember>();
  /**
   * True only while go waits for the check-out to show; isShown then resolves the session before
   * it asks whether he is checked in.
   */
  private isResolverFirst = false;

  constructor(
    private readonly kind: PhoneKind,
    private readonly paper: Paper,
    private readonly time: HeldTime,
    private readonly backend: Backend,
    private readonly application: Application,
    private readonly progress: Progress,
    private readonly endJavaScript: () => void,
  ) {}

  /** A session may have ended meanwhile, and then nothing tells the core the time before the worker signs in. */
  async lookAfterRestart(): Promise<void> {
    const { application, progress, time } = this;
    if (await application.hasLostSession()) await this.signIn(progress.worker);
    await time.until(application.synchronise('sync'));
  }

  async take(step: Exclude<Step, { do: 'switchPhoneOffAndOn' }>): Promise<void> {
    const { application, time } = this;
    const { controls } = this.backend;
    switch (step.do) {
      case 'come':
        await this.comeTo(step.to);
        return time.pass(10 * MINUTE);
      case 'comeByOffice':
        await this.comeByOffice(step.to);
        return time.pass(10 * MINUTE);
      case 'go':
        return this.go(step.isResolverFirst);
      case 'goAtEndOfShift':
        await this.openOnSchedule(step.at, 0);
        return this.go(false);
      case 'outlastShift':
        return this.openOnSchedule(step.at, step.opensAfterMinutes);
      case 'closeByOffice':
        return this.closeByOffice();
      case 'forgetToGo':
        return this.forgetToGo();
      case 'handIn':
        return this.handIn();
      case 'changeDocuments':
        // The step's place serves as the revision, so two such steps in a story never produce the
        // same wording.
        return changeDocuments(this.backend, this.progress.steps);
      case 'openForm':
        return this.openForm();
      case 'endSubject':
        return this.endSubject();
      case 'outlastServer':
        return this.outlastServer();
      case 'wait':
        return time.pass(step.minutes * MINUTE);
      case 'signOut':
        return time.until(application.signOut());
      case 'signIn':
        return this.signIn(step.worker);
      case 'synchronise': {
        const run = application.synchronise(step.on);
        // Recorded even when it is awaited at once; waiting again in end for a settled run costs
        // nothing.
        this.inBackground.push(run);
        return step.inBackground ? undefined : time.until(run);
      }
      case 'restartEngine':
        return time.until(application.restartEngine());
      case 'endJavaScript':
        return step.by === 'push' ? this.endAfterPush(step.inTransaction) : this.restart(step.inTransaction);
      case 'network':
        return step.isThere ? phone.network.connect() : phone.network.disconnect();
      case 'breakConnection':
        return controls.disconnect();
      case 'endSession': {
        const workerId = application.workerId();
        return workerId ? controls[step.how]({ workerId }) : undefined;
      }
      case 'meetFault':
        controls.addFault(step);
        return;
      case 'endFaults':
        return this.endFaults();
      case 'failStorage':
        return phone.storage.setFaults([step.fault]);
      case 'setClock':
        // Kept in the progress, since forgetToGo may need it in a later process to tell whether
        // the clock was set during the visit.
        this.progress.clockSetAt = time.now();
        return phone.time.setWallError(step.wrongByMinutes * MINUTE);
      case 'breakCore':
        this.brokenMembers.add(step.member);
        phone.attendanceCore.misbehave(step.member, { fails: 'bridge_gone', afterItsWork: step.afterItsWork });
    }
  }

  private async restart(inTransaction: number): Promise<void> {
    const { application, time } = this;
    // Registered before the synchronisation starts, so that it can strike within one of its
    // transactions. The restart at the end happens whether or not that transaction was ever
    // reached.
    time.inTransaction(inTransaction, () => void application.restart());
    await time.until(application.synchronise('forceSync'));
    await time.until(application.restart());
  }

  private async endAfterPush(inTransaction: number): Promise<void> {
    const { application, time } = this;
    let push: Promise<void> | undefined;
    time.inTransaction(inTransaction, () => {
      push = application.receivePush();
    });
    await time.until(application.synchronise('forceSync'));
    // If the synchronisation had fewer transactions than asked for, no push has come yet, and it
    // comes now.
    await time.until(push ?? application.receivePush());
    await time.pass(AFTER_PUSH_MS);
    this.endJavaScript();
  }

  /** Everything works again but for the spoilt site, then that too; each time every worker comes back once more. */
  async end(beginning: number) {
    const { application, backend, time } = this;
    // Entries that began before the story are none of its visits and would otherwise be reported
    // as invented.
    const entries = () => backend.controls.listEntries().filter(({ checkIn }) => checkIn >= beginning);
    phone.network.connect();
    // Faults go before the wait for background runs, because a run that is held by one might never
    // settle.
    this.repairEverything();
    await time.until(Promise.all(this.inBackground));
    const whileSpoilt: ReturnType<typeof entries> = [];
    const onPhone: Awaited<ReturnType<Life['deliverPapers']>> = [];
    for (const worker of WORKERS) {
      await time.until(application.signOut());
      // Attendance waits for none of them.
      const held = targetsOf(this.paper).map((target) => backend.controls.addFault({ target, fault: { do: 'hold' } }));
      await this.deliver(worker, isOfSpoiltSite);
      // Read while the papers are still held: a visit to another site that is missing here was
      // held back by something that should not concern it.
      whileSpoilt.push(...entries().filter(({ workerId }) => workerId === DEMONSTRATION.workers[worker]));
      // Lifts only the holds, by their ids. The spoilt site keeps failing until all workers have
      // had their turn.
      for (const id of held) backend.controls.liftFault({ id });
      onPhone.push(...(await this.deliverPapers(worker)));
    }
    // Without an id this lifts everything, the fault of the spoilt site included. Only now can its
    // visits arrive, and a second round is needed only if there were any.
    backend.controls.liftFault();
    if (this.progress.visits.some(({ site }) => site === SPOILT_SITE)) {
      for (const worker of WORKERS) {
        await time.until(application.signOut());
        await this.deliver(worker);
      }
    }
    const refusedPacks = await application.refusedPacks();
    return {
      whileSpoilt,
      onServer: entries(),
      onDesk: readDesk(backend, this.paper),
      onPhone,
      tracks: hasCore(this.kind) ? WORKERS.map((worker) => readTrack(backend, worker)) : [],
      refusedPacks,
      unsent: await application.unsent(),
      reviews: backend.controls.listReviews(),
    };
  }

  /** From now on the phone may be lost: the server has a copy of all that it holds, whatever of it was sent. */
  async copyEverything(): Promise<void> {
    phone.network.connect();
    this.repairEverything();
    // What the server refused a moment ago is asked again only after a while, and a lost session is noticed meanwhile.
    await this.time.pass(20 * MINUTE);
    if (!this.application.workerId()) await this.signIn(this.progress.worker);
    await this.time.until(this.application.copyEverything());
  }

  private async deliver(worker: Worker, isExcused = (_row: string) => false): Promise<void> {
    const { application, time } = this;
    // Gives up silently after 30 passes, about 15 hours. Whatever is left then appears among the
    // unsent rows that end returns. Rows of other workers do not keep it waiting.
    for (let passes = 0; passes < MOST_LAST_PASSES; passes += 1) {
      if (application.workerId() !== DEMONSTRATION.workers[worker]) await this.signIn(worker);
      await time.until(application.synchronise('forceSync'));
      const unsent = (await application.unsent()).map((row) => JSON.stringify(row));
      if (!unsent.some((row) => row.includes(DEMONSTRATION.workers[worker]) && !isExcused(row))) return;
      await time.pass(HOUR / 2);
    }
  }

  /** Answers what the phone shows of them in the end. */
  private async deliverPapers(worker: Worker) {
    const { application, time, progress } = this;
    if (!progress.papers.some((paper) => paper.worker === worker)) return [];
    for (let passes = 1; ; passes += 1) {
      if (application.workerId() !== DEMONSTRATION.workers[worker]) await this.signIn(worker);
      await this.openApplication();
      const papers = await time.until(application.papers());
      const isWaiting = papers.some(({ state }) => WAITING.test(state));
      // The last pass answers even if something still waits, so that the comparison can name the
      // paper and its state instead of the story hanging.
      if (passes === MOST_LAST_PASSES || !isWaiting) return papers.map((paper) => ({ worker, ...paper }));
      await time.pass(HOUR / 2);
    }
  }

  /** It synchronises every few minutes. */
  private async openApplication(): Promise<void> {
    // Passing through the background first makes the application see a return to the foreground,
    // even if it was active already.
    for (const state of ['background', 'active'] as const) phone.application.setState(state);
    await this.time.until(this.application.synchronise('sync'));
    await this.time.pass(MINUTE);
  }

  /** More often than anything is tried at most. */
  private async outlastServer(): Promise<void> {
    phone.network.connect();
    // Twenty rounds of a minute and half an hour are more than ten hours. The faults are lifted
    // only afterwards, so all these tries meet them.
    for (let tries = 0; tries < MOST_TRIES; tries += 1) {
      await this.openApplication();
      await this.time.pass(HOUR / 2);
    }
    this.endFaults();
  }

  /** The office acts on what it knows: it waits until the phone has told it everything. */
  private async letOfficeKnow(): Promise<void> {
    phone.network.connect();
    this.repairEverything();
    await this.deliver(this.progress.worker, isOfSpoiltSite);
  }

  private standOn(site: Site) {
    const project = this.backend.controls.listProjects().find(({ _id }) => _id === SITE_IDS[site])!;
    phone.position.place({ latitude: project.location.lat, longitude: project.location.lng });
    return project;
  }

  private async comeTo(site: Site): Promise<void> {
    const { application, progress, time } = this;
    // Before he stands there, since the phone may check him in as soon as it senses the site.
    if (isAutomatic(this.kind)) await this.planNextShift();
    const { _id, name } = this.standOn(site);
    await this.seeToIt(true, () => application.checkIn(_id, name));
    // The true moment lies somewhere between the start of the step and now. stepBegan outlives a
    // process, so the span also holds when an earlier one died during this step.
    progress.visits.push({ worker: progress.worker, site, came: [progress.stepBegan, time.now()], left: null });
  }

  private async handIn(): Promise<void> {
    const { application, backend, paper, progress, time } = this;
    // The same after a restart within this step, so a repeated attempt hands in the same paper and
    // not another one.
    const number = progress.steps;
    // The phone keeps no document to read without a connection.
    if (paper === 'signature') phone.network.connect();
    const isAtOffice = () => readDesk(backend, paper).some((one) => one.number === number);
    for (let tries = 1; tries <= MOST_TRIES; tries += 1) {
      if (!application.workerId()) await this.signIn(progress.worker);
      const handedIn = application.handIn(number, isAtOffice);
      // A failure is logged and becomes undefined, which counts as not handed in and leads to the
      // next try.
      if (await time.until(handedIn).catch((error) => console.log(error))) {
        progress.papers.push({ worker: progress.worker, number });
        return;
      }
      if (tries === MOST_TRIES / 2) this.repairEverything();
      // Told that the session has ended, the worker goes back to the first screen, which renews it or asks for a new one.
      await time.until(application.synchronise('sync'));
      await time.pass(MINUTE);
    }
    throw new Error(`The phone never takes the ${paper}`);
  }

  private async openForm(): Promise<void> {
    const { application, progress, time } = this;
    if (!application.workerId()) await this.signIn(progress.worker);
    await time.until(application.openForm()).catch((error) => console.log(error));
  }

  private endSubject(): void {
    const { backend, paper, progress } = this;
    // Read before the office ends the subject: only papers of this worker that had not arrived by
    // then may be refused. A mark once set stays. At least one paper must have been handed in
    // earlier in the story.
    const known = readDesk(backend, paper);
    const last = progress.papers.at(-1)!;
    for (const one of progress.papers) {
      one.mayBeRefused ||= one.worker === last.worker && !known.some(({ number }) => number === one.number);
    }
    endSubject(backend, paper, last);
  }

  private async comeByOffice(site: Site): Promise<void> {
    const { application, backend, progress, time } = this;
    await this.letOfficeKnow();
    const { worker } = progress;
    await this.signIn(worker);
    const entry = backend.controls.openEntry({ workerId: DEMONSTRATION.workers[worker], projectId: SITE_IDS[site] });
    // The office's entry gives the exact moment, so both ends of the span are equal.
    progress.visits.push({ worker, site, came: [entry.checkIn, entry.checkIn], left: null });
    await time.until(application.takeOver(entry));
    this.standOn(site);
  }

  /**
   * Whoever stands on the site when the next day's hours begin has come for them. So he goes home before, if he can, and
   * looks again there where his phone is slow to show the end.
   */
  private async forgetToGo(): Promise<void> {
    const { progress, time } = this;
    const visit = progress.visits.at(-1)!;
    const isLongestAt = visit.came[1] + LONGEST_SHIFT;
    // One hour before the next Romanian midnight. At 20:00, with the longest shift over before
    // 22:50, he waits until 22:50: later than the longest shift, ten minutes before 23:00 and
    // within the four hours allowed.
    const nextHoursAt = getRomaniaDayStart(addDaysToKey(toRomaniaDateKey(time.now()), 1)) - HOUR;
    const until = Math.min(time.now() + 4 * HOUR, Math.max(isLongestAt, nextHoursAt - 10 * MINUTE));
    // The moment may already have passed, for example at 22:55; then he does not wait.
    await time.pass(Math.max(0, until - time.now()));
    const isSeen = await this.look(false);
    phone.position.place(FAR_AWAY);
    if (!isSeen) {
      const wentAt = time.now();
      const isClockSet = progress.clockSetAt > visit.came[1];
      // Set back, the phone cuts the visit as much later.
      const latest = isClockSet ? wentAt + 10 * HOUR : wentAt;
      // With an untouched clock latest equals wentAt, and the loop does not run at all.
      while (time.now() < latest && !(await this.isShown(false))) await time.pass(10 * MINUTE);
      // The tap does nothing, because he has forgotten the visit: the phone has to end it by
      // itself.
      await this.seeToIt(false, async () => undefined);
      // Either outcome is then accepted: an entry cut without an end, or one that ended within
      // this span.
      if (isClockSet) visit.mayEnd = [wentAt, time.now()];
    }
    return time.pass(10 * MINUTE);
  }

  private async closeByOffice(): Promise<void> {
    const { controls } = this.backend;
    await this.letOfficeKnow();
    const visit = this.progress.visits.at(-1)!;
    const [entry] = controls.listEntries({ workerId: DEMONSTRATION.workers[visit.worker] });
    // The phone noticed his leaving after all, so there is nothing to correct; left stays null and
    // mayEnd describes the end.
    if (visit.mayEnd && entry?.operationalState === 'closed') return;
    if (entry?.operationalState !== 'interrupted') throw new Error('The office never hears of the forgotten visit');
    // An hour after the check-in, whatever really happened: 08:00 becomes 09:00. The visit takes
    // over the same moment, since the office's word now counts.
    const checkOut = entry.checkIn + HOUR;
    controls.correctEntry({ entryId: entry._id, checkOut });
    visit.left = [checkOut, checkOut];
  }

  private async go(isResolverFirst: boolean): Promise<void> {
    const { application, progress, time } = this;
    phone.position.place(FAR_AWAY);
    this.isResolverFirst = isResolverFirst;
    await this.seeToIt(false, application.checkOut);
    this.isResolverFirst = false;
    progress.visits.at(-1)!.left = [progress.stepBegan, time.now()];
    await time.pass(10 * MINUTE);
  }

  /** A shift at that site is about to end. The application is opened, and stays open for a few minutes. */
  private async openOnSchedule(site: Site, afterMinutes: number): Promise<void> {
    const { application, progress, time } = this;
    // Reckoned from the start of the step and not from now, so a step told again in a new process
    // names the same moment. For a step begun at 08:00 that is 08:02.
    const open = application.publishShifts(SITE_IDS[site], progress.stepBegan + 2 * MINUTE);
    await time.pass(afterMinutes * MINUTE);
    // Told again after the process died, it may find him checked out: no other shift was published for him since.
    if (await this.isShown(true)) await time.until(open());
    await time.pass(6 * MINUTE);
    await time.until(application.leaveSchedule());
  }

  /** The worker looks at the phone, and taps as long as it does not show what he did. */
  private async seeToIt(isIn: boolean, tap: () => Promise<unknown>): Promise<void> {
    const { kind, time } = this;
    for (let tries = 1; tries <= MOST_TRIES; tries += 1) {
      // Looks before tapping, so a step repeated after the process died does not tap for something
      // that is already shown. The pauses add up to 9 times 1 and 11 times 10 minutes, nearly two
      // hours.
      if (await this.look(isIn)) return;
      if (!isAutomatic(kind)) console.log(await time.until(tap()));
      if (await this.isShown(isIn)) return;
      if (tries === MOST_TRIES / 2) this.repairEverything();
      // What the ledger had no room for is offered to it again after an hour.
      await time.pass(tries < MOST_TRIES / 2 ? MINUTE : 10 * MINUTE);
    }
    throw new Error('The phone never shows what the worker did');
  }

  /** Where the phone decides by itself, the worker gives it a few minutes. */
  private async look(isIn: boolean): Promise<boolean> {
    if (isAutomatic(this.kind)) await this.time.pass(5 * MINUTE);
    return this.isShown(isIn);
  }

  private async isShown(isIn: boolean): Promise<boolean> {
    const { application, progress, time } = this;
    if (!application.workerId()) await this.signIn(progress.worker);
    if (this.isResolverFirst) await time.until(application.resolveSession());
    // The session is checked after the answer, because it may end during the question, and a
    // signed-out phone shows no visit either.
    const isSeen = async () =>
      (await time.until(application.isCheckedIn())) === isIn && application.workerId() !== null;
    // Being checked in is believed at first sight. Being checked out must be seen twice, a minute
    // apart; if the first look already denies it, the answer is false at once.
    if (isIn || !(await isSeen())) return isIn && isSeen();
    // Storage that fails for a moment shows no visit either.
    await time.pass(MINUTE);
    return isSeen();
  }

  private async signIn(worker: Worker): Promise<void> {
    const { application, backend, time } = this;
    const workerId = DEMONSTRATION.workers[worker];
    // Set before anything else, since publishHours reads the worker from here.
    this.progress.worker = worker;
    phone.network.connect();
    // If he is signed in already, no link is made and only his hours are published again. Each try
    // uses a new link.
    for (let tries = 1; application.workerId() !== workerId; tries += 1) {
      if (tries > MOST_TRIES) throw new Error(`${worker} cannot sign in`);
      await time.until(application.signIn(backend.controls.createSignInLink({ workerId })));
    }
    await this.publishHours();
  }

  /** Each visit is a duty of its own: whoever has ended the last one is not checked in again before the next. */
  private async planNextShift(): Promise<void> {
    const workerId = DEMONSTRATION.workers[this.progress.worker];
    this.backend.change((db) => {
      for (const { _id, _creationTime, ...assignment } of db.all('assignments', (one) => one.workerId === workerId)) {
        db.remove('assignments', _id);
        // Inserted without its old id, so it counts as a new assignment. The application learns of
        // it only through the publishHours that follows.
        db.insert('assignments', assignment);
      }
    });
    await this.publishHours();
  }

  private async publishHours(): Promise<void> {
    const { application, backend, progress, time } = this;
    const policy = backend.change((db) =>
      privacyPolicyFor(db, db.get('workers', DEMONSTRATION.workers[progress.worker])!, time.now()),
    );
    await time.until(application.watchSites(backend.controls.listProjects(), policy as AttendancePrivacyPolicy));
  }

  private repairEverything(): void {
    phone.storage.setFaults([]);
    this.endFaults();
  }

  private endFaults(): void {
    this.backend.controls.liftFault();
    // The line before has lifted this fault with all the others, but the site must stay spoilt
    // until the end of the story.
    spoilSite(this.backend);
    for (const member of this.brokenMembers) phone.attendanceCore.misbehave(member, null);
    this.brokenMembers.clear();
  }
}
