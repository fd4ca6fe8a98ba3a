import type { GpsArchiveBoundaryReason, GpsArchiveStreamRow } from '@/database/offlineV2';
import { type Drain, listCandidates } from './drain';
import { asGpsArchiveSample } from './point';
import { getRomaniaDayKey } from './protocol';

type Stream = GpsArchiveStreamRow;

const MOST_CLOSE_REQUESTS = 31;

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
  const requests = await store.listPendingGpsArchiveCloseRequests(companyId, workerId, MOST_CLOSE_REQUESTS);
  const first = requests.length > 0 ? asGpsArchiveSample(await readFirstCandidate(drain, stream)) : null;
  if (!first) return stream;
  const dayKey = getRomaniaDayKey(first.timestamp);
  if (stream.pendingCloseDayKey && stream.pendingCloseDayKey >= dayKey) return stream;
  const request = requests.find((one) => one.dayKey === dayKey);
  return request ? closeDay(drain, stream, dayKey, request.reason as GpsArchiveBoundaryReason) : stream;
}

/** Closes the given day, or else that of the newest point. */
export async function forceClose(drain: Drain, stream: Stream, reason: 'checkout', dayKey?: string): Promise<Stream> {
  if (dayKey) return closeDay(drain, stream, dayKey, reason);
  const newest = await drain.store.getLatestGpsArchiveLiveCandidate(drain.companyId, drain.workerId);
  const point = asGpsArchiveSample(newest ?? (await readFirstCandidate(drain, stream)));
  return point ? closeDay(drain, stream, getRomaniaDayKey(point.timestamp), reason) : stream;
}
