/*
 * Checks how bootstrap answers are remembered for each scope, and how a section marked as
 * unchanged is filled in from the remembered answer. The tests vary one whole answer, remember or
 * resolve it, and count the notices with a mock listener. They share one cache, so it is emptied
 * before each of them.
 */
import {
  bootstrapCacheKey,
  bootstrapCacheRevision,
  clearBootstrapCache,
  getBootstrapKnownRevisions,
  getCachedBootstrapResponse,
  type MobileSessionBootstrapV2,
  rememberBootstrapSections,
  resolveBootstrapSections,
  subscribeBootstrapCache,
} from './mobileSessionBootstrapCache';

const whole: MobileSessionBootstrapV2 = {
  status: 'ok',
  todayEntry: null,
  recentEntries: ['entry'],
  projects: { rows: ['p1'] },
  schedule: 'monday',
  sectionRevisions: { assignmentRev: 'a1', todayEntryRev: 't1', taskRev: '' },
};
const unchanged = (revision?: string) => ({ unchanged: true, revision });

let told: jest.Mock;
let unsubscribe: () => void;
beforeEach(() => {
  // Emptied before subscribing, so that clearing a leftover of the previous test is not counted in
  // told.
  clearBootstrapCache();
  told = jest.fn();
  unsubscribe = subscribeBootstrapCache(told);
});
afterEach(() => unsubscribe());

test('sections that did not change come from the last answer, an empty one too', () => {
  rememberBootstrapSections('ana', whole);
  expect(getBootstrapKnownRevisions('ana')).toEqual({ assignmentRev: 'a1', todayEntryRev: 't1' });

  const next = {
    ...whole,
    todayEntry: unchanged('t1'),
    projects: unchanged('a1'),
    schedule: unchanged('s9'),
    recentEntries: ['newer'],
  };
  expect(resolveBootstrapSections('ana', next)).toEqual({ ...whole, recentEntries: ['newer'] });

  rememberBootstrapSections('ana', next);
  // The second answer brings newer entries but the same sectionRevisions, and is expected to raise
  // no notice.
  expect(told).toHaveBeenCalledTimes(1);
  expect(getCachedBootstrapResponse('ana')).toMatchObject({ projects: whole.projects, recentEntries: ['newer'] });
});

test('a marker that the phone cannot stand for is refused, and nothing of that answer is remembered', () => {
  // Without a remembered answer the projects are "missing"; once revision a1 is held, a marker for
  // a2 is "stale".
  const marked = { ...whole, projects: unchanged('a2'), tasks: unchanged() };
  expect(() => resolveBootstrapSections('ana', marked)).toThrow('bootstrap_missing_unchanged_projects');
  rememberBootstrapSections('ana', whole);
  expect(() => rememberBootstrapSections('ana', marked)).toThrow('bootstrap_stale_unchanged_projects');
  expect(() => resolveBootstrapSections('ion', { ...whole, projects: unchanged('a1') })).toThrow('missing');
  expect(getCachedBootstrapResponse('ana')).toEqual(whole);
});

test.each<[string, MobileSessionBootstrapV2]>([
  ['refused', { ...whole, status: 'disabled', projects: unchanged() }],
  ['without any revision', { ...whole, sectionRevisions: { taskRev: '' } }],
])('an answer that is %s is not remembered', (_, answer) => {
  rememberBootstrapSections('ana', answer);
  expect(getCachedBootstrapResponse('ana')).toBeUndefined();
  // With nothing held, a marker in a refused answer comes back as it stands instead of raising an
  // error.
  expect(resolveBootstrapSections('ana', { status: 'disabled', projects: unchanged() })).toEqual({
    status: 'disabled',
    projects: unchanged(),
  });
});

test('the ninth scope takes the place of the oldest, and only what was held is told as forgotten', () => {
  for (let scope = 1; scope <= 8; scope += 1) rememberBootstrapSections(`scope ${scope}`, whole);
  // Does not renew scope 1, which is still the first to go. The notices add up to 8 + 1 + 1 = 10,
  // with none extra for the scope that was pushed out.
  rememberBootstrapSections('scope 1', { ...whole, sectionRevisions: { taskRev: 'new' } });
  rememberBootstrapSections('scope 9', whole);
  expect(getCachedBootstrapResponse('scope 1')).toBeUndefined();
  expect(getCachedBootstrapResponse('scope 2')).toBeDefined();
  expect(told).toHaveBeenCalledTimes(10);

  const revision = bootstrapCacheRevision();
  // Scope 1 is gone already and the last call finds nothing, so only scope 2 and the first full
  // clearing raise the revision: by 2 in all.
  clearBootstrapCache('scope 1');
  clearBootstrapCache('scope 2');
  clearBootstrapCache();
  clearBootstrapCache();
  expect(bootstrapCacheRevision()).toBe(revision + 2);
});

test('another sign-in of the same worker shares nothing with the earlier one', () => {
  const session = { companyId: 'casa', workerId: 'ana', sessionGeneration: 3 };
  expect(bootstrapCacheKey(session, 100, 50)).toBe('["ana","casa",3,100,50]');
  expect(bootstrapCacheKey({ ...session, sessionGeneration: 4 }, 100, 50)).not.toBe(
    bootstrapCacheKey(session, 100, 50),
  );
});
