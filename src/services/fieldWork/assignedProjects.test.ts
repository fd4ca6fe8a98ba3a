/*
 * Checks which sites a worker's form may offer, under what state, and which one it selects. The
 * cases go through one helper that builds a good answer and lets each test spoil a part of it. The
 * resolved state is then passed on to the functions that select a site, add the site of an entry,
 * or decide the site of a form.
 */
import { networkLoss } from '@/services/foundation/callFailure';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import {
  type AssignedProjectsInput,
  resolveAssignedWorkerProjects,
  selectedAssignedWorkerProjectId,
  siteOfForm,
  withSiteOfEntry,
} from './assignedProjects';

const owner = { companyId: 'firm', workerId: 'ion' };
const session = { ...owner, sessionId: 's', expiresAt: 1 };
const site = (_id: string, fields: Partial<BootstrapProject> = {}): BootstrapProject => ({
  _id,
  companyId: 'firm',
  name: _id,
  status: 'in_executie',
  ...fields,
});

type Changes = Partial<Omit<AssignedProjectsInput, 'bootstrap'>> & Partial<AssignedProjectsInput['bootstrap']>;

/**
 * The changes are spread both over the input and over its nested bootstrap, so one flat object can
 * alter either level. The nested object goes in last: a change called "bootstrap" therefore
 * replaces the answer inside it and not the whole nested part.
 */
function offer(rows: BootstrapProject[], changes: Changes = {}) {
  const answer = { session, projects: { source: 'assigned', rows } };
  const bootstrap = {
    status: 'ok',
    isLoading: false,
    isBootstrapV2: true,
    bootstrap: answer,
    myProjects: rows,
    ...changes,
  };
  const heard = { offline: false, isConnected: true };
  return resolveAssignedWorkerProjects({ sessionToken: 'token', ...owner, ...heard, ...changes, bootstrap });
}

// Each row spoils one condition of an otherwise good offer, or adds to a loading one. The session
// here belongs to "ion", so asking for "andrei" gives "error" although the rows themselves are
// fine.
test.each<[Changes, string]>([
  [{ sessionToken: null }, 'session_required'],
  [{ status: 'expired' }, 'session_required'],
  [{ status: 'error' }, 'error'],
  [{ isLoading: true, bootstrap: undefined, error: new Error('Server Error') }, 'error'],
  [{ isLoading: true }, 'loading'],
  [{ isLoading: true, offline: true }, 'offline'],
  [{ isBootstrapV2: false }, 'unverified'],
  [{ workerId: 'andrei' }, 'error'],
  [{ bootstrap: { session, projects: { source: 'capped_company_fallback' } } }, 'unverified'],
])('with %j nothing is offered: %s', (changes, kind) => {
  expect(offer([site('a')], changes)).toMatchObject({ kind, projects: [], partial: false });
});

// Names are compared trimmed and in lower case, so "Bloc" and " bloc" clash; only the first has an
// address to add. The finished site is also called "c", but it is dropped before names are
// compared, so the open "c" stays without its address.
test('only open sites of the company are offered, the shift’s first, namesakes with their addresses, and the entry’s own', () => {
  const rows = [
    site('a', { name: 'Bloc', address: ' Str. Morii ' }),
    site('b', { name: ' bloc', status: 'planificat' }),
    site('c', { address: 'Str. Gării' }),
    site('finished', { name: 'c', status: 'finalizat' }),
    site('deleted', { deletedAt: 5 }),
    site('foreign', { companyId: 'other' }),
  ];
  // The error changes nothing here, because it is consulted only while the answer is loading.
  const offered = offer(rows, { currentProjectId: 'c', error: new Error('A later run failed') });
  const { kind, projects } = offered;
  expect(kind).toBe('ready');
  expect(projects.map(({ name }) => name)).toEqual(['c', 'Bloc · Str. Morii', ' bloc']);
  expect([null, 'b', 'finished'].map((id) => selectedAssignedWorkerProjectId(projects, id))).toEqual(['c', 'b', null]);
  // Unlike the selection above, which gives null for "finished", this appends the site of the
  // entry even though it is no longer offered. Sites already in the list are not added twice.
  const idsWith = (siteId: string | null) => withSiteOfEntry(offered, siteId, String).projects.map(({ id }) => id);
  expect([null, 'b', 'finished'].map(idsWith)).toEqual([
    ['c', 'a', 'b'],
    ['c', 'a', 'b'],
    ['c', 'a', 'b', 'finished'],
  ]);
});

// In all three cases the read is still loading, and the resolver falls back on the kept sites for
// "loading" and "offline" alone. Site "b" leads because it is the present one.
test.each<[string, Changes]>([
  ['without a network', { offline: true }],
  ['before the server answers', {}],
  ['while it is silent', { bootstrap: undefined, error: networkLoss('silent', 'ETIMEDOUT') }],
])('%s the sites that the phone keeps stand in for the answer, but for no refusal', (_, changes) => {
  const kept = [site('a', { name: 'Bloc', address: 'Str. Morii' }), site('b', { name: 'Bloc', address: 'Str. Gării' })];
  const restarted = { isLoading: true, kept, currentProjectId: 'b', ...changes };
  const shown = offer([], restarted);
  expect([shown.kind, shown.projects.map(({ name }) => name)]).toEqual([
    'ready',
    ['Bloc · Str. Gării', 'Bloc · Str. Morii'],
  ]);
  // An ended session is found before the loading state is looked at, so the kept sites are not
  // shown.
  expect(offer([], { ...restarted, status: 'revoked' })).toMatchObject({ kind: 'session_required', projects: [] });
});

// In the second case the answer holds one row and myProjects none; 1 > 0 marks the list as
// partial, so its emptiness proves nothing.
test('"no site" is said only when the list is whole', () => {
  expect(offer([])).toMatchObject({ kind: 'empty', partial: false });
  expect(offer([site('a')], { myProjects: [] })).toMatchObject({ kind: 'unverified', partial: true });
  const bootstrap = { session, projects: { source: 'assigned', hasMore: true } };
  expect(offer([site('a')], { bootstrap })).toMatchObject({ kind: 'ready', partial: true });
});

const kept = [site('a')];
const partial = { session, projects: { source: 'assigned', hasMore: true } };

// Only a conclusive list may overrule the site for which the form was opened. It has to be
// connected, not offline and not partial; then a list without "new" gives null. In the other
// states "new" is kept, whether or not the list has it.
test.each<[string, BootstrapProject[], Changes, string | null]>([
  ['while the list is read', [], { isLoading: true }, 'new'],
  ['beside those that the phone keeps', [], { isLoading: true, kept }, 'new'],
  ['without a network', [], { isLoading: true, kept, offline: true, isConnected: false }, 'new'],
  ['after a list that was heard before the network went', [site('a')], { offline: true }, 'new'],
  ['where only the phone believes in its network', [site('a')], { isConnected: false }, 'new'],
  ['in a list that is not whole', [site('a')], { bootstrap: partial }, 'new'],
  ['where the office has answered with it', [site('a'), site('new')], {}, 'new'],
  ['where the office has answered without it', [site('a')], {}, null],
  ['where the office has answered with none', [], {}, null],
])('a form that was opened for a site, %s', (_, rows, changes, siteId) => {
  expect(siteOfForm(offer(rows, changes), 'new')).toBe(siteId);
});
