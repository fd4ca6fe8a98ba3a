import { isRecord, recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { isForgiven, resumed } from './pins';
import { StoredValue, storedTable } from './storedValue';
import type { KioskActivityEntry, KioskConfig, KioskPinAttempts, KioskSession, KioskWorkerPin } from './types';

const LONGEST_LOG = 500;
const LONGEST_LOG_WHEN_FULL = 200;

/** What the kiosk keeps over a restart. */
export class KioskStore {
  readonly config = new StoredValue('@kiosk_config', (stored) =>
    isRecord(stored) ? (stored as unknown as KioskConfig) : null,
  );
  readonly pins = storedTable<KioskWorkerPin>('@kiosk_worker_pins');
  readonly sessions = storedTable<KioskSession>('@kiosk_active_sessions');
  readonly attempts = storedTable<KioskPinAttempts>('@kiosk_pin_lockouts');
  readonly log = new StoredValue(
    '@kiosk_activity_log',
    (stored) => recordsOf(stored) as unknown as KioskActivityEntry[],
  );

  private readonly tables = [this.pins, this.sessions, this.log];

  /** Rejects when a key cannot be read; the next call reads what is still missing. */
  async load(): Promise<void> {
    await Promise.all([this.config, this.attempts, ...this.tables].map((stored) => stored.load()));
    // Their hashes were still to come when the process died: the next roster brings them again.
    for (const [workerId, { earlier }] of [...this.pins.value].filter(([, { pin }]) => !pin)) {
      if (earlier) this.pins.value.set(workerId, earlier);
      else this.pins.value.delete(workerId);
    }
    for (const [key, stored] of this.attempts.value) {
      const attempts = resumed(stored);
      if (isForgiven(attempts)) this.attempts.value.delete(key);
      else this.attempts.value.set(key, attempts);
    }
    if (this.attempts.value.size > 0) await this.attempts.save();
  }

  /** The tries stay counted: whoever guesses could make the phone another firm's kiosk in between. */
  async emptyTables(): Promise<void> {
    for (const table of this.tables) await table.clear();
  }

  /** Answers whether the first or a second try stored them. */
  async saveSessions(): Promise<boolean> {
    return (await this.sessions.save()) || this.sessions.save();
  }

  async logActivity(
    entry: Omit<KioskActivityEntry, 'timestamp' | 'clockOffsetMs'> & { timestamp?: number },
  ): Promise<void> {
    const { log } = this;
    const clockOffsetMs = serverTimeOffsetService.likelyOffsetMs() ?? undefined;
    log.value = [...log.value, { timestamp: phoneTime.now(), clockOffsetMs, ...entry }].slice(-LONGEST_LOG);
    if (await log.save()) return;
    log.value = log.value.slice(-LONGEST_LOG_WHEN_FULL);
    await log.save();
  }
}
