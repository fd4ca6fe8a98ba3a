import { getAttendancePrivacyNow, subscribeAttendanceSensingPrivacy } from '@/services/attendanceCore/sensingPrivacy';
import { type TimerHandle, timers } from '@/utils/time';

/** Looks at once, at every change of the privacy rules, and when the permitted time runs out. */
export class PrivacyWatch {
  private timer: TimerHandle | null = null;
  private unsubscribe: (() => void) | null = null;

  /** The look answers until when sensing is permitted, or null. It may stop the watch. */
  start(look: () => number | null): void {
    this.stop();
    const refresh = () => {
      if (this.unsubscribe !== unsubscribe) return;
      timers.clearTimeout(this.timer);
      const cutoffAt = look();
      if (cutoffAt !== null) this.timer = timers.setTimeout(refresh, Math.max(0, cutoffAt - getAttendancePrivacyNow()));
    };
    const unsubscribe = subscribeAttendanceSensingPrivacy(refresh);
    this.unsubscribe = unsubscribe;
    refresh();
  }

  stop(): void {
    timers.clearTimeout(this.timer);
    this.unsubscribe?.();
    this.unsubscribe = null;
  }
}
