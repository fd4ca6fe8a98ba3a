/*
 * Reads one page of proofs from the native core in each of its three cursor forms, and gives them
 * all the same shape. Every page carries its own acknowledge function, bound to the request that
 * fetched it, so the caller need not know the form. The forms differ in who remembers the
 * position: nobody, the application, or the core itself. Answers to owned requests are validated
 * before their rows are handed on.
 */
import type { NativeQueueCursor, NativeQueueCursorArguments, NativeQueuePage } from '#platform/attendanceCore';
import type { NativeLocationProofRow } from '@/database/offlineV2/nativeLocationProof';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import type { CompleteSession } from '@/store/signedIn';
import { type CursorReader, hasSoundCheckpoint, isNativePage } from '../ownedQueue';
import { asRecord, cleanText, isAfter, isWhole } from '../values';

const PAGE_SIZE = 500;
const LONGEST_CURSOR_ID = 256;

/** Where one owner's scan of the core's proofs goes on. */
export interface NativeLocationProofScan {
  auth: CompleteSession;
  cursor: NativeQueueCursor | null;
}

export interface ProofPage {
  rows: NativeLocationProofRow[];
  hasMore: boolean;
  nextCursor: NativeQueueCursor | null;
  /** Tells the core which rows it may forget. `isComplete` is false when a sound row could not be stored. */
  acknowledge(storedIds: string[], isComplete: boolean): Promise<void>;
}

/**
 * Null means that nothing follows, while undefined means that the cursor is unsound. The id is
 * returned as it came, not cleaned, because it is a position in the core's own order.
 */
const readNextCursor: CursorReader = (cursor) => {
  if (cursor === null) return null;
  const { recordedAt: at, sampleId: id } = asRecord(cursor) ?? {};
  return isWhole(at, 1) && cleanText(id) ? { at, id: id as string } : undefined;
};

/**
 * The limit holds for checkpoints alone: an id of 257 characters passes as the next cursor of a
 * page, but not here.
 */
const readCheckpointCursor: CursorReader = (cursor) => {
  const key = readNextCursor(cursor);
  return key && key.id.length > LONGEST_CURSOR_ID ? undefined : key;
};

/**
 * Completeness is ignored on purpose of the form: the position is not kept in the core, so stored
 * rows can leave it even while others of the page have failed.
 */
function acknowledgeStored(request?: NativeQueueCursorArguments): ProofPage['acknowledge'] {
  return async (ids) => {
    if (ids.length > 0) await attendanceCoreModule.ackLocationProofSamples(ids, request);
  };
}

/** The oldest cores list everybody's proofs from the start. */
export async function readPlainPage(): Promise<ProofPage> {
  const answer = await attendanceCoreModule.listPendingLocationProofSamples(PAGE_SIZE);
  const rows = Array.isArray(answer) ? answer : [];
  // This form does not say whether more follows, so a full page is taken as a sign of it: 500 rows
  // lead to another read, 499 end the pass. Without a cursor that read starts from the beginning
  // again, and only gets further if acknowledged rows have left the core.
  return { rows, hasMore: rows.length >= PAGE_SIZE, nextCursor: null, acknowledge: acknowledgeStored() };
}

/**
 * The request is returned with the page, since the acknowledgement must name the same owner and
 * position as the read.
 */
async function list(auth: CompleteSession, position: Pick<NativeQueueCursorArguments, 'after' | 'resumeScan'>) {
  const { companyId, workerId, sessionGeneration } = auth;
  const request = { companyId, workerId, sessionGeneration, ...position };
  const page: unknown = await attendanceCoreModule.listPendingLocationProofSamples(PAGE_SIZE, request);
  if (!isNativePage(page, PAGE_SIZE, readNextCursor) || !liesAfter(page, position.after)) {
    throw new Error('native_location_proof_page_invalid');
  }
  return { page, request };
}

/**
 * A next cursor that does not lie beyond the one sent would make the scan circle over the same
 * rows. With no earlier or no next cursor there is nothing to compare.
 */
function liesAfter({ nextCursor }: NativeQueuePage, after?: NativeQueueCursor | null): boolean {
  const [next, before] = [nextCursor, after].map(readNextCursor);
  return !next || !before || isAfter(next, before);
}

/** The application keeps the cursor. */
export async function readPageAfter(auth: CompleteSession, after: NativeQueueCursor | null): Promise<ProofPage> {
  const { page, request } = await list(auth, { after });
  return { ...page, acknowledge: acknowledgeStored(request) };
}

/** The core keeps the cursor, and moves it with the acknowledgement of the whole page. */
export async function readResumedPage(auth: CompleteSession): Promise<ProofPage> {
  const { page, request } = await list(auth, { resumeScan: true });
  if (!hasSoundCheckpoint(page, auth, readCheckpointCursor)) {
    throw new Error('native_location_proof_checkpoint_invalid');
  }
  return {
    ...page,
    async acknowledge(ids, isComplete) {
      // Nothing is sent, not even for the rows that were stored. The core's cursor stays, and the
      // whole page comes again.
      if (!isComplete) return;
      const { scanCheckpoint } = page;
      // This is sent for an empty list of ids too, because it also moves the core's cursor;
      // otherwise a page of unsound rows would come back forever.
      const answer = await attendanceCoreModule.ackLocationProofSamples(ids, { ...request, scanCheckpoint });
      // An answer that is missing counts as not committed.
      if (answer?.scanCommitted !== true) throw new Error('native_location_proof_checkpoint_not_committed');
    },
  };
}
