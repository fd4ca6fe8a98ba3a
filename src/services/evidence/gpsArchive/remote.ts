import { type HttpResponse, http } from '#platform/http';
import { type BackendArguments, convex } from '@/services/foundation/convex';
import { withTimeout } from '@/services/offlineSync/timing';
import { isRecord, type PlainRecord } from '@/utils/plainData';

type Call = (args: BackendArguments) => Promise<PlainRecord>;

export interface GpsArchiveRemote {
  openStream: Call;
  listReceipts: Call;
  beginUpload: Call;
  commitUpload: Call;
  upsertLivePulse: Call;
}

export type GpsArchivePut = (
  url: string,
  headers: Record<string, string>,
  bytes: Uint8Array,
) => Promise<Pick<HttpResponse, 'ok' | 'status'>>;

/** Later calls join a running drain: one answer that never comes would stop the archive until a restart. */
function bounded(kind: 'query' | 'mutation' | 'action', name: string): Call {
  return async (args) => {
    const answer = await withTimeout(convex[kind](`locationArchive:${name}`, args));
    return isRecord(answer) ? answer : {};
  };
}

export const gpsArchiveRemote: GpsArchiveRemote = {
  openStream: bounded('mutation', 'openLocationArchiveStream'),
  listReceipts: bounded('query', 'listLocationArchiveReceipts'),
  beginUpload: bounded('action', 'beginLocationArchiveUpload'),
  commitUpload: bounded('mutation', 'commitLocationArchiveUpload'),
  upsertLivePulse: bounded('mutation', 'upsertLiveLocationPulse'),
};

export const putGpsArchiveObject: GpsArchivePut = (url, headers, bytes) =>
  http.request({ method: 'PUT', url, headers, body: bytes.slice() });
