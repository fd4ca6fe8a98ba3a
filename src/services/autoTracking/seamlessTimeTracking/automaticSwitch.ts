import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { createChain } from '@/utils/async';

const STOP_PENDING_KEY = '@seamless_tracking_stop_pending';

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

  /** True once the core has taken over. */
  turnOn(): Promise<boolean> {
    return this.inTurn(async () => {
      this.isOn = isAttendanceCoreNativeAvailable() && (await tellCore(() => attendanceCoreModule.enableAuto()));
      if (this.isOn) await keyValue.removeItem(STOP_PENDING_KEY).catch(() => undefined);
      return this.isOn;
    });
  }

  turnOff(): Promise<void> {
    return this.inTurn(async () => {
      await keyValue.setItem(STOP_PENDING_KEY, '1').catch(() => undefined);
      await this.stopCore();
    });
  }

  /** To be called at every occasion on which the core may be reached again. */
  finishTurningOff(): Promise<void> {
    return this.inTurn(async () => {
      const isPending = await keyValue.getItem(STOP_PENDING_KEY).catch(() => null);
      if (isPending) await this.stopCore();
    });
  }

  /** Ends the attendance of anybody but this worker: he has the phone now. */
  reserveFor(worker: { companyId: string; workerId: string }): Promise<void> {
    return this.inTurn(async () => {
      const health = await attendanceCoreModule.getHealthSnapshot().catch(() => null);
      const served = health?.captureScope;
      const isServed = served?.companyId === worker.companyId && served.workerId === worker.workerId;
      if (served && !isServed) await this.stopCore();
    });
  }

  private async stopCore(): Promise<void> {
    this.isOn = false;
    const isStopped = await tellCore(() => attendanceCoreModule.disableAuto());
    if (isStopped) await keyValue.removeItem(STOP_PENDING_KEY).catch(() => undefined);
  }
}
