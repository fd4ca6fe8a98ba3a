/*
 * Checks the functions that read the router's state and sort paths, with plain values and without
 * a router. The cases hold the edges: blank names, states that are not ready, and paths that
 * resemble a known one.
 */
import {
  classifyRoute,
  deriveVisibleScreenId,
  extractActiveRouteTrail,
  isExcludedRoute,
  isWorkerShellRoute,
} from './navigation';

test('the trail follows the focused route of every level', () => {
  // The names carry blanks on purpose: " pontaj " is trimmed, and the nameless level above it is
  // left out but still descended into.
  const tabs = { index: 1, routes: [{ name: 'index' }, { name: ' pontaj ' }] };
  const state = {
    key: 'k',
    index: 0,
    routes: [{ name: '__root', state: { index: 0, routes: [{ name: ' ', state: tabs }] } }],
  };
  expect(extractActiveRouteTrail(state)).toEqual(['__root', 'pontaj']);
  // An index beyond the routes ends the walk, and a state without an index does not begin it.
  expect(extractActiveRouteTrail({ index: 3, routes: [{ name: 'a' }] })).toEqual([]);
  expect(extractActiveRouteTrail({ routes: [{ name: 'not ready yet' }] })).toEqual([]);
  expect(extractActiveRouteTrail(null)).toEqual([]);
});

// The trail wins over the path, which is trimmed and keeps its slash.
test.each([
  ['/ore', ['__root', 'ore'], 'ore'],
  [' /ore ', [], '/ore'],
  [' ', [], null],
  [null, [], null],
])('on %p with the trail %j the worker sees %p', (pathname, trail, screenId) => {
  expect(deriveVisibleScreenId(pathname, trail)).toBe(screenId);
});

// `/teren-nou` is excluded because it begins with `/teren`, yet its class is `other`, since
// classes want the exact path.
test.each<[string | null, string, 'shell' | 'excluded' | 'unmatched']>([
  ['/', 'worker_shell', 'shell'],
  ['/(tabs)', 'worker_shell', 'shell'],
  ['/(tabs)/pontaj', 'worker_shell', 'shell'],
  ['/pontaj', 'worker_shell', 'shell'],
  ['/notificari', 'worker_shell', 'shell'],
  ['/automation/run', 'automation', 'excluded'],
  ['/(auth)/login', 'auth', 'excluded'],
  ['/login', 'auth', 'excluded'],
  ['/invite/abc', 'auth', 'excluded'],
  ['/teren', 'field_work', 'excluded'],
  ['/teren-nou', 'other', 'excluded'],
  ['/ore/luna', 'other', 'excluded'],
  ['/concedii', 'other', 'excluded'],
  ['/kiosk', 'other', 'unmatched'],
  ['/pontaj/x', 'other', 'unmatched'],
  ['', 'unknown', 'unmatched'],
  [null, 'unknown', 'unmatched'],
])('%p is of the class %s, %s', (path, routeClass, family) => {
  expect(classifyRoute(path)).toBe(routeClass);
  expect(isWorkerShellRoute(path)).toBe(family === 'shell');
  expect(isExcludedRoute(path)).toBe(family === 'excluded');
});
