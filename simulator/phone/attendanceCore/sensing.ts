import type {
  DutyContinuationConfirmation,
  PrivacySensingPermission,
} from '@/platform/attendanceCore/attendanceCore.types';
import type { Attendance } from './attendance';
import type { HeldConfiguration } from './configuration';
import type { Collection, Journal } from './journal';
import {
  areHoursOver,
  dutiesToBegin,
  type SensingQuestion,
  type SensingWindow,
  sensingPermission,
  sensingWindows,
  windowsToSenseIn,
} from './sensingPermission';
import type { Surroundings } from './surroundings';
import type { TrustedTime } from './trustedTime';

export interface KeptConfirmation extends DutyContinuationConfirmation {
  /** Set once the server has granted the continuation. */
  receiptId?: string;
}

/** Whether the core may look where the worker is, and what it tells the application about it. */
export class Sensing {
  readonly confirmations: Collection<KeptConfirmation>;
  private readonly listeners = new Set<(permission: PrivacySensingPermission) => void>();
  private lastTold = '';

  constructor(
    journal: Journal,
    private readonly surroundings: Surroundings,
    private readonly configuration: HeldConfiguration,
    private readonly time: TrustedTime,
    private readonly attendance: Attendance,
  ) {
    this.confirmations = journal.collection('continuations');
  }

  question(): SensingQuestion {
    const { config } = this.configuration.value;
    return {
      owner: this.configuration.owner,
      policy: config.privacyPolicy ?? null,
      dutyStop: config.privacyDutyStop,
      confirmations: this.confirmations.all(),
      now: this.time.now(),
    };
  }

  windows(): SensingWindow[] {
    return sensingWindows(this.question());
  }

  /** Nothing is looked at without consent, outside the authorised hours, or while no time can be trusted. */
  isPermitted(): boolean {
    const { foreground, locationServices } = this.surroundings.permissions();
    return (
      foreground && locationServices && this.configuration.hasConsent && windowsToSenseIn(this.question()).length > 0
    );
  }

  /** The hours in which the core may look now. */
  openHours(): { duties: SensingWindow[]; since: number } {
    const question = this.question();
    const duties = dutiesToBegin(question);
    let since = question.now ?? Number.POSITIVE_INFINITY;
    const earlier = () =>
      sensingWindows(question).find(({ startTsUtc, endTsUtc }) => startTsUtc < since && endTsUtc >= since);
    for (let window = earlier(); window; window = earlier()) since = window.startTsUtc;
    return { duties, since };
  }

  /** Whoever leaves the site after his shift has gone home. */
  isShiftOver(): boolean {
    const question = this.question();
    const over = (question.policy?.continuationRules ?? []).filter(
      ({ earliestConfirmationTsUtc }) => earliestConfirmationTsUtc <= (question.now ?? 0),
    );
    // Hours that he has confirmed beyond its end belong to the same duty.
    return windowsToSenseIn(question).every((window) => over.some(({ dutyId }) => dutyId === window.dutyId));
  }

  /** Whoever has only switched the location off at lunch is still awaited. */
  areHoursOver(): boolean {
    return areHoursOver(this.question());
  }

  permission(): PrivacySensingPermission | null {
    const { workerContextEpoch } = this.configuration.value;
    return sensingPermission(this.question(), this.attendance.openSession(this.configuration.owner), {
      elapsedMs: this.time.elapsed(),
      workerContextEpoch,
    });
  }

  addListener(listener: (permission: PrivacySensingPermission) => void): { remove(): void } {
    this.listeners.add(listener);
    return { remove: () => this.listeners.delete(listener) };
  }

  /** Tells the application when the permission means something else than before. */
  tellChange(): void {
    const permission = this.permission();
    if (!permission) return;
    const meaning = JSON.stringify({ ...permission, evaluatedAt: null, evaluatedElapsedMs: null });
    if (meaning === this.lastTold) return;
    this.lastTold = meaning;
    for (const listener of [...this.listeners]) listener(permission);
  }
}
