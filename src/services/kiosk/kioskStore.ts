import { isRecord, recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { resumeAttempts } from './pins';
import { StoredValue, storedTable } from './storedValue';
import type { KioskActivityEntry, KioskConfig, KioskSession, KioskWorkerPin } from './types';

const LONGEST_LOG = 500;
const LONGEST_LOG_WHEN_FULL = 200;

/** What the kiosk keeps over a restart. */
export class KioskStore {
  readonly config = new StoredValue('@kiosk_config', (stored) =>
    isRecord(stored) ? (stored as unknown as KioskConfig) : null,
  );
  /** Where the process died before a hash was there, the next roster brings the PIN again. */
  readonly pins = storedTable<KioskWorkerPin>('@kiosk_worker_pins', (record) => (record.pin ? record : record.earlier));
  readonly sessions = storedTable<KioskSession>('@kiosk_active_sessions');
  readonly attempts = storedTable('@kiosk_pin_lockouts', resumeAttempts);
  readonly log = new StoredValue(
    '@kiosk_activity_log',
    (stored) => recordsOf(stored) as unknown as KioskActivityEntry[],
  );

  private readonly tables = [this.pins, this.sessions, this.log];

  /** Rejects when a key cannot be read; the next call reads what is still missing. */
  async load(): Promise<void> {
    await Promise.all([this.config, this.attempts, ...this.tables].map((stored) => stored.load()));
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
