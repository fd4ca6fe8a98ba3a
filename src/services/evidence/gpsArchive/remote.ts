/*
 * Connects the archive to the outside: five backend functions called under one captured session,
 * and a plain PUT for the compressed object. The backend calls share one wrapper that limits the
 * wait and makes sure that a record comes back.
 */
import { type HttpResponse, http } from '#platform/http';
import { callAs } from '@/services/foundation/callAs';
import type { BackendArguments } from '@/services/foundation/convex';
import { withTimeout } from '@/services/offlineSync/timing';
import type { CapturedSession } from '@/store/signedIn';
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

export function gpsArchiveRemoteAs(session: CapturedSession): GpsArchiveRemote {
  // Later calls join a running drain: one answer that never comes would stop the archive until a restart.
  const bounded =
    (name: string, kind?: 'query' | 'action'): Call =>
    async (args) => {
      const answer = await withTimeout(callAs(session, `locationArchive:${name}`, args, kind));
      // Callers can read members without a check first; an answer of another kind looks like one
      // with all members missing.
      return isRecord(answer) ? answer : {};
    };
  return {
    openStream: bounded('openLocationArchiveStream'),
    listReceipts: bounded('listLocationArchiveReceipts', 'query'),
    beginUpload: bounded('beginLocationArchiveUpload', 'action'),
    commitUpload: bounded('commitLocationArchiveUpload'),
    upsertLivePulse: bounded('upsertLiveLocationPulse'),
  };
}

/**
 * slice copies the bytes into a buffer of exactly their length, so a view into a larger buffer
 * does not hand over the rest.
 */
export const putGpsArchiveObject: GpsArchivePut = (url, headers, bytes) =>
  http.request({ method: 'PUT', url, headers, body: bytes.slice() });
