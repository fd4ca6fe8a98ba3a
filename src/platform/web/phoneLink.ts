/*
 * Holds the page's single link to the simulated phone. linkToPhone must have resolved before
 * anything calls phoneLink, which throws until then.
 */
import { followPhone } from '../simulated/followPhone';
import type { PhoneLink } from '../simulated/phoneLink';
import { openPhoneLink } from '../simulated/socketLink';

let link: PhoneLink | null = null;

export function phoneLink(): PhoneLink {
  if (!link) throw new Error('The application was started before it was linked to the simulated phone');
  return link;
}

export async function linkToPhone(socket: WebSocket): Promise<PhoneLink> {
  link = await openPhoneLink(socket);
  followPhone(link);
  return link;
}
