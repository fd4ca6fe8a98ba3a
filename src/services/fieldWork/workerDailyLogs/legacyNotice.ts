import { keyValue } from '#platform/keyValue';
import { singleFlight } from '@/utils/async';

/** Whether journal entries of an older version of the application still lie on the phone. */
export interface LegacyJournalRecoveryNotice {
  kind: 'checking' | 'none' | 'held' | 'unreadable';
}

const LEGACY_KEY = '@offline_daily_logs';
/** A longer text would hold up the screen. */
const MAX_LENGTH = 262_144;

/** Never rejects. */
export const readLegacyJournalRecoveryNotice = singleFlight<LegacyJournalRecoveryNotice>(async () => {
  try {
    const text = await keyValue.getItem(LEGACY_KEY);
    if (text === null) return { kind: 'none' };
    const rows: unknown = text.length > MAX_LENGTH ? null : JSON.parse(text);
    if (!Array.isArray(rows)) return { kind: 'unreadable' };
    return { kind: rows.length > 0 ? 'held' : 'none' };
  } catch {
    return { kind: 'unreadable' };
  }
});
