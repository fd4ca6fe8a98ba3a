/*
 * Exercises the cache against the platform's key-value store, with server answers built by
 * `answer`. A restart is played by a second cache over the same store, so what it knows can come
 * from the stored text alone. The tests share one storage key, which is removed after each of them
 * together with the spies. Times are counted from a single `now`, with the session ending eight
 * hours later.
 */
import { keyValue } from '#platform/keyValue';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { createManualAttendanceScopeCache } from './manualAttendanceScopeCache';

const KEY = '@manual_attendance_scope_v1';
const HOUR = 3_600_000;
const now = Date.now();
const owner = { companyId: 'casa', workerId: 'ana', sessionGeneration: 3 };
const expiresAt = now + 8 * HOUR;

const project = (_id: string, companyId = 'casa') => ({ _id, companyId });
/**
 * `changes` replaces whole top-level members and does not merge into them, so a case that passes
 * `projects` has to bring its own rows. The default rows name 'p1' twice to show that duplicates
 * are folded.
 */
const answer = ({ rows = ['p1', 'p2', 'p1'].map((id) => project(id)), ...changes }: Record<string, unknown> = {}) => ({
  status: 'ok',
  generatedAt: now,
  worker: { _id: 'ana', companyId: 'casa' },
  session: { workerId: 'ana', companyId: 'casa', expiresAt },
  projects: { source: 'assigned', inventoryKind: 'assigned_scope', rows },
  sectionRevisions: { assignmentRev: 'a1' },
  ...changes,
});

const restarted = async () => {
  const cache = createManualAttendanceScopeCache(keyValue);
  await cache.hydrate();
  return cache;
};

afterEach(async () => {
  await keyValue.removeItem(KEY);
  jest.restoreAllMocks();
});

test("a worker's own projects outlive a restart without a network, until the session ends", async () => {
  const cache = createManualAttendanceScopeCache(keyValue);
  const rows = ['p1', 'p2', 'p1'].map((id) => project(id));
  // 'p9' belongs to another company and must not appear among the ids read back.
  await cache.observe(owner, answer({ rows: [...rows, project('p9', 'another')] }));

  const later = await restarted();
  expect(later.get(owner, undefined)).toEqual({
    ...owner,
    source: 'authenticated_worker_snapshot',
    kind: 'assigned',
    projectIds: ['p1', 'p2'],
    validUntil: expiresAt,
  });
  // One differing part of the sign-in is enough to get nothing, even a new generation of the same
  // worker's session.
  for (const other of [{ workerId: 'ion' }, { companyId: 'alta' }, { sessionGeneration: 4 }]) {
    expect(later.get({ ...owner, ...other }, undefined)).toBeNull();
  }
  // The end is exclusive: at exactly `expiresAt` the scope is already gone.
  jest.spyOn(Date, 'now').mockReturnValue(expiresAt);
  expect(later.get(owner, undefined)).toBeNull();
});

// The sizes lie one above the limits: 257 characters against 256, and 101 projects against 100.
// The first case has no date, so it takes that of the held record and wins because its status is
// not 'ok'.
test.each<[string, object]>([
  ['the backend no longer answers', { status: 'disabled', generatedAt: undefined }],
  ["the answer is another worker's", { worker: { _id: 'ion', companyId: 'casa' } }],
  ['the session has no end', { session: { workerId: 'ana', companyId: 'casa' } }],
  ['the session ended before the answer', { session: { workerId: 'ana', companyId: 'casa', expiresAt: now } }],
  ['an id is too long', { rows: [project('x'.repeat(257))] }],
  ['there are too many projects', { rows: Array.from({ length: 101 }, (_, place) => project(`p${place}`)) }],
  ['the assignment has no revision', { sectionRevisions: {} }],
  ['nobody says whose projects these are', { projects: { source: 'assigned', rows: [project('p1')] } }],
])('no project stays allowed when %s', async (_why, changes) => {
  const cache = createManualAttendanceScopeCache(keyValue);
  await cache.observe(owner, answer());
  const newer = answer({ generatedAt: now + 1, ...changes });
  // `get` already judges by the newer answer without holding it. Observing then stores a record
  // without a scope, so the earlier projects do not return after a restart.
  expect(cache.get(owner, newer)).toBeNull();
  await cache.observe(owner, newer);
  expect((await restarted()).get(owner, undefined)).toBeNull();
});

test('a session that ends a little later is known without a network, too', async () => {
  const cache = createManualAttendanceScopeCache(keyValue);
  await cache.observe(owner, answer());
  const heard = jest.fn();
  cache.subscribe(heard);
  const session = { workerId: 'ana', companyId: 'casa', expiresAt: expiresAt + 1 };
  await cache.observe(owner, answer({ generatedAt: now + 1, session }));
  // The new date and the new end arrive in one record, so listeners are told once.
  expect(heard).toHaveBeenCalledTimes(1);
  expect((await restarted()).get(owner, undefined)?.validUntil).toBe(expiresAt + 1);
});

test('an answer that arrives after a newer one changes nothing', async () => {
  const cache = createManualAttendanceScopeCache(keyValue);
  await cache.observe(owner, answer());
  const revision = cache.revision();
  // The held record is chosen again and its text is unchanged, so nothing is written and the
  // revision stays.
  const late = answer({ generatedAt: now - 1, rows: [project('old')] });
  await cache.observe(owner, late);
  expect(cache.get(owner, late)?.projectIds).toEqual(['p1', 'p2']);
  expect(cache.revision()).toBe(revision);
});

test('an answer of a server whose clock was ahead shuts out none of the later ones, also after a restart', async () => {
  // Seven hours ahead still lies before the session's end at eight; a date at or past the end
  // would leave no scope to store.
  await createManualAttendanceScopeCache(keyValue).observe(owner, answer({ generatedAt: now + 7 * HOUR }));
  const cache = await restarted();
  await cache.observe(owner, answer({ rows: [project('new')] }));
  expect(cache.get(owner, undefined)?.projectIds).toEqual(['new']);
});

test('what was stored never replaces an answer that came while it was read', async () => {
  await createManualAttendanceScopeCache(keyValue).observe(owner, answer());
  const cache = createManualAttendanceScopeCache(keyValue);
  // Not awaited on purpose: loading notes revision 0, `observe` raises it to 1 at once, and the
  // stored record is then dropped.
  const loading = cache.hydrate();
  const writing = cache.observe(owner, answer({ generatedAt: now + 1, rows: [project('new')] }));
  await Promise.all([loading, writing]);
  expect(cache.get(owner, undefined)?.projectIds).toEqual(['new']);
});

// In order: text that does not parse, a value that is no record, another version, and a date that
// is no number.
test.each(['{', '7', JSON.stringify({ version: 2 }), JSON.stringify({ version: 1, owner, generatedAt: 'x' })])(
  'stored text that cannot be read, such as %s, counts as nothing',
  async (text) => {
    await keyValue.setItem(KEY, text);
    expect((await restarted()).get(owner, undefined)).toBeNull();
  },
);

test('a scope that cannot be written leaves no older one behind, and the caller hears of it', async () => {
  // The mock passes writes through to the real store, so the first scope is truly there when the
  // second write fails.
  const storage = { ...keyValue, setItem: jest.fn(keyValue.setItem) };
  const cache = createManualAttendanceScopeCache(storage);
  await cache.observe(owner, answer());
  storage.setItem.mockRejectedValueOnce(new Error('disk full'));
  const newer = answer({ generatedAt: now + 1, rows: [project('new')] });
  const noted = jest.spyOn(console, 'warn').mockImplementation();
  await expect(cache.observe(owner, newer)).rejects.toThrow('disk full');
  expect(noted).toHaveBeenCalledTimes(1);
  // The new scope is held before it is written, so it serves this process although the store
  // refused it. The older text is removed, or a restart would bring back 'p1' and 'p2'.
  expect(cache.get(owner, undefined)?.projectIds).toEqual(['new']);
  expect(await keyValue.getItem(KEY)).toBeNull();
});

test('the log tells of a state once, and of its change', async () => {
  const append = jest.spyOn(releaseRuntimeEvidenceService, 'append');
  const cache = createManualAttendanceScopeCache(keyValue);
  await cache.observe(owner, answer());
  // The logged state says whether the date is valid, not what it is, so this answer gives the same
  // text and no second entry.
  await cache.observe(owner, answer({ generatedAt: now + 1 }));
  // Without an owner nothing is taken up, but the state is logged before that is decided.
  await cache.observe(null, answer({ generatedAt: now + 1 }));
  expect(append.mock.calls.map(([event]) => event)).toEqual([
    expect.objectContaining({ event: 'manual_assignment_scope_state', ownerAvailable: true, acceptedProjectCount: 2 }),
    expect.objectContaining({ ownerAvailable: false, provenanceValid: false, acceptedScopePresent: false }),
  ]);
});
