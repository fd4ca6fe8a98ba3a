import { keyValue } from '#platform/keyValue';
import type { IncidentMarkOptions } from '@/services/evidence/telemetry/types';
import { createChain } from '@/utils/async';
import { toLimit } from '@/utils/storedRecords';
import { phoneTime } from '@/utils/time';
import {
  type DiagnosticsIncident,
  type IncidentCapture,
  type IncidentOwner,
  normalizeDiagnosticsIncidentOwner,
} from './incident';
import { IncidentQueue, type IncidentResolution, newIncidentId } from './queue';

const KEY = '@diagnostics_incident_queue_v1';

/**
 * Keeps the incidents in memory and stores them whole after each change. The clean-up of the phone's storage trims what
 * is stored; what is held here counts while the process lives.
 */
export class DiagnosticsIncidentStore {
  private queue = new IncidentQueue(null);
  private isLoaded = false;
  /** What happened while the stored incidents could not be read, to be done again to them. */
  private missed: ((queue: IncidentQueue) => unknown)[] = [];
  private readonly inTurn = createChain();

  /** Never rejects. */
  initialize(): Promise<void> {
    return this.inTurn(() => this.load());
  }

  captureIncident(capture: IncidentCapture): Promise<DiagnosticsIncident> {
    const now = phoneTime.now();
    const moment = { now, incidentId: newIncidentId(now) };
    return this.change((queue) => queue.capture(capture, moment));
  }

  /** Closes the open incidents of a class, which the office then hears of. */
  async resolveMatchingIncidents(resolution: IncidentResolution): Promise<void> {
    if (!normalizeDiagnosticsIncidentOwner(resolution.captureOwner)) return;
    const now = phoneTime.now();
    await this.change((queue) => queue.resolveMatching(resolution, now));
  }

  /** Call `initialize` first. */
  getUnsyncedIncidents(limit: number | undefined, owner: IncidentOwner): DiagnosticsIncident[] {
    return this.queue.unsyncedOf(owner, toLimit(limit, 100, 500));
  }

  async markSynced(
    localIncidentKeys: readonly string[],
    { owner, isScopeCurrent, expectedSnapshots }: IncidentMarkOptions,
  ): Promise<void> {
    const sender = normalizeDiagnosticsIncidentOwner(owner);
    if (!sender || localIncidentKeys.length === 0) return;
    await this.change((queue) => {
      if (isScopeCurrent()) queue.markSynced(sender, localIncidentKeys, expectedSnapshots, phoneTime.now());
    });
  }

  private change<T>(apply: (queue: IncidentQueue) => T): Promise<T> {
    return this.inTurn(async () => {
      await this.load();
      const result = apply(this.queue);
      if (this.isLoaded) await this.save();
      else this.missed.push(apply);
      return result;
    });
  }

  /** A failed read does not mean that nothing is stored: until one succeeds, nothing is written over it. */
  private async load(): Promise<void> {
    if (this.isLoaded) return;
    let stored: string | null;
    try {
      stored = await keyValue.getItem(KEY);
    } catch {
      return;
    }
    this.queue = new IncidentQueue(stored);
    this.queue.prune(phoneTime.now());
    for (const apply of this.missed) apply(this.queue);
    this.missed = [];
    this.isLoaded = true;
  }

  private async save(): Promise<void> {
    await keyValue.update(KEY, () => JSON.stringify(this.queue)).catch(() => undefined);
  }
}

export const diagnosticsIncidentStore = new DiagnosticsIncidentStore();
