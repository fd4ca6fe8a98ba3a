import { links } from '#platform/links';
import { parseLink, routeOfLink } from '@/utils/parseLink';

// Android hands the links of the application to the router. In a browser the router only knows the page's own address.

/** Never one that begins with two slashes: it would name another server. */
const addressOf = (url: string) =>
  (routeOfLink(parseLink(url)) ?? '/').replace(/^\/+/, '/') + (/\?[^#]*/.exec(url)?.[0] ?? '');

export async function showLaunchLinkToRouter(): Promise<void> {
  const url = await links.initialUrl();
  if (url) history.replaceState(null, '', addressOf(url));
}

export function showLinksToRouter(router: { navigate(address: string): void }): void {
  links.subscribe((url) => router.navigate(addressOf(url)));
}
