/*
 * Tests the copy of official entries against a real ledger, through the functions of the index and
 * the service that pulls pages. The helpers row and page build valid input, and each test changes
 * the part it is about. commit looks up the stored place by itself and binds first if there is
 * none, so calls in a row continue each other as the pages of a pull do.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { pullOfficialAttendanceChanges } from '@/services/hours/officialAttendance';
import { openFreshLedger } from '../testing/freshLedger';
import {
  bindOfficialAttendanceAuthority,
  commitOfficialAttendancePage,
  listOfficialAttendanceMirror,
  type OfficialAttendancePage,
  readOfficialAttendanceCheckpoint,
} from './index';

const DAY = 86_400_000;
const NOW = Date.parse('2026-06-15T12:00:00Z');
const owner = { companyId: 'firma', workerId: 'ana' };
const always = () => true;
/**
 * The end is not included, so it lies a day after NOW to let in entries dated NOW.
 */
const window = { from: 0, through: NOW + DAY };

let db: SqliteConnection;
beforeEach(async () => {
  db = await openFreshLedger();
});
afterEach(() => db.close());

/**
 * print must be a single hex digit: repeated 64 times it makes a valid fingerprint, and another
 * digit stands for other content.
 */
function row(entryId: string, changes: { revision?: number; date?: number; print?: string } = {}) {
  const { revision = 1, date = NOW, print = 'c' } = changes;
  return { kind: 'row', entryId, revision, fingerprint: print.repeat(64), entry: { _id: entryId, ...owner, date } };
}

/**
 * Cast because some tests put in values on purpose that the type does not allow.
 */
function page(changes: object = {}): OfficialAttendancePage {
  return {
    protocolVersion: 2,
    ...owner,
    scope: 'b'.repeat(64),
    rows: [],
    nextCheckpoint: 'start',
    phase: 'history',
    h0: 1,
    upper: 1,
    complete: false,
    ...changes,
  } as OfficialAttendancePage;
}

const bind = (initial: object = {}) => bindOfficialAttendanceAuthority(db, owner, page(initial), always, NOW);

/** Commits one page at the place that the copy has reached. */
async function commit(changes: object, isCurrent = always, now = NOW) {
  // The first commit of a test binds, which stores revision 1; each commit that succeeds adds one.
  const checkpoint = (await readOfficialAttendanceCheckpoint(db, owner)) ?? (await bind());
  return commitOfficialAttendancePage(db, owner, checkpoint, page(changes), isCurrent, now);
}

async function listedIds(request: object = window): Promise<string[]> {
  const { rows } = await listOfficialAttendanceMirror(db, owner, { ...window, ...request });
  return rows.map(({ _id }) => _id);
}

// Each case breaks one rule of an otherwise valid page, often by the smallest step: 51 rows where
// 50 are allowed, 24,001 characters where 24,000 are, h0 of 2 above an upper of 1.
test.each<[string, object]>([
  ['official_attendance_page_scope', { workerId: 'ion' }],
  ['official_attendance_page_scope', { protocolVersion: 1 }],
  ['official_attendance_page_limit', { rows: Array.from({ length: 51 }, (_, at) => row(`e${at}`)) }],
  ['official_attendance_reference_limit', { referenceEntryIds: Array.from({ length: 51 }, (_, at) => `e${at}`) }],
  ['official_attendance_page_invalid', { phase: 'other' }],
  ['official_attendance_page_invalid', { h0: 2 }],
  ['official_attendance_page_invalid', { nextCheckpoint: 'x'.repeat(24_001) }],
  ['official_attendance_row_revision', { rows: [row('e1'), row('e1')] }],
  ['official_attendance_row_revision', { rows: [row('e1', { revision: -1 })] }],
  ['official_attendance_row_scope', { rows: [{ ...row('e1'), entry: { _id: 'e1', ...owner, workerId: 'ion' } }] }],
  ['official_attendance_row_invalid', { rows: [row('e1', { date: 1.5 })] }],
  [
    'official_attendance_row_invalid',
    { rows: [{ ...row('e1'), entry: { _id: 'e1', ...owner, date: NOW, notes: 'x'.repeat(64_000) } }] },
  ],
  ['official_attendance_row_invalid', { rows: [{ ...row('e1'), kind: 'withdrawal', reason: 'lost' }] }],
])('%s: nothing of a wrong page reaches the phone (%#)', async (code, changes) => {
  // Binding beforehand gives the refused page something to spoil: revision 1 and the checkpoint
  // must stand afterwards as they were.
  await bind();
  await expect(commit(changes)).rejects.toThrow(code);
  expect(await readOfficialAttendanceCheckpoint(db, owner)).toMatchObject({ revision: 1, checkpoint: 'start' });
});

test.each([{ rows: [row('e1')] }, { complete: true }])(
  'the first page only says where to begin (%#)',
  async (initial) => {
    await expect(bind(initial)).rejects.toThrow('official_attendance_initial_page_invalid');
  },
);

test('before the first pull there is nothing to list', async () => {
  expect(await listOfficialAttendanceMirror(db, owner, window)).toEqual({
    rows: [],
    nextCursor: null,
    complete: false,
    verifiedAt: 0,
  });
});

test('a newer revision replaces an entry, an older one does not, and two truths of one revision undo the page', async () => {
  await commit({ rows: [row('e1', { revision: 5 }), row('e2')], nextCheckpoint: 'p1' });
  await commit({ rows: [row('e1', { revision: 4, print: 'd', date: 1 }), row('e2')], nextCheckpoint: 'p2' });
  expect(await listedIds()).toEqual(['e2', 'e1']);

  // The clash also proves that e1 still stands at revision 5 with print c: had revision 4 been
  // taken, this one would simply have replaced it. e3 comes first so that a row already written
  // has to be undone.
  const conflict = commit({ rows: [row('e3'), row('e1', { revision: 5, print: 'd' })], nextCheckpoint: 'p3' });
  await expect(conflict).rejects.toThrow(
    'Atomic transaction failed [official_attendance_page]: official_attendance_row_revision_conflict',
  );
  expect(await listedIds()).toEqual(['e2', 'e1']);

  // Revision 2 is above the stored 1, so the withdrawal takes the place of the entry.
  await commit({
    rows: [{ ...row('e2', { revision: 2 }), kind: 'withdrawal', reason: 'replaced', entry: undefined }],
    nextCheckpoint: 'p3',
  });
  expect(await listedIds()).toEqual(['e1']);
  // One for the bind and three for the commits that succeeded make 4; the page that clashed added
  // nothing.
  expect(await readOfficialAttendanceCheckpoint(db, owner)).toMatchObject({ revision: 4, checkpoint: 'p3' });
});

test('a whole copy lets go of what is old, except for entries that the phone asks about', async () => {
  const old = NOW - 40 * DAY;
  const rows = [row('old', { date: old }), row('asked', { date: old }), row('recent')];
  await commit({ rows, referenceEntryIds: ['asked'], nextCheckpoint: 'p1' });
  // The page was not complete, so even entries 40 days old stay.
  expect(await listedIds()).toHaveLength(3);
  // Both old entries lie before the limit of 30 days, and being referenced is all that sets them
  // apart. The later time shows that verifiedAt comes from this commit.
  await commit({ complete: true, phase: 'idle', from: NOW - 30 * DAY, referenceEntryIds: ['asked'] }, always, NOW + 5);
  expect(await listedIds()).toEqual(['recent', 'asked']);
  const { complete, verifiedAt } = await listOfficialAttendanceMirror(db, owner, window);
  expect({ complete, verifiedAt }).toEqual({ complete: true, verifiedAt: NOW + 5 });
});

test('entries of one day are listed page by page without a gap', async () => {
  // Padded to two digits, so that the order of the texts is that of the numbers. All 51 share one
  // date, which leaves the id alone to tell the pages apart.
  const ids = Array.from({ length: 51 }, (_, at) => `e${String(at).padStart(2, '0')}`);
  await commit({ rows: ids.slice(0, 50).map((id) => row(id)), nextCheckpoint: 'p1' });
  // A page holds at most 50 rows, so the last entry needs a second one.
  await commit({ rows: [row(ids[50]!)], nextCheckpoint: 'p2' });
  // The limit of 0 gives the full 50, e50 down to e01; the cursor then names e01 and leaves e00
  // for the rest.
  const first = await listOfficialAttendanceMirror(db, owner, { ...window, limit: 0 });
  expect(first.rows).toHaveLength(50);
  expect(first.rows[0]).toMatchObject({ _officialMirrorRevision: 1, _officialAllocationStatus: 'not_revalidated' });
  const rest = await listOfficialAttendanceMirror(db, owner, { ...window, cursor: first.nextCursor });
  expect([...first.rows, ...rest.rows].map(({ _id }) => _id)).toEqual(ids.reverse());
  expect(rest.nextCursor).toBeNull();
  // All entries are dated NOW: as the end of the range it leaves them out, as the start in the
  // next check it lets them in.
  expect(await listedIds({ through: NOW })).toEqual([]);
  expect(await listedIds({ from: NOW, limit: -3 })).toHaveLength(1);
});

test('a pull goes on where the last one stopped; other references begin anew, another scope drops the copy', async () => {
  await commit({ rows: [row('e1')], nextCheckpoint: 'p1' });
  // The page given to bind says "start", yet the stored place wins while scope and references are
  // the same.
  expect(await bind()).toMatchObject({ checkpoint: 'p1', revision: 2 });
  // Changed references replace the checkpoint and raise the revision, but the entries already
  // copied stay.
  expect(await bind({ referenceEntryIds: ['e9'], nextCheckpoint: 'anew' })).toMatchObject({
    checkpoint: 'anew',
    revision: 3,
  });
  expect(await listedIds()).toEqual(['e1']);
  await bind({ scope: 'f'.repeat(64) });
  expect(await listedIds()).toEqual([]);
});

test('of two pulls that read the same page one commits it, and a worker who leaves ends the pull', async () => {
  const checkpoint = await bind();
  // Both hold the checkpoint of revision 1. Whichever commits second finds revision 2 and writes
  // nothing.
  const both = [1, 2].map(() =>
    commitOfficialAttendancePage(db, owner, checkpoint, page({ rows: [row('e1')] }), always, NOW),
  );
  expect(await Promise.all(both)).toEqual([1, 0]);

  // The commit asks once at the start and once after each row, so the third answer, the first
  // false, comes when e2 and e3 are already written. Neither may remain.
  let steps = 0;
  const leaves = () => {
    steps += 1;
    return steps < 3;
  };
  await expect(commit({ rows: [row('e2'), row('e3')] }, leaves)).rejects.toThrow(
    'official_attendance_authority_changed',
  );
  expect(await listedIds()).toEqual(['e1']);
});

// What is asked for is cut to a whole number from 1 to 12, and 0 gives the full 12.
test.each([
  [0, 12],
  [30, 12],
  [-3, 1],
  [2.9, 2],
])('a pull of at most %p pages reads %p, and the next one goes on', async (maxPages, pages) => {
  const asked: (string | undefined)[] = [];
  // Without a checkpoint it gives the opening page, which has no rows; after that, each page
  // carries one row and counts the checkpoint up. Rows and pages therefore come out equal. No page
  // is complete, so the limit is what ends the pull.
  const queryPage = async (checkpoint?: string) => {
    asked.push(checkpoint);
    const at = checkpoint === undefined || checkpoint === 'start' ? 0 : Number(checkpoint);
    return page(checkpoint === undefined ? {} : { rows: [row(`e${at}`)], nextCheckpoint: String(at + 1) });
  };
  const pull = { db, scope: owner, isCurrent: always, queryPage, now: () => NOW, maxPages };
  expect(await pullOfficialAttendanceChanges(pull)).toEqual({ pages, rows: pages, complete: false });
  await pullOfficialAttendanceChanges({ ...pull, maxPages: 1 });
  // The second pull opens without a checkpoint as well, then asks from where the first one
  // stopped: after 12 pages that is "12".
  expect(asked.slice(-2)).toEqual([undefined, String(pages)]);
});
