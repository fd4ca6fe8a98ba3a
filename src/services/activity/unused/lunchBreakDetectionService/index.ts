/*
 * Wraps the break detection with configuration and the phone's clock, and keeps both the latest
 * suggestion and the breaks under way in memory. Confirmed breaks are also written to the
 * key-value store, one list for each worker and day. A break is recorded first and ended later
 * through the active entry, which supplies the id and the start time needed to find the stored
 * record again. Storage and notification failures are absorbed, so callers are not told of them.
 */
import { keyValue } from '#platform/keyValue';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { errorText } from '@/utils/errorText';
import { getNotifications } from '@/utils/notifications';
import { getRomaniaDateString } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { type BreakSample, estimateSpeed, isOnBreak, type LunchBreakSuggestion, suggestBreak } from './detection';

export type { LunchBreakSuggestion };

export interface LunchBreakRecord {
  id: string;
  workerId: string;
  projectId: string;
  startTime: Date;
  autoDetected: boolean;
  workersOnBreak?: string[];
  endTime?: Date;
}

/**
 * The day must have the form that getRomaniaDateString produces, since records are written under
 * that; getBreakRecords uses the caller's date unchanged.
 */
const keyOf = (workerId: string, dayKey: string) => `@lunch_breaks_${workerId}_${dayKey}`;

/**
 * JSON turns dates into strings, so both times are rebuilt as Date objects. A break still running
 * has no endTime key at all. Missing text gives an empty list, while malformed text throws and is
 * left to the callers to catch.
 */
function parseRecords(text: string | null): LunchBreakRecord[] {
  const stored: LunchBreakRecord[] = text ? JSON.parse(text) : [];
  return stored.map(({ endTime, ...record }) => ({
    ...record,
    startTime: new Date(record.startTime),
    ...(endTime && { endTime: new Date(endTime) }),
  }));
}

/** Under the day on which the break began. */
async function changeRecords(
  { workerId, startTime }: LunchBreakRecord,
  edit: (records: LunchBreakRecord[]) => LunchBreakRecord[],
) {
  // The day comes from the start time, so a break that begins at 23:50 and ends at 00:20 is still
  // found in the list where it was recorded.
  await keyValue.update(keyOf(workerId, getRomaniaDateString(startTime)), (text) =>
    JSON.stringify(edit(parseRecords(text))),
  );
}

/** Notices workers who stand still for a while, and keeps the breaks that they confirm. No hours depend on it. */
export class LunchBreakDetectionService {
  readonly estimateSpeed = estimateSpeed;
  private suggestion: LunchBreakSuggestion | null = null;
  /**
   * At most one break for each worker. It is not filled from storage, so a new instance knows of
   * no break under way.
   */
  private readonly activeBreaks = new Map<string, LunchBreakRecord>();

  detectLunchBreak(samplesByWorker: ReadonlyMap<string, readonly BreakSample[]>): LunchBreakSuggestion | null {
    // A search that finds nothing also replaces the former suggestion, with null. The check for a
    // single worker leaves the suggestion as it was.
    this.suggestion = suggestBreak(samplesByWorker, mobileConfigService.getLunchBreakConfig(), phoneTime.now());
    return this.suggestion;
  }

  detectSingleWorkerBreak(samples: readonly BreakSample[]): boolean {
    return isOnBreak(samples, mobileConfigService.getLunchBreakConfig(), phoneTime.now());
  }

  async suggestLunchBreak(workerId: string, suggestion: LunchBreakSuggestion): Promise<void> {
    // Set before the notification goes out, so the suggestion can be read even where notifications
    // are absent or posting fails.
    this.suggestion = suggestion;
    const content = {
      title: '🍽\uFE0F Pauză de masă detectată',
      body: `${suggestion.workersOnBreak.length} colegi sunt în pauză (${suggestion.durationMinutes} min). Marchează pauza?`,
      sound: true,
      data: { type: 'lunch_break_suggestion', workerId },
    };
    await getNotifications()
      ?.post({ content, trigger: { type: 'now' } })
      .catch(() => undefined);
  }

  async recordLunchBreak(
    workerId: string,
    projectId: string,
    startTime: Date,
    autoDetected: boolean,
    workersOnBreak?: string[],
  ): Promise<void> {
    // The id joins worker and start time in milliseconds, and endLunchBreak uses it to pick the
    // record out of the day's list.
    const record = {
      id: `${workerId}_${startTime.getTime()}`,
      workerId,
      projectId,
      startTime,
      autoDetected,
      workersOnBreak,
    };
    // Marked active before the write, so the worker counts as on break even if storing fails. A
    // second call for the same worker replaces the active entry but leaves the earlier stored
    // record in place.
    this.activeBreaks.set(workerId, record);
    await changeRecords(record, (records) => [...records, record]).catch((error) =>
      errorReportingService.addBreadcrumb('lunchBreak', 'Error recording break', { error: errorText(error) }),
    );
  }

  async endLunchBreak(workerId: string): Promise<void> {
    const active = this.activeBreaks.get(workerId);
    if (!active) return;
    // Removed before the first await, so a second call made meanwhile finds nothing to end and
    // cannot overwrite the end time.
    this.activeBreaks.delete(workerId);
    const endTime = new Date(phoneTime.now());
    // Changes only the record with the active id. If that record was never stored, the list stays
    // as it is and none is added.
    const end = (record: LunchBreakRecord) => (record.id === active.id ? { ...record, endTime } : record);
    await changeRecords(active, (records) => records.map(end)).catch(() => undefined);
  }

  async getBreakRecords(workerId: string, date: string): Promise<LunchBreakRecord[]> {
    try {
      return parseRecords(await keyValue.getItem(keyOf(workerId, date)));
    } catch (error) {
      errorReportingService.addBreadcrumb('lunchBreak', 'Error getting break records', {
        date,
        error: errorText(error),
      });
      // An unreadable list looks the same to the caller as a day without breaks; only the
      // breadcrumb tells them apart.
      return [];
    }
  }

  getCurrentSuggestion(): LunchBreakSuggestion | null {
    return this.suggestion;
  }

  clearSuggestion(): void {
    this.suggestion = null;
  }

  isWorkerOnBreak(workerId: string): boolean {
    return this.activeBreaks.has(workerId);
  }

  getActiveBreak(workerId: string): LunchBreakRecord | null {
    return this.activeBreaks.get(workerId) ?? null;
  }
}

export const lunchBreakDetectionService = new LunchBreakDetectionService();
