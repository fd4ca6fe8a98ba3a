/*
 * Asks the phone about links and has it open them; links that arrive later come as its 'link'
 * events.
 */
import type { LinksPort } from '../links/links.types';
import type { PhoneLink } from './phoneLink';

export const simulatedLinks = (link: () => PhoneLink): LinksPort => ({
  initialUrl: () => link().services.links.initialUrl(),
  subscribe: (listener) => link().on('link', listener),
  canOpen: (url) => link().services.links.canOpen(url),
  open: (url) => link().services.links.open(url),
});
