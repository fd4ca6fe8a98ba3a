import { attempt } from './attempt';

export interface ParsedLink {
  scheme: string | null;
  hostname: string | null;
  /** As it stands in the link, without its first "/". */
  path: string | null;
  /** A name that is repeated has a list of values. */
  query: Readonly<Record<string, string | string[]>>;
}

const LINK = /^([a-z][a-z\d+.-]*):(?:\/\/(?:[^/?#@]*@)?([^/?#:]*)(?::\d*)?)?\/?([^?#]*)(?:\?([^#]*))?/i;

const decode = (text: string) => attempt(() => decodeURIComponent(text.replaceAll('+', ' '))) ?? text;

/** Takes a link of any scheme apart, the same way on every phone. What is no link has no parts. */
export function parseLink(url: string): ParsedLink {
  const [, scheme, hostname, path, search = ''] = LINK.exec(url.trim()) ?? [];
  const query = new Map<string, string | string[]>();
  for (const pair of search.split('&').filter(Boolean)) {
    const [name = '', ...value] = pair.split('=').map(decode);
    const earlier = query.get(name);
    query.set(name, earlier === undefined ? value.join('=') : [earlier, value.join('=')].flat());
  }
  return { scheme: scheme ?? null, hostname: hostname || null, path: path || null, query: Object.fromEntries(query) };
}

/** The route that a link names: the router reads the host of the application's own links as the first part of it. */
export function routeOfLink({ scheme, hostname, path }: ParsedLink): string | null {
  if (!scheme) return null;
  const parts = /^https?$/i.test(scheme) ? [path] : [hostname, path];
  return `/${parts.filter(Boolean).join('/')}`;
}
