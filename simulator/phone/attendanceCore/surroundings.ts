import type { Position } from '@/platform/location/location.types';

/** What the native core uses of the phone around it. */
export interface Surroundings {
  /** Where the core keeps its state. It outlives the application, and the core itself. */
  folder: string;
  clock: {
    /** The phone's own clock, which may be wrong. */
    wallClock(): number;
    /** Milliseconds since the phone was switched on. */
    elapsedRealtime(): number;
    setTimeout(run: () => void, delayMs: number): object;
    clearTimeout(handle: object | null | undefined): void;
  };
  /** How often the phone was switched on. */
  bootCount(): number;
  /** Android's API level. */
  apiLevel(): number;
  /** The free room of the phone's storage. */
  availableBytes?(): number;
  permissions(): PermissionsOfCore;
  battery?(): { optimized: boolean; backgroundRestricted: boolean; pausesUnusedApp: boolean };
  exactAlarms?(): boolean;
  /** A core that is not told has no network. */
  isOnline?(): boolean;
  /** The worker looks at the application. */
  isInFront?(): boolean;
  /** Opens a page of the phone's settings in the application's place. */
  openSettings?(action: string): void;
  /** Where the phone is, at the moment at which the core looks; null where it cannot tell. */
  measure?(): Position | null;
  /**
   * Runs a background task of the application, starting the application for it when it is closed.
   * A failure means that the run did not take place.
   */
  wake(taskName: string, data: Record<string, unknown>): Promise<unknown>;
}

export interface PermissionsOfCore {
  foreground: boolean;
  background: boolean;
  precise: boolean;
  locationServices: boolean;
}
