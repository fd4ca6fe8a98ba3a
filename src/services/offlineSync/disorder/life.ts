/*
 * Plays the steps of a story on a simulated phone, with a backend and the real application between
 * them. `startLife` sets up one process from the progress handed to it, `take` carries out a step,
 * and `end` repairs everything and collects what the server and the phone hold. Arrivals and
 * departures are written into the shared `progress.visits` as time windows, for comparison with
 * the server's entries. Time is held and moves on through `time`, so hours of a story need not be
 * waited for.
 */
import { join } from 'node:path';
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import type { HeldTime } from '@simulator/testing/heldTime';
import { phone } from '@simulator/testing/phone';
import { phoneFolder } from '@/platform/node/phoneFolder';
import type { Application } from './application';
import type { Progress } from './life.scenario';
import type { CoreMember, PhoneKind, Site, Step, Worker } from './story';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const FAR_AWAY = { latitude: 44.6, longitude: 26.3 };
const MOST_TRIES = 20;
const MOST_LAST_PASSES = 12;

export type End = Awaited<ReturnType<Life['end']>>;

/** Starts phone, server and application on what the process before has left of them. */
export async function startLife(kind: PhoneKind, time: HeldTime, progress: Progress): Promise<Life> {
  phone.attendanceCore.setInstalled(kind === 'automatic' || kind === 'commanded');
  for (const name of ['locationForeground', 'locationBackground', 'notifications'] as const) {
    phone.permissions.set(name, 'granted');
  }
  // Only before the first step. A later process must not move a worker who may be in the middle of
  // a visit.
  if (progress.steps === 0) phone.position.place(FAR_AWAY);
  if (progress.wasSwitchedOff) {
    await phone.device.restart();
    // Without the server's time the core does not look where the worker is.
    phone.network.connect();
  }

  const backend = await createBackend({ folder: join(phoneFolder(), 'backend'), clock: time });
  // Only in the first life: the backend's folder lies in the phone's folder, and inserting again
  // would double the assignments.
  if (progress.lives === 1) assignToEverySite(backend);
  // The application reads both when it is loaded.
  process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
  if (kind === 'withoutLedger') process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';
  // Loaded here and not at the top, where the import is type-only and brings in no code; otherwise
  // the variables above would be set too late.
  const { startApplication } = await import('./application');
  const application = await time.until(startApplication(kind));
  if (progress.wasSwitchedOff) await time.until(application.synchronise('sync'));
  return new Life(kind, time, backend, application, progress);
}

function assignToEverySite(backend: Backend): void {
  const { company: companyId, sites, workers } = DEMONSTRATION;
  const always = { weekdays: [0, 1, 2, 3, 4, 5, 6], startTime: '00:00', endTime: '23:59' };
  backend.change((db) => {
    for (const workerId of [workers.ion, workers.andrei]) {
      for (const projectId of Object.values(sites)) {
        db.insert('assignments', { companyId, workerId, projectId, ...always });
      }
    }
  });
}

class Life {
  /**
   * Holds every synchronisation that `take` starts, including those it waits for, so that `end`
   * can let them all finish before it looks at the results.
   */
  private readonly inBackground: Promise<void>[] = [];
  /**
   * Remembers which core members were made to fail, so that `endFaults` can mend exactly these.
   */
  private readonly brokenMembers = new Set<CoreMember>();

  constructor(
    private readonly kind: PhoneKind,
    private readonly time: HeldTime,
    private readonly backend: Backend,
    private readonly application: Application,
    private readonly progress: Progress,
  ) {}

  /**
   * Switching the phone off and on is not taken here: `startLife` restarts the device when
   * `progress.wasSwitchedOff` is set.
   */
  async take(step: Exclude<Step, { do: 'switchPhoneOffAndOn' }>): Promise<void> {
    const { application, time, progress } = this;
    const { controls } = this.backend;
    switch (step.do) {
      case 'come':
        await this.comeTo(step.to);
        return time.pass(10 * MINUTE);
      case 'go':
        phone.position.place(FAR_AWAY);
        await this.seeToIt(false, application.checkOut);
        // The departure lies somewhere between the start of the step and now, since several taps
        // may have been needed. It closes the latest visit, so a `come` must have gone before.
        progress.visits.at(-1)!.left = [progress.stepBegan, time.now()];
        return time.pass(10 * MINUTE);
      case 'forgetToGo':
        await time.pass(4 * HOUR);
        // The worker is still at the site and taps nothing, so the phone has to stop showing the
        // visit by itself. The visit's `left` stays null, which marks it as one without a
        // check-out.
        await this.seeToIt(false, async () => undefined);
        phone.position.place(FAR_AWAY);
        return time.pass(10 * MINUTE);
      case 'wait':
        return time.pass(step.minutes * MINUTE);
      case 'signOut':
        return time.until(application.signOut());
      case 'signIn':
        return this.signIn(step.worker);
      case 'synchronise': {
        const run = application.synchronise(step.on);
        this.inBackground.push(run);
        return step.inBackground ? undefined : time.until(run);
      }
      case 'restartEngine':
        return time.until(application.restartEngine());
      case 'network':
        return step.isThere ? phone.network.connect() : phone.network.disconnect();
      case 'breakConnection':
        return controls.disconnect();
      case 'endSession': {
        const workerId = application.workerId();
        // With nobody signed in there is no session to end, and the step does nothing.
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
        return phone.time.setWallError(step.wrongByMinutes * MINUTE);
      case 'breakCore':
        this.brokenMembers.add(step.member);
        phone.attendanceCore.misbehave(step.member, { fails: 'bridge_gone', afterItsWork: step.afterItsWork });
    }
  }

  /** Everything works again, and each worker comes back once more. */
  async end(beginning: number) {
    const { application, backend, time } = this;
    // Connection and faults come first: a synchronisation still running in the background might
    // otherwise not finish.
    phone.network.connect();
    this.repairEverything();
    await time.until(Promise.all(this.inBackground));
    for (const worker of ['ion', 'andrei'] as const) {
      await time.until(application.signOut());
      await this.signIn(worker);
      for (let passes = 0; passes < MOST_LAST_PASSES; passes += 1) {
        await time.until(application.synchronise('forceSync'));
        const unsent = await application.unsent();
        // Stops as soon as no unsent row mentions this worker's id. Otherwise up to twelve passes
        // run, half an hour apart, and what is left then appears in the result as unsent.
        if (!unsent.some((row) => JSON.stringify(row).includes(DEMONSTRATION.workers[worker]))) break;
        await time.pass(HOUR / 2);
      }
    }
    return {
      onServer: backend.controls.listEntries().filter(({ checkIn }) => checkIn >= beginning),
      unsent: await application.unsent(),
      reviews: backend.controls.listReviews(),
    };
  }

  private async comeTo(site: Site): Promise<void> {
    const { application, backend, progress, time } = this;
    const project = backend.controls.listProjects().find(({ _id }) => _id === DEMONSTRATION.sites[site])!;
    const { _id, name, location } = project;
    phone.position.place({ latitude: location.lat, longitude: location.lng });
    await this.seeToIt(true, () => application.checkIn(_id, name));
    // Recorded only once the phone shows the check-in. If `seeToIt` gives up and throws, no visit
    // is added.
    progress.visits.push({ worker: progress.worker, site, came: [progress.stepBegan, time.now()], left: null });
  }

  /** The worker looks at the phone, and taps as long as it does not show what he did. */
  private async seeToIt(isIn: boolean, tap: () => Promise<unknown>): Promise<void> {
    const { kind, time } = this;
    // Tries 1 to 9 are followed by one minute each and tries 10 to 20 by ten, so giving up takes
    // at least 9 + 110 = 119 minutes of held time.
    for (let tries = 1; tries <= MOST_TRIES; tries += 1) {
      // On an automatic phone nobody taps; the core gets five minutes before each look.
      if (kind === 'automatic') await time.pass(5 * MINUTE);
      // Looking before the tap avoids a second check-in or check-out when an earlier one has shown
      // up in the meantime.
      if (await this.isShown(isIn)) return;
      if (kind !== 'automatic') console.log(await time.until(tap()));
      if (await this.isShown(isIn)) return;
      // Halfway through, the faults are lifted, so the remaining tries show whether the phone
      // recovers once everything works.
      if (tries === MOST_TRIES / 2) this.repairEverything();
      // What the ledger had no room for is offered to it again after an hour.
      await time.pass(tries < MOST_TRIES / 2 ? MINUTE : 10 * MINUTE);
    }
    throw new Error('The phone never shows what the worker did');
  }

  private async isShown(isIn: boolean): Promise<boolean> {
    const { application, progress, time } = this;
    // A step may have ended the session; the same worker signs in again before looking.
    if (!application.workerId()) await this.signIn(progress.worker);
    const isSeen = async () =>
      (await time.until(application.isCheckedIn())) === isIn && application.workerId() !== null;
    // For a check-in one look decides. For "not checked in" a first look that fails ends it with
    // false, and one that succeeds has to be confirmed a minute later.
    if (isIn || !(await isSeen())) return isIn && isSeen();
    // Storage that fails for a moment shows no visit either.
    await time.pass(MINUTE);
    return isSeen();
  }

  private async signIn(worker: Worker): Promise<void> {
    const { application, backend, time } = this;
    const workerId = DEMONSTRATION.workers[worker];
    // Set before the attempt, because later visits are recorded under this worker and `isShown`
    // signs the same one in again.
    this.progress.worker = worker;
    // Signing in needs the server, so this ends an offline spell that the story may have begun.
    phone.network.connect();
    for (let tries = 1; application.workerId() !== workerId; tries += 1) {
      if (tries > MOST_TRIES) throw new Error(`${worker} cannot sign in`);
      // Each try uses a newly created link. If the worker is already signed in, the loop does not
      // run at all.
      await time.until(application.signIn(backend.controls.createSignInLink({ workerId })));
    }
    await time.until(application.watchSites(backend.controls.listProjects()));
  }

  private repairEverything(): void {
    phone.storage.setFaults([]);
    this.endFaults();
  }

  private endFaults(): void {
    this.backend.controls.liftFault();
    for (const member of this.brokenMembers) phone.attendanceCore.misbehave(member, null);
    this.brokenMembers.clear();
  }
}
