import type { GpsArchiveChunkState } from '../store/gpsArchive/rows';
export type OutboxState =
  'pending' | 'processing' | 'retrying' | 'blocked_auth' | 'dead_letter' | 'done' | 'resolved_by_review';

const READY: readonly OutboxState[] = ['pending', 'retrying'];
const CLAIMABLE: readonly OutboxState[] = [...READY, 'blocked_auth'];
const ACTIVE: readonly OutboxState[] = [...CLAIMABLE, 'processing'];

/** Of `outbox_v2`: attendance on its way to the office. From `ready` to `unsettled` each set holds the one before. */
export const OUTBOX_STATES = {
  /** The next pass sends it, when it is due. */
  ready: READY,
  /** Or the next pass with a valid session. */
  claimable: CLAIMABLE,
  /** Or it is being sent right now: the application brings it there by itself. */
  active: ACTIVE,
  /** Or it was given up, and people have to see to it. */
  unsettled: [...ACTIVE, 'dead_letter'] as readonly OutboxState[],
  /** The office has decided, and the row never changes again. */
  settled: ['done', 'resolved_by_review'] as readonly OutboxState[],
  /** People have to see to it, or have done so. */
  reviewed: ['dead_letter', 'resolved_by_review'] as readonly OutboxState[],
  /** The application does not send it any more. */
  ended: ['done', 'dead_letter', 'resolved_by_review'] as readonly OutboxState[],
};

export type ReportState = 'pending' | 'processing' | 'retrying' | 'blocked_auth' | 'accepted' | 'needs_review';

/** Of `safety_incident_outbox_v1`: a fall or a call for help. */
export const REPORT_STATES = {
  ready: ['pending', 'retrying'] as readonly ReportState[],
  /** Its time brings it back: that of the next try, or the end of the claim. */
  timed: ['pending', 'retrying', 'processing'] as readonly ReportState[],
  unfinished: ['pending', 'processing', 'retrying', 'blocked_auth', 'needs_review'] as readonly ReportState[],
  all: ['pending', 'processing', 'retrying', 'blocked_auth', 'accepted', 'needs_review'] as readonly ReportState[],
};

/** Of `time_entries_v2.sync_state`: how far the visit's operations have come. */
export const ENTRY_SYNC_STATES = {
  unsent: ['pending', 'processing', 'failed'],
  settled: ['synced', 'resolved_by_review'],
};

/** Of `gps_archive_chunks_v1`: recorded GPS points that go to the archive. */
export const CHUNK_STATES = {
  unverified: [
    'chunk_ready',
    'uploading',
    'uploaded',
    'pending_verification',
    'tenant_quarantined',
  ] as readonly GpsArchiveChunkState[],
  /** It has left the phone, and the archive has not confirmed it. */
  sent: ['uploaded', 'pending_verification'] as readonly GpsArchiveChunkState[],
};

/** Of `native_checkout_claims_v2`: whoever holds it closes the visit that the native core checked out of. */
export const CLAIM_STATES = {
  open: ['claimed', 'retry_waiting_linkage'],
  /** The visit is closed. */
  closed: ['done', 'closed_success'],
  finished: ['done', 'closed_success', 'conflict', 'abandoned'],
};
