/*
 * Each link is taken apart and its route built from the parts, so one row covers both steps. The
 * rows include repeated names, an escape that cannot be decoded and stays as it is, and a web host
 * that is left out of the route.
 */
import { parseLink, routeOfLink } from './parseLink';

test.each([
  [
    'kestrane://login?token=a%20b',
    '/login',
    { scheme: 'kestrane', hostname: 'login', path: null, query: { token: 'a b' } },
  ],
  ['kestrane:///login?token=a&token=b', '/login', { hostname: null, path: 'login', query: { token: ['a', 'b'] } }],
  ['kestrane:login?token=a=b#top', '/login', { hostname: null, path: 'login', query: { token: 'a=b' } }],
  ['kestrane://invite/a%2Fb/', '/invite/a%2Fb/', { hostname: 'invite', path: 'a%2Fb/', query: {} }],
  [
    'https://me@firma.ro:8443/invite/a?x=%E0%A',
    '/invite/a',
    { hostname: 'firma.ro', path: 'invite/a', query: { x: '%E0%A' } },
  ],
  ['not a link', null, { scheme: null, hostname: null, path: null, query: {} }],
])('%s leads to %s', (url, route, parts) => {
  // Only the parts named in a row are compared, which is why most rows can leave out the scheme.
  expect(parseLink(url)).toMatchObject(parts);
  expect(routeOfLink(parseLink(url))).toBe(route);
});
