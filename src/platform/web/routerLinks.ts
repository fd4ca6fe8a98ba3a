import { links } from '#platform/links';
import { parseLink, routeOfLink } from '@/utils/parseLink';
import type { RedirectSystemPath } from '../screens/screens.types';

// Android hands the links of the application to the router. In a browser the router only knows the page's own address.

/** Never one that begins with two slashes: it would name another server. */
const addressOf = (url: string) =>
  (routeOfLink(parseLink(url)) ?? '/').replace(/^\/+/, '/') + (/\?[^#]*/.exec(url)?.[0] ?? '');

export async function showLaunchLinkToRouter(redirect: RedirectSystemPath): Promise<void> {
  const url = await links.initialUrl();
  if (url) history.replaceState(null, '', addressOf(await redirect({ path: url, initial: true })));
}

export function showLinksToRouter(router: { navigate(address: string): void }, redirect: RedirectSystemPath): void {
  links.subscribe(async (url) => {
    const path = await redirect({ path: url, initial: false });
    if (path) router.navigate(addressOf(path));
  });
}
