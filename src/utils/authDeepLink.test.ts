/*
 * Runs link resolution and the reading of route parameters over tables of cases. Kind and token
 * are judged apart: an invitation keeps its kind while its token is null, as when the decoded
 * token contains a slash or cannot be decoded. A host is matched in any case, whereas `login` as a
 * path must be in lower case.
 */
import { normalizeAuthRouteToken, resolveAuthDeepLink } from './authDeepLink';

test.each<[Parameters<typeof resolveAuthDeepLink>[0], string | null, string | null]>([
  [{ hostname: 'LOGIN', queryToken: ' t1 ' }, 'login', 't1'],
  [{ path: '/login/', queryToken: '   ' }, 'login', null],
  [{ path: 'login', queryToken: ['t1', 't2'] }, 'login', null],
  [{ path: 'Login', queryToken: 't1' }, null, null],
  [{ path: 'Login', hostname: 'invite' }, 'invite', 'Login'],
  [{ path: '/invite/t1' }, 'invite', 't1'],
  [{ path: 'INVITE/t%201%20' }, 'invite', 't 1'],
  [{ path: 'invite/a%2Fb' }, 'invite', null],
  [{ path: 'invite/a%5Cb' }, 'invite', null],
  [{ path: 'invite/t%E0%A' }, 'invite', null],
  [{ path: 'invite/a/b' }, null, null],
  [{ path: '//t1//', hostname: 'Invite' }, 'invite', 't1'],
  [{ path: '///', hostname: 'invite' }, null, null],
  [{ path: 'ore', queryToken: 't1' }, null, null],
  [{ path: 7, hostname: null }, null, null],
])('%j is a link of the kind %s with the token %s', (link, kind, token) => {
  expect(resolveAuthDeepLink(link)).toEqual({ kind, token });
});

// A list counts only with a single entry: of two tokens neither is preferred, so the answer is
// null.
test.each([
  [[' t1 '], 't1'],
  [[['t1']], 't1'],
  [['t1', 't2'], null],
  [7, null],
  ['  ', null],
])('the route parameter %j holds the token %s', (value, token) => {
  expect(normalizeAuthRouteToken(value)).toBe(token);
});
