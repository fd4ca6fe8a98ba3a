/*
 * Lets a phone follow a worker's official entries as a feed of changes. The first call, without a
 * checkpoint, sends no rows and just fixes the starting point; each later call decodes the
 * checkpoint, sends the changes after it and returns a new one. The position lives wholly in that
 * checkpoint, so nothing about the phone's progress is stored here.
 */
import { v } from 'convex/values';
import { query, refusal } from '../define';
import { fingerprintOf } from '../rules/fingerprint';
import { requireSession } from '../rules/sessions';

/**
 * Thirty days in milliseconds.
 */
const RECENT = 30 * 86_400_000;
/**
 * Limits both the rows of a page and the references a phone may name.
 */
const MOST_ROWS = 50;

interface Checkpoint {
  /** The last change number that the phone has. */
  after: number;
  /** What was newest when the phone began. */
  h0: number;
  /**
   * Entries that are told even when they are older than the recent window.
   */
  referenceEntryIds: string[];
}

/** The worker's official entries, page by page in the order in which they last changed. */
export const getOfficialAttendanceChangesForSession = query({
  args: {
    sessionToken: v.string(),
    protocolVersion: v.literal(2),
    limit: v.number(),
    referenceEntryIds: v.optional(v.array(v.string())),
    checkpoint: v.optional(v.string()),
  },
  run: (context, { sessionToken, limit, referenceEntryIds = [], checkpoint }) => {
    const { db, now } = context;
    const { worker, company } = requireSession(context, sessionToken);
    if (referenceEntryIds.length > MOST_ROWS) throw refusal('reference_limit', `At most ${MOST_ROWS} references`);
    // The ascending order matters: the last row sent becomes the next position, and anything
    // sorted before it would be skipped for good.
    const changes = db
      .all('timeEntries', (entry) => entry.workerId === worker._id)
      .sort((a, b) => a.officialAttendanceChangeSeq - b.officialAttendanceChangeSeq);
    const upper = changes.at(-1)?.officialAttendanceChangeSeq ?? 0;
    const from = now - RECENT;
    const page = {
      protocolVersion: 2,
      companyId: company._id,
      workerId: worker._id,
      scope: fingerprintOf(['official-attendance', company._id, worker._id]),
      upper,
      from,
    };
    if (checkpoint === undefined) {
      const nextCheckpoint = encode({ after: 0, h0: upper, referenceEntryIds });
      return { ...page, rows: [], referenceEntryIds, nextCheckpoint, phase: 'references', h0: upper, complete: false };
    }

    const reached = decode(checkpoint);
    const left = changes.filter(
      (entry) =>
        entry.officialAttendanceChangeSeq > reached.after &&
        (entry.date >= from || reached.referenceEntryIds.includes(entry._id)),
    );
    const sent = left.slice(0, Math.min(limit, MOST_ROWS));
    const complete = sent.length === left.length;
    // With changes 3, 5, 9 and 12 and a limit of 2, the first page of rows ends at 5 and the
    // second at 12. When nothing is left the position jumps to the newest change, even one left
    // out for its age, so it is not looked at again; the maximum keeps the position from moving
    // backwards.
    const after = complete ? Math.max(upper, reached.after) : sent.at(-1)!.officialAttendanceChangeSeq;
    // Changes up to h0 existed when the phone began and count as history; what lies past it is
    // news.
    const working = reached.after < reached.h0 ? 'history' : 'delta';
    return {
      ...page,
      // What was decided beside an entry is no change of it: told anew under the same revision, the phone would refuse all.
      rows: sent.map(({ withdrawn, isDecided: _, ...entry }) => ({
        entryId: entry._id,
        revision: entry.officialAttendanceChangeSeq,
        fingerprint: fingerprintOf({ ...entry, withdrawn }),
        ...(withdrawn ? { kind: 'withdrawal', reason: 'replaced', ...withdrawn } : { kind: 'row', entry }),
      })),
      referenceEntryIds: reached.referenceEntryIds,
      nextCheckpoint: encode({ ...reached, after }),
      phase: complete ? 'idle' : working,
      h0: Math.min(reached.h0, upper),
      complete,
    };
  },
});

function encode(checkpoint: Checkpoint): string {
  return Buffer.from(JSON.stringify(checkpoint)).toString('base64url');
}

/**
 * Decoding base64url does not fail on stray characters, so it is the JSON parsing that rejects
 * unreadable text.
 */
function decode(checkpoint: string): Checkpoint {
  try {
    return JSON.parse(Buffer.from(checkpoint, 'base64url').toString()) as Checkpoint;
  } catch {
    throw refusal('checkpoint_invalid', 'The checkpoint cannot be read');
  }
}
