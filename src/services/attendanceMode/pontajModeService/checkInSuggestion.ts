/*
 * Keeps one suggested check-in, in memory and on the phone, from offer until it is confirmed,
 * dismissed or released. Expiry is judged on reading and starts no timer, so an expired suggestion
 * may stay in memory but is no longer given out. A new offer replaces the one before it.
 */
import { finiteOrNull } from '@/utils/plainData';
import { leftUntil, phoneTime } from '@/utils/time';
import type { WorkerAttendance } from './attendance';
import type { WorkerConfiguration } from './configuration';
import { checkInOffer } from './geofenceNotices';
import { sendNotice } from './notices';
import { StoredValue } from './storedValue';
import type { PontajPendingSuggestion } from './types';

export const SUGGESTION_LIFE_MS = 30 * 60_000;

const isAlive = ({ expiresAt }: { expiresAt?: unknown }) =>
  leftUntil(finiteOrNull(expiresAt) ?? 0, SUGGESTION_LIFE_MS) > 0;

/** A check-in that waits for the worker's word. It is kept on the phone, so that the notice outlives a restart. */
export class CheckInSuggestion {
  private pendingSuggestion: PontajPendingSuggestion | null = null;
  private readonly stored = new StoredValue<PontajPendingSuggestion>('@pontaj_pending_suggestion', isAlive);

  constructor(
    private readonly configuration: WorkerConfiguration,
    private readonly attendance: WorkerAttendance,
  ) {}

  get pending(): PontajPendingSuggestion | null {
    const suggestion = this.pendingSuggestion;
    // Hands out a copy, so that a caller's changes don't reach the suggestion kept here.
    return suggestion && isAlive(suggestion) ? { ...suggestion } : null;
  }

  async restore(workerId: string): Promise<void> {
    const stored = await this.stored.restore(workerId);
    // The worker may have changed while the storage was read; the value is then dropped.
    if (this.configuration.workerId === workerId) this.pendingSuggestion = stored;
  }

  async release(): Promise<void> {
    if (!this.pendingSuggestion) return;
    this.pendingSuggestion = null;
    // Unlike dismiss, this names no worker and lets a failed removal pass.
    await this.stored.remove(null).catch(() => undefined);
  }

  async offer(projectId: string, projectName: string, location: string): Promise<void> {
    const timestamp = phoneTime.now();
    const suggestion = { projectId, timestamp, location, expiresAt: timestamp + SUGGESTION_LIFE_MS };
    this.pendingSuggestion = suggestion;
    // Stored before the notice goes out: if the write fails, no notice is sent.
    await this.stored.write(suggestion, this.configuration.workerId);
    await sendNotice(checkInOffer(projectId, projectName, location));
  }

  /** Checks in where the worker was when it was suggested; a suggestion whose time has passed is only forgotten. */
  async confirm(): Promise<void> {
    // Read before dismiss clears it. As the suggestion is gone before the check-in starts, a
    // second confirmation finds nothing to repeat.
    const suggestion = this.pending;
    await this.dismiss();
    if (!suggestion) return;
    const { projectId, location } = suggestion;
    await this.attendance.performCheckIn(projectId, { auto: false, location, source: 'semi_auto' });
  }

  async dismiss(): Promise<void> {
    if (!this.pendingSuggestion) return;
    this.pendingSuggestion = null;
    await this.stored.remove(this.configuration.workerId);
  }
}
