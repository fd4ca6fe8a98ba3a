import { linkToPhone } from './phoneLink';
import { setPageToRomaniaTime } from './timeZone';

/** Offers to open the application again. */
const CLOSED_PAGE = '/closed.html';

/**
 * Connects this page to the simulated phone. The entry module awaits it before it loads the application.
 * The page is the application's process: when the phone ends it, the page goes away with all that runs in it.
 */
export async function connectToPhone(address: string): Promise<void> {
  setPageToRomaniaTime(globalThis);
  const socket = new WebSocket(address);
  socket.addEventListener('close', () => location.replace(CLOSED_PAGE));
  const { services } = await linkToPhone(socket);
  const tellVisibility = () => void services.application.setVisible(!document.hidden);
  document.addEventListener('visibilitychange', tellVisibility);
  if (document.hidden) tellVisibility();
}
