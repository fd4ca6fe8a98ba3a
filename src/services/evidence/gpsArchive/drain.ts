import type { GpsArchiveScanCursor, OfflineV2Store } from '@/database/offlineV2';
import type { GpsArchivePut, GpsArchiveRemote } from './remote';

export interface GpsArchiveDrainResult {
  created: number;
  uploaded: number;
  verified: number;
  verifiedPoints: number;
  verifiedSampleIds: string[];
  livePulses: number;
  /** Chunks left for a later drain. */
  pending: number;
  error?: string;
}

export interface GpsArchiveTools {
  store: OfflineV2Store;
  remote: GpsArchiveRemote;
  upload: GpsArchivePut;
  now(): number;
  /** How far the points that may not be sent have been passed over. Outlives the drain. */
  candidateScan: { after: GpsArchiveScanCursor | null };
  /** Throws when somebody else is signed in. */
  assertOwner(): void;
}

/** One drain, as each of its steps sees it. */
export interface Drain extends GpsArchiveTools {
  companyId: string;
  workerId: string;
  remainingCandidateReads: number;
  /** Only an earlier drain leaves points reserved, and looking for them costs a walk through all that wait. */
  mayFindReserved: boolean;
  /** The ids of chunks that were taken apart. */
  released: Set<string>;
  result: GpsArchiveDrainResult;
}

/** The points that an earlier drain left reserved, else the free ones. */
export async function listCandidates(drain: Drain, streamId: string, limit: number, scan?: Drain['candidateScan']) {
  const { store, companyId, workerId, mayFindReserved } = drain;
  const reservedTo = mayFindReserved ? streamId : null;
  const rows = await store.listGpsArchiveCandidateSamples(companyId, workerId, limit, reservedTo, scan);
  drain.mayFindReserved = rows.some((row) => row.archiveStreamId === streamId);
  return rows;
}
