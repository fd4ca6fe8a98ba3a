import type { Clock } from '@/platform/clock/clock.types';
import type { NotificationTap } from '@/platform/notifications/notifications.types';
import type { PhoneLink } from '@/platform/simulated/phoneLink';
import type { SavedFiles } from '../../phone/savedFiles';
import type { Timers } from './timers';

/** What a start costs a phone whose engine is not at hand. */
export interface Effort {
  /** Modules of the bundle that were evaluated. */
  modules: number;
  nativeCalls: number;
}

/** What one application process has around it. Only text and functions pass between it and this computer's programs. */
export interface Outside {
  /** Ends with the process: nothing calls the application any more. */
  ending: AbortSignal;
  /** The phone's state at the start, encoded. */
  state: string;
  /** The configuration that the build has packed into the application. */
  configuration: string;
  send(message: string): void;
  /** Whom the phone's messages go to. */
  listen(receive: (message: string) => void): void;
  isPushTask(name: string): boolean;
  freeBytes(): number;
  savedFiles: SavedFiles;
  log(message: string, level: number): void;
  /** Something that the phone's engine has to do, however fast it is. */
  count(effort: keyof Effort): void;
  /** The application asked for something that nobody gives. */
  missing(what: string): void;
  /** An error that nobody caught. A fatal one ends the application. */
  failed(message: string, stack: string, isFatal: boolean): void;
}

/** What made Android start the process: it knows that before the application runs. */
export interface Launch {
  url: string | null;
  tap: NotificationTap | null;
}

export type Members = Record<string, unknown>;
export type Modules = Record<string, Members>;

/** What the native modules of one process share. */
export interface Process {
  outside: Outside;
  link: PhoneLink;
  launch: Launch;
  clock: Clock;
  timers: Timers;
  /** Calls the application: what is thrown there and not caught ends it. */
  enter<Args extends unknown[], Answer>(work: (...args: Args) => Answer): (...args: Args) => Answer | undefined;
  /** An event of React Native's one emitter. */
  emit(event: string, data?: unknown): void;
}

/** Members that libraries look for and a phone, too, may leave empty. */
export const empty = (names: string): Members => Object.fromEntries(names.split(/\s+/).map((name) => [name, null]));
export const nothing = () => undefined;
/** Operations whose answer nobody waits for, and which change nothing that a worker could tell. */
export const quiet = (names: string): Members => Object.fromEntries(names.split(/\s+/).map((name) => [name, nothing]));
