/*
 * Keeps calibration samples in memory and in the phone's key-value storage. Samples from a running
 * recording are only held in memory by add, and reach storage when change next writes the whole
 * list. Changes run one after another, and each loads the stored list first, so an edit starts
 * from the result of the one before.
 */
import { keyValue } from '#platform/keyValue';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { createChain, singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { recordsOf } from '@/utils/plainData';
import { type CalibrationSample, enforceMaxSamples } from './sample';

const KEY = '@calibration_samples';
const OLDER_KEY = '@calibration_samples_temp';

/** The calibration samples, oldest first. A change counts once it is stored, and nothing unread is written over. */
export class SampleList {
  private stored: CalibrationSample[] = [];
  /** Of the running recording: they go along with the next write. */
  private recorded: CalibrationSample[] = [];
  private isLoaded = false;
  private readonly inTurn = createChain();

  get samples(): CalibrationSample[] {
    return enforceMaxSamples([...this.stored, ...this.recorded]);
  }

  readonly load = singleFlight(async () => {
    if (this.isLoaded) return;
    // An empty text counts as absent here, so the older key is tried for it as well as for null.
    const text = (await keyValue.getItem(KEY)) || (await keyValue.getItem(OLDER_KEY));
    const list: unknown = text ? JSON.parse(text) : [];
    // Throwing leaves isLoaded false, so change returns false before it writes, and a later call
    // tries the read again.
    if (!Array.isArray(list)) throw new Error('calibration_samples_unreadable');
    this.stored = recordsOf<CalibrationSample>(list);
    this.isLoaded = true;
  });

  add(sample: CalibrationSample): void {
    this.recorded = enforceMaxSamples([...this.recorded, sample]);
  }

  /** Whether it was stored. */
  change(edit: (samples: CalibrationSample[]) => CalibrationSample[]): Promise<boolean> {
    return this.inTurn(async () => {
      try {
        await this.load();
        // add may run while the write is awaited. Remembering which samples went into this write
        // lets the others stay in recorded for the next one.
        const included = new Set(this.recorded);
        const next = enforceMaxSamples(edit(this.samples));
        await keyValue.setItem(KEY, JSON.stringify(next));
        // Memory follows only after the write has succeeded; when it fails, stored and recorded
        // stay as they were.
        this.stored = next;
        this.recorded = this.recorded.filter((sample) => !included.has(sample));
        return true;
      } catch (error) {
        console.error('[CalibrationData] Failed to persist samples:', error);
        const tags = { service: 'calibrationData', op: 'persist' };
        attempt(() => errorReportingService.captureException(new Error(errorText(error)), { tags }));
        return false;
      }
    });
  }
}
