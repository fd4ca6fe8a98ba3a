import { simulatedLinks } from '../simulated/links';
import { phoneLink } from '../web/phoneLink';
import type { LinksPort } from './links.types';

export type * from './links.types';

const onPhone = simulatedLinks(phoneLink);

export const links: LinksPort = {
  ...onPhone,
  async open(url) {
    await onPhone.open(url);
    // The other applications of a simulated phone are missing; a page can be shown all the same.
    if (/^https?:/i.test(url)) globalThis.open(url, '_blank', 'noopener');
  },
};
