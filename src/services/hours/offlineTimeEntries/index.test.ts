/*
 * Checks how stored and served time entries are shown together, which visit counts as today's,
 * what is kept in the older store and what a log line may say of a position. The first two and the
 * last call plain functions with small made-up rows. The keeping test runs against the real
 * offline store with a signed-in user, so its order of set-up matters.
 */
import { type OfflineTimeEntry, offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { useAuthStore } from '@/store/authStore';
import { getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { DisplayTimeEntry } from '../timeEntryDisplay';
import {
  type EntryOfTodaySources,
  findEntryOfToday,
  findLivePresence,
  redactLocationForLog,
  StoredTimeEntries,
  showStoredTimeEntries,
} from './index';

// Releases the database client that the keeping test may have opened.
afterAll(() => offlineV2SqliteClient.destroy());

const now = Date.now();
/**
 * Rows are unsent by default, as synced is 0; a test must set 1 for a row that the server has.
 */
const stored = (id: string, changes: Partial<OfflineTimeEntry> = {}) =>
  ({ id, worker_id: 'ana', project_id: 'bloc', check_in: 1, synced: 0, ...changes }) as OfflineTimeEntry;
const served = (id: string, changes: Partial<DisplayTimeEntry> = {}): DisplayTimeEntry => ({
  _id: id,
  workerId: 'ana',
  projectId: 'bloc',
  checkIn: 1,
  ...changes,
});

test('the server’s entries are shown with what the phone knows better, and each visit once', () => {
  const rows = [
    stored('local-1', { convex_id: 'e1', check_out: 5 }),
    stored('local-2', { convex_id: 'local_2' }),
    stored('e3', { convex_id: 'e3', synced: 1 }),
    stored('local-4', { convex_id: 'gone' }),
  ];
  // Turns each entry into its id and its marks, so that one comparison covers order, identity and
  // flags.
  const marks = (entries: DisplayTimeEntry[]) =>
    entries.map(({ _id, _isLocal, hasConflict }) =>
      [_id, _isLocal && 'local', hasConflict && 'conflict'].filter(Boolean).join(' '),
    );
  // Served entries come first in their own order. local-1 merges into e1 through its convex_id;
  // local-2 and local-4 point at ids that were not served, so they follow under their local ids.
  expect(marks(showStoredTimeEntries(rows, [served('e3'), served('e1')]))).toEqual([
    'e3',
    'e1 local conflict',
    'local-2 local',
    'local-4 local',
  ]);
  // With nothing served, rows take their convex_id as id and none is in conflict. The synced e3
  // bears no local mark.
  expect(marks(showStoredTimeEntries(rows, []))).toEqual(['e1 local', 'local_2 local', 'e3', 'gone local']);
});

const presence = { workerId: 'ana', live: true, projectId: 'bloc', checkIn: 1, activeSegmentId: 'segment' };
/**
 * The two ids differ on purpose: the active entry finds this row by 'l9', while the test expects
 * 'e9'.
 */
const row = { _id: 'e9', localEntryId: 'l9', workerId: 'ana', checkIn: 9 } as never;
/**
 * A ledger that was read and holds no visits, as opposed to null for one that cannot be read.
 */
const unread = { rows: [], latestEntry: null, activeEntry: null };

test.each<[string, Partial<EntryOfTodaySources>, string | undefined]>([
  ['the open visit', { entries: [served('e1', { checkOut: 2 }), served('e2')] }, 'e2'],
  ['without one, the newest', { entries: [served('e1', { checkOut: 2 }), served('e0', { checkOut: 1 })] }, 'e1'],
  ['never another worker’s', { entries: [served('e1', { workerId: 'ion' })] }, undefined],
  ['who is at work is somewhere', { entries: [served('e1', { checkOut: 2 })], presences: [presence] }, 'segment'],
  [
    'at the site that the server names',
    { entries: [served('e1', { projectId: 'alt' }), served('e2')], presences: [presence] },
    'e2',
  ],
  [
    'the ledger’s newest visit, of whatever day',
    { history: { ...unread, latestEntry: row }, presences: [presence] },
    'e9',
  ],
  [
    'before it the open one',
    { history: { rows: [row], latestEntry: null, activeEntry: { entryId: 'l9' } as never }, presences: [presence] },
    'e9',
  ],
  [
    'nothing while the ledger cannot be read',
    { history: null, entries: [served('e1')], presences: [presence] },
    undefined,
  ],
  ['a ledger that knows nothing asks the server', { history: unread, presences: [presence] }, 'segment'],
  ['nobody has no entry', { workerId: null, entries: [served('e1')] }, undefined],
])('the entry of today is %s', (_name, sources, expected) => {
  // The case is spread last so that it can replace any default, including the worker with null.
  const all = { workerId: 'ana', entries: [], presences: undefined, history: undefined, ...sources };
  expect(findEntryOfToday(all)?._id).toBe(expected);
  // Only ana is ever present, so another worker must find no presence in any case.
  expect(findLivePresence({ ...all, workerId: 'ion' })).toBeNull();
});

test('what the server sent is kept under the Romania day of its check-in, except over unsent changes', async () => {
  jest.spyOn(console, 'log').mockImplementation();
  await sessionStoreStarted();
  signIn();
  // The user exists only after signIn, which must come first.
  const companyId = useAuthStore.getState().user!.companyId;
  await offlineDb.initialize();
  // The expected date is the start of the Romania day, not the moment of check-in.
  const date = getRomaniaDayStart(toRomaniaDateKey(now));
  // An unsent row already linked to e1, which the server's e1 must not overwrite below.
  await offlineDb.insertTimeEntry({
    ...stored('local-1', { convex_id: 'e1', date, check_in: now, company_id: companyId }),
  });
  const kept = new StoredTimeEntries();
  // Must come before keep, because the store takes no changes while it is not shown.
  const hide = kept.show();
  await kept.keep([served('e1', { checkIn: now, notes: 'server' }), served('e2', { checkIn: now })]);
  // e1 is still the phone's unsent row, while e2 was new and is stored as synced.
  expect(kept.store.getState()).toMatchObject({
    rows: [
      { id: 'local-1', synced: 0 },
      { id: 'e2', date, synced: 1, source: 'app' },
    ],
  });
  hide();
});

test('no position reaches the log', () => {
  // Only undefined, null and empty text count as no position. The number 0 is redacted like a real
  // one.
  expect([undefined, null, '', '44.4,26.1', 0].map(redactLocationForLog)).toEqual([
    '(none)',
    '(none)',
    '(none)',
    '[coords-redacted]',
    '[coords-redacted]',
  ]);
});
