import type { GpsArchiveBoundaryReason, GpsArchiveStreamRow } from '@/database/offlineV2';
import { type Drain, listCandidates } from './drain';
import { asGpsArchiveSample } from './point';
import { getRomaniaDayKey } from './protocol';

type Stream = GpsArchiveStreamRow;

async function readFirstCandidate(drain: Drain, { streamId }: Stream) {
  return (await listCandidates(drain, streamId, 1)).at(0);
}

function closeDay(drain: Drain, { streamId }: Stream, dayKey: string, reason: GpsArchiveBoundaryReason) {
  const { store, companyId, workerId } = drain;
  drain.assertOwner();
  return store.requestGpsArchiveCloseBoundary({ streamId, companyId, workerId, dayKey, reason });
}

/** Hands the stream the check-out that was recorded for the day of its next point. */
export async function bindNextDurableCloseRequest(drain: Drain, stream: Stream): Promise<Stream> {
  const { store, companyId, workerId } = drain;
  const firstRequest = async (fromDayKey?: string) =>
    (await store.listPendingGpsArchiveCloseRequests(companyId, workerId, 1, fromDayKey)).at(0);
  const first = (await firstRequest()) ? asGpsArchiveSample(await readFirstCandidate(drain, stream)) : null;
  if (!first) return stream;
  const dayKey = getRomaniaDayKey(first.timestamp);
  if (stream.pendingCloseDayKey && stream.pendingCloseDayKey >= dayKey) return stream;
  // Asked for by its day: the request of a day that had no point left to close stays for good, and these add up.
  const request = await firstRequest(dayKey);
  if (request?.dayKey !== dayKey) return stream;
  return closeDay(drain, stream, dayKey, request.reason as GpsArchiveBoundaryReason);
}

/** Closes the given day, or else that of the newest point. */
export async function forceClose(drain: Drain, stream: Stream, reason: 'checkout', dayKey?: string): Promise<Stream> {
  if (dayKey) return closeDay(drain, stream, dayKey, reason);
  const newest = await drain.store.getLatestGpsArchiveLiveCandidate(drain.companyId, drain.workerId);
  const point = asGpsArchiveSample(newest ?? (await readFirstCandidate(drain, stream)));
  return point ? closeDay(drain, stream, getRomaniaDayKey(point.timestamp), reason) : stream;
}
