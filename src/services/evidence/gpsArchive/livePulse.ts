/*
 * Decides whether a worker's newest position is worth sending ahead of the archive, and sends it.
 * publishLivePulse reads the newest stored sample and the last pulse of the stream, lets
 * decideGpsLivePulse compare them, and records the new pulse after the remote call has succeeded.
 * That record is what the next decision is measured against, so a failed call leaves the
 * comparison as it was.
 */
import { haversineDistance } from '@/utils/geoUtils';
import { copyRawRetention } from '@/utils/rawRetention';
import type { Drain } from './drain';
import { asGpsArchiveSample, canArchiveSample, captureIntervalOf, sampleHeightEvidence } from './point';

const STALE_AFTER_MS = 600_000;
const SHORTEST_PAUSE_MS = 60_000;
const REFRESH_AFTER_MS = 300_000;
const SIGNAL_CHANGE_M = 10;
const LEAST_MOVEMENT_M = 15;
const SURE_MOVEMENT_M = 100;

export interface GpsLiveCandidate {
  recordedAt: number;
  latitude: number;
  longitude: number;
  accuracy?: number | null;
  isMocked: boolean;
}

/**
 * The order of the checks matters: age, first position, recording order and pause come before any
 * look at signal or distance. A jump of 500 m is therefore still held back 59,999 ms after the
 * last pulse.
 */
export function decideGpsLivePulse({
  now,
  candidate,
  previous,
}: {
  now: number;
  candidate: GpsLiveCandidate;
  previous?: (GpsLiveCandidate & { lastSentAt: number }) | null;
}): { send: boolean; reason: string } {
  // An age of exactly 600,000 ms still passes.
  if (now - candidate.recordedAt > STALE_AFTER_MS) return { send: false, reason: 'stale_candidate' };
  if (!previous) return { send: true, reason: 'first_recent_position' };
  // The same fix read twice ends here, even when its mock flag has changed.
  if (candidate.recordedAt <= previous.recordedAt) return { send: false, reason: 'stale_recording' };
  // One that was sent under a clock that was ahead tells nothing of the pause.
  const pause = now >= previous.lastSentAt ? now - previous.lastSentAt : Number.POSITIVE_INFINITY;
  if (pause < SHORTEST_PAUSE_MS) return { send: false, reason: 'minimum_interval' };

  // A missing accuracy counts as 0, so a change from none to 10 m or more is a signal change.
  const [accuracy, earlierAccuracy] = [candidate.accuracy ?? 0, previous.accuracy ?? 0];
  if (candidate.isMocked !== previous.isMocked || Math.abs(accuracy - earlierAccuracy) >= SIGNAL_CHANGE_M) {
    return { send: true, reason: 'signal_change' };
  }
  // Distance must exceed what poor accuracy could explain, within 15 to 100 m. Accuracies of 40
  // and 35 ask for 40 m, so 39 m is no movement; two of 250 are capped, so 101 m is.
  const threshold = Math.max(LEAST_MOVEMENT_M, Math.min(SURE_MOVEMENT_M, Math.max(accuracy, earlierAccuracy)));
  if (haversineDistance(previous, candidate) >= threshold) return { send: true, reason: 'meaningful_movement' };
  if (pause >= REFRESH_AFTER_MS) return { send: true, reason: 'stationary_refresh' };
  return { send: false, reason: 'stationary_throttle' };
}

/** Offers the newest position to the office, which would otherwise see it minutes later. True when it was sent. */
export async function publishLivePulse(drain: Drain, streamId: string): Promise<boolean> {
  const { store, companyId, workerId, assertOwner, now } = drain;
  const newest = await store.getLatestGpsArchiveLiveCandidate(companyId, workerId);
  assertOwner();
  const point = asGpsArchiveSample(newest);
  // Outside the authorised hours nothing is sent.
  if (!point || !captureIntervalOf(point)) return false;

  const previous = await store.getGpsArchiveLivePulseState(companyId, streamId);
  const { timestamp: recordedAt, latitude, longitude, accuracy, provider } = point;
  const candidate = { recordedAt, latitude, longitude, accuracy, provider, isMocked: point.isMocked === 1 };
  // Retention is asked about again here because the pulse state was awaited since the first check.
  if (!decideGpsLivePulse({ now: now(), candidate, previous }).send || !canArchiveSample(point)) return false;

  assertOwner();
  await drain.remote.upsertLivePulse({
    streamId,
    recordedAt,
    latitude,
    longitude,
    ...sampleHeightEvidence(point),
    accuracy: accuracy ?? undefined,
    provider: provider ?? undefined,
    isMocked: candidate.isMocked || undefined,
  });
  // Retention may have ended during the call. No pulse is recorded then, and the next decision
  // still compares with the older one.
  if (!canArchiveSample(point)) return false;
  assertOwner();
  // The clock is read again after the call, so the next pause counts from the end of the sending.
  const sent = { streamId, companyId, lastSentAt: now() };
  await store.recordGpsArchiveLivePulse({ ...copyRawRetention(point), ...sent, ...candidate });
  return true;
}
