import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { toastService } from '@/services/feedback/toastService';
import { phoneTime } from '@/utils/time';
import { sendNotice } from './notices';

const MEASUREMENT_LIFE_MS = 600_000;
const WARN_ABOVE_MS = 60_000;
const BLOCK_ABOVE_MS = 300_000;

const BLOCKED = 'Pontaj blocat: oră incorectă';
const describe = (amount: string) => `Ora dispozitivului diferă de ora serverului cu aproximativ ${amount}.`;

interface ServerTimeReading {
  lastServerTimestampMs: number;
  lastServerDateReceivedAtMs: number;
  /** The phone's running time, which nobody can set; null where the phone offers none. */
  elapsedAtReceiptMs: number | null;
}

/** Refuses check-ins while the phone's clock is known to be wrong, and warns of smaller differences. */
export class ClockDriftGuard {
  private reading: ServerTimeReading | null = null;

  /** To be called at the moment at which the server told its time. */
  noteServerTime(lastServerTimestampMs: number): void {
    this.reading = {
      lastServerTimestampMs,
      lastServerDateReceivedAtMs: phoneTime.now(),
      elapsedAtReceiptMs: attendanceCoreModule.getElapsedRealtimeMs(),
    };
  }

  async allowsCheckIn(): Promise<boolean> {
    if (!this.reading) return true;
    const { lastServerTimestampMs, lastServerDateReceivedAtMs, elapsedAtReceiptMs } = this.reading;
    const elapsedMs = attendanceCoreModule.getElapsedRealtimeMs();
    const isSteady = elapsedMs !== null && elapsedAtReceiptMs !== null;
    // By the phone's own clock no less than nothing can have passed: a clock that went back is wrong by as much.
    const ageMs = isSteady ? elapsedMs - elapsedAtReceiptMs : Math.max(0, phoneTime.now() - lastServerDateReceivedAtMs);
    const differenceMs = Math.abs(phoneTime.now() - (lastServerTimestampMs + ageMs));

    const isFresh = ageMs <= MEASUREMENT_LIFE_MS;
    if (isFresh && differenceMs > BLOCK_ABOVE_MS) {
      const description = describe(`${Math.round(differenceMs / 60_000)} minute`);
      toastService.show({ type: 'error', message: BLOCKED, description, duration: 9000 });
      await sendNotice({ title: BLOCKED, body: description, data: { type: 'clock_drift_block' } });
      return false;
    }
    // An older measurement no longer refuses anybody, but with a steady clock it still tells the difference.
    if ((isFresh || isSteady) && differenceMs > WARN_ABOVE_MS) {
      toastService.show({
        type: 'warning',
        message: 'Verifică ora telefonului',
        description: describe(`${Math.round(differenceMs / 1000)} secunde`),
        duration: 5000,
      });
    }
    return true;
  }
}
