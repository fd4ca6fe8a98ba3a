import { attempt } from './attempt';

export interface AuthDeepLink {
  kind: 'login' | 'invite' | null;
  token: string | null;
}

/** Route and query parameters come as a text, as a list when they are repeated, or not at all. */
function normalizeSingleValue(value: unknown): string | null {
  if (Array.isArray(value)) return value.length === 1 ? normalizeSingleValue(value[0]) : null;
  return (typeof value === 'string' && value.trim()) || null;
}

export const normalizeAuthRouteToken = normalizeSingleValue;

function decodePathToken(segment: string): string | null {
  const decoded = attempt(() => decodeURIComponent(segment));
  return decoded === undefined || /[/\\]/.test(decoded) ? null : normalizeSingleValue(decoded);
}

/** What a link that opens the application means for sign-in: "login?token=…", or "invite/…" with the token itself. */
export function resolveAuthDeepLink(link: { path?: unknown; hostname?: unknown; queryToken?: unknown }): AuthDeepLink {
  const path = normalizeSingleValue(link.path)?.replace(/^\/+|\/+$/g, '');
  const host = normalizeSingleValue(link.hostname)?.toLowerCase();
  if (path === 'login' || host === 'login') return { kind: 'login', token: normalizeSingleValue(link.queryToken) };

  const segments = path ? path.split('/') : [];
  if (segments.length === 2 && segments[0]!.toLowerCase() === 'invite') {
    return { kind: 'invite', token: decodePathToken(segments[1]!) };
  }
  if (segments.length === 1 && host === 'invite') return { kind: 'invite', token: decodePathToken(segments[0]!) };
  return { kind: null, token: null };
}
