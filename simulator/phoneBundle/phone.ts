import { statfsSync } from 'node:fs';
import { join } from 'node:path';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import type { Ports } from '@/platform/ports.cases';
import { decode, encode } from '@/platform/simulated/wire';
import appJson from '../../app.json';
import { type Backend, createBackend, DEMONSTRATION } from '../backend';
import { createPhone } from '../phone';
import { deviceFacts } from '../phone/deviceFacts';
import { signInLink } from '../start';
import { until } from '../testing/until';
import { allowEverything, standOn } from '../testing/workersPhone';
import { readPhoneBundle } from './bundle';
import { type Engine, startEngine } from './engine';
import type { Effort } from './native/parts';

export { DEMONSTRATION };

/** The bundle believes in this address, which nobody can own. */
const BACKEND = 'https://backend.invalid';
/** A Tuesday morning, five minutes before Ion's shift: no test depends on the day on which it runs. */
const MORNING = Date.parse('2026-06-16T04:55Z');
const CORE_SETTLES_MS = 10_000;
export const MINUTE = 60_000;
const ERROR = 3;
const NO_EFFORT: Effort = { modules: 0, nativeCalls: 0 };
const configure: (given: { config: object }) => {
  extra: { publicEnvironment: object };
  mods: { android: { manifest(given: object): Promise<unknown> } };
} = require('../../app.config.js');

/** Of the build, whichever backend the process that plays the phone has been given. */
function configurationOfBuild(): string {
  const { extra, ...configured } = configure({ config: appJson.expo });
  const publicEnvironment = { ...extra.publicEnvironment, EXPO_PUBLIC_CONVEX_URL: BACKEND };
  return JSON.stringify({ ...configured, extra: { ...extra, publicEnvironment } });
}

/** The changes of a phone's settings that the build's activity takes up by itself. */
async function changesTakenUp(): Promise<string[]> {
  const activity = { $: { 'android:name': '.MainActivity', 'android:configChanges': 'orientation' } };
  const manifest = { application: [{ $: {}, activity: [activity] }], queries: [{ intent: [] }] };
  await configure({ config: appJson.expo }).mods.android.manifest({ modRequest: {}, modResults: { manifest } });
  return activity.$['android:configChanges'].split('|');
}

export interface BundleOptions {
  /** False loads the application's modules without starting it. */
  startsApplication?: boolean;
}

/**
 * The application's own Android bundle on a simulated phone of its own, with the development backend behind it:
 *
 *     const phone = await PhoneWithBundle.switchOn();
 *     phone.allowEverything();
 *     await phone.signIn(DEMONSTRATION.workers.ion);
 *     await phone.consent();
 *     await phone.until(() => phone.screen.touch('tab-pontaj'));
 */
export class PhoneWithBundle {
  readonly bundle = readPhoneBundle();
  /** Crashes, errors that nobody caught, and what the bundle asked for and nobody gave. No test may leave any. */
  readonly faults = new Set<string>();
  /** Of the latest start until now, and until the bundle had registered its screens. */
  readonly effort: Record<'total' | 'untilRegistered', Effort> = { total: NO_EFFORT, untilRegistered: NO_EFFORT };
  private engine: Engine | null = null;
  private hasCrashed = false;

  private constructor(
    private readonly phone: ReturnType<typeof createPhone>,
    readonly backend: Backend,
    private readonly startsApplication: boolean,
  ) {}

  static async switchOn({ startsApplication = true }: BundleOptions = {}): Promise<PhoneWithBundle> {
    const folder = newTemporaryPhoneFolder();
    const phone = createPhone({
      folder: join(folder, 'phone'),
      startsAt: MORNING,
      startApplication: () => installed.run(false),
    });
    const backend = await createBackend({
      folder: join(folder, 'backend'),
      clock: phone.control.time,
      publicAddress: BACKEND,
      deliverPush: (message) => void phone.control.notifications.push(message),
    });
    phone.onTimeMoved(backend.timeMoved);
    phone.control.device.set({
      environment: { ...deviceFacts().environment, EXPO_PUBLIC_CONVEX_URL: backend.address },
    });
    phone.switchOn();
    const installed: PhoneWithBundle = new PhoneWithBundle(phone, backend, startsApplication);
    return installed;
  }

  async switchOff(): Promise<void> {
    await this.phone.switchOff();
    await this.backend.close();
  }

  /** What the worker, the surroundings or Android do. */
  get control() {
    return this.phone.control;
  }

  get screen(): Engine['screen'] {
    return this.running.screen;
  }

  private get running(): Engine {
    if (!this.engine) throw new Error(`The application is not running. ${[...this.faults].join('\n')}`);
    return this.engine;
  }

  evaluate(code: string) {
    return this.running.evaluate(code);
  }

  /** What a module of the bundle exports, by its path. */
  require<Exports>(source: string): Exports {
    return this.evaluate(`__r(${this.bundle.numberOf(source)})`);
  }

  readonly ports = new Proxy({} as Ports, {
    get: (_, name: keyof Ports) => this.require<Ports>(`/src/platform/${name}/${name}.native.ts`)[name],
  });

  /** Runs one of our own modules beside the application. */
  load<Exports>(source: string, more: object): Promise<Exports> {
    return this.running.load(source, more);
  }

  allowEverything(): void {
    allowEverything(this.control, this.backend);
  }

  /** The worker taps the application's icon. */
  async open(): Promise<void> {
    await this.phone.endRunningApplication();
    await this.run(true);
  }

  /** The worker chooses larger letters in the phone's settings. */
  async enlargeLetters(): Promise<void> {
    if (!(await changesTakenUp()).includes('fontScale')) this.control.application.remakeActivity();
  }

  /** Opens a link of the application's own, and with it the application where that is closed. */
  async openLink(url: string): Promise<void> {
    const isOpen = this.control.application.hasScreen();
    if (!isOpen) await this.phone.endRunningApplication();
    this.control.application.openLink(url);
    if (!isOpen) await this.run(true);
  }

  signIn(workerId: string): Promise<void> {
    return this.openLink(signInLink(this.backend.controls.createSignInLink({ workerId })));
  }

  async consent(): Promise<void> {
    // Nobody reads that page sooner than his phone reads the network, and then asks once more what he has agreed to.
    await this.ports.network.fetch();
    await this.until(() => this.screen.touch('consent-read-checkbox'));
    await this.until(() => this.screen.touch('consent-accept-btn'));
  }

  /** Until the native core knows the worker and his hours. */
  async untilCoreIsReady(): Promise<void> {
    await this.control.time.advance(CORE_SETTLES_MS);
    await this.until(async () => {
      expect(await this.control.attendanceCore.projection()).toMatchObject({ blockingReasonCode: null });
    });
  }

  standOn(siteId: string): void {
    standOn(this.control, this.backend, siteId);
  }

  /** Waits until the check no longer throws, and no longer than the application lives. */
  async until(check: () => unknown): Promise<void> {
    await until(() => this.hasCrashed || check());
    if (this.hasCrashed) throw new Error([...this.faults].join('\n'));
  }

  private async run(hasScreen: boolean): Promise<void> {
    this.hasCrashed = false;
    const ending = new AbortController();
    let receive: (message: string) => void = () => undefined;
    let own: Engine | null = null;
    const end = () => {
      ending.abort();
      if (this.engine === own) this.engine = null;
    };
    const session = this.phone.attach({
      hasScreen,
      isElsewhere: true,
      send: (message) => receive(encode(message)),
      end,
      endJavaScript: () => {
        end();
        // Only a restart ends it under a screen, and then begins anew.
        if (hasScreen) void this.run(true);
      },
    });
    const ended = new Promise<null>((done) => ending.signal.addEventListener('abort', () => done(null)));
    const effort = { ...NO_EFFORT };
    this.effort.total = effort;
    const fail = (fault: string) => this.faults.add(this.bundle.inSources(fault));
    const starting = startEngine({
      ending: ending.signal,
      state: encode(session.state),
      configuration: configurationOfBuild(),
      send: (message) => session.receive(decode(message)),
      listen(listener) {
        receive = listener;
      },
      isPushTask: this.control.application.isPushTask,
      freeBytes: () => {
        const { bavail, bsize } = statfsSync('.');
        return this.control.storage.freeBytes() ?? bavail * bsize;
      },
      savedFiles: this.phone.savedFiles,
      count(what) {
        effort[what] += 1;
      },
      log: (message, level) => void (level >= ERROR && fail(message)),
      missing: (what) => fail(`Nobody gives ${what}`),
      failed: (message, stack, isFatal) => {
        fail(stack.includes(message) ? stack : `${message}\n${stack}`);
        if (!isFatal) return;
        this.hasCrashed = true;
        end();
        session.closed();
      },
    });
    own = await Promise.race([starting, ended]);
    if (!own || ending.signal.aborted) return;
    this.engine = own;
    own.evaluate(this.startsApplication ? this.bundle.code : this.bundle.library);
    this.effort.untilRegistered = { ...effort };
    own.start(hasScreen && this.startsApplication);
  }
}
