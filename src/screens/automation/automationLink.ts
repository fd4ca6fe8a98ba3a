import { oneParam } from '../routeParams';

/** The link that a route's parameters came from; null without an action. */
export function buildAutomationDeepLink(action: unknown, params: Readonly<Record<string, unknown>>): string | null {
  const named = oneParam(action);
  if (!named) return null;
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(params)) {
    const given = name === 'action' ? undefined : oneParam(value);
    if (given) query.append(name, given);
  }
  const text = query.toString();
  return `kestrane://automation/${encodeURIComponent(named)}${text && `?${text}`}`;
}
