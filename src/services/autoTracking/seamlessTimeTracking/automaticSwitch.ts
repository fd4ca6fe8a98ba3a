import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { mapNativeProjectionToActiveSession } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { isKioskOpen } from '@/store/openKiosk';
import type { SignIn } from '@/store/signedIn';
import { createChain } from '@/utils/async';

const STOP_PENDING_KEY = '@seamless_tracking_stop_pending';
const AT_ONCE = '1';
const AFTER_VISIT = 'after_visit';

/** A core that does not answer may have one. */
async function hasOpenVisit(): Promise<boolean> {
  const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
  return !projection || mapNativeProjectionToActiveSession(projection) !== null;
}

function tellCore(command: () => Promise<unknown>): Promise<boolean> {
  return command().then(
    () => true,
    () => false,
  );
}

/**
 * Switches the native core's own check-ins and check-outs on and off, one wish after the other, so that the last one
 * holds. Whoever wants to be left alone must be, also when the core could not be reached just then: the wish is kept on
 * the phone until the core has heard of it. Nothing here rejects.
 */
export class AutomaticSwitch {
  isOn = false;
  private readonly inTurn = createChain();

  /** True once the core has taken over. At a kiosk it has nobody to watch: its manager is not where the phone is. */
  turnOn(): Promise<boolean> {
    return this.inTurn(async () => {
      if (await isKioskOpen()) return true;
      this.isOn = isAttendanceCoreNativeAvailable() && (await tellCore(() => attendanceCoreModule.enableAuto()));
      if (this.isOn) await keyValue.removeItem(STOP_PENDING_KEY).catch(() => undefined);
      return this.isOn;
    });
  }

  /** Whoever leaves the phone in the middle of a visit has to be seen to leave the site, too. */
  turnOff({ afterVisit = false } = {}): Promise<void> {
    return this.inTurn(async () => {
      const wish = afterVisit ? AFTER_VISIT : AT_ONCE;
      await this.fulfil(
        await keyValue.update(STOP_PENDING_KEY, (pending) => (afterVisit && pending) || wish).catch(() => wish),
      );
    });
  }

  /** Whether the core goes on until then. */
  async endsAfterVisit(): Promise<boolean> {
    return (await keyValue.getItem(STOP_PENDING_KEY).catch(() => null)) === AFTER_VISIT;
  }

  /** To be called at every occasion on which the core may be reached again. */
  finishTurningOff(): Promise<void> {
    return this.inTurn(async () => {
      await this.fulfil(await keyValue.getItem(STOP_PENDING_KEY).catch(() => null));
    });
  }

  /** Ends the attendance of anybody but this worker: he has the phone now. */
  reserveFor(worker: SignIn): Promise<void> {
    return this.inTurn(async () => {
      const health = await attendanceCoreModule.getHealthSnapshot().catch(() => null);
      // A silent core does not say that anybody has come back.
      if (!health) return;
      const served = health.captureScope;
      const isServed = served?.companyId === worker.companyId && served.workerId === worker.workerId;
      if (served && !isServed) await this.stopCore();
      // He is back before his visit was over; a process that only begins finds the same sign-in.
      else if (served?.sessionGeneration !== worker.sessionGeneration)
        await keyValue.update(STOP_PENDING_KEY, (wish) => (wish === AFTER_VISIT ? null : wish)).catch(() => null);
    });
  }

  private async fulfil(wish: string | null): Promise<void> {
    if (wish && !(wish === AFTER_VISIT && (await hasOpenVisit()))) await this.stopCore();
  }

  private async stopCore(): Promise<void> {
    this.isOn = false;
    const isStopped = await tellCore(() => attendanceCoreModule.disableAuto());
    if (isStopped) await keyValue.removeItem(STOP_PENDING_KEY).catch(() => undefined);
  }
}
